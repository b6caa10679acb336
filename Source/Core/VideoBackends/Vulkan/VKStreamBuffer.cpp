/*
 * Sub-allocates one persistently mapped buffer through a ring that is tied to the command buffer
 * manager. Callers reserve room, write at the current host pointer and commit what they used.
 */
#include "VideoBackends/Vulkan/VKStreamBuffer.h"

#include <algorithm>

#include "VideoBackends/Vulkan/CommandBufferManager.h"
#include "VideoBackends/Vulkan/VKGfx.h"
#include "VideoBackends/Vulkan/VulkanAllocator.h"

namespace Vulkan
{
std::unique_ptr<VKStreamBuffer> VKStreamBuffer::Create(VkBufferUsageFlags usage, u32 size)
{
  // Sequential write access means that the mapping is for writing in order, not for reading back.
  // The budget flag makes the allocation fail rather than exceed the heap's budget.
  const VmaAllocationCreateInfo memory{
      .flags = VMA_ALLOCATION_CREATE_MAPPED_BIT | VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT |
               VMA_ALLOCATION_CREATE_HOST_ACCESS_SEQUENTIAL_WRITE_BIT,
      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_HOST,
  };
  auto buffer = std::make_unique<VKStreamBuffer>(size);
  return buffer->AllocateBuffer(size, usage, memory) ? std::move(buffer) : nullptr;
}

VKStreamBuffer::VKStreamBuffer(u32 size) : m_ring(*g_vk_cmd_manager, size) {}

bool VKStreamBuffer::ReserveMemory(u32 num_bytes, u32 alignment)
{
  return m_ring.ReserveMemory(num_bytes, alignment);
}

bool VKStreamBuffer::ReserveOrSubmit(u32 num_bytes, u32 alignment, std::string_view warning)
{
  if (ReserveMemory(num_bytes, alignment))
    return true;
  LogWarning(LogType::Video, "{}", warning);
  VKGfx::ExecuteCommandBuffer(false, false);
  // This can fail as well, so callers must check the result.
  return ReserveMemory(num_bytes, alignment);
}

void VKStreamBuffer::CommitMemory(u32 final_num_bytes)
{
  // Flushed before the ring commits, while the current offset still marks the start of the written
  // bytes.
  FlushCPUCache(GetCurrentOffset(), final_num_bytes);
  m_ring.CommitMemory(final_num_bytes);
}

u32 VKStreamBuffer::Append(const void* data, u32 size, u32 padded_size)
{
  const u32 offset = GetCurrentOffset();
  std::copy_n(static_cast<const u8*>(data), size, GetCurrentHostPointer());
  CommitMemory(padded_size);
  return offset;
}
}  // namespace Vulkan
