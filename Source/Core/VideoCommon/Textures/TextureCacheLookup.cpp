// How the texture cache finds the entry of a texture unit, and binds it.
#include <algorithm>
#include <cmath>

#include "Common/Hash.h"
#include "Core/FifoPlayer/FifoFlags.h"
#include "Core/FifoPlayer/FifoRecorder.h"
#include "Core/System.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/Textures/TextureMemoryState.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
constexpr u8 MEMORY_USE_TEXTURE = 1;

/// An EFB copy that lies in memory just as the texture does. Smaller levels are not in it, and a
/// sharper copy does without them.
bool IsCopyOfWholeTexture(const TCacheEntry& entry, const TextureInfo& info)
{
  // A texture wider than the guest's size was drawn at a higher resolution.
  const bool is_sharper = entry.texture->GetWidth() > entry.native_width;
  return entry.efb_copy && entry.HasNativeSize(info.GetRawWidth(), info.GetRawHeight()) &&
         entry.memory_stride == entry.BytesPerRow() && (info.GetLevelCount() == 1 || is_sharper);
}

bool HasShapeOf(const TCacheEntry& entry, const TextureInfo& info)
{
  // The palette format counts only for paletted textures. An entry with more levels than asked for
  // will do, one with fewer will not.
  return entry.format == info.GetFormat() &&
         (!info.IsPaletted() || entry.tlut_format == info.GetPaletteFormat()) &&
         entry.native_levels >= info.GetLevelCount() &&
         entry.HasNativeSize(info.GetRawWidth(), info.GetRawHeight());
}

/// Whether a new texture at its address may push it out. The same indices under another palette
/// stay, since games go round several palettes.
bool IsReplaceable(const TCacheEntry& entry, const TextureInfo& info, u64 base_hash)
{
  // Each use sets frame_count to 0, so an entry with a zero there is not offered for removal.
  return entry.frame_count != 0 && !entry.IsCopy() &&
         !(info.IsPaletted() && entry.base_hash == base_hash);
}
}  // namespace

TCacheEntry* TextureCacheBase::Load(u32 unit)
{
  TCacheEntry* const entry = LoadUnit(unit, false);
  if (!entry || !HasNewerReplacement(*entry))
    return entry;
  InvalidateEntry(FindPosition(*entry));
  // Forced, because the unit may still count as bound, and LoadUnit would then hand back the entry
  // that was just invalidated.
  return LoadUnit(unit, true);
}

TCacheEntry* TextureCacheBase::LoadUnit(u32 unit, bool force)
{
  if (!force && IsStillBound(unit))
  {
    m_bound_entries[unit]->frame_count = 0;
    return m_bound_entries[unit].get();
  }

  const TextureInfo info = TextureInfo::FromStage(unit);
  const Entry entry = GetTexture(g_active_video_settings.safe_texture_cache_color_samples, info);
  if (!entry)
    return nullptr;

  entry->frame_count = 0;
  AnnounceFirstLoad(*entry, info);
  // This keeps a share in the entry, so the plain pointer returned below stays valid while the
  // unit holds it.
  m_bound_entries[unit] = entry;
  TextureMemoryState::Bind(unit, GetBlocksPerRow(entry->format, entry->native_width),
                           entry->RowsOfBlocks(), entry->texture->GetLevels() > 1,
                           entry->format == TextureFormat::RGBA8);
  return entry.get();
}

bool TextureCacheBase::IsStillBound(u32 unit) const
{
  const TCacheEntry* const bound = m_bound_entries[unit].get();
  if (!TextureMemoryState::IsValid(unit) || !bound)
    return false;
  // Here the answer is given without hashing, so a change in main memory does not count while the
  // unit's state says that the texture is cached.
  if (TextureMemoryState::IsCached(unit))
    return true;

  // The entry's hash says nothing of a copy that is not written yet, nor of the unit's memory when
  // the entry was found by its content at another address.
  return bound->is_found && !bound->may_have_overlapping_copies &&
         bound->addr == bpmem.Texture(unit).image3.Address() &&
         bound->base_hash == bound->ComputeHash();
}

// The order goes from cheap to costly: a copy of the whole texture, an entry at the address, an
// entry with the same content elsewhere, and at last a new entry. Null means that the texture is
// invalid or that no entry could be made ready.
TextureCacheBase::Entry TextureCacheBase::GetTexture(u32 hash_samples, const TextureInfo& info)
{
  if (!info.IsValid() || (info.IsPaletted() && info.GetPaletteFormat() > TLUTFormat::RGB5A3))
    return nullptr;
  if (FifoCaptureFlag && !info.IsFromTmem())
  {
    // The recorder is told of this memory only once pending copies are in it, so that it does not
    // note the bytes from before them.
    WritePendingCopiesTo({info.GetData(), info.GetFullLevelSize()});
    Core::System::GetInstance().GetFifoRecorder().NoteMemoryUse(
        info.GetAddress(), info.GetFullLevelSize(), MEMORY_USE_TEXTURE);
  }

  // A copy of the whole texture answers even before it is written. All else comes from memory.
  Lookup lookup = HashTexture(hash_samples, info);
  if (Entry entry = FindCopy(info, lookup))
    return entry;
  // Writing the copies may have changed the bytes just hashed. With the old hash the searches
  // below would miss the right entry or find a stale one.
  if (WritePendingCopiesTo({info.GetData(), info.GetFullLevelSize()}))
    lookup = HashTexture(hash_samples, info);

  std::optional<AddressIndex::iterator> oldest;
  if (Entry entry = FindByAddress(info, lookup, oldest))
    return entry;
  if (Entry entry = FindByHash(info, lookup))
    return entry;

  // Or a film, with a new picture at one address in every frame, would fill the cache.
  if (oldest)
    InvalidateEntry(*oldest);

  std::string name = AnnounceCreation(info);
  const Entry entry = CreateEntryFromMemory(info, lookup);
  if (entry)
    entry->texture_name = std::move(name);
  return entry;
}

TextureCacheBase::Lookup TextureCacheBase::HashTexture(u32 hash_samples,
                                                       const TextureInfo& info) const
{
  const u32 size = info.GetTextureSize();
  const u32 palette_size = info.GetPaletteSize().value_or(0);

  Lookup lookup;
  lookup.base_hash = Common::SampledHash64(info.GetData(), size, hash_samples);
  if (info.IsPaletted())
    lookup.palette_hash = Common::SampledHash64(info.GetPalette(), palette_size, hash_samples);
  // So that two contents that change places give another hash.
  constexpr u64 FACTOR = 397;
  // With hashes 2 and 3 this gives 2 * 397 ^ 3 = 793, and with the two exchanged 3 * 397 ^ 2 =
  // 1189. A plain XOR would give 1 both times. Overflow just wraps.
  lookup.full_hash = lookup.base_hash * FACTOR ^ lookup.palette_hash;
  if (info.IsSplitBetweenBanks())
  {
    // The second bank holds half of the texture, and a change there alone must also give another
    // hash.
    lookup.full_hash = lookup.full_hash * FACTOR ^
                       Common::SampledHash64(info.GetTmemOddData(), size / 2, hash_samples);
  }
  lookup.next_level_is_copy = IsNextLevelCopy(info);
  // A copy may change that level alone.
  if (lookup.next_level_is_copy)
  {
    lookup.full_hash =
        lookup.full_hash * FACTOR ^
        Common::SampledHash64(info.GetData() + size, info.GetFullLevelSize() - size, hash_samples);
  }

  // Each sample covers eight bytes, so 128 samples cover 1024 bytes and a larger texture or
  // palette is hashed only in part. Zero samples stands for hashing everything. The product is
  // taken in 64 bits so that it can't overflow.
  lookup.hash_suffices = hash_samples == 0 || std::max(size, palette_size) <= u64(hash_samples) * 8;
  return lookup;
}

bool TextureCacheBase::IsNextLevelCopy(const TextureInfo& info) const
{
  if (info.GetLevelCount() == 1)
    return false;
  const TextureInfo::MipLevel level = *info.GetMipLevels();
  // The second level starts right behind the base level, so a copy that supplies it is indexed
  // under exactly this address.
  const auto [first, last] =
      m_entries_by_address.equal_range(info.GetAddress() + info.GetTextureSize());
  return std::any_of(first, last,
                     [&](const auto& element)
                     {
                       const TCacheEntry& entry = *element.second;
                       return entry.efb_copy &&
                              entry.HasNativeSize(level.raw_width, level.raw_height);
                     });
}

TextureCacheBase::Entry TextureCacheBase::FindCopy(const TextureInfo& info, const Lookup& lookup)
{
  // A copy of the base level would lack the picture that another copy has put into the next level.
  if (lookup.next_level_is_copy)
    return nullptr;
  const auto [first, last] = m_entries_by_address.equal_range(info.GetAddress());
  for (const auto& [address, entry] : std::ranges::subrange(first, last))
  {
    // A copy's hash covers its own bytes, so it is compared with the base hash and not with the
    // one that mixes in the palette. The flag accepts a copy whose memory doesn't match.
    if (!IsCopyOfWholeTexture(*entry, info) ||
        (entry->hash != lookup.base_hash && !FifoBrokenEFBCopiesFlag))
    {
      continue;
    }
    entry->frame_count = 0;
    return ConvertCopy(entry, info, lookup);
  }
  return nullptr;
}

// Besides the match, this reports in `oldest` the replaceable entry with the lowest frame_count,
// for GetTexture to drop if nothing is found. It is set only from entries passed before a match.
TextureCacheBase::Entry TextureCacheBase::FindByAddress(
    const TextureInfo& info, const Lookup& lookup, std::optional<AddressIndex::iterator>& oldest)
{
  auto [position, last] = m_entries_by_address.equal_range(info.GetAddress());
  for (; position != last; ++position)
  {
    const Entry entry = position->second;
    if (!entry->IsCopy() && entry->hash == lookup.full_hash && HasShapeOf(*entry, info))
    {
      // Null comes back only for a locked entry, before any copy has been dropped from the index,
      // so the walk and `oldest` remain valid when the loop goes on.
      if (Entry prepared = PrepareForSampling(entry, info, lookup))
        return prepared;
    }
    if (IsReplaceable(*entry, info, lookup.base_hash) &&
        (!oldest || entry->frame_count < (*oldest)->second->frame_count))
    {
      oldest = position;
    }
  }
  return nullptr;
}

TextureCacheBase::Entry TextureCacheBase::FindByHash(const TextureInfo& info, const Lookup& lookup)
{
  if (!lookup.hash_suffices)
    return nullptr;

  const auto [first, last] = m_entries_by_hash.equal_range(lookup.full_hash);
  for (const auto& [hash, entry] : std::ranges::subrange(first, last))
  {
    // The hash says nothing of size or format: the same bytes can be read as textures of different
    // shapes.
    if (!HasShapeOf(*entry, info))
      continue;
    if (Entry prepared = PrepareForSampling(entry, info, lookup))
      return prepared;
  }
  return nullptr;
}

TextureCacheBase::Entry TextureCacheBase::PrepareForSampling(const Entry& entry,
                                                             const TextureInfo& info,
                                                             const Lookup& lookup)
{
  Entry updated = ApplyPartialTextureUpdates(entry, info, lookup);
  if (updated)
    updated->texture->FinishRendering();
  return updated;
}

SamplerState TextureCacheBase::DeriveSamplerState(u32 unit, float custom_scale, bool custom_texture,
                                                  bool arbitrary_mipmaps)
{
  const VideoSettings& settings = g_active_video_settings;
  const TexMode0 mode = bpmem.Texture(unit).mode0;
  const bool is_mipmapped = mode.mip_mode != MipMode::None;

  SamplerState state = SamplerState::GenerateFromBP(bpmem, unit);
  const auto set_linear = [&](bool linear)
  {
    state.min_linear = linear;
    state.mag_linear = linear;
    // A texture without mipmaps never gets a linear filter between levels, even when linear
    // filtering is forced.
    state.mip_linear = linear && is_mipmapped;
  };
  if (settings.force_texture_filtering == TextureFilteringMode::Nearest)
    set_linear(false);
  else if (settings.force_texture_filtering == TextureFilteringMode::Linear)
    set_linear(true);

  // A replacement may have more levels than the guest knows of.
  if (custom_texture)
    state.max_lod = 255;

  // Anisotropy needs linear filters, so a texture that is meant to look blocky goes without.
  if (settings.max_anisotropy != -1 && (mode.min_linear || mode.mag_linear))
    state.anisotropy = settings.max_anisotropy & 0xF;
  if (state.anisotropy != 0)
    set_linear(true);

  // Levels that show different things must take over at the distances that the game has meant.
  if (arbitrary_mipmaps && is_mipmapped)
  {
    const float levels = std::log2(float(g_framebuffer_manager->GetEFBScale()) / custom_scale);
    // The bias counts in 1/256 of a level. At four times the native resolution and a custom scale
    // of 1, log2(4) = 2 levels add 512, which undoes the shift to sharper levels that more pixels
    // bring. The clamp keeps it within 16 signed bits.
    state.lod_bias = std::clamp(state.lod_bias + s32(levels * 256), -0x8000, 0x7FFF);
    // Anisotropic filtering would pick sharper levels again and so move the distances just
    // restored.
    state.anisotropy = 0;
  }
  return state;
}

void TextureCacheBase::BindTextures(std::bitset<8> used_units, const SamplerStates& samplers)
{
  PixelShaderManager& pixel_shader = Core::System::GetInstance().GetPixelShaderManager();
  for (u32 unit = 0; unit < m_bound_entries.size(); ++unit)
  {
    const TCacheEntry* const entry = m_bound_entries[unit].get();
    if (!used_units[unit] || !entry)
      continue;
    g_gfx->SetTexture(unit, entry->texture.get());
    // The shader gets the guest's size, not that of a scaled or replaced texture, because the
    // game's coordinates are meant for the former.
    pixel_shader.SetTextureSize(unit, entry->native_width, entry->native_height);
    g_gfx->SetSamplerState(unit, samplers[unit]);
    pixel_shader.SetTextureModes(unit, samplers[unit].word0, samplers[unit].word1);
  }
  TextureMemoryState::FinalizeBinds(used_units);
}
