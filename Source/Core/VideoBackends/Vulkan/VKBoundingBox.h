#pragma once

#include <memory>

#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"
#include "VideoCommon/Gfx/BoundingBox.h"

namespace Vulkan
{
/// The four values in a storage buffer that pixel shaders update.
class VKBoundingBox final : public BoundingBox
{
public:
  bool Initialize() override;
  std::vector<s32> Read(u32 first, u32 count) override;
  void Write(u32 first, std::span<const s32> values) override;

private:
  bool CreateGPUBuffer();

  VKBuffer m_gpu_buffer;
  std::unique_ptr<StagingBuffer> m_readback_buffer;
};
}  // namespace Vulkan
