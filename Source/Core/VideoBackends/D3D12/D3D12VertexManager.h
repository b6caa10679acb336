/*
 * Declares the vertex manager that owns the streaming rings and the descriptors that look into
 * them. Apart from Initialize, its overrides are private and are reached through the base class.
 */
#pragma once

#include <array>

#include "VideoBackends/D3D12/D3D12StreamBuffer.h"
#include "VideoBackends/D3D12/Device/DescriptorHeapManager.h"
#include "VideoBackends/Shared/StreamingVertexManager.h"

namespace D3D12
{
class D3D12VertexManager final : public StreamingVertexManager
{
public:
  bool Initialize() override;

private:
  void BindBatchBuffers(u32 stride) override;
  void BindConstants(Block block, u32 offset, u32 size) override;
  void BindUtilityUniforms(u32 offset, u32 size) override;
  void BindTexelBuffer(u32 index, TexelBufferFormat format) override;
  void PrepareBatchDraw() override;

  D3D12StreamBuffer m_vertex_stream_buffer;
  D3D12StreamBuffer m_index_stream_buffer;
  D3D12StreamBuffer m_uniform_stream_buffer;
  D3D12StreamBuffer m_texel_stream_buffer;
  // Indexed by the value of TexelBufferFormat. Each entry views the whole of
  // m_texel_stream_buffer.
  std::array<FixedDescriptor, NUM_TEXEL_BUFFER_FORMATS> m_texel_buffer_views;
  FixedDescriptor m_vertex_srv;
};
}  // namespace D3D12
