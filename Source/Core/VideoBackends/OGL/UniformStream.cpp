/*
 * Copies the constants of the shader stages into one large ring buffer and binds the copied ranges
 * to the uniform binding points. An upload works out its size first, maps the ring once, writes,
 * unmaps, and then binds at the offset that the mapping gave. Sizes are rounded up before they are
 * mapped, which keeps the following start on the alignment that `glBindBufferRange` demands.
 */
#include "VideoBackends/OGL/UniformStream.h"

#include <algorithm>
#include <cstring>

#include "Common/GL/GLHelpers.h"
#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace OGL
{
constexpr u32 UNIFORM_BUFFER_SIZE = 0x4000000;

UniformStream::UniformStream()
    : m_alignment(std::max(GLHelpers::GetInteger(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT), 1)),
      m_buffer(StreamBuffer::Create(GL_UNIFORM_BUFFER, UNIFORM_BUFFER_SIZE))
{
}

u32 UniformStream::RoundUp(std::size_t size) const
{
  // Divides instead of masking, so the alignment needn't be a power of two. With 256, a size of
  // 300 gives 555 / 256 * 256 = 512, and 0 stays 0.
  return (u32(size) + m_alignment - 1) / m_alignment * m_alignment;
}

void UniformStream::UploadShaderConstants()
{
  const Core::System& system = Core::System::GetInstance();
  PixelShaderManager& pixel = system.GetPixelShaderManager();
  VertexShaderManager& vertex = system.GetVertexShaderManager();
  GeometryShaderManager& geometry = system.GetGeometryShaderManager();
  if (!pixel.dirty && !vertex.dirty && !geometry.dirty && !pixel.custom_constants_dirty)
    return;

  struct Block
  {
    UniformBinding binding;
    const void* data;
    std::size_t size;
    u32 offset = 0;
  } blocks[] = {
      {PIXEL_BINDING, &pixel.constants, sizeof(pixel.constants)},
      {VERTEX_BINDING, &vertex.constants, sizeof(vertex.constants)},
      {CUSTOM_BINDING, pixel.custom_constants.data(), pixel.custom_constants.size()},
      {GEOMETRY_BINDING, &geometry.constants, sizeof(geometry.constants)},
  };
  // One dirty block is enough to send all four again, as they share a single mapping.
  u32 total = 0;
  for (Block& block : blocks)
  {
    block.offset = total;
    total += RoundUp(block.size);
  }

  const auto [pointer, start] = m_buffer->Map(total);
  for (const Block& block : blocks)
    std::copy_n(static_cast<const u8*>(block.data), block.size, pointer + block.offset);
  m_buffer->Unmap(total);
  for (const Block& block : blocks)
  {
    // GL rejects a range of size 0, which the custom block has when it is empty.
    if (block.size != 0)
      glBindBufferRange(GL_UNIFORM_BUFFER, block.binding, m_buffer->GetGLName(),
                        start + block.offset, block.size);
  }

  pixel.dirty = vertex.dirty = geometry.dirty = pixel.custom_constants_dirty = false;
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
  // A utility shader finds the same data at whichever of these binding points it reads.
  for (const GLuint binding : {PIXEL_BINDING, VERTEX_BINDING, CUSTOM_BINDING, GEOMETRY_BINDING})
    glBindBufferRange(GL_UNIFORM_BUFFER, binding, m_buffer->GetGLName(), start, total);
  g_video_statistics.uniform_bytes_streamed += size;
}
}  // namespace OGL
