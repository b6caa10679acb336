#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "Common/Threads/WorkerThread.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"
#include "VideoCommon/Gfx/StreamRing.h"

namespace Vulkan
{
/// Hands out the command buffers to record into, submits them, and keeps what they use alive until
/// the GPU is done with it.
///
/// All of it belongs to the video thread. With threaded submission, a slot and the queues belong to
/// the submission thread from the moment the slot is queued until that thread is drained.
class CommandBufferManager final : public VideoCommon::FenceCounters
{
public:
  explicit CommandBufferManager(bool use_threaded_submission);
  /// The device must be idle.
  ~CommandBufferManager();

  bool Start(u32 swap_chain_image_count);
  /// For a swap chain that was rebuilt. The submission thread must be drained.
  bool GrowPresentSemaphores(u32 swap_chain_image_count);

  // What these four hand out is good until the next submission.
  VkCommandBuffer GetDrawCommandBuffer() const { return CurrentSlot().draw_cmd; }
  /// Runs before everything in the draw command buffer.
  VkCommandBuffer TakeUploadCommandBuffer();
  VkSemaphore GetAcquireSemaphore() const { return CurrentSlot().semaphore; }
  /// Null when the driver has no room for another.
  VkDescriptorSet NewDescriptorSet(VkDescriptorSetLayout layout);

  /// An acquired image will signal the semaphore: the submission has to wait for it.
  void MarkAcquireSemaphoreUsed() { CurrentSlot().semaphore_used = true; }

  /// Submits what was recorded, presents if a swap chain is given, and begins anew.
  void SubmitCommandBuffer(bool submit_on_worker_thread, bool wait_for_completion,
                           bool advance_to_next_frame = false,
                           VkSwapchainKHR present_swap_chain = VK_NULL_HANDLE,
                           u32 present_image_index = ~0u);
  void DrainSubmitThread();

  u64 GetCurrentFenceCounter() const override { return CurrentSlot().fence_counter; }
  u64 GetCompletedFenceCounter() const override { return m_fence_counter_completed; }
  void WaitForFenceCounter(u64 counter) override;

  /// What went wrong with a present since the last call, or VK_SUCCESS. Drain first.
  VkResult TakePresentFailure();

  void DeferBufferDestruction(VkBuffer buffer, VmaAllocation allocation);
  void DeferFramebufferDestruction(VkFramebuffer framebuffer);
  void DeferImageDestruction(VkImage image, VmaAllocation allocation);
  void DeferImageViewDestruction(VkImageView view);
  void DeferPipelineDestruction(VkPipeline pipeline);
  void DeferQueryPoolDestruction(VkQueryPool pool);

private:
  static constexpr u32 SLOT_COUNT = 8;
  static constexpr u32 FRAME_COUNT = 2;

  struct CommandBufferSlot
  {
    OwnedCommandPool command_pool;
    VkCommandBuffer upload_cmd = VK_NULL_HANDLE;
    VkCommandBuffer draw_cmd = VK_NULL_HANDLE;
    OwnedFence fence;
    OwnedSemaphore semaphore;
    u64 fence_counter = 0;
    bool upload_cmd_used = false;
    bool semaphore_used = false;
    bool submitted = false;  // the queue took it, so its fence will be signalled
    std::atomic<bool> waiting_for_submit = false;
    u32 frame_index = 0;
    std::vector<std::function<void()>> cleanup_tasks;
  };

  /// Descriptor sets are never freed singly, only with all others of their frame.
  struct FrameSlot
  {
    std::vector<OwnedDescriptorPool> descriptor_pools;
    u32 pool_index = 0;
  };

  struct PendingSubmit
  {
    VkSwapchainKHR swap_chain;
    u32 image_index;
    u32 slot_index;
  };

  CommandBufferSlot& CurrentSlot() { return m_slots[m_current_cmd_buffer]; }
  const CommandBufferSlot& CurrentSlot() const { return m_slots[m_current_cmd_buffer]; }
  /// From 1, the oldest slot, to `SLOT_COUNT`, the current one.
  u32 SlotAfterCurrent(u32 steps) const { return (m_current_cmd_buffer + steps) % SLOT_COUNT; }

  bool CreateCommandBuffers(u32 swap_chain_image_count);
  void CreateSubmitThread();
  void BeginCommandBuffer();
  void EndCommandBuffer();
  void SubmitCommandBuffer(const PendingSubmit& request);
  void Present(const PendingSubmit& request);
  void AdvanceFrame();
  void WaitForCommandBufferCompletion(u32 index);

  u32 m_pool_set_count = 1024;
  u64 m_fence_counter_issued = 1;
  u64 m_fence_counter_completed = 0;
  std::array<FrameSlot, FRAME_COUNT> m_frames;
  std::array<CommandBufferSlot, SLOT_COUNT> m_slots;
  u32 m_frame_index = 0;
  u32 m_current_cmd_buffer = 0;
  Common::WorkerThread<PendingSubmit> m_submit_worker;
  std::vector<OwnedSemaphore> m_present_wait_semaphores;  // one for each swap-chain image
  // Goes with the queues. What a refused submission should have waited for, the next one does.
  std::vector<VkSemaphore> m_unconsumed_acquires;
  std::atomic<bool> m_present_failed = false;
  VkResult m_present_result = VK_SUCCESS;
  const bool m_threaded_submit;
  u32 m_pool_set_total = 1024;  // the size of the one pool that replaces several
};

extern Common::GlobalOwner<CommandBufferManager> g_vk_cmd_manager;
}  // namespace Vulkan
