/*
 * Copies uniform data into a stream buffer and binds the copied ranges. Both uploads follow the
 * same path: round the sizes up, map that much, copy, unmap, and then bind at the offset which Map
 * returned. The emulated GPU's blocks each get a range of their own, while utility constants are
 * one range seen through four bindings.
 */
#include "VideoBackends/OGL/Shaders/UniformStream.h"

#include <algorithm>
#include <cstring>

#include "Common/Align.h"
#include "Common/GL/GLHelpers.h"
#include "VideoCommon/Draw/ConstantBlocks.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace OGL
{
constexpr u32 UNIFORM_BUFFER_SIZE = 0x4000000;

// The alignment is kept at 1 or more, since nothing can be rounded to a multiple of 0.
UniformStream::UniformStream()
    : m_alignment(std::max(GLHelpers::GetInteger(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT), 1)),
      m_buffer(StreamBuffer::Create(GL_UNIFORM_BUFFER, UNIFORM_BUFFER_SIZE))
{
}

u32 UniformStream::RoundUp(std::size_t size) const
{
  return Common::AlignUp(u32(size), m_alignment);
}

void UniformStream::UploadShaderConstants()
{
  const VideoCommon::ConstantBlocks blocks = VideoCommon::GetConstantBlocks();
  if (!blocks.IsAnyDirty())
    return;

  struct Range
  {
    UniformBinding binding;
    const VideoCommon::ConstantBlock& block;
    u32 offset = 0;
  } ranges[] = {
      {PIXEL_BINDING, blocks.pixel},
      {VERTEX_BINDING, blocks.vertex},
      {CUSTOM_BINDING, blocks.custom_pixel},
      {GEOMETRY_BINDING, blocks.geometry},
  };
  u32 total = 0;
  for (Range& range : ranges)
  {
    // With an alignment of 256, sizes of 100 and 300 get the offsets 0 and 256, and the total is
    // then 256 + 512 = 768.
    range.offset = total;
    total += RoundUp(range.block.size);
  }

  const auto [pointer, start] = m_buffer->Map(total);
  for (const auto& [binding, block, offset] : ranges)
    std::copy_n(static_cast<const u8*>(block.data), block.size, pointer + offset);
  m_buffer->Unmap(total);
  for (const auto& [binding, block, offset] : ranges)
  {
    // GL refuses to bind an empty range, so an empty block keeps its old binding but still counts
    // as clean.
    if (block.size != 0)
      glBindBufferRange(GL_UNIFORM_BUFFER, binding, m_buffer->GetGLName(), start + offset,
                        block.size);
    block.dirty = false;
  }
  g_video_statistics.uniform_bytes_streamed += total;
}

void UniformStream::UploadUtilityConstants(const void* data, u32 size)
{
  if (size == 0)
    return;
  const u32 total = RoundUp(size);
  const auto [pointer, start] = m_buffer->Map(total);
  std::memcpy(pointer, data, size);
  m_buffer->Unmap(total);
  for (const GLuint binding : {PIXEL_BINDING, VERTEX_BINDING, CUSTOM_BINDING, GEOMETRY_BINDING})
    glBindBufferRange(GL_UNIFORM_BUFFER, binding, m_buffer->GetGLName(), start, total);
  g_video_statistics.uniform_bytes_streamed += size;
}
}  // namespace OGL
