/*
 * Hashes an entry's guest bytes, so that a change in memory can be noticed, and hands its host
 * texture back when the entry dies. Address, format, size and stride decide which rows are hashed,
 * so they must be set before ComputeHash is called. Entries link to each other by raw pointers
 * held on both sides, which the destructor takes out again.
 */
#include "VideoCommon/Textures/TCacheEntry.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Hash.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureGeometry.h"
#include "VideoCommon/VideoSettings.h"

TCacheEntry::TCacheEntry(std::unique_ptr<AbstractTexture> texture_,
                         std::unique_ptr<AbstractFramebuffer> framebuffer_)
    : texture(std::move(texture_)), framebuffer(std::move(framebuffer_))
{
}

TCacheEntry::~TCacheEntry()
{
  // The sets own nothing, so a link left behind in the other entry would dangle.
  for (TCacheEntry* other : references)
    other->references.erase(this);

  ASSERT_MSG(LogType::Video, g_texture_cache,
             "Texture cache destroyed before TCacheEntry was destroyed");
  if (g_texture_cache)
    g_texture_cache->ReleaseToPool(*this);
}

u32 TCacheEntry::BytesPerRow() const
{
  return GetBlocksPerRow(format, native_width) * GetBytesPerBlock(format);
}

u32 TCacheEntry::RowsOfBlocks() const
{
  return GetRowsOfBlocks(format, native_height);
}

void TCacheEntry::SetDimensions(u32 width, u32 height, u32 levels)
{
  // The stride is replaced too, so one that differs must be set after this call.
  native_width = width;
  native_height = height;
  native_levels = levels;
  memory_stride = width;
}

u64 TCacheEntry::ComputeHash() const
{
  const GuestRows rows = GetRows();
  const u8* const data = rows.Find();
  if (!data)
    return 0;

  const u32 samples =
      force_full_hash ? 0 : g_active_video_settings.safe_texture_cache_color_samples;
  if (rows.stride == rows.bytes_per_row)
    return Common::SampledHash64(data, rows.GetExtent(), samples);

  // The gaps between the rows belong to something else.
  const u32 samples_per_row = samples == 0 ? 0 : std::max(samples / rows.count, 4u);
  // Chained from row to row, so that their order counts. With 128 samples over 64 rows each would
  // get 2, which is raised to 4.
  u64 result = size_in_bytes;
  for (std::size_t row = 0; row < rows.count; ++row)
  {
    result = (result * 397) ^
             Common::SampledHash64(data + row * rows.stride, rows.bytes_per_row, samples_per_row);
  }
  return result;
}

void TCacheEntry::CreateReference(TCacheEntry& other)
{
  references.insert(&other);
  other.references.insert(this);
}
