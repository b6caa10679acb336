/*
 * Streams vertices, indices and texel data to the GPU through large GL buffers, and hands
 * constants on to ProgramShaderCache. A batch begins in ResetBuffer, which maps room for the
 * largest batch, and ends in CommitBuffer, which turns the buffer positions into base indices and
 * unmaps with the sizes really used. Texel data is aligned, mapped, copied and unmapped within a
 * single call, and shaders find it by an element offset. Initialize has to succeed first, since it
 * creates the buffers.
 */
#include "VideoBackends/OGL/OGLVertexManager.h"

#include <algorithm>
#include <cstring>

#include "Common/Align.h"
#include "Common/GL/GLHelpers.h"
#include "VideoBackends/OGL/OGLGfx.h"
#include "VideoBackends/OGL/OGLNativeVertexFormat.h"
#include "VideoBackends/OGL/OGLTexture.h"
#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace OGL
{
namespace
{
constexpr u32 VERTEX_BUFFER_SIZE = 0x3000000;
constexpr u32 INDEX_BUFFER_SIZE = 0x800000;
// Upper bound in bytes, for drivers whose own limit is larger.
constexpr u32 LARGEST_TEXEL_BUFFER_SIZE = 0x1000000;
/// Where vertex shaders that fetch for themselves find the vertices.
constexpr GLuint VERTEX_STORAGE_BINDING = 1;

// Indexed by TexelBufferFormat, so the order must follow that enum. The texels take 1, 2, 4 and 8
// bytes.
constexpr GLenum TEXEL_FORMATS[NUM_TEXEL_BUFFER_FORMATS] = {GL_R8UI, GL_R16UI, GL_RGBA8UI,
                                                            GL_RG32UI};

/// The binding of the index buffer is part of a vertex array, so it takes one to reach that buffer.
void EnsureVertexArray()
{
  if (!ProgramShaderCache::HasVertexArrayBound())
    ProgramShaderCache::SelectVertexArray(
        static_cast<const OGLNativeVertexFormat*>(VertexFormatCache::GetCurrentFormat()));
}
}  // namespace

// The body runs before the members are destroyed, so the vertex array is deselected while the
// buffers still exist.
OGLVertexManager::~OGLVertexManager()
{
  ProgramShaderCache::SelectVertexArray(nullptr);
}

bool OGLVertexManager::Initialize()
{
  if (!VertexManagerBase::Initialize())
    return false;

  m_vertex_buffer = StreamBuffer::Create(GL_ARRAY_BUFFER, VERTEX_BUFFER_SIZE);
  m_index_buffer = StreamBuffer::Create(GL_ELEMENT_ARRAY_BUFFER, INDEX_BUFFER_SIZE);
  // Whatever the settings prefer now: they may change while the game runs.
  if (g_backend_info.supports_vs_line_point_expand || g_backend_info.supports_dynamic_vertex_loader)
    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, VERTEX_STORAGE_BINDING, GetVertexBufferName());
  if (g_backend_info.supports_texel_buffers)
    CreateTexelBuffer();
  return true;
}

void OGLVertexManager::CreateTexelBuffer()
{
  // The GL limit counts texels, and the smallest texel here is one byte. A buffer with no more
  // bytes than that limit therefore keeps every view within it.
  m_texel_buffer_size =
      std::min<u32>(GLHelpers::GetInteger(GL_MAX_TEXTURE_BUFFER_SIZE), LARGEST_TEXEL_BUFFER_SIZE);
  m_texel_buffer = StreamBuffer::Create(GL_TEXTURE_BUFFER, m_texel_buffer_size);

  glActiveTexture(SETUP_TEXTURE_UNIT);
  for (u32 format = 0; format < NUM_TEXEL_BUFFER_FORMATS; ++format)
  {
    m_texel_views[format] = GLTexture::Generate();
    glBindTexture(GL_TEXTURE_BUFFER, m_texel_views[format]);
    glTexBuffer(GL_TEXTURE_BUFFER, TEXEL_FORMATS[format], m_texel_buffer->GetGLName());
  }
}

void OGLVertexManager::ResetBuffer(u32 stride)
{
  EnsureVertexArray();
  if (m_batch_mapped)
    UnmapBatch(0, 0);  // the last batch was never drawn

  // The batch has to start at a whole multiple of the stride, because CommitBuffer divides the
  // position by the stride to get base_vertex.
  m_vertex_buffer->Align(stride);
  m_batch_base_pointer = m_cur_buffer_pointer = m_vertex_buffer->Map(MAXVBUFFERSIZE).pointer;
  m_end_buffer_pointer = m_batch_base_pointer + MAXVBUFFERSIZE;
  m_index_generator.Start(
      reinterpret_cast<u16*>(m_index_buffer->Map(MAXIBUFFERSIZE * sizeof(u16)).pointer));
  m_batch_mapped = true;
}

void OGLVertexManager::CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                                    u32& base_index)
{
  // Both positions are taken while the batch is still mapped. A batch at byte 4800 with a stride
  // of 24 gets base_vertex 200, and indices at byte 600 give base_index 300. A stride of 0 can't
  // be divided by, so it yields 0.
  base_vertex = stride != 0 ? m_vertex_buffer->GetPosition() / stride : 0;
  base_index = m_index_buffer->GetPosition() / sizeof(u16);
  EnsureVertexArray();
  UnmapBatch(vertex_count * stride, index_count * sizeof(u16));
}

// Ends the mapping that ResetBuffer began; sizes of zero give the batch up. Clearing the flag
// keeps the next ResetBuffer from unmapping a second time.
void OGLVertexManager::UnmapBatch(u32 vertex_bytes, u32 index_bytes)
{
  m_vertex_buffer->Unmap(vertex_bytes);
  m_index_buffer->Unmap(index_bytes);
  m_batch_mapped = false;
  g_video_statistics.vertex_bytes_streamed += vertex_bytes;
  g_video_statistics.index_bytes_streamed += index_bytes;
}

void OGLVertexManager::UploadUniforms()
{
  ProgramShaderCache::UploadShaderConstants();
}

void OGLVertexManager::UploadUtilityUniforms(const void* data, u32 size)
{
  // A later UploadUniforms must not take the regular constants as still in place after the utility
  // data.
  MarkAllConstantsDirty();
  ProgramShaderCache::UploadUtilityConstants(data, size);
}

void OGLVertexManager::BindTexelView(u32 unit, TexelBufferFormat format) const
{
  glActiveTexture(GL_TEXTURE0 + unit);
  glBindTexture(GL_TEXTURE_BUFFER, m_texel_views[u32(format)]);
  // The bind above goes straight to GL, so whatever the renderer remembers for this unit no longer
  // holds.
  GetOGLGfx()->ForgetTexture(unit);
}

bool OGLVertexManager::UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                                         u32& offset)
{
  // Without texel buffers the limit is 0, so every upload is refused here before the null buffer
  // is touched. A request as large as the whole buffer is refused too.
  if (size >= m_texel_buffer_size)
    return false;

  const u32 element_size = GetTexelBufferElementSize(format);
  m_texel_buffer->Align(element_size);
  const auto [pointer, position] = m_texel_buffer->Map(size);
  std::memcpy(pointer, data, size);
  m_texel_buffer->Unmap(size);

  // Shaders count in elements: byte 4096 in a format of 8 bytes becomes offset 512.
  offset = position / element_size;
  g_video_statistics.uniform_bytes_streamed += size;
  BindTexelView(0, format);
  return true;
}

bool OGLVertexManager::UploadTexelBufferWithPalette(const void* data, u32 size,
                                                    TexelBufferFormat format, u32& offset,
                                                    const void* palette, u32 palette_size,
                                                    TexelBufferFormat palette_format,
                                                    u32& palette_offset)
{
  const u32 element_size = GetTexelBufferElementSize(format);
  const u32 entry_size = GetTexelBufferElementSize(palette_format);
  // Summed in 64 bits so that large sizes can't wrap around and pass the check. The extra
  // entry_size covers the gap that aligning the palette may leave.
  const u64 room = u64(size) + palette_size + entry_size;
  if (room >= m_texel_buffer_size)
    return false;

  // Both views count their elements from the start of the buffer.
  m_texel_buffer->Align(std::max(element_size, entry_size));
  // With 101 bytes of data and entries of 2 bytes, the palette starts at 102. If the mapping lies
  // at byte 4096, palette_offset becomes 4198 / 2 = 2099.
  const u32 palette_start = Common::AlignUp(size, entry_size);
  const auto [pointer, position] = m_texel_buffer->Map(u32(room));
  std::memcpy(pointer, data, size);
  std::memcpy(pointer + palette_start, palette, palette_size);
  m_texel_buffer->Unmap(palette_start + palette_size);

  offset = position / element_size;
  palette_offset = (position + palette_start) / entry_size;
  g_video_statistics.uniform_bytes_streamed += palette_start + palette_size;
  BindTexelView(0, format);
  BindTexelView(1, palette_format);
  return true;
}
}  // namespace OGL
