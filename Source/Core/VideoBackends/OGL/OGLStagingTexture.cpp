/*
 * Moves texels between textures and memory that the CPU can reach, by way of a pixel buffer. A
 * copy queues GPU work on the buffer and MarkCopyQueued marks it as pending; Flush has to follow
 * before the CPU relies on the result. With persistent mapping the pointer is set up once in the
 * constructor and copies are tracked by a fence. Otherwise a copy unmaps the buffer and Map has to
 * be called again.
 */
#include "VideoBackends/OGL/OGLStagingTexture.h"

#include "Common/Alert.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/OGL/OGLTexture.h"
#include "VideoBackends/OGL/TextureFormats.h"

namespace OGL
{
using Rectangle = Common::Rectangle<int>;

std::unique_ptr<OGLStagingTexture> OGLStagingTexture::Create(StagingTextureType type,
                                                             const TextureConfig& config)
{
  return std::make_unique<OGLStagingTexture>(type, config);
}

OGLStagingTexture::OGLStagingTexture(StagingTextureType type, const TextureConfig& config)
    : AbstractStagingTexture(type, config),
      // The memory barrier comes with image load and store.
      m_persistent(g_ogl_config.bSupportsBufferStorage && g_ogl_config.bSupportsImageLoadStore &&
                   g_ogl_config.bSupportsSync),
      m_target(type == StagingTextureType::Readback ? GL_PIXEL_PACK_BUFFER
                                                    : GL_PIXEL_UNPACK_BUFFER),
      m_buffer_size(config.GetStride() * config.height)
{
  // Rows in the buffer lie this far apart whatever rectangle is copied, which is why both copies
  // pass m_config.width as the row length.
  m_mapped_stride = config.GetStride();
  glBindBuffer(m_target, m_buffer_name);
  if (m_persistent)
    AllocatePersistent();
  else
    glBufferData(m_target, m_buffer_size, nullptr,
                 type == StagingTextureType::Readback ? GL_STREAM_READ : GL_STREAM_DRAW);
  // While a pixel buffer stays bound, GL takes the pointers of unrelated texture uploads or reads
  // as offsets into it.
  glBindBuffer(m_target, 0);
}

void OGLStagingTexture::AllocatePersistent()
{
  // The storage has to be created with the access and persistence bits that the mapping asks for,
  // or the mapping fails.
  const GLbitfield flags = GetAccess() | GL_MAP_PERSISTENT_BIT;
  // Kept apart from the other flags because glBufferStorage does not accept it. It obliges
  // CopyToTexture to flush the range that was written.
  const GLbitfield flushing = m_type == StagingTextureType::Upload ? GL_MAP_FLUSH_EXPLICIT_BIT : 0;
  glBufferStorage(m_target, m_buffer_size, nullptr, flags);
  void* const buffer_ptr = glMapBufferRange(m_target, 0, m_buffer_size, flags | flushing);
  ASSERT(LogType::Video, buffer_ptr != nullptr);
  m_mapped_pointer = static_cast<u8*>(buffer_ptr);
}

// Readback gives reading, Upload gives writing, and ReadWrite passes both tests and gives both.
GLbitfield OGLStagingTexture::GetAccess() const
{
  return (m_type != StagingTextureType::Upload ? GL_MAP_READ_BIT : 0) |
         (m_type != StagingTextureType::Readback ? GL_MAP_WRITE_BIT : 0);
}

// With 4 bytes per texel and a stride of 256, the texel at x 3, y 2 lies at 2 * 256 + 3 * 4 = 524.
std::size_t OGLStagingTexture::GetOffset(int x, int y) const
{
  return y * m_mapped_stride + x * m_bytes_per_texel;
}

void OGLStagingTexture::CopyFromTexture(const AbstractTexture* src, const Rectangle& src_rect,
                                        u32 src_layer, u32 src_level, const Rectangle& dst_rect)
{
  ASSERT(LogType::Video,
         m_type == StagingTextureType::Readback || m_type == StagingTextureType::ReadWrite);
  ASSERT(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());
  ASSERT(LogType::Video,
         src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= src->GetConfig().width &&
             src_rect.top >= 0 && static_cast<u32>(src_rect.bottom) <= src->GetConfig().height);
  ASSERT(LogType::Video, dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= m_config.width &&
                             dst_rect.top >= 0 &&
                             static_cast<u32>(dst_rect.bottom) <= m_config.height);

  const auto& source = static_cast<const OGLTexture&>(*src);
  const GLenum format = ToGLReadFormat(source.GetConfig());
  const GLenum type = ToGLPixelType(source.GetFormat());
  const std::size_t offset = GetOffset(dst_rect.left, dst_rect.top);
  // An offset in the guise of a pointer, since a pack buffer is bound when GL uses it.
  void* const destination = reinterpret_cast<void*>(offset);

  // GL refuses to write into a buffer that is mapped, unless the mapping is persistent, and Unmap
  // leaves that kind alone.
  Unmap();
  glBindBuffer(GL_PIXEL_PACK_BUFFER, m_buffer_name);
  glPixelStorei(GL_PACK_ROW_LENGTH, m_config.width);
  // The direct path reads the texture by name and needs no framebuffer. It also tells GL how many
  // bytes remain behind the offset, so that an overrun is an error and not a write past the end.
  if (g_ogl_config.bSupportsTextureSubImage)
  {
    glGetTextureSubImage(source.GetGLName(), src_level, src_rect.left, src_rect.top, src_layer,
                         src_rect.GetWidth(), src_rect.GetHeight(), 1, format, type,
                         GLsizei(m_buffer_size - offset), destination);
  }
  else
  {
    // Has to live until glReadPixels has been issued, as its destructor detaches the texture.
    const ScopedCopyAttachment from(GL_READ_FRAMEBUFFER, source, src_layer, src_level);
    glReadPixels(src_rect.left, src_rect.top, src_rect.GetWidth(), src_rect.GetHeight(), format,
                 type, destination);
  }
  // The row length and the buffer binding are context state that other transfers share, so both go
  // back to their defaults.
  glPixelStorei(GL_PACK_ROW_LENGTH, 0);
  glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);

  // Makes the GPU's writes visible through the lasting mapping. It has to come before the fence
  // that MarkCopyQueued inserts, so that the fence covers it.
  if (m_persistent)
    glMemoryBarrier(GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT);
  MarkCopyQueued();
}

void OGLStagingTexture::CopyToTexture(const Rectangle& src_rect, AbstractTexture* dst,
                                      const Rectangle& dst_rect, u32 dst_layer, u32 dst_level)
{
  ASSERT(LogType::Video,
         m_type == StagingTextureType::Upload || m_type == StagingTextureType::ReadWrite);
  ASSERT(LogType::Video, src_rect.GetWidth() == dst_rect.GetWidth() &&
                             src_rect.GetHeight() == dst_rect.GetHeight());
  ASSERT(LogType::Video, src_rect.left >= 0 && static_cast<u32>(src_rect.right) <= m_config.width &&
                             src_rect.top >= 0 &&
                             static_cast<u32>(src_rect.bottom) <= m_config.height);
  ASSERT(LogType::Video,
         dst_rect.left >= 0 && static_cast<u32>(dst_rect.right) <= dst->GetConfig().width &&
             dst_rect.top >= 0 && static_cast<u32>(dst_rect.bottom) <= dst->GetConfig().height);

  const std::size_t offset = GetOffset(src_rect.left, src_rect.top);
  Unmap();
  glBindBuffer(GL_PIXEL_UNPACK_BUFFER, m_buffer_name);
  // The range runs from the first texel to the end of the last row. For a 2 by 2 rectangle at the
  // origin, with 4 bytes per texel and a stride of 16, that is 16 + 8 = 24 bytes and not 32.
  if (m_persistent)
  {
    // To the last texel and no further: behind the last row the buffer ends.
    if (m_type == StagingTextureType::Upload && src_rect.bottom > src_rect.top)
      glFlushMappedBufferRange(GL_PIXEL_UNPACK_BUFFER, offset,
                               GetOffset(src_rect.right, src_rect.bottom - 1) - offset);
    // ReadWrite needs this too, as its mapping is made without explicit flushing.
    glMemoryBarrier(GL_CLIENT_MAPPED_BUFFER_BARRIER_BIT);
  }
  static_cast<OGLTexture*>(dst)->Upload(dst_rect, dst_layer, dst_level, m_config.width,
                                        reinterpret_cast<const void*>(offset));
  glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
  MarkCopyQueued();
}

// Without persistence no fence is made, because mapping the buffer again waits for the copy.
void OGLStagingTexture::MarkCopyQueued()
{
  if (m_persistent)
  {
    m_fence = InsertFence();
    // A fence that has not been sent to the GPU cannot signal, so the commands are pushed out now.
    glFlush();
  }
  m_flush_pending = true;
}

// A persistent buffer is mapped from construction on and returns at once. For the others
// glMapBufferRange waits for queued copies, as no flag tells it not to. The result is false when
// GL gives no pointer.
bool OGLStagingTexture::Map()
{
  if (IsMapped())
    return true;
  glBindBuffer(m_target, m_buffer_name);
  m_mapped_pointer = static_cast<u8*>(glMapBufferRange(m_target, 0, m_buffer_size, GetAccess()));
  glBindBuffer(m_target, 0);
  return IsMapped();
}

void OGLStagingTexture::Unmap()
{
  // A persistent mapping stays, because GL may use the buffer meanwhile and the pointer has to
  // remain valid.
  if (!IsMapped() || m_persistent)
    return;
  glBindBuffer(m_target, m_buffer_name);
  glUnmapBuffer(m_target);
  glBindBuffer(m_target, 0);
  m_mapped_pointer = nullptr;
}

// Deals with the fence of the latest copy. Without persistence none was set, and the waiting is
// left to Map.
void OGLStagingTexture::Flush()
{
  ConsumeFence(m_fence);
  m_flush_pending = false;
}
}  // namespace OGL
