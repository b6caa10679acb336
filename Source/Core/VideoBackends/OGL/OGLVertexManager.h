/*
 * Declares the vertex manager that puts batches, constants and texel data into GL buffers.
 * ResetBuffer opens a batch and CommitBuffer closes it, while the texel uploads stand apart from
 * batches and report failure by returning false. The object owns its buffers and the views over
 * the texel buffer.
 */
#pragma once

#include <array>
#include <memory>

#include "VideoBackends/OGL/StreamBuffer.h"
#include "VideoCommon/Draw/VertexManagerBase.h"

namespace OGL
{
class OGLVertexManager final : public VertexManagerBase
{
public:
  ~OGLVertexManager() override;

  bool Initialize() override;
  void UploadUniforms() override;
  void UploadUtilityUniforms(const void* data, u32 size) override;
  bool UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                         u32& offset) override;
  bool UploadTexelBufferWithPalette(const void* data, u32 size, TexelBufferFormat format,
                                    u32& offset, const void* palette, u32 palette_size,
                                    TexelBufferFormat palette_format, u32& palette_offset) override;

  // Valid only once Initialize has created the buffer, as the pointer is null before.
  GLuint GetVertexBufferName() const { return m_vertex_buffer->GetGLName(); }
  GLuint GetIndexBufferName() const { return m_index_buffer->GetGLName(); }

protected:
  void ResetBuffer(u32 stride) override;
  void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                    u32& base_index) override;

private:
  void CreateTexelBuffer();
  void BindTexelView(u32 unit, TexelBufferFormat format) const;
  void UnmapBatch(u32 vertex_bytes, u32 index_bytes);

  std::unique_ptr<StreamBuffer> m_vertex_buffer;
  std::unique_ptr<StreamBuffer> m_index_buffer;
  // True from ResetBuffer until UnmapBatch, so that a new batch can first release one that was
  // never committed.
  bool m_batch_mapped = false;

  // Null and 0 without texel buffers.
  std::unique_ptr<StreamBuffer> m_texel_buffer;
  u32 m_texel_buffer_size = 0;
  // One view for each format, all over the same m_texel_buffer.
  std::array<GLTexture, NUM_TEXEL_BUFFER_FORMATS> m_texel_views;
};
}  // namespace OGL
