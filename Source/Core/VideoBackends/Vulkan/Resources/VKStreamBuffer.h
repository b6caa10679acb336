/*
 * Joins a Vulkan buffer to the shared streaming logic: one base supplies the mapped memory, the
 * other asks for submissions and for flushes of what was written.
 */
#pragma once

#include <memory>

#include "VideoBackends/Shared/MappedStreamBuffer.h"
#include "VideoBackends/Vulkan/Resources/VKBuffer.h"

namespace Vulkan
{
class VKStreamBuffer final : public VKBuffer, public MappedStreamBuffer
{
public:
  static std::unique_ptr<VKStreamBuffer> Create(VkBufferUsageFlags usage, u32 size);

private:
  void SubmitCommands() override;
  void FlushWrites(u32 offset, u32 size) override { FlushCPUCache(offset, size); }
};
}  // namespace Vulkan
