#pragma once

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace HW
{
/// Interrupt causes towards the CPU, and the CPU's side of the graphics FIFO. CPU thread only.
class ProcessorInterfaceUnit
{
public:
  static constexpr u32 INTERRUPT_ERROR = 0x1;
  static constexpr u32 INTERRUPT_DSP = 0x40;
  static constexpr u32 INTERRUPT_PIXEL_TOKEN = 0x200;
  static constexpr u32 INTERRUPT_PIXEL_FINISH = 0x400;
  static constexpr u32 INTERRUPT_COMMAND_PROCESSOR = 0x800;

  explicit ProcessorInterfaceUnit(Core::System& system) : m_system(system) {}

  /// Clears the registers.
  void Init();
  /// Sets or clears causes, and the CPU's external interrupt with them.
  void SetInterrupt(u32 cause_mask, bool set);

  u32 m_interrupt_cause = 0;
  u32 m_interrupt_mask = 0;
  // Guest physical addresses. The end is that of the last block of 32 bytes.
  u32 m_fifo_cpu_base = 0;
  u32 m_fifo_cpu_end = 0;
  u32 m_fifo_cpu_write_pointer = 0;

private:
  Core::System& m_system;
};
}  // namespace HW
