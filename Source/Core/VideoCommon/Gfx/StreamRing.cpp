/*
 * Deals out a ring buffer by comparing the writer's offset with the GPU's position. Each
 * reservation first ties the bytes written so far to the current command buffer's fence, then
 * looks for room and waits on an older fence if there is none. `ReserveMemory` must come before
 * the write and `CommitMemory` after it.
 */
#include "VideoCommon/Gfx/StreamRing.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Align.h"

namespace VideoCommon
{
bool StreamRing::ReserveMemory(u32 num_bytes, u32 alignment)
{
  alignment = std::max(alignment, 1u);
  // The sum is taken in 64 bits, since a huge request could wrap around in 32 and pass.
  if (u64(num_bytes) + alignment > m_size)
  {
    Common::ShowWarning(LogType::Video,
                        "Attempting to allocate {} bytes from a {} byte stream buffer", num_bytes,
                        m_size);
    return false;
  }

  UpdateCurrentFencePosition();
  // Covers the worst padding that alignment can add, wherever the offset stands.
  const u32 required = num_bytes + alignment;
  if (FindRoom(required, m_current_gpu_position) == Room::None && !WaitForClearSpace(required))
    return false;

  if (FindRoom(required, m_current_gpu_position) == Room::AtStart)
    m_current_offset = 0;
  m_current_offset = Common::AlignUp(m_current_offset, alignment);
  m_last_allocation_size = num_bytes;
  return true;
}

void StreamRing::CommitMemory(u32 final_num_bytes)
{
  ASSERT(LogType::Video, (m_current_offset + final_num_bytes) <= m_size);
  ASSERT(LogType::Video, final_num_bytes <= m_last_allocation_size);
  m_current_offset += std::min(final_num_bytes, m_size - m_current_offset);
}

// With size 100, offset 80 and the GPU at 30, a request for 25 misses the 20 bytes ahead but fits
// at the start.
StreamRing::Room StreamRing::FindRoom(u32 required, u32 gpu_position) const
{
  // The writer stays short of the GPU's position, because equal positions mean an empty ring.
  if (m_current_offset < gpu_position)
    return required < gpu_position - m_current_offset ? Room::Ahead : Room::None;
  if (required <= m_size - m_current_offset)
    return Room::Ahead;
  return required < gpu_position ? Room::AtStart : Room::None;
}

void StreamRing::UpdateCurrentFencePosition()
{
  if (m_current_offset == m_current_gpu_position)
    return;

  const u64 counter = m_fences.GetCurrentFenceCounter();
  if (!m_tracked_fences.empty() && m_tracked_fences.back().counter == counter)
  {
    // One entry per command buffer is enough, moved on to its latest offset.
    m_tracked_fences.back().offset = m_current_offset;
    return;
  }
  UpdateGPUPosition();
  m_tracked_fences.push_back({counter, m_current_offset});
}

void StreamRing::UpdateGPUPosition()
{
  const u64 completed = m_fences.GetCompletedFenceCounter();
  while (!m_tracked_fences.empty() && m_tracked_fences.front().counter <= completed)
  {
    m_current_gpu_position = m_tracked_fences.front().offset;
    m_tracked_fences.pop_front();
  }
}

bool StreamRing::WaitForClearSpace(u32 required)
{
  const auto frees_enough = [&](const TrackedFence& fence)
  { return fence.offset == m_current_offset || FindRoom(required, fence.offset) != Room::None; };
  const auto fence = std::ranges::find_if(m_tracked_fences, frees_enough);
  // The current command buffer is not submitted yet, so waiting for it would never end.
  if (fence == m_tracked_fences.end() || fence->counter == m_fences.GetCurrentFenceCounter())
    return false;

  m_fences.WaitForFenceCounter(fence->counter);
  if (fence->offset == m_current_offset)
  {
    // Everything written has been read, so the ring restarts empty with its whole size in one
    // piece.
    m_current_offset = m_current_gpu_position = 0;
    m_tracked_fences.clear();
  }
  else
  {
    m_current_gpu_position = fence->offset;
    m_tracked_fences.erase(m_tracked_fences.begin(), fence + 1);
  }
  return true;
}
}  // namespace VideoCommon
