/*
 * Holds the bounding box in a device buffer that pixel shaders update, and moves values in and out
 * with recorded commands. Both ways first leave the render pass, where transfers are not allowed,
 * and put barriers round the transfer. Write takes effect in command order and does not wait,
 * while Read submits what is recorded and waits for the GPU. Initialize must succeed before others
 * call either.
 */
#include "VideoBackends/Vulkan/VKBoundingBox.h"

#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/VKGfx.h"

namespace Vulkan
{
namespace
{
constexpr VkDeviceSize BUFFER_SIZE = BoundingBox::VALUE_COUNT * sizeof(s32);
constexpr Access PIXEL_SHADERS{VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_SHADER_WRITE_BIT,
                               VK_PIPELINE_STAGE_FRAGMENT_SHADER_BIT};
/// Between two draws there may be any number of reads and writes.
constexpr Access ALL_USERS{PIXEL_SHADERS.mask | TRANSFER_WRITE.mask,
                           PIXEL_SHADERS.stages | TRANSFER_WRITE.stages};
}  // namespace

bool VKBoundingBox::Initialize()
{
  if (!CreateGPUBuffer())
    return false;
  m_readback_buffer = StagingBuffer::Create(StagingBufferType::Readback, BUFFER_SIZE,
                                            VK_BUFFER_USAGE_TRANSFER_DST_BIT);
  if (!m_readback_buffer)
    return false;

  // The guest's copy starts at zero, and new memory holds anything.
  Write(0, std::array<s32, VALUE_COUNT>{});
  StateTracker::GetInstance()->SetSSBO(m_gpu_buffer.GetBuffer(), 0, BUFFER_SIZE);
  return true;
}

bool VKBoundingBox::CreateGPUBuffer()
{
  return m_gpu_buffer.AllocateBuffer(BUFFER_SIZE,
                                     VK_BUFFER_USAGE_TRANSFER_SRC_BIT |
                                         VK_BUFFER_USAGE_TRANSFER_DST_BIT |
                                         VK_BUFFER_USAGE_STORAGE_BUFFER_BIT,
                                     {.flags = VMA_ALLOCATION_CREATE_WITHIN_BUDGET_BIT,
                                      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_DEVICE});
}

std::vector<s32> VKBoundingBox::Read(u32 first, u32 count)
{
  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  const VkBufferCopy region{.size = BUFFER_SIZE};
  m_gpu_buffer.BufferMemoryBarrier(cmd, ALL_USERS, TRANSFER_READ);
  m_readback_buffer->PrepareForGPUWrite(cmd);
  vkCmdCopyBuffer(cmd, m_gpu_buffer.GetBuffer(), m_readback_buffer->GetBuffer(), 1, &region);
  // Keeps later draws from changing the values before the copy has read them.
  m_gpu_buffer.BufferMemoryBarrier(cmd, TRANSFER_READ, PIXEL_SHADERS);
  m_readback_buffer->FlushGPUCache(cmd);
  // The staging buffer holds the values once the GPU is done, hence the wait. From here on cmd is
  // submitted and must not be recorded into.
  VKGfx::ExecuteCommandBuffer(false, true);

  std::vector<s32> values(count);
  // The whole buffer was copied, and the range is cut out here: Read(2, 2) takes 8 bytes from
  // offset 8.
  m_readback_buffer->Read(first * sizeof(s32), values.data(), count * sizeof(s32));
  return values;
}

void VKBoundingBox::Write(u32 first, std::span<const s32> values)
{
  const VkCommandBuffer cmd = StateTracker::GetInstance()->LeaveRenderPass();
  m_gpu_buffer.BufferMemoryBarrier(cmd, ALL_USERS, TRANSFER_WRITE);
  // The data goes into the command buffer at once, so the values may be temporary, as in
  // Initialize. The span must not be empty, as Vulkan takes no update of size zero.
  vkCmdUpdateBuffer(cmd, m_gpu_buffer.GetBuffer(), first * sizeof(s32), values.size_bytes(),
                    values.data());
  m_gpu_buffer.BufferMemoryBarrier(cmd, TRANSFER_WRITE, PIXEL_SHADERS);
}
}  // namespace Vulkan
