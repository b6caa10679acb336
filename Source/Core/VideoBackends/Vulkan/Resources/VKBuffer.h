#pragma once

#include "VideoBackends/Vulkan/Device/VulkanLoader.h"

struct VmaAllocationCreateInfo;

namespace Vulkan
{
/// What one side of a barrier does, and at which stages of the pipeline.
struct Access
{
  VkAccessFlags mask;
  VkPipelineStageFlags stages;
};
constexpr Access TRANSFER_READ{VK_ACCESS_TRANSFER_READ_BIT, VK_PIPELINE_STAGE_TRANSFER_BIT};
constexpr Access TRANSFER_WRITE{VK_ACCESS_TRANSFER_WRITE_BIT, VK_PIPELINE_STAGE_TRANSFER_BIT};

/// A buffer and its memory. Both stay until the commands that were recorded in its lifetime are
/// complete. Video thread only.
class VKBuffer
{
public:
  VKBuffer() = default;
  ~VKBuffer();
  VKBuffer(const VKBuffer&) = delete;
  VKBuffer& operator=(const VKBuffer&) = delete;

  bool AllocateBuffer(VkDeviceSize size, VkBufferUsageFlags usage,
                      const VmaAllocationCreateInfo& memory);

  VkBuffer GetBuffer() const { return m_buffer; }
  /// Null unless the memory was asked to be mapped.
  u8* GetHostPointer() const { return m_host_pointer; }
  bool IsCoherent() const { return m_coherent; }

  /// After the CPU has written, and before it reads. Coherent memory needs neither.
  void FlushCPUCache(VkDeviceSize offset = 0, VkDeviceSize size = VK_WHOLE_SIZE) const;
  void InvalidateCPUCache(VkDeviceSize offset = 0, VkDeviceSize size = VK_WHOLE_SIZE) const;
  void BufferMemoryBarrier(VkCommandBuffer cmd, Access before, Access after) const;

private:
  VkBuffer m_buffer = VK_NULL_HANDLE;
  VmaAllocation m_allocation = VK_NULL_HANDLE;
  u8* m_host_pointer = nullptr;
  bool m_coherent = false;
};
}  // namespace Vulkan
