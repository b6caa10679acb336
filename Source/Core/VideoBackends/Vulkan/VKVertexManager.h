/*
 * Declares the Vulkan side of a streaming vertex manager, whose base class binds through the
 * private overrides, with separate stream buffers for vertices, indices, uniforms and texels.
 */
#pragma once

#include <memory>

#include "Common/EnumMap.h"
#include "VideoBackends/Shared/StreamingVertexManager.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"

namespace Vulkan
{
class VKStreamBuffer;

class VKVertexManager final : public StreamingVertexManager
{
public:
  VKVertexManager();
  // Has to be defined where VKStreamBuffer is a complete type, which the unique_ptr members need
  // in order to delete it.
  ~VKVertexManager() override;

  bool Initialize() override;

private:
  void BindBatchBuffers(u32 stride) override;
  void BindConstants(Block block, u32 offset, u32 size) override;
  void BindUtilityUniforms(u32 offset, u32 size) override;
  void BindTexelBuffer(u32 index, TexelBufferFormat format) override;

  bool CreateTexelBufferView(TexelBufferFormat format);

  std::unique_ptr<VKStreamBuffer> m_vertex_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_index_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_uniform_stream_buffer;
  std::unique_ptr<VKStreamBuffer> m_texel_stream_buffer;
  // Declared after the stream buffers, so these views are destroyed before them.
  Common::EnumMap<OwnedBufferView, TexelBufferFormat::R32G32> m_texel_buffer_views;
};
}  // namespace Vulkan
