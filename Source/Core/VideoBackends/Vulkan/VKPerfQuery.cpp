/*
 * Counts the pixels that pass by wrapping draws in occlusion queries and adding their results up
 * by group. `EnableQuery` and `DisableQuery` surround a draw and use the slot at the ring's next
 * position, and the slot notes which command buffer it belongs to. Results are taken from the
 * oldest end once the fence counter shows that the GPU has finished that command buffer.
 * `MakeRoom` does so when the ring fills up, `FlushResults` when everything is wanted at once.
 */
#include "VideoBackends/Vulkan/VKPerfQuery.h"

#include "Common/Alert.h"
#include "VideoBackends/Vulkan/Commands/CommandBufferManager.h"
#include "VideoBackends/Vulkan/Commands/StateTracker.h"
#include "VideoBackends/Vulkan/Device/VulkanContext.h"
#include "VideoBackends/Vulkan/VKGfx.h"

namespace Vulkan
{
VKPerfQuery::~VKPerfQuery()
{
  // Submitted command buffers may still refer to the pool. It is null if `Initialize` failed or
  // never ran.
  if (m_query_pool)
    g_vk_cmd_manager->DeferQueryPoolDestruction(m_query_pool.Release());
}

bool VKPerfQuery::Initialize()
{
  if (!CreateQueryPool())
  {
    Common::ShowWarning(LogType::Video, "Failed to create query pool");
    return false;
  }
  // Vulkan wants a query reset before its first use, so a new pool can't be used without this.
  ResetQuery();
  return true;
}

bool VKPerfQuery::CreateQueryPool()
{
  const VkQueryPoolCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
      .queryType = VK_QUERY_TYPE_OCCLUSION,
      .queryCount = PERF_QUERY_BUFFER_SIZE,
  };
  return Succeeded(m_query_pool.Create(vkCreateQueryPool, g_vk_context->Device(), &info),
                   "vkCreateQueryPool failed: ");
}

void VKPerfQuery::ResetQuery()
{
  PerfQueryRing::ResetQuery();
  // A reset isn't allowed inside a render pass, so that is left first.
  vkCmdResetQueryPool(StateTracker::GetInstance()->LeaveRenderPass(), m_query_pool, 0,
                      PERF_QUERY_BUFFER_SIZE);
}

void VKPerfQuery::EnableQuery(PerfQueryGroup group)
{
  // Comes before the binding, because it may submit and so start a new command buffer without any
  // state.
  if (IsMoreThanHalfFull())
    MakeRoom();

  // A query ends in the render pass in which it began, so the draw must find that one ready.
  StateTracker& tracker = *StateTracker::GetInstance();
  tracker.Bind();
  if (!IsCounted(group))
    return;

  // The slot's position must stay the same until `DisableQuery` ends the query. Without the
  // precise bit the driver may report any nonzero number for a visible draw.
  tracker.BeginRenderPass();
  m_slots[m_query_next_pos].group = group;
  vkCmdBeginQuery(
      g_vk_cmd_manager->GetDrawCommandBuffer(), m_query_pool, m_query_next_pos,
      g_vk_context->GPU().features.occlusionQueryPrecise ? VK_QUERY_CONTROL_PRECISE_BIT : 0);
}

void VKPerfQuery::DisableQuery(PerfQueryGroup group)
{
  if (!IsCounted(group))
    return;

  vkCmdEndQuery(g_vk_cmd_manager->GetDrawCommandBuffer(), m_query_pool, m_query_next_pos);
  // Noted at the end of the query, so that the slot counts as complete when this command buffer
  // is.
  m_slots[m_query_next_pos].fence_counter = g_vk_cmd_manager->GetCurrentFenceCounter();
  AddQuery();
}

void VKPerfQuery::FlushResults()
{
  if (!IsFlushed())
  {
    // Waits for completion, after which each slot's fence has passed and one readback empties the
    // ring.
    VKGfx::ExecuteCommandBuffer(true, true);
    ReadbackQueries();
  }
  ASSERT(LogType::Video, IsFlushed());
}

void VKPerfQuery::MakeRoom()
{
  // If the oldest query is in the command buffer still being recorded, so are all later ones, and
  // none could finish without a submit. The GPU is waited for only when the ring is full.
  const bool none_is_submitted =
      m_slots[m_query_readback_pos].fence_counter == g_vk_cmd_manager->GetCurrentFenceCounter();
  if (IsFull() || none_is_submitted)
    VKGfx::ExecuteCommandBuffer(true, IsFull());
  ReadbackQueries();
}

void VKPerfQuery::ReadbackQueries()
{
  const u64 completed_counter = g_vk_cmd_manager->GetCompletedFenceCounter();
  // A slot with counter 7 is ready once the completed counter is 7 or more.
  TakeCompleteRuns([&](u32 slot) { return m_slots[slot].fence_counter <= completed_counter; },
                   [this](u32 query_count) { ReadbackQueries(query_count); });
}

void VKPerfQuery::ReadbackQueries(u32 query_count)
{
  ASSERT(LogType::Video, query_count <= m_query_count.load(std::memory_order_relaxed) &&
                             (m_query_readback_pos + query_count) <= PERF_QUERY_BUFFER_SIZE);

  std::array<u32, PERF_QUERY_BUFFER_SIZE> samples{};
  // The wait flag costs little here, as the callers pass only queries whose fence has passed.
  Succeeded(vkGetQueryPoolResults(g_vk_context->Device(), m_query_pool, m_query_readback_pos,
                                  query_count, query_count * sizeof(u32), samples.data(),
                                  sizeof(u32), VK_QUERY_RESULT_WAIT_BIT),
            "vkGetQueryPoolResults failed: ");
  // Makes the slots usable again. The results must have been read by then, since the reset
  // discards them.
  vkCmdResetQueryPool(StateTracker::GetInstance()->LeaveRenderPass(), m_query_pool,
                      m_query_readback_pos, query_count);

  for (u32 i = 0; i < query_count; ++i)
    m_results[m_slots[m_query_readback_pos + i].group] += ToEmulatedPixels(samples[i]);
  RemoveOldest(query_count);
}
}  // namespace Vulkan
