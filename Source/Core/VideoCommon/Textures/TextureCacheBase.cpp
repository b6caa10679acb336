// The texture cache's life, its entries and the pool of the host's textures.
#include "VideoCommon/Textures/TextureCacheBase.h"

#include <algorithm>
#include <utility>

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Textures/EFBCopy.h"
#include "VideoCommon/Textures/HiresTextures.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "VideoCommon/Textures/TextureMemoryState.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Frames for which what is not used stays.
constexpr s32 ENTRY_LIFETIME = 64;
constexpr s32 POOL_LIFETIME = 3;

/// The bytes of the guest's largest texture: 1024 x 1024 texels of RGBA8.
constexpr u32 MAX_TEXTURE_BYTES = 0x400000;
constexpr std::size_t INITIAL_DECODE_BUFFER_SIZE = 16 * 1024 * 1024;
// The decode buffer comes from a plain array new, which promises no more alignment than this.
static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16, "The decoders store whole vectors");

/// In frames. `last_use` is 0 for the one that runs, and then becomes its number.
s64 StampAndGetAge(s32& last_use, s32 current_frame)
{
  // What was used since the last pass has age 0 now, and ages from this frame on.
  if (last_use == 0)
    last_use = current_frame;
  return s64(current_frame) - last_use;
}

// An entry that isn't a copy goes at age 65. A copy is hashed against memory only at ages 65, 129,
// 193 and so on, which spares the cost in the frames between, and goes if the bytes have changed.
bool HasExpired(TCacheEntry& entry, s32 current_frame)
{
  const s64 age = StampAndGetAge(entry.frame_count, current_frame);
  if (age <= ENTRY_LIFETIME)
    return false;
  // Memory can't give back a copy's resolution, so a copy stays for as long as it is true.
  return !entry.IsCopy() || (age % ENTRY_LIFETIME == 1 && entry.ComputeHash() != entry.hash);
}
}  // namespace

std::size_t TextureConfigHash::operator()(const TextureConfig& config) const
{
  // The shifts leave 16 bits each for width, height and levels, 2 for layers, 8 for the format and
  // 6 for the flags. Larger values would overlap, which costs collisions but no false match, since
  // the pool also compares the configs themselves.
  const u64 key = u64(config.width) | u64(config.height) << 16 | u64(config.levels) << 32 |
                  u64(config.layers) << 48 | u64(config.format) << 50 | u64(config.flags) << 58;
  // FNV-1a
  u64 hash = 0xCBF29CE484222325;
  for (int shift = 0; shift < 64; shift += 8)
    hash = (hash ^ u8(key >> shift)) * 0x100000001B3;
  return hash;
}

TextureCacheBase::TextureCacheBase() : m_texture_pool(8)
{
  VideoEvents& events = Core::System::GetInstance().GetVideoEvents();
  m_frame_end_hook = events.frame_end.AddHook(
      [this]
      {
        // Ageing may hash copies against memory, and drops the pending copy of an entry that it
        // removes, so what waits is flushed first.
        FlushPendingEFBCopies();
        Cleanup(s32(g_presenter->GetFrameCount()));
      });
  m_config_changed_hook = events.config_changed.AddHook(
      [this](u32)
      {
        if (UpdateRecordedSettings())
          InvalidateAll();
      });

  // Records the settings to compare with later. There is nothing to invalidate yet, so the result
  // is ignored.
  UpdateRecordedSettings();
  ReserveDecodeBuffer(INITIAL_DECODE_BUFFER_SIZE);
  TextureMemoryState::InvalidateAll();
}

TextureCacheBase::~TextureCacheBase() = default;

bool TextureCacheBase::Initialize()
{
  if (CreateUtilityTextures())
    return true;
  Common::ShowWarning(LogType::Video, "Failed to create utility textures.");
  return false;
}

bool TextureCacheBase::CreateUtilityTextures()
{
  // A texel holds four bytes of the encoded copy, hence the division.
  m_efb_encoding_texture = g_gfx->CreateTexture({.width = MAX_COPY_BYTES_PER_ROW / 4,
                                                 .height = MAX_COPY_ROWS,
                                                 .format = AbstractTextureFormat::RGBA8,
                                                 .flags = AbstractTextureFlag_RenderTarget},
                                                "EFB encoding texture");
  if (!m_efb_encoding_texture)
    return false;
  m_efb_encoding_framebuffer = g_gfx->CreateFramebuffer(m_efb_encoding_texture.get(), nullptr);
  if (!m_efb_encoding_framebuffer)
    return false;

  // Success without the compute texture: it is only needed, and its failure only counts, where the
  // backend can decode on the GPU.
  if (!g_backend_info.supports_gpu_texture_decoding)
    return true;
  m_gpu_decoding_texture = g_gfx->CreateTexture(
      {.width = 1024, .height = 1024, .flags = AbstractTextureFlag_ComputeImage},
      "GPU texture decoding texture");
  return m_gpu_decoding_texture != nullptr;
}

void TextureCacheBase::Shutdown()
{
  // Emptied first, so that the flush in InvalidateAll finds no copies waiting. InvalidateEntry
  // still releases their staging textures.
  m_pending_efb_copies.clear();
  HiresTextures::Shutdown();
  InvalidateAll();
}

bool TextureCacheBase::UpdateRecordedSettings()
{
  const VideoSettings& settings = g_active_video_settings;
  const RecordedSettings now{
      .color_samples = settings.safe_texture_cache_color_samples,
      .format_overlay = settings.tex_fmt_overlay_enable,
      .format_overlay_centred = settings.tex_fmt_overlay_center,
      .custom_textures = settings.hires_textures,
      .cache_custom_textures = settings.cache_hires_textures,
      .stereo = settings.stereo_mode != StereoMode::Off,
      .stereo_mono_depth = settings.stereo_efb_mono_depth,
      .gpu_texture_decoding = settings.enable_gpu_texture_decoding,
      .efb_scaled_copy = settings.efb_scaled_copy,
      .arbitrary_mipmap_detection = settings.arbitrary_mipmap_detection,
      .graphics_mods = settings.graphics_mods_enabled,
      .graphics_mod_change_count = GetModChangeCount(),
  };
  // Passed on at each call, whether or not something changed.
  TexDecoder_SetOverlayOptions(now.format_overlay, now.format_overlay_centred);
  if (now.custom_textures)
    HiresTextures::Register();
  // The exchange yields the old settings, so this is true if they differ from the new ones, which
  // are stored either way.
  return std::exchange(m_recorded_settings, now) != now;
}

void TextureCacheBase::InvalidateAll()
{
  // Must come before the entries go, since InvalidateEntry discards a pending copy without writing
  // it.
  FlushPendingEFBCopies();
  TextureMemoryState::InvalidateAll();

  m_bound_entries = {};
  for (auto position = m_entries_by_address.begin(); position != m_entries_by_address.end();)
    position = InvalidateEntry(position);
  // Last, because entries that die above put their textures into the pool.
  m_texture_pool.clear();
}

void TextureCacheBase::Cleanup(s32 current_frame)
{
  AgeEntries(current_frame);
  AgePools(current_frame);
}

void TextureCacheBase::AgeEntries(s32 current_frame)
{
  for (auto position = m_entries_by_address.begin(); position != m_entries_by_address.end();)
  {
    TCacheEntry& entry = *position->second;
    // Conversions carry their own frame of last use, so an unused one can go while its copy stays.
    std::erase_if(entry.conversions,
                  [&](const Entry& conversion) { return HasExpired(*conversion, current_frame); });
    // Removal may destroy the entry, so `entry` must not be used after this.
    position = HasExpired(entry, current_frame) ? InvalidateEntry(position) : std::next(position);
  }
}

void TextureCacheBase::AgePools(s32 current_frame)
{
  for (auto position = m_texture_pool.begin(); position != m_texture_pool.end();)
  {
    // A texture released since the last pass is stamped here, which also makes it available to
    // AllocateTexture again. Stamped in frame 100, it is freed in frame 104 if nobody takes it.
    const s64 age = StampAndGetAge(position->second.frame_count, current_frame);
    position = age > POOL_LIFETIME ? m_texture_pool.erase(position) : std::next(position);
  }
  std::erase_if(m_free_staging_textures, [&](FreeStagingTexture& free)
                { return StampAndGetAge(free.frame_count, current_frame) > ENTRY_LIFETIME; });
}

std::optional<TextureCacheBase::HostTexture> TextureCacheBase::AllocateTexture(
    const TextureConfig& config)
{
  // An upload into a texture that this frame's draws still read would have to wait for them.
  const auto [first, last] = m_texture_pool.equal_range(config);
  // A frame count of 0 means released since the last cleanup, so draws of this frame may still
  // read the texture. Render targets are exempt and can be reused at once.
  const auto pooled =
      std::find_if(first, last,
                   [&](const auto& element)
                   { return config.IsRenderTarget() || element.second.frame_count != 0; });
  // Extracting takes the element out of the pool, so no one else can get the same texture. It
  // isn't cleared here and may still show its old contents.
  if (pooled != last)
    return std::move(m_texture_pool.extract(pooled).mapped().host);

  HostTexture host{g_gfx->CreateTexture(config), nullptr};
  if (!host.texture)
  {
    LogWarning(LogType::Video, "Failed to allocate a {}x{}x{} texture", config.width, config.height,
               config.layers);
    return {};
  }
  if (config.IsRenderTarget())
  {
    host.framebuffer = g_gfx->CreateFramebuffer(host.texture.get(), nullptr);
    // A render target is no use without its framebuffer, so the new texture is given up as well.
    if (!host.framebuffer)
    {
      LogWarning(LogType::Video, "Failed to allocate a {}x{}x{} framebuffer", config.width,
                 config.height, config.layers);
      return {};
    }
  }
  // Counts new textures only, not those from the pool.
  ++g_video_statistics.textures_created;
  return host;
}

void TextureCacheBase::ReleaseToPool(TCacheEntry& entry)
{
  // Read before the move below, which leaves the entry without a texture. That is why this is for
  // the entry's destructor, and why the texture must not be null.
  const TextureConfig config = entry.texture->GetConfig();
  m_texture_pool.emplace(config,
                         PoolEntry{{std::move(entry.texture), std::move(entry.framebuffer)}});
}

// The entry takes over the host texture and gets an id of its own, but can't be found until
// AddEntry.
TextureCacheBase::Entry TextureCacheBase::CreateEntry(HostTexture host)
{
  auto entry = std::make_shared<TCacheEntry>(std::move(host.texture), std::move(host.framebuffer));
  entry->id = m_next_entry_id++;
  return entry;
}

// Null if the host can't provide the texture, so callers must check.
TextureCacheBase::Entry TextureCacheBase::AllocateEntry(const TextureConfig& config)
{
  std::optional<HostTexture> host = AllocateTexture(config);
  return host ? CreateEntry(std::move(*host)) : nullptr;
}

// The address must be set before this and stay the same while the entry is in the index, as
// FindPosition searches under it. Several entries may share an address.
void TextureCacheBase::AddEntry(const Entry& entry)
{
  m_entries_by_address.emplace(entry->addr, entry);
  entry->is_found = true;
}

TextureCacheBase::AddressIndex::iterator TextureCacheBase::InvalidateEntry(
    AddressIndex::iterator position)
{
  // The end is allowed, so a failed FindPosition can be passed straight in.
  if (position == m_entries_by_address.end())
    return position;

  // The index's own pointer keeps the entry alive until the erase at the end, so everything that
  // touches the entry comes before it. Others who share the entry keep it, with `is_found` false.
  TCacheEntry& entry = *position->second;
  RemoveFromHashIndex(entry);
  // The copy is dropped unwritten, and must leave the waiting list too, which would otherwise
  // still refer to an entry without a staging texture.
  if (entry.pending_copy)
  {
    ReleaseStagingTexture(std::move(entry.pending_copy));
    std::erase(m_pending_efb_copies, position->second);
  }
  entry.is_found = false;
  return m_entries_by_address.erase(position);
}

void TextureCacheBase::RemoveFromHashIndex(TCacheEntry& entry)
{
  // Clearing the position along with the erase makes a second call harmless. The hash index shares
  // ownership, so a caller that goes on using the entry must hold it some other way.
  if (const auto position = std::exchange(entry.hash_position, std::nullopt))
    m_entries_by_hash.erase(*position);
}

TextureCacheBase::AddressIndex::iterator TextureCacheBase::FindPosition(const TCacheEntry& entry)
{
  // The address alone isn't enough, so the entries there are compared by identity.
  const auto [first, last] = m_entries_by_address.equal_range(entry.addr);
  const auto found = std::find_if(
      first, last, [&](const auto& element) { return element.second.get() == &entry; });
  return found == last ? m_entries_by_address.end() : found;
}

std::ranges::subrange<TextureCacheBase::AddressIndex::iterator> TextureCacheBase::EntriesNear(
    u32 address, u32 size)
{
  // A texture that starts up to 4 MiB lower may reach into the range, so the search begins there.
  // For 0x500000 that is 0x100000; for 0x1000 the minimum stops it at 0 instead of wrapping.
  // Entries that end too early, or start right at the range's end, are included, so callers must
  // check for overlap themselves.
  return {m_entries_by_address.lower_bound(address - std::min(address, MAX_TEXTURE_BYTES)),
          m_entries_by_address.upper_bound(address + size)};
}

u8* TextureCacheBase::ReserveDecodeBuffer(std::size_t size)
{
  // It only grows. Growing drops the old contents and makes earlier pointers invalid, and the new
  // bytes are uninitialised.
  if (size > m_decode_buffer_size)
  {
    m_decode_buffer = std::make_unique_for_overwrite<u8[]>(size);
    m_decode_buffer_size = size;
  }
  return m_decode_buffer.get();
}
