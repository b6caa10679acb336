/*
 * Records into a ring of eight slots, each with two command buffers, a fence and a list of things
 * to destroy. A submission ends the current slot, gives it to the queue directly or through the
 * worker thread, and begins the oldest slot again, waiting for the GPU if need be. Rising fence
 * counters tell which slots are done; passing one runs its cleanup tasks. Descriptor pools go by
 * frame instead, and are recycled when a frame index comes round again.
 */
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Device/VulkanAllocator.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"

namespace Vulkan
{
Common::GlobalOwner<CommandBufferManager> g_vk_cmd_manager;

namespace
{
OwnedSemaphore NewSemaphore()
{
  const VkSemaphoreCreateInfo info{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
  OwnedSemaphore semaphore;
  Succeeded(semaphore.Create(vkCreateSemaphore, g_vk_context->Device(), &info),
            "vkCreateSemaphore failed: ");
  return semaphore;
}

// Room for `set_count` sets that each use the full number of every type: 1024 sets take 3072
// dynamic uniform buffers and 32768 samplers.
OwnedDescriptorPool CreateDescriptorPool(u32 set_count)
{
  const VkDescriptorPoolSize sizes[] = {
      {VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC, 3 * set_count},
      {VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER, 32 * set_count},
      {VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, 2 * set_count},
      {VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER, 3 * set_count},
      {VK_DESCRIPTOR_TYPE_STORAGE_IMAGE, set_count},
  };
  const VkDescriptorPoolCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .maxSets = set_count,
      .poolSizeCount = std::size(sizes),
      .pPoolSizes = sizes,
  };
  OwnedDescriptorPool pool;
  Succeeded(pool.Create(vkCreateDescriptorPool, g_vk_context->Device(), &info),
            "vkCreateDescriptorPool failed: ");
  return pool;
}

/// Null when the pool is full.
VkDescriptorSet AllocateDescriptorSet(VkDescriptorPool pool, VkDescriptorSetLayout layout)
{
  const VkDescriptorSetAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorPool = pool,
      .descriptorSetCount = 1,
      .pSetLayouts = &layout,
  };
  VkDescriptorSet set = VK_NULL_HANDLE;
  // The result is not reported as an error, because a full pool is an ordinary case:
  // `NewDescriptorSet` then tries the next one.
  const VkResult result = vkAllocateDescriptorSets(g_vk_context->Device(), &info, &set);
  return result == VK_SUCCESS ? set : VK_NULL_HANDLE;
}

// Clearing matters as much as running: the slot is used again, and a task left in the list would
// destroy its object twice.
void RunAndClear(std::vector<std::function<void()>>& tasks)
{
  for (const auto& task : tasks)
    task();
  tasks.clear();
}
}  // namespace

CommandBufferManager::CommandBufferManager(bool use_threaded_submission)
    : m_threaded_submit(use_threaded_submission)
{
}

// The worker ends first, since it uses the slots. Then all the pools go, and their command buffers
// with them, before any task runs: an object queued in one slot may also be named by the commands
// of another.
CommandBufferManager::~CommandBufferManager()
{
  m_submit_worker.Shutdown();
  for (CommandBufferSlot& slot : m_slots)
    slot.command_pool.Reset();
  for (CommandBufferSlot& slot : m_slots)
    RunAndClear(slot.cleanup_tasks);
}

bool CommandBufferManager::Start(u32 swap_chain_image_count)
{
  if (!CreateCommandBuffers(swap_chain_image_count))
    return false;
  if (m_threaded_submit)
    CreateSubmitThread();
  return true;
}

bool CommandBufferManager::CreateCommandBuffers(u32 swap_chain_image_count)
{
  const VkDevice device = g_vk_context->Device();
  for (CommandBufferSlot& slot : m_slots)
  {
    // A pool for each slot, because `BeginCommandBuffer` resets it whole, and that must not touch
    // buffers the GPU still runs.
    const VkCommandPoolCreateInfo pool_info{
        .sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
        .queueFamilyIndex = g_vk_context->GraphicsQueueFamily(),
    };
    if (!Succeeded(slot.command_pool.Create(vkCreateCommandPool, device, &pool_info),
                   "vkCreateCommandPool failed: "))
      return false;

    VkCommandBuffer buffers[2];
    const VkCommandBufferAllocateInfo buffer_info{
        .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
        .commandPool = slot.command_pool,
        .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
        .commandBufferCount = std::size(buffers),
    };
    if (!Succeeded(vkAllocateCommandBuffers(device, &buffer_info, buffers),
                   "vkAllocateCommandBuffers failed: "))
      return false;
    slot.upload_cmd = buffers[0];
    slot.draw_cmd = buffers[1];

    const VkFenceCreateInfo fence_info{
        .sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO,
        .flags = VK_FENCE_CREATE_SIGNALED_BIT,
    };
    if (!Succeeded(slot.fence.Create(vkCreateFence, device, &fence_info), "vkCreateFence failed: "))
      return false;

    slot.semaphore = NewSemaphore();
    if (!slot.semaphore)
      return false;
  }
  if (!GrowPresentSemaphores(swap_chain_image_count))
    return false;

  // The last slot counts as current, so that `BeginCommandBuffer` steps on to slot 0. Its counter
  // is then 1, and 0 marks a slot that was never begun.
  m_current_cmd_buffer = SLOT_COUNT - 1;
  BeginCommandBuffer();
  return true;
}

// Never shrinks. The semaphores go by image and not by slot, because no fence tells when a present
// has finished with its semaphore; getting the same image again does.
bool CommandBufferManager::GrowPresentSemaphores(u32 swap_chain_image_count)
{
  while (m_present_wait_semaphores.size() < swap_chain_image_count)
  {
    OwnedSemaphore semaphore = NewSemaphore();
    if (!semaphore)
      return false;
    m_present_wait_semaphores.push_back(std::move(semaphore));
  }
  return true;
}

void CommandBufferManager::CreateSubmitThread()
{
  m_submit_worker.Start("VK submission thread",
                        [this](PendingSubmit request)
                        {
                          SubmitCommandBuffer(request);
                          // Cleared only after the submission, so whoever sees false can rely on
                          // `submitted` and wait for the fence.
                          m_slots[request.slot_index].waiting_for_submit = false;
                        });
}

VkCommandBuffer CommandBufferManager::TakeUploadCommandBuffer()
{
  // Without this mark the submission leaves the upload buffer out.
  CurrentSlot().upload_cmd_used = true;
  return CurrentSlot().upload_cmd;
}

VkDescriptorSet CommandBufferManager::NewDescriptorSet(VkDescriptorSetLayout layout)
{
  // The index is a reference into the frame and stays at the first pool with room, so full pools
  // are not tried again until the frame is recycled.
  auto& [pools, pool_index] = m_frames[m_frame_index];
  for (; pool_index < pools.size(); ++pool_index)
  {
    if (const VkDescriptorSet set = AllocateDescriptorSet(pools[pool_index], layout))
      return set;
  }

  OwnedDescriptorPool pool = CreateDescriptorPool(m_pool_set_count);
  if (!pool)
    return VK_NULL_HANDLE;
  // The total grows with each extra pool, for the single pool `AdvanceFrame` makes later. The very
  // first set finds no pool, makes one of 1024 sets and raises the total from 1024 to 2048.
  m_pool_set_total += m_pool_set_count;
  return AllocateDescriptorSet(pools.emplace_back(std::move(pool)), layout);
}

void CommandBufferManager::BeginCommandBuffer()
{
  const u32 next = SlotAfterCurrent(1);
  CommandBufferSlot& slot = m_slots[next];
  // The oldest slot may still be running, and neither its fence nor its command pool may be reset
  // before the GPU is done. This wait is what holds the CPU back when it is a whole ring ahead.
  if (slot.fence_counter > m_fence_counter_completed)
    WaitForCommandBufferCompletion(next);

  const VkDevice device = g_vk_context->Device();
  const VkFence fence = slot.fence;
  Succeeded(vkResetFences(device, 1, &fence), "vkResetFences failed: ");
  Succeeded(vkResetCommandPool(device, slot.command_pool, 0), "vkResetCommandPool failed: ");
  const VkCommandBufferBeginInfo info{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
      .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT,
  };
  for (const VkCommandBuffer buffer : {slot.upload_cmd, slot.draw_cmd})
    Succeeded(vkBeginCommandBuffer(buffer, &info), "vkBeginCommandBuffer failed: ");

  slot.upload_cmd_used = slot.semaphore_used = slot.submitted = false;
  // Counters rise in ring order, which the searches from the oldest slot to the youngest rely on.
  slot.fence_counter = m_fence_counter_issued++;
  // Notes whose descriptor pools the slot draws from, so that `AdvanceFrame` knows which slots to
  // wait for.
  slot.frame_index = m_frame_index;
  m_current_cmd_buffer = next;
}

// Both buffers were begun, so both are ended, even if the upload buffer won't be submitted. A
// failure is only reported, and the submission is still tried.
void CommandBufferManager::EndCommandBuffer()
{
  for (const VkCommandBuffer buffer : {CurrentSlot().upload_cmd, CurrentSlot().draw_cmd})
  {
    const VkResult result = vkEndCommandBuffer(buffer);
    if (!Succeeded(result, "vkEndCommandBuffer failed: "))
    {
      Common::ShowWarning(LogType::Video, "Failed to end command buffer: {} ({})",
                          VkResultToString(result), int(result));
    }
  }
}

void CommandBufferManager::SubmitCommandBuffer(bool submit_on_worker_thread,
                                               bool wait_for_completion, bool advance_to_next_frame,
                                               VkSwapchainKHR present_swap_chain,
                                               u32 present_image_index)
{
  EndCommandBuffer();

  const PendingSubmit request{present_swap_chain, present_image_index, m_current_cmd_buffer};
  if (m_threaded_submit && submit_on_worker_thread && !wait_for_completion)
  {
    // Set before the push: the worker might otherwise clear the flag first, and it would then stay
    // set for good.
    CurrentSlot().waiting_for_submit = true;
    m_submit_worker.Push(request);
  }
  else
  {
    // Keeps submissions in order, and keeps two threads from using a queue at once, which Vulkan
    // forbids.
    DrainSubmitThread();
    SubmitCommandBuffer(request);
    if (wait_for_completion)
      WaitForCommandBufferCompletion(m_current_cmd_buffer);
  }

  // Comes before the next slot begins, because that slot takes over the new frame index.
  if (advance_to_next_frame)
    AdvanceFrame();
  BeginCommandBuffer();
}

// Runs on the worker or on the video thread, so it goes by the slot in the request and not by the
// current one, which may have moved on.
void CommandBufferManager::SubmitCommandBuffer(const PendingSubmit& request)
{
  CommandBufferSlot& slot = m_slots[request.slot_index];
  const VkCommandBuffer buffers[] = {slot.upload_cmd, slot.draw_cmd};
  // After a refused submission the semaphore is still in the list when its slot comes round again,
  // and must not be waited for twice. As each slot adds its own at most once, the list never
  // outgrows `wait_stages`.
  if (slot.semaphore_used &&
      std::ranges::count(m_unconsumed_acquires, VkSemaphore{slot.semaphore}) == 0)
    m_unconsumed_acquires.push_back(slot.semaphore);
  std::array<VkPipelineStageFlags, SLOT_COUNT> wait_stages;
  // Work before the colour output, such as vertex shading, need not wait for the acquired image.
  wait_stages.fill(VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT);
  const VkSemaphore rendered =
      request.swap_chain ? m_present_wait_semaphores[request.image_index] : VkSemaphore{};
  const VkSubmitInfo info{
      .sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
      .waitSemaphoreCount = u32(m_unconsumed_acquires.size()),
      .pWaitSemaphores = m_unconsumed_acquires.data(),
      .pWaitDstStageMask = wait_stages.data(),
      .commandBufferCount = slot.upload_cmd_used ? 2u : 1u,
      .pCommandBuffers = slot.upload_cmd_used ? &buffers[0] : &buffers[1],
      .signalSemaphoreCount = rendered ? 1u : 0u,
      .pSignalSemaphores = &rendered,
  };
  const VkResult result = vkQueueSubmit(g_vk_context->GraphicsQueue(), 1, &info, slot.fence);
  slot.submitted = Succeeded(result, "vkQueueSubmit failed: ");
  if (slot.submitted)
  {
    // Only an accepted submission uses the waits up.
    m_unconsumed_acquires.clear();
  }
  else
  {
    Common::ShowWarning(LogType::Video, "Failed to submit command buffer: {} ({})",
                        VkResultToString(result), int(result));
  }

  if (!request.swap_chain)
    return;
  if (slot.submitted)
  {
    Present(request);
  }
  else
  {
    // The image stays acquired, and only a new swap chain makes up for it.
    m_present_result = result;
    // The flag follows the result, so that a thread that sees it set also sees what was stored
    // before it.
    m_present_failed = true;
  }
}

void CommandBufferManager::Present(const PendingSubmit& request)
{
  const VkSemaphore rendered = m_present_wait_semaphores[request.image_index];
  const VkPresentInfoKHR info{
      .sType = VK_STRUCTURE_TYPE_PRESENT_INFO_KHR,
      .waitSemaphoreCount = 1,
      .pWaitSemaphores = &rendered,
      .swapchainCount = 1,
      .pSwapchains = &request.swap_chain,
      .pImageIndices = &request.image_index,
  };
  m_present_result = vkQueuePresentKHR(g_vk_context->PresentQueue(), &info);
  if (m_present_result == VK_SUCCESS)
    return;
  // These two only say that the window has changed.
  if (m_present_result != VK_SUBOPTIMAL_KHR && m_present_result != VK_ERROR_OUT_OF_DATE_KHR)
    Succeeded(m_present_result, "vkQueuePresentKHR failed: ");
  m_present_failed = true;
}

VkResult CommandBufferManager::TakePresentFailure()
{
  // The exchange clears the flag, so a failure is reported at most once.
  return m_present_failed.exchange(false) ? m_present_result : VK_SUCCESS;
}

void CommandBufferManager::AdvanceFrame()
{
  m_frame_index = (m_frame_index + 1) % FRAME_COUNT;
  // The descriptor sets of this frame may be recycled only when no submitted slot uses them. The
  // loop leaves out the current slot, which has just been submitted and belongs to the frame
  // before.
  for (u32 steps = 1; steps < SLOT_COUNT; ++steps)
  {
    const u32 index = SlotAfterCurrent(steps);
    if (m_slots[index].frame_index == m_frame_index &&
        m_slots[index].fence_counter > m_fence_counter_completed)
      WaitForCommandBufferCompletion(index);
  }

  auto& [pools, pool_index] = m_frames[m_frame_index];
  pool_index = 0;
  // A single pool is big enough as it is and only needs a reset. Several are replaced by one with
  // room for the total, so later frames seldom need to add more. If that can't be made, the list
  // stays empty and `NewDescriptorSet` tries again.
  if (pools.size() == 1)
  {
    Succeeded(vkResetDescriptorPool(g_vk_context->Device(), pools[0], 0),
              "vkResetDescriptorPool failed: ");
    return;
  }
  pools.clear();
  if (OwnedDescriptorPool pool = CreateDescriptorPool(m_pool_set_total))
    pools.push_back(std::move(pool));
}

void CommandBufferManager::DrainSubmitThread()
{
  m_submit_worker.WaitUntilQueueEmpty();
}

// Takes the oldest slot that reaches the counter, to wait no longer than needed. With slots 5 to
// 12, 12 being current, and 4 completed, a wait for 7 passes over 5 and 6. The current slot isn't
// submitted yet, so its own counter can't be waited for: submit first.
void CommandBufferManager::WaitForFenceCounter(u64 counter)
{
  if (m_fence_counter_completed >= counter)
    return;

  u32 index = SlotAfterCurrent(1);
  while (index != m_current_cmd_buffer && m_slots[index].fence_counter < counter)
    index = (index + 1) % SLOT_COUNT;
  ASSERT(LogType::Video, index != m_current_cmd_buffer);
  if (index != m_current_cmd_buffer)
    WaitForCommandBufferCompletion(index);
}

void CommandBufferManager::WaitForCommandBufferCompletion(u32 index)
{
  // Until the worker is through with the slot, `submitted` is not settled and the fence may not be
  // in the queue.
  if (m_slots[index].waiting_for_submit)
  {
    DrainSubmitThread();
    ASSERT_MSG(LogType::Video, !m_slots[index].waiting_for_submit,
               "Submit thread is idle but command buffer is still waiting for submission!");
  }

  const u64 done = m_slots[index].fence_counter;
  const auto completes = [&](const CommandBufferSlot& slot)
  { return slot.fence_counter > m_fence_counter_completed && slot.fence_counter <= done; };

  // The youngest fence stands for all before it. That is the slot's own, unless the queue refused.
  for (u32 steps = SLOT_COUNT; steps >= 1; --steps)
  {
    const CommandBufferSlot& slot = m_slots[SlotAfterCurrent(steps)];
    // `completes` is asked first, because the worker may just be writing `submitted` in a younger
    // slot.
    if (!completes(slot) || !slot.submitted)
      continue;
    const VkFence fence = slot.fence;
    Succeeded(vkWaitForFences(g_vk_context->Device(), 1, &fence, VK_TRUE, UINT64_MAX),
              "vkWaitForFences failed: ");
    break;
  }

  // Runs the tasks of every slot passed, the oldest first. The completed counter is raised only
  // afterwards, since `completes` compares with it.
  for (u32 steps = 1; steps <= SLOT_COUNT; ++steps)
  {
    if (CommandBufferSlot& slot = m_slots[SlotAfterCurrent(steps)]; completes(slot))
      RunAndClear(slot.cleanup_tasks);
  }
  m_fence_counter_completed = done;
}

// This and its siblings put the task into the current slot, whose commands may be the last to use
// the object. It runs when that slot's counter is passed, or in the destructor.
void CommandBufferManager::DeferBufferDestruction(VkBuffer buffer, VmaAllocation allocation)
{
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vmaDestroyBuffer(g_vk_context->Allocator(), buffer, allocation); });
}

void CommandBufferManager::DeferFramebufferDestruction(VkFramebuffer framebuffer)
{
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vkDestroyFramebuffer(g_vk_context->Device(), framebuffer, nullptr); });
}

void CommandBufferManager::DeferImageDestruction(VkImage image, VmaAllocation allocation)
{
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vmaDestroyImage(g_vk_context->Allocator(), image, allocation); });
}

void CommandBufferManager::DeferImageViewDestruction(VkImageView view)
{
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vkDestroyImageView(g_vk_context->Device(), view, nullptr); });
}

void CommandBufferManager::DeferPipelineDestruction(VkPipeline pipeline)
{
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vkDestroyPipeline(g_vk_context->Device(), pipeline, nullptr); });
}

void CommandBufferManager::DeferQueryPoolDestruction(VkQueryPool pool)
{
  // Handles are captured by value, but `g_vk_context` is read when the task runs, so the context
  // must outlive this manager.
  CurrentSlot().cleanup_tasks.emplace_back(
      [=] { vkDestroyQueryPool(g_vk_context->Device(), pool, nullptr); });
}
}  // namespace Vulkan
