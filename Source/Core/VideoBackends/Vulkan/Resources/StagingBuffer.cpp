/*
 * Creates persistently mapped buffers whose memory suits the way the data goes, and ties each CPU
 * access to the cache work that memory needs. For a readback, PrepareForGPUWrite, the copy and
 * FlushGPUCache are recorded in that order, and Read comes once those commands are complete.
 * Nothing here waits for the GPU, so the caller must.
 */
#include "VideoBackends/Vulkan/Resources/StagingBuffer.h"

#include <cstring>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace Vulkan
{
namespace
{
VmaAllocationCreateInfo MemoryFor(StagingBufferType type)
{
  constexpr VmaAllocationCreateFlags mapped =
      VMA_ALLOCATION_CREATE_MAPPED_BIT | VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT;
  // With this bug the type plays no part: VMA_MEMORY_USAGE_UNKNOWN makes VMA go by the property
  // flags alone, so coherent memory is a must and cached memory a wish.
  if (DriverBugTable::HasBug(DriverBugTable::Bug::SlowCachedReadbackMemory))
  {
    return {
        .flags = mapped,
        .usage = VMA_MEMORY_USAGE_UNKNOWN,
        .requiredFlags = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT,
        .preferredFlags = VK_MEMORY_PROPERTY_HOST_CACHED_BIT,
    };
  }
  // Random access steers VMA to cached memory, as CPU reads from write-combined memory are slow.
  const VmaAllocationCreateFlags access =
      type == StagingBufferType::Readback ? VMA_ALLOCATION_CREATE_HOST_ACCESS_RANDOM_BIT
                                          : VMA_ALLOCATION_CREATE_HOST_ACCESS_SEQUENTIAL_WRITE_BIT;
  return {.flags = mapped | access, .usage = VMA_MEMORY_USAGE_AUTO};
}
}  // namespace

std::unique_ptr<StagingBuffer> StagingBuffer::Create(StagingBufferType type, VkDeviceSize size,
                                                     VkBufferUsageFlags usage)
{
  auto buffer = std::make_unique<StagingBuffer>();
  if (!buffer->AllocateBuffer(size, usage, MemoryFor(type)))
    return nullptr;
  buffer->m_size = size;

  if (type == StagingBufferType::Upload && !buffer->IsCoherent())
  {
    LogWarning(LogType::Video,
               "Vulkan: Failed to find a coherent memory type for uploads, this will affect "
               "performance.");
  }
  return buffer;
}

void StagingBuffer::PrepareForGPUWrite(VkCommandBuffer cmd) const
{
  BufferMemoryBarrier(cmd, {VK_ACCESS_MEMORY_WRITE_BIT, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT},
                      TRANSFER_WRITE);
}

void StagingBuffer::FlushGPUCache(VkCommandBuffer cmd) const
{
  // Waiting for a fence doesn't make the copy visible to the CPU; this barrier does.
  BufferMemoryBarrier(cmd, TRANSFER_WRITE, {VK_ACCESS_HOST_READ_BIT, VK_PIPELINE_STAGE_HOST_BIT});
}

void StagingBuffer::Read(VkDeviceSize offset, void* data, std::size_t size) const
{
  // The end may equal m_size. A rejected read leaves `data` untouched.
  if (!VERIFY(LogType::Video, (offset + size) <= m_size))
    return;
  InvalidateCPUCache(offset, size);
  std::memcpy(data, GetHostPointer() + offset, size);
}

void StagingBuffer::Write(VkDeviceSize offset, const void* data, std::size_t size)
{
  if (!VERIFY(LogType::Video, (offset + size) <= m_size))
    return;
  std::memcpy(GetHostPointer() + offset, data, size);
  FlushCPUCache(offset, size);
}
}  // namespace Vulkan
