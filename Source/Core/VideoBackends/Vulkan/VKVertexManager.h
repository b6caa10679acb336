#pragma once

#include <memory>

#include "Common/EnumMap.h"
#include "VideoBackends/Vulkan/VulkanHandle.h"
#include "VideoCommon/Draw/VertexManagerBase.h"

namespace Vulkan
{
class VKStreamBuffer;

/// Streams vertices, indices, uniforms and texels through a ring each.
class VKVertexManager final : public VertexManagerBase
{
public:
  VKVertexManager();
  ~VKVertexManager() override;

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

  bool CreateTexelBufferView(TexelBufferFormat format);
  u32 AlignUniforms(u32 size) const;
  bool ReserveConstantStorage(u32 custom_size);
  bool ReserveTexelStorage(u32 size, u32 alignment);

  std::unique_ptr<VKStreamBuffer> m_vertex_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_index_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_uniform_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_texel_stream_buffer;
  Common::EnumMap<OwnedBufferView, TexelBufferFormat::R32G32> m_texel_buffer_views;
  u32 m_uniform_alignment = 1;
  u32 m_uniform_buffer_reserve_size = 0;  // for the three blocks of a fixed size
  u64 m_constants_fence_counter = 0;      // of the command buffer that the bound blocks belong to
  bool m_batch_dropped = false;           // it found no room, and lies in the scratch buffers
};
}  // namespace Vulkan
