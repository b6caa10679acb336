#pragma once

#include <atomic>

#include "Common/Types.h"

namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace CommandProcessor
{
/// The ring of graphics commands in guest memory, as both processors see it.
struct FifoDescription
{
  std::atomic<u32> CPBase = 0;
  std::atomic<u32> CPEnd = 0;
  u32 CPHighWatermark = 0;
  u32 CPLowWatermark = 0;
  std::atomic<u32> CPReadWriteDistance = 0;
  std::atomic<u32> CPWritePointer = 0;
  std::atomic<u32> CPReadPointer = 0;
  std::atomic<u32> CPBreakpoint = 0;

  std::atomic<bool> bp_interrupt_enable = false;
  bool breakpoint_hit = false;
  bool underflow_interrupt_enable = false;
  bool overflow_interrupt_enable = false;
  bool underflow = false;
  bool overflow = false;
};

/// Receives the gather pipe's bursts and raises the FIFO's interrupt. CPU thread, but for the
/// atomics, which the graphics thread reads.
class CommandProcessorManager
{
public:
  explicit CommandProcessorManager(Core::System& system) : m_system(system) {}

  void Init();
  /// 32 bytes have gone into the ring.
  void GatherPipeBursted();
  void UpdateInterrupts(bool raise);

  FifoDescription m_fifo;
  u16 m_status_register = 0;
  u16 m_control_register = 0;  // bit 0: read enable, bit 4: link to the gather pipe
  u16 m_clear_register = 0;

private:
  CoreTiming::EventType* m_interrupt_event = nullptr;
  std::atomic<bool> m_interrupt_set = false;
  std::atomic<bool> m_interrupt_waiting = false;
  Core::System& m_system;
};
}  // namespace CommandProcessor
