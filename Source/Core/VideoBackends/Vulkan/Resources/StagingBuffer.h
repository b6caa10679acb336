#pragma once

#include <memory>

#include "VideoBackends/Vulkan/Resources/VKBuffer.h"

namespace Vulkan
{
enum class StagingBufferType : u8
{
  Upload = 0,
  Readback = 1,
};

/// A mapped buffer for what moves between the CPU and the GPU outside the rings.
class StagingBuffer final : public VKBuffer
{
public:
  static std::unique_ptr<StagingBuffer> Create(StagingBufferType type, VkDeviceSize size,
                                               VkBufferUsageFlags usage);

  /// Round a copy into the buffer: it comes after earlier writes, and the CPU sees it.
  void PrepareForGPUWrite(VkCommandBuffer cmd) const;
  void FlushGPUCache(VkCommandBuffer cmd) const;

  /// Both see to the CPU's cache.
  void Read(VkDeviceSize offset, void* data, std::size_t size) const;
  void Write(VkDeviceSize offset, const void* data, std::size_t size);

private:
  VkDeviceSize m_size = 0;
};
}  // namespace Vulkan
