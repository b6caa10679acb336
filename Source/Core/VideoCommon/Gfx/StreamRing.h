#pragma once

#include <deque>

#include "Common/Types.h"

namespace VideoCommon
{
/// Numbers the command buffers of one queue from 1 on. They complete in that order.
class FenceCounters
{
public:
  /// Of the command buffer that is being recorded.
  virtual u64 GetCurrentFenceCounter() const = 0;
  /// Every command buffer up to this one is known to be complete.
  virtual u64 GetCompletedFenceCounter() const = 0;
  /// The command buffer must have been submitted.
  virtual void WaitForFenceCounter(u64 counter) = 0;

protected:
  ~FenceCounters() = default;
};

/// Deals out the bytes of a buffer that the CPU writes and the GPU reads later. A region is dealt
/// out again once the command buffer is complete that was being recorded at the next reservation.
/// Belongs to the thread that records commands.
class StreamRing
{
public:
  StreamRing(FenceCounters& fences, u32 size) : m_fences(fences), m_size(size) {}

  u32 GetSize() const { return m_size; }
  u32 GetCurrentOffset() const { return m_current_offset; }

  /// Moves the current offset to `num_bytes` free bytes at a multiple of `alignment`, which may be
  /// any number, and waits for the GPU if it must. Fails while the room is held by the command
  /// buffer that is being recorded: the caller submits that and asks again.
  bool ReserveMemory(u32 num_bytes, u32 alignment);
  /// Moves on past what was written of the reservation.
  void CommitMemory(u32 final_num_bytes);

private:
  /// Once `counter` is complete, the GPU reads nothing that was written before `offset`.
  struct TrackedFence
  {
    u64 counter;
    u32 offset;
  };
  enum class Room : u8
  {
    None,
    Ahead,
    AtStart,
  };

  Room FindRoom(u32 required, u32 gpu_position) const;
  void UpdateCurrentFencePosition();
  void UpdateGPUPosition();
  bool WaitForClearSpace(u32 required);

  FenceCounters& m_fences;
  u32 m_size;
  u32 m_current_offset = 0;
  u32 m_current_gpu_position = 0;  // the oldest byte that the GPU may still read
  u32 m_last_allocation_size = 0;
  std::deque<TrackedFence> m_tracked_fences;  // oldest first
};
}  // namespace VideoCommon
