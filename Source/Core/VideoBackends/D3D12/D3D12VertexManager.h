#pragma once

#include <array>

#include "VideoBackends/D3D12/D3D12StreamBuffer.h"
#include "VideoBackends/D3D12/DescriptorHeapManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"

namespace D3D12
{
/// Streams vertices, indices, constants and texels through four rings.
class D3D12VertexManager final : public VertexManagerBase
{
public:
  bool Initialize() override;

  void UploadUniforms() override;
  void UploadUtilityUniforms(const void* data, u32 size) override;
  bool UploadTexelBuffer(const void* data, u32 size, TexelBufferFormat format,
                         u32& offset) override;
  bool UploadTexelBufferWithPalette(const void* data, u32 size, TexelBufferFormat format,
                                    u32& offset, const void* palette, u32 palette_size,
                                    TexelBufferFormat palette_format, u32& palette_offset) override;

private:
  void ResetBuffer(u32 stride) override;
  void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                    u32& base_index) override;
  void DrawCurrentBatch(u32 base_index, u32 index_count, u32 base_vertex) override;

  /// The ring keeps a block only for the command list that it was written for.
  bool AreConstantsStale() const;
  bool ReserveConstantStorage(u32 size);
  bool ReserveTexelStorage(u32 size, u32 alignment);
  void BindTexelBuffer(u32 index, TexelBufferFormat format) const;

  D3D12StreamBuffer m_vertex_stream_buffer;
  D3D12StreamBuffer m_index_stream_buffer;
  D3D12StreamBuffer m_uniform_stream_buffer;
  D3D12StreamBuffer m_texel_stream_buffer;
  std::array<FixedDescriptor, NUM_TEXEL_BUFFER_FORMATS> m_texel_buffer_views;
  FixedDescriptor m_vertex_srv;

  u64 m_constants_fence_value = 0;  // of the last list that got all blocks
  bool m_batch_dropped = false;     // the rings had no room, and it lies in the scratch buffers
};
}  // namespace D3D12
