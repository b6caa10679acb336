/*
 * Backs the shared streaming logic with mapped memory, which VMA places on the host's side if it
 * can, and submits commands when that logic asks for it.
 */
#include "VideoBackends/Vulkan/Resources/VKStreamBuffer.h"

#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/VKGfx.h"

namespace Vulkan
{
std::unique_ptr<VKStreamBuffer> VKStreamBuffer::Create(VkBufferUsageFlags usage, u32 size)
{
  const VmaAllocationCreateInfo memory{
      .flags = VMA_ALLOCATION_CREATE_MAPPED_BIT | VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT |
               VMA_ALLOCATION_CREATE_HOST_ACCESS_SEQUENTIAL_WRITE_BIT,
      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_HOST,
  };
  auto buffer = std::make_unique<VKStreamBuffer>();
  if (!buffer->AllocateBuffer(size, usage, memory))
    return nullptr;
  // The base class needs the mapped pointer, so this follows a successful allocation.
  buffer->UseMemory(buffer->GetHostPointer(), size, *g_vk_cmd_manager);
  return buffer;
}

void VKStreamBuffer::SubmitCommands()
{
  VKGfx::ExecuteCommandBuffer(false, false);
}
}  // namespace Vulkan
