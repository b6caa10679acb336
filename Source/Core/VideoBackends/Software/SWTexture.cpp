/*
 * Keeps texels in byte vectors and moves them as rows. Uploads and copies between textures and
 * staging textures all end in CopyRows, which checks both sides before it touches a byte. A Place
 * turns a rectangle in one level into such rows, so the rest of the code need not reckon offsets.
 * Staging textures have one level and mark a flush as pending after each copy.
 */
#include "VideoBackends/Software/SWTexture.h"

#include <algorithm>
#include <cstring>

#include "Common/Alert.h"

namespace SW
{
namespace
{
/// Rows of bytes.
template <typename Byte>
struct Rows
{
  bool Holds(std::size_t row_size, std::size_t count) const
  {
    // The last row needs no full stride: three rows of 8 bytes at a stride of 16 take 2 * 16 + 8 =
    // 40 bytes. A count of 0 would wrap round, so callers must rule it out.
    return start + (count - 1) * stride + row_size <= bytes.size();
  }

  std::span<Byte> bytes;
  // Bytes from the start of one row to the next, which may be more than a row holds.
  std::size_t stride;
  std::size_t start = 0;
};

void CopyRows(Rows<const u8> from, Rows<u8> to, std::size_t row_size, std::size_t count)
{
  // Empty copies leave quietly and before Holds, which cannot take a count of 0. A copy that does
  // not fit raises an alert.
  if (count == 0 || row_size == 0 ||
      !VERIFY(LogType::Video, from.Holds(row_size, count) && to.Holds(row_size, count)))
  {
    return;
  }
  for (std::size_t row = 0; row < count; ++row)
  {
    // Unlike memcpy this allows a row to overlap its target, as in a copy within one level.
    std::memmove(&to.bytes[to.start + row * to.stride], &from.bytes[from.start + row * from.stride],
                 row_size);
  }
}

/// A place in one level of a texture.
template <typename Byte>
struct Place
{
  Rows<Byte> RowsOf(std::size_t texel_size) const
  {
    const std::size_t stride = config.GetMipStride(level);
    // With a stride of 256 and texels of 4 bytes, left 3 and top 2 start at 2 * 256 + 3 * 4 = 524.
    // Where sizes have 64 bits, a negative edge becomes a huge start that Holds refuses.
    return {bytes, stride, u32(rect.top) * stride + u32(rect.left) * texel_size};
  }

  // A reference, so the config has to outlive the Place.
  const TextureConfig& config;
  std::span<Byte> bytes;
  u32 level;
  Common::Rectangle<int> rect;
};

/// As many texels as the source's rectangle has: nothing is scaled.
void CopyTextureData(const Place<const u8>& from, const Place<u8>& to)
{
  // The source's texel size serves both sides, so the formats should agree in it. Of the target's
  // rectangle only the top left corner counts.
  const std::size_t texel_size = AbstractTexture::GetTexelSizeForFormat(from.config.format);
  CopyRows(from.RowsOf(texel_size), to.RowsOf(texel_size), from.rect.GetWidth() * texel_size,
           from.rect.GetHeight());
}

Place<const u8> PlaceIn(const AbstractTexture* texture, u32 layer, u32 level,
                        const Common::Rectangle<int>& rect)
{
  // The texture must be an SWTexture, since the cast is not checked.
  return {texture->GetConfig(), static_cast<const SWTexture*>(texture)->GetData(layer, level),
          level, rect};
}
}  // namespace

SWTexture::SWTexture(const TextureConfig& config) : AbstractTexture(config), m_layers(config.layers)
{
  // At least four bytes each, because scaling and the window read texels as 32 bits: 16 x 8 texels
  // of one byte still get 512 bytes.
  const std::size_t texel_size = std::max(GetTexelSizeForFormat(config.format), 4u);
  for (std::vector<Level>& levels : m_layers)
  {
    for (u32 level = 0; level < config.levels; ++level)
    {
      const Common::Rectangle<int> rect = config.GetMipRect(level);
      levels.emplace_back(texel_size * rect.GetWidth() * rect.GetHeight());
    }
  }
}

void SWTexture::CopyRectangleFromTexture(const AbstractTexture* src,
                                         const Common::Rectangle<int>& src_rect, u32 src_layer,
                                         u32 src_level, const Common::Rectangle<int>& dst_rect,
                                         u32 dst_layer, u32 dst_level)
{
  CopyTextureData(PlaceIn(src, src_layer, src_level, src_rect),
                  {m_config, GetData(dst_layer, dst_level), dst_level, dst_rect});
}

void SWTexture::Load(u32 level, u32 width, u32 height, u32 row_length, const u8* data,
                     std::size_t data_size, u32 layer)
{
  const AbstractTextureFormat format = m_config.format;
  // Block formats are copied by rows of blocks, so with blocks 4 texels high a height of 64 makes
  // 16 rows. The source's stride comes from row_length, which lets its rows be wider than the part
  // that is copied.
  CopyRows({{data, data_size}, GetStrideForFormat(format, row_length)},
           {GetData(layer, level), m_config.GetMipStride(level)}, GetStrideForFormat(format, width),
           height / GetBlockSizeForFormat(format));
}

// The base class is built first, and the size of m_data depends on its m_bytes_per_texel.
SWStagingTexture::SWStagingTexture(StagingTextureType type, const TextureConfig& config)
    : AbstractStagingTexture(type, config), m_data(m_bytes_per_texel * config.width * config.height)
{
  // Stays valid because m_data is not resized after this.
  m_mapped_pointer = m_data.data();
  m_mapped_stride = m_bytes_per_texel * config.width;
}

void SWStagingTexture::CopyFromTexture(const AbstractTexture* src,
                                       const Common::Rectangle<int>& src_rect, u32 src_layer,
                                       u32 src_level, const Common::Rectangle<int>& dst_rect)
{
  CopyTextureData(PlaceIn(src, src_layer, src_level, src_rect), {m_config, m_data, 0, dst_rect});
  m_flush_pending = true;
}

void SWStagingTexture::CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                                     const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                                     u32 dst_level)
{
  const std::span<u8> bytes = static_cast<SWTexture*>(dst)->GetData(dst_layer, dst_level);
  CopyTextureData({m_config, m_data, 0, src_rect}, {dst->GetConfig(), bytes, dst_level, dst_rect});
  // The bytes have already moved; the flag just keeps to the protocol that Flush ends.
  m_flush_pending = true;
}
}  // namespace SW
