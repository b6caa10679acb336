/*
 * Moves texels between the caller's buffers and staging memory that the CPU has mapped. Each read
 * or write first goes through `PrepareForAccess`, which finishes a pending copy and maps the
 * memory, then checks its bounds, and only then forms an address. The pointer, the stride and the
 * pending flag are shared with the backend, which sets them. The memory stays mapped afterwards,
 * so a run of accesses maps it once.
 */
#include "VideoCommon/Gfx/AbstractStagingTexture.h"

#include <cstring>

#include "Common/Alert.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

namespace
{
void CopyRows(u8* to, std::size_t to_stride, const u8* from, std::size_t from_stride,
              std::size_t row_size, int rows)
{
  // One block copy is right only when neither side pads its rows. Ten `RGBA8` texels take 40
  // bytes; with a stride of 256 on one side, the rows must go one at a time, or padding would be
  // copied as texels.
  if (to_stride == row_size && from_stride == row_size)
  {
    std::memcpy(to, from, row_size * rows);
    return;
  }
  for (int row = 0; row < rows; row++)
    std::memcpy(to + row * to_stride, from + row * from_stride, row_size);
}

}  // namespace

AbstractStagingTexture::AbstractStagingTexture(StagingTextureType type, const TextureConfig& config)
    : m_type(type),
      m_config(config),
      m_bytes_per_texel(AbstractTexture::GetTexelSizeForFormat(config.format))
{
}

void AbstractStagingTexture::CopyFromTexture(const AbstractTexture* src, u32 src_layer,
                                             u32 src_level)
{
  // The destination is the whole staging texture, so it matches the source only if it was made in
  // that level's size.
  CopyFromTexture(src, src->GetConfig().GetMipRect(src_level), src_layer, src_level,
                  m_config.GetRect());
}

void AbstractStagingTexture::ReadTexel(u32 x, u32 y, void* out)
{
  ASSERT(LogType::Video, m_type != StagingTextureType::Upload);
  if (PrepareForAccess() && VERIFY(LogType::Video, x < m_config.width && y < m_config.height))
    std::memcpy(out, GetTexelAddress(x, y), m_bytes_per_texel);
}

void AbstractStagingTexture::ReadTexels(const Common::Rectangle<int>& rect, void* out,
                                        std::size_t out_stride)
{
  ASSERT(LogType::Video, m_type != StagingTextureType::Upload);
  // The stride and pointer used below are valid only once mapped. A negative right or bottom edge
  // turns into a huge unsigned number and fails the check; an empty rectangle within bounds is
  // skipped without a warning.
  if (!PrepareForAccess() ||
      !VERIFY(LogType::Video, rect.left >= 0 && static_cast<u32>(rect.right) <= m_config.width &&
                                  rect.top >= 0 &&
                                  static_cast<u32>(rect.bottom) <= m_config.height) ||
      rect.IsEmpty())
  {
    return;
  }
  CopyRows(static_cast<u8*>(out), out_stride, GetTexelAddress(rect.left, rect.top), m_mapped_stride,
           std::min(rect.GetWidth() * m_bytes_per_texel, m_mapped_stride), rect.GetHeight());
}

void AbstractStagingTexture::WriteTexel(u32 x, u32 y, const void* in)
{
  ASSERT(LogType::Video, m_type != StagingTextureType::Readback);
  if (PrepareForAccess() && VERIFY(LogType::Video, x < m_config.width && y < m_config.height))
    std::memcpy(GetTexelAddress(x, y), in, m_bytes_per_texel);
}

void AbstractStagingTexture::WriteTexels(const Common::Rectangle<int>& rect, const void* in,
                                         std::size_t in_stride)
{
  ASSERT(LogType::Video, m_type != StagingTextureType::Readback);
  if (!PrepareForAccess() ||
      !VERIFY(LogType::Video, rect.left >= 0 && static_cast<u32>(rect.right) <= m_config.width &&
                                  rect.top >= 0 &&
                                  static_cast<u32>(rect.bottom) <= m_config.height) ||
      rect.IsEmpty())
  {
    return;
  }
  CopyRows(GetTexelAddress(rect.left, rect.top), m_mapped_stride, static_cast<const u8*>(in),
           in_stride, std::min(rect.GetWidth() * m_bytes_per_texel, m_mapped_stride),
           rect.GetHeight());
}

bool AbstractStagingTexture::PrepareForAccess()
{
  if (m_flush_pending)
  {
    // An old mapping is dropped before the wait, so that the pointer used next comes from a `Map`
    // made after the copy was done. The flag isn't cleared here: that is left to the backend's
    // `Flush`.
    if (IsMapped())
      Unmap();
    Flush();
  }
  return IsMapped() || Map();
}

u8* AbstractStagingTexture::GetTexelAddress(u32 x, u32 y) const
{
  // With `RGBA8` and a stride of 256, texel (3, 2) lies at 2 * 256 + 3 * 4 = 524 bytes.
  return m_mapped_pointer + y * m_mapped_stride + x * m_bytes_per_texel;
}
