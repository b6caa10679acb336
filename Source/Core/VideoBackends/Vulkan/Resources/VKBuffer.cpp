/*
 * Owns a Vulkan buffer with its VMA allocation, and records what the memory turned out to be:
 * coherent or not, mapped or not. AllocateBuffer must succeed before the other methods are used,
 * as they rely on the handles it sets. The cache methods then do nothing on coherent memory, while
 * barriers order the GPU's accesses.
 */
#include "VideoBackends/Vulkan/Resources/VKBuffer.h"

#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"

namespace Vulkan
{
VKBuffer::~VKBuffer()
{
  // The handle is null if AllocateBuffer failed or never ran. Otherwise commands in flight may
  // still use the buffer, so its release is put off.
  if (m_buffer)
    g_vk_cmd_manager->DeferBufferDestruction(m_buffer, m_allocation);
}

bool VKBuffer::AllocateBuffer(VkDeviceSize size, VkBufferUsageFlags usage,
                              const VmaAllocationCreateInfo& memory)
{
  const VkBufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
      .size = size,
      .usage = usage,
      .sharingMode = VK_SHARING_MODE_EXCLUSIVE,
  };
  const VmaAllocator allocator = g_vk_context->Allocator();
  VmaAllocationInfo allocated;
  if (!Succeeded(vmaCreateBuffer(allocator, &info, &memory, &m_buffer, &m_allocation, &allocated),
                 "vmaCreateBuffer failed: "))
    return false;

  // VMA may have picked any memory type that fits the request, so coherence is asked of the
  // result.
  VkMemoryPropertyFlags properties;
  vmaGetAllocationMemoryProperties(allocator, m_allocation, &properties);
  m_coherent = properties & VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
  m_host_pointer = static_cast<u8*>(allocated.pMappedData);
  return true;
}

void VKBuffer::FlushCPUCache(VkDeviceSize offset, VkDeviceSize size) const
{
  if (!m_coherent)
    vmaFlushAllocation(g_vk_context->Allocator(), m_allocation, offset, size);
}

void VKBuffer::InvalidateCPUCache(VkDeviceSize offset, VkDeviceSize size) const
{
  if (!m_coherent)
    vmaInvalidateAllocation(g_vk_context->Allocator(), m_allocation, offset, size);
}

void VKBuffer::BufferMemoryBarrier(VkCommandBuffer cmd, Access before, Access after) const
{
  const VkBufferMemoryBarrier barrier{
      .sType = VK_STRUCTURE_TYPE_BUFFER_MEMORY_BARRIER,
      .srcAccessMask = before.mask,
      .dstAccessMask = after.mask,
      .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .buffer = m_buffer,
      .size = VK_WHOLE_SIZE,
  };
  vkCmdPipelineBarrier(cmd, before.stages, after.stages, 0, 0, nullptr, 1, &barrier, 0, nullptr);
}
}  // namespace Vulkan
