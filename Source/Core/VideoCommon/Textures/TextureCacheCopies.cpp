// The texture cache's side of an EFB copy: its entry, and its way to guest memory.
#include <algorithm>
#include <functional>
#include <utility>

#include "Common/Log.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/Textures/EFBCopy.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using Rectangle = Common::Rectangle<int>;

/// In a texel of the encoding texture.
constexpr u32 ENCODED_BYTES = 4;

/// Each holds a staging texture of 10 MB.
constexpr std::size_t MAX_PENDING_COPIES = 8;

// The encoder packs four bytes of guest memory into a texel, one row for each row in memory: 1280
// bytes per row make a width of 320.
Rectangle GetEncodedRect(const GuestRows& rows)
{
  return {0, 0, int(rows.bytes_per_row / ENCODED_BYTES), int(rows.count)};
}

/// Puts into a copy what the guest has written over it while it was pending. A byte that was
/// written without being changed looks untouched, so what lies between two changes counts as
/// written when they are less than a cache line apart.
void KeepLaterWrites(std::vector<u8>& copy, const std::vector<u8>& before,
                     const std::vector<u8>& after)
{
  // The three buffers must have the same size. With changes at bytes 10 and 40, which are 30
  // apart, bytes 11 to 40 are all taken from `after`. With changes at 10 and 42 only those two
  // are.
  constexpr s64 CACHE_LINE = 32;
  // Far enough back that a change in byte 0 doesn't count as following another one, which would
  // make `first` negative.
  s64 last_change = -CACHE_LINE;
  for (s64 i = 0; i < s64(copy.size()); ++i)
  {
    if (before[i] == after[i])
      continue;
    const s64 first = i - last_change < CACHE_LINE ? last_change + 1 : i;
    // The end is formed from the address of the last byte, since `after[i + 1]` would be out of
    // range at the end of the buffer.
    std::copy(&after[first], &after[i] + 1, &copy[first]);
    last_change = i;
  }
}

/// What a copy shows. At half size a last odd pixel has a neighbour beyond it.
Rectangle GetShownRect(const EFBCopy& copy)
{
  // Other than the source itself, this is always an even number of pixels at half size: a native
  // width of 3 reads 6 pixels, even if the source has only 5.
  Rectangle rect = copy.source;
  if (copy.scale_by_half)
  {
    rect.right = rect.left + 2 * int(copy.native_width);
    rect.bottom = rect.top + 2 * int(copy.native_height);
  }
  return rect;
}

/// With the pixels beyond it that fill up its last blocks in memory.
Rectangle GetEncodedSource(const EFBCopy& copy)
{
  // With blocks 8 texels wide, a copy of 20 texels takes 3 blocks and so 24 texels, which at half
  // size are 48 pixels of the EFB.
  const int step = copy.scale_by_half ? 2 : 1;
  const u32 width = GetBlocksPerRow(copy.texture_format, copy.native_width) *
                    GetBlockWidthInTexels(copy.texture_format);
  const u32 height = copy.destination.count * GetBlockHeightInTexels(copy.texture_format);
  return {copy.source.left, copy.source.top, copy.source.left + step * int(width),
          copy.source.top + step * int(height)};
}

/// The part of the host's EFB that a copy reads.
struct CopySource
{
  // Pokes must have been flushed before this, since the constructor resolves the EFB and later
  // ones would be missing from the texture.
  explicit CopySource(const EFBCopy& copy)
  {
    FramebufferManager& efb = *g_framebuffer_manager;
    const auto to_host = [&](const Rectangle& rect)
    {
      return g_gfx->ConvertFramebufferRectangle(efb.ScaleEFBRectangle(rect),
                                                efb.GetEFBFramebuffer());
    };
    const Rectangle shown = GetShownRect(copy), rect = to_host(shown);
    // Coordinates are relative to the whole EFB on the host, not to the part that gets resolved.
    const float efb_width = float(efb.GetEFBWidth()), efb_height = float(efb.GetEFBHeight());
    offset = {float(rect.left) / efb_width, float(rect.top) / efb_height};
    size = {float(rect.GetWidth()) / efb_width, float(rect.GetHeight()) / efb_height};
    // Depths are not averaged, and at half size a texel's centre is where four of them meet.
    if (copy.params.depth && copy.scale_by_half)
    {
      // Half a pixel to the right and down puts the sample inside one pixel instead of on the
      // corner of four. With a lower left origin, down is the negative direction.
      offset[0] += 0.5f / efb_width;
      offset[1] += (g_backend_info.uses_lower_left_origin ? -0.5f : 0.5f) / efb_height;
    }

    // Without its clamp a filter reaches past an edge, so those rows must be resolved too.
    const bool is_filtered = copy.filter.NeedsAdjacentRows() || copy.y_scale != 1;
    Rectangle encoded = GetEncodedSource(copy);
    // Ends the clamp at the last row shown. Otherwise the filter would mix rows from the padding
    // into the picture's edge.
    if (is_filtered)
      encoded.bottom = shown.bottom;
    // An edge that isn't clamped lets the filter read on to the end of the EFB, so the reach goes
    // up to row 0 or down to `EFB_HEIGHT`.
    const Rectangle reach =
        to_host({encoded.left, copy.clamp_top ? encoded.top : 0, encoded.right,
                 copy.clamp_bottom ? encoded.bottom : std::max(encoded.bottom, int(EFB_HEIGHT))});
    // Half a row inside the edges: a reach from 0 to 528 in an EFB 528 rows high gives 0.5 / 528
    // and 527.5 / 528.
    clamp = {(float(reach.top) + 0.5f) / efb_height, (float(reach.bottom) - 0.5f) / efb_height};

    // Without a filter only the pixels that are encoded are read, which keeps the resolve small.
    const Rectangle resolved = is_filtered ? reach : to_host(encoded);
    texture = copy.params.depth ? efb.ResolveEFBDepthTexture(resolved)
                                : efb.ResolveEFBColorTexture(resolved);
  }

  AbstractTexture* texture;
  // Normalised, with the API's own origin.
  float2 offset, size;
  float2 clamp;  // the centres of the first and the last row that may be read
};

// To be called between `BeginUtilityDrawing` and `EndUtilityDrawing`. The source may just have
// been rendered to by a resolve, so it is finished before it is sampled.
template <typename Uniforms>
void DrawCopy(AbstractFramebuffer& target, const Rectangle& rect, const AbstractPipeline* pipeline,
              const Uniforms& uniforms, AbstractTexture& source, bool linear_filter)
{
  source.FinishRendering();
  g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
  g_gfx->SetAndDiscardFramebuffer(&target);
  g_gfx->DrawTexturePass(
      rect, pipeline, &source,
      linear_filter ? RenderState::GetLinearSamplerState() : RenderState::GetPointSamplerState());
}
}  // namespace

// The order matters. Encoding comes first, so that a copy that fails drops no entries for its
// sake. Room is made before the new entry is added, or the entry would be found as a copy covered
// by itself and dropped. The entry is drawn before older copies take their part from it.
TextureCacheBase::Entry TextureCacheBase::TakeEFBCopy(const EFBCopy& copy)
{
  StagingTexture staging = EncodeCopy(copy);
  if (!staging)
    return nullptr;
  const GuestRows& rows = copy.destination;
  const std::vector<Entry> older_copies = MakeRoomForCopy(rows);

  // A renderer that runs no shaders samples guest memory itself. And of rows that overlap, memory
  // doesn't keep the picture.
  const bool is_kept =
      g_gfx->SupportsUtilityDrawing() && (rows.count == 1 || rows.stride >= rows.bytes_per_row);
  const Entry entry = is_kept ? CreateCopyEntry(copy) : nullptr;
  if (entry)
    CopyEFBToTexture(*entry, copy);
  // Older copies that are covered in part stay alive only if they can show the new one as well.
  // Without an entry there is nothing to paste, so all of them go.
  for (const Entry& older : older_copies)
  {
    if (!entry || !UpdateCopy(*older, *entry))
      InvalidateEntry(FindPosition(*older));
  }
  if (!entry)
  {
    // There is no entry to carry the pending copy, so it can't be deferred.
    WriteEFBCopyToMemory(rows, std::move(staging));
    return nullptr;
  }

  entry->pending_copy = std::move(staging);
  // `memory_before_copy` stays empty here, by which `FlushEFBCopy` knows that the guest had no
  // time to write anything. The flush also sets the hashes.
  if (!g_active_video_settings.defer_efb_copies)
  {
    FlushEFBCopy(*entry);
    return entry;
  }
  // Taken to find out at the flush what the guest has written in the meantime.
  entry->memory_before_copy = rows.Read();
  // The hash is that of memory as it is before the copy arrives there. While the copy is pending,
  // the entry thus matches for as long as the guest leaves that memory alone; the flush replaces
  // the hash.
  entry->SetHashes(entry->ComputeHash());
  m_pending_efb_copies.push_back(entry);
  return entry;
}

TextureCacheBase::StagingTexture TextureCacheBase::TakeStagingTexture()
{
  // The GPU has most likely finished the oldest.
  if (m_pending_efb_copies.size() == MAX_PENDING_COPIES)
  {
    // Holding the entry keeps it alive through the flush, which may drop it from the cache. The
    // flush also returns a staging texture to the free list, so the code below finds one there.
    const Entry oldest = m_pending_efb_copies.front();
    m_pending_efb_copies.erase(m_pending_efb_copies.begin());
    FlushEFBCopy(*oldest);
  }

  if (m_free_staging_textures.empty())
  {
    // All have the size of the encoding texture, so that any of them can serve any copy.
    return g_gfx->CreateStagingTexture(StagingTextureType::Readback,
                                       m_efb_encoding_texture->GetConfig());
  }
  StagingTexture staging = std::move(m_free_staging_textures.back().texture);
  m_free_staging_textures.pop_back();
  return staging;
}

// On failure the staging texture goes back to the free list, and the null result makes
// `TakeEFBCopy` give up the whole copy.
TextureCacheBase::StagingTexture TextureCacheBase::EncodeCopy(const EFBCopy& copy)
{
  StagingTexture staging = TakeStagingTexture();
  if (!staging)
    LogWarning(LogType::Video, "Skipping EFB copy due to missing staging texture.");
  else if (CopyEFBToRAM(*staging, copy))
    return staging;
  else
    ReleaseStagingTexture(std::move(staging));
  return nullptr;
}

// A copy that the new one covers completely is dropped, even when still pending, since all its
// bytes would be overwritten. Partly covered ones are returned, because they can be updated only
// once the new entry exists. Textures that are not copies stay, but are marked.
std::vector<TextureCacheBase::Entry> TextureCacheBase::MakeRoomForCopy(const GuestRows& rows)
{
  // Memory must hold them in their order.
  const auto is_partly_covered = [&](const Entry& copy)
  { return rows.Overlaps(copy->GetRows()) && !rows.Contains(copy->GetRows()); };
  // This must also precede the reading of `memory_before_copy` for the new copy. Otherwise the
  // bytes of the older copy, arriving later, would look like writes of the guest and win over the
  // new ones.
  if (std::ranges::any_of(m_pending_efb_copies, is_partly_covered))
    FlushPendingEFBCopies();

  std::vector<Entry> older_copies;
  // Looked up after the flush, since that may remove entries and with them the positions.
  auto [position, last] = EntriesNear(rows.address, u32(rows.GetExtent()));
  while (position != last)
  {
    const Entry& entry = position->second;
    const bool is_copy = entry->IsCopy(), is_covered = rows.Overlaps(entry->GetRows());
    if (is_copy && is_covered && rows.Contains(entry->GetRows()))
    {
      // `entry` refers into the index and is dangling after this, hence the `continue`.
      position = InvalidateEntry(position);
      continue;
    }
    if (is_copy && is_covered)
    {
      older_copies.push_back(entry);
    }
    else if (is_covered)
    {
      // With the copy pasted in, it won't be what its hash stands for elsewhere.
      entry->may_have_overlapping_copies = true;
      // It remains in the index by address, so a lookup there can still find it.
      RemoveFromHashIndex(*entry);
    }
    ++position;
  }
  return older_copies;
}

// The texture has the host's scaled size, while the entry's dimensions are the guest's. The hashes
// are still unset: `TakeEFBCopy` sets them for a deferred copy, and `FlushEFBCopy` for one written
// at once.
TextureCacheBase::Entry TextureCacheBase::CreateCopyEntry(const EFBCopy& copy)
{
  const Entry entry = AllocateEntry({.width = copy.scaled_width,
                                     .height = copy.scaled_height,
                                     .layers = g_framebuffer_manager->GetEFBLayers(),
                                     .flags = AbstractTextureFlag_RenderTarget});
  if (!entry)
    return nullptr;

  entry->addr = copy.destination.address;
  // From the first byte to the end of the last row, so gaps between rows are included.
  // `memory_stride` is needed to tell rows and gaps apart.
  entry->size_in_bytes = u32(copy.destination.GetExtent());
  entry->format = copy.texture_format;
  entry->SetDimensions(copy.native_width, copy.native_height, 1);
  entry->memory_stride = copy.destination.stride;
  entry->xfb_copy = copy.texture_format == TextureFormat::XFB;
  entry->efb_copy = !entry->xfb_copy;
  entry->may_have_overlapping_copies = false;
  NameCopy(*entry);
  AddEntry(entry);
  return entry;
}

bool TextureCacheBase::CopyEFBToRAM(AbstractStagingTexture& staging, const EFBCopy& copy)
{
  // Pixels that the CPU has poked must be in the EFB before it is resolved.
  g_framebuffer_manager->FlushEFBPokes();
  const AbstractPipeline* const pipeline = g_shader_cache->GetEFBCopyToRAMPipeline(copy.params);
  if (!pipeline)
  {
    LogWarning(LogType::Video, "Skipping EFB copy to RAM due to missing pipeline.");
    return false;
  }

  const CopySource source(copy);
  // The position is in the EFB's own pixels, with the step between texels as its last value,
  // unlike the normalised rectangle that `CopyEFBToTexture` passes.
  const EfbCopyToRamUniforms uniforms{
      .position = {copy.source.left, copy.source.top, s32(copy.native_width),
                   copy.scale_by_half ? 2 : 1},
      .y_scale = copy.y_scale,
      .gamma_rcp = 1 / copy.gamma,
      .clamp_tb = source.clamp,
      .filter_coefficients = copy.filter,
  };
  const Rectangle rect = GetEncodedRect(copy.destination);
  g_gfx->BeginUtilityDrawing();
  DrawCopy(*m_efb_encoding_framebuffer, rect, pipeline, uniforms, *source.texture,
           copy.linear_filter);
  // The texels are read only in `FlushEFBCopy` or `WriteEFBCopyToMemory`. The encoding texture is
  // free for the next copy after this, as each pending one has its own staging texture.
  staging.CopyFromTexture(m_efb_encoding_texture.get(), rect, 0, 0, rect);
  g_gfx->EndUtilityDrawing();
  g_vertex_manager->OnEFBCopyToMemory();
  return true;
}

void TextureCacheBase::CopyEFBToTexture(TCacheEntry& entry, const EFBCopy& copy)
{
  g_framebuffer_manager->FlushEFBPokes();
  const AbstractPipeline* const pipeline = g_shader_cache->GetEFBCopyToVRAMPipeline(
      GetEfbCopyToVramShaderUid(copy.params.copy_format, copy.params.depth, copy.params.yuv,
                                copy.scale_by_half, 1 / copy.gamma, copy.filter));
  if (!pipeline)
  {
    LogWarning(LogType::Video, "Skipping EFB copy to VRAM due to missing pipeline.");
    return;
  }

  const CopySource source(copy);
  // The filter steps by one row of the host's EFB when copies are scaled, and by one of the
  // guest's otherwise, which at a higher resolution spans several host rows.
  const u32 rows =
      g_active_video_settings.efb_scaled_copy ? g_framebuffer_manager->GetEFBHeight() : EFB_HEIGHT;
  const EfbCopyToVramUniforms uniforms{
      .src_offset = source.offset,
      .src_size = source.size,
      .filter_coefficients = copy.filter,
      .gamma_rcp = 1 / copy.gamma,
      .clamp_tb = source.clamp,
      .pixel_height = 1 / float(rows),
  };
  g_gfx->BeginUtilityDrawing();
  DrawCopy(*entry.framebuffer, entry.framebuffer->GetRect(), pipeline, uniforms, *source.texture,
           copy.linear_filter);
  g_gfx->EndUtilityDrawing();
  // `UpdateCopy` may read the texture right after this.
  entry.texture->FinishRendering();
}

bool TextureCacheBase::WritePendingCopiesTo(std::span<const u8> memory)
{
  const auto lies_in_memory = [&](const Entry& copy)
  {
    const GuestRows rows = copy->GetRows();
    const u8* const begin = rows.Find();
    // Two ranges overlap when each begins before the other ends; ranges that merely touch don't.
    // `std::less` is used because the pointers may belong to different blocks of memory, where a
    // plain `<` has no specified result.
    return std::less()(begin, memory.data() + memory.size()) &&
           std::less()(memory.data(), begin + rows.GetExtent());
  };
  if (std::ranges::none_of(m_pending_efb_copies, lies_in_memory))
    return false;
  // All are written, not just those that overlap, which keeps them in the order they were taken.
  FlushPendingEFBCopies();
  return true;
}

void TextureCacheBase::FlushPendingEFBCopies()
{
  // The list is emptied first, and the loop runs over a temporary that keeps the entries alive
  // while `FlushEFBCopy` may be dropping them from the cache.
  for (const Entry& entry : std::exchange(m_pending_efb_copies, {}))
    FlushEFBCopy(*entry);
}

// Sorts the entries that show this copy into those that will match memory afterwards and those
// that the guest has written over. The first get new hashes, the others are dropped. The caller
// must hold the entry, since it may be among the latter.
void TextureCacheBase::FlushEFBCopy(TCacheEntry& entry)
{
  const GuestRows rows = entry.GetRows();
  StagingTexture staging = std::move(entry.pending_copy);
  const std::vector<u8> before = std::exchange(entry.memory_before_copy, {});
  // For a copy that wasn't deferred both are empty and so equal, which leads to the direct write.
  const std::vector<u8> after = before.empty() ? before : rows.Read();

  // Older copies may show this one too.
  std::vector<TCacheEntry*> true_copies, overwritten;
  (before == after ? true_copies : overwritten).push_back(&entry);
  for (TCacheEntry* const older : entry.references)
  {
    // Compared before anything is written: the write changes the memory that is hashed here, and
    // then each of them would seem to be overwritten.
    if (older->IsCopy())
      (older->hash == older->ComputeHash() ? true_copies : overwritten).push_back(older);
  }

  if (before == after)
  {
    WriteEFBCopyToMemory(rows, std::move(staging));
  }
  else
  {
    // Rows are packed without gaps here, hence `bytes_per_row` as the stride instead of that of
    // guest memory.
    std::vector<u8> merged = after;
    staging->ReadTexels(GetEncodedRect(rows), merged.data(), rows.bytes_per_row);
    ReleaseStagingTexture(std::move(staging));
    // If a byte was 5 before, is 9 now and the copy has 7, it stays 9. If it is still 5, it
    // becomes 7, unless it lies between two close changes.
    KeepLaterWrites(merged, before, after);
    rows.Write(merged);
  }

  // Only now does memory hold the copy, so a hash taken earlier would not match at the next
  // lookup.
  for (TCacheEntry* const copy : true_copies)
    copy->SetHashes(copy->ComputeHash());
  // Their textures lack what the guest has written, so the next use has to start from memory.
  for (TCacheEntry* const copy : overwritten)
    InvalidateEntry(FindPosition(*copy));
}

// Writes with the guest's stride straight into its memory, so gaps between rows keep their bytes.
// When the address leads to no memory nothing is written, but the staging texture is still
// recycled.
void TextureCacheBase::WriteEFBCopyToMemory(const GuestRows& destination, StagingTexture staging)
{
  if (u8* const memory = destination.Find())
    staging->ReadTexels(GetEncodedRect(destination), memory, destination.stride);
  ReleaseStagingTexture(std::move(staging));
}

// It goes to the back, where `TakeStagingTexture` takes from, so surplus ones stay unused at the
// front. The frame count is left at 0, which stands for the running frame.
void TextureCacheBase::ReleaseStagingTexture(StagingTexture staging)
{
  m_free_staging_textures.push_back({std::move(staging)});
}
