/*
 * Keeps the CPU's side of the ring of graphics commands and its interrupt. A burst first settles
 * the interrupt from the state before it, then, if the ring is linked to the gather pipe, moves
 * the write pointer, mirrors it to the processor interface, counts the new bytes and sets the
 * graphics side going. An unlinked burst changes no ring pointer. `m_interrupt_set` holds the last
 * level given out, so that only a change goes further.
 */
#include "VideoCommon/Fifo/CommandProcessor.h"

#include "Common/Alert.h"
#include "Core/CoreTiming.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/System.h"
#include "VideoCommon/Fifo/Fifo.h"

namespace CommandProcessor
{
constexpr u16 STATUS_IDLE = 0x0C;  // nothing to read, nothing to do
constexpr u16 CONTROL_READ_ENABLE = 0x01;
constexpr u16 CONTROL_LINK_ENABLE = 0x10;

void CommandProcessorManager::Init()
{
  m_status_register = STATUS_IDLE;
  m_control_register = 0;
  m_clear_register = 0;

  m_fifo.CPBase = m_fifo.CPEnd = 0;
  m_fifo.CPHighWatermark = m_fifo.CPLowWatermark = 0;
  m_fifo.CPReadWriteDistance = 0;
  m_fifo.CPWritePointer = m_fifo.CPReadPointer = m_fifo.CPBreakpoint = 0;
  m_fifo.bp_interrupt_enable = m_fifo.breakpoint_hit = false;
  m_fifo.underflow_interrupt_enable = m_fifo.overflow_interrupt_enable = false;
  m_fifo.underflow = m_fifo.overflow = false;

  m_interrupt_set = false;
  m_interrupt_waiting = false;
  // The event's number carries the level: 0 lowers the interrupt, anything else raises it.
  m_interrupt_event = m_system.GetCoreTiming().FindOrRegisterEvent(
      "CPInterrupt", [](Core::System& system, u64 raise, s64)
      { system.GetCommandProcessor().UpdateInterrupts(raise != 0); });
}

void CommandProcessorManager::UpdateInterrupts(bool raise)
{
  m_interrupt_set = raise;
  m_system.GetProcessorInterface().SetInterrupt(
      HW::ProcessorInterfaceUnit::INTERRUPT_COMMAND_PROCESSOR, raise);
  // The CPU's current slice ends here, so that it notices the new level now and not when the slice
  // would have run out.
  m_system.GetCoreTiming().ShortenCurrentSlice(0);
  m_interrupt_waiting = false;
  m_system.GetFifo().RunGpu();
}

void CommandProcessorManager::GatherPipeBursted()
{
  HW::ProcessorInterfaceUnit& processor_interface = m_system.GetProcessorInterface();
  Fifo::FifoManager& fifo_manager = m_system.GetFifo();
  const bool read_enabled = m_control_register & CONTROL_READ_ENABLE;
  const bool linked = m_control_register & CONTROL_LINK_ENABLE;

  const u32 distance = m_fifo.CPReadWriteDistance;
  // Both comparisons are strict and use the distance before this burst. With a high watermark of
  // 0x4000, a distance of 0x4000 is no overflow yet; a linked burst makes it 0x4020, and the next
  // one sets the flag if nothing was read meanwhile.
  m_fifo.overflow = distance > m_fifo.CPHighWatermark;
  m_fifo.underflow = distance < m_fifo.CPLowWatermark;
  const bool interrupt = read_enabled && ((m_fifo.breakpoint_hit && m_fifo.bp_interrupt_enable) ||
                                          (m_fifo.overflow && m_fifo.overflow_interrupt_enable) ||
                                          (m_fifo.underflow && m_fifo.underflow_interrupt_enable));
  if (interrupt != m_interrupt_set && !m_interrupt_waiting)
  {
    if (m_system.IsDualCoreMode())
    {
      m_interrupt_set = interrupt;
      processor_interface.SetInterrupt(HW::ProcessorInterfaceUnit::INTERRUPT_COMMAND_PROCESSOR,
                                       interrupt);
    }
    else
    {
      UpdateInterrupts(interrupt);
    }
  }

  if (!linked)
  {
    // The CPU writes somewhere else, or into the ring that the graphics processor still reads.
    if (processor_interface.m_fifo_cpu_end == m_fifo.CPEnd &&
        processor_interface.m_fifo_cpu_base == m_fifo.CPBase && distance != 0)
    {
      fifo_manager.FlushGpu();
    }
    fifo_manager.RunGpu();
    return;
  }

  // `CPEnd` is the address of the last block, not the one behind it, so the pointer takes that
  // value before it wraps. In a ring from 0x1000 to 0x1FE0, 0x1FC0 is followed by 0x1FE0 and then
  // by 0x1000.
  if (m_fifo.CPWritePointer == m_fifo.CPEnd)
    m_fifo.CPWritePointer = m_fifo.CPBase.load();
  else
    m_fifo.CPWritePointer += GPFifo::GATHER_PIPE_SIZE;
  if (read_enabled)
  {
    processor_interface.m_fifo_cpu_write_pointer = m_fifo.CPWritePointer;
    processor_interface.m_fifo_cpu_base = m_fifo.CPBase;
    processor_interface.m_fifo_cpu_end = m_fifo.CPEnd;
  }

  // The guest's interrupt handler stops whoever writes too much.
  if (m_fifo.overflow)
    m_system.GetCoreTiming().ShortenCurrentSlice(0);
  // Grows only after the write pointer has moved, so a graphics thread that sees the new bytes
  // counted also sees the pointer that covers them.
  m_fifo.CPReadWriteDistance += GPFifo::GATHER_PIPE_SIZE;
  fifo_manager.RunGpu();

  // The conditions are part of the alerts that people search for.
  ASSERT_MSG(LogType::Video,
             m_fifo.CPReadWriteDistance.load(std::memory_order_relaxed) <=
                 m_fifo.CPEnd.load(std::memory_order_relaxed) -
                     m_fifo.CPBase.load(std::memory_order_relaxed),
             "FIFO is overflowed by GatherPipe !\nCPU thread is too fast!");
  ASSERT_MSG(LogType::Video,
             m_fifo.CPWritePointer.load(std::memory_order_relaxed) ==
                 processor_interface.m_fifo_cpu_write_pointer,
             "FIFOs linked but out of sync");
  ASSERT_MSG(LogType::Video,
             m_fifo.CPBase.load(std::memory_order_relaxed) == processor_interface.m_fifo_cpu_base,
             "FIFOs linked but out of sync");
  ASSERT_MSG(LogType::Video,
             m_fifo.CPEnd.load(std::memory_order_relaxed) == processor_interface.m_fifo_cpu_end,
             "FIFOs linked but out of sync");
}
}  // namespace CommandProcessor
