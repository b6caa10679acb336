/*
 * Records interrupt causes and, at each change of them, makes the CPU's external interrupt pending
 * or not according to the mask.
 */
#include "Core/HW/ProcessorInterface.h"

#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace HW
{
void ProcessorInterfaceUnit::Init()
{
  m_interrupt_cause = m_interrupt_mask = 0;
  m_fifo_cpu_base = m_fifo_cpu_end = m_fifo_cpu_write_pointer = 0;
}

void ProcessorInterfaceUnit::SetInterrupt(u32 cause_mask, bool set)
{
  m_interrupt_cause = set ? m_interrupt_cause | cause_mask : m_interrupt_cause & ~cause_mask;

  u32& exceptions = m_system.GetPowerPC().GetState().pending_exceptions;
  // Cause 0x40 under a mask of 0x800 is kept but raises nothing.
  if (m_interrupt_cause & m_interrupt_mask)
    exceptions |= PowerPC::EXCEPTION_EXTERNAL_INTERRUPT;
  else
    exceptions &= ~PowerPC::EXCEPTION_EXTERNAL_INTERRUPT;
}
}  // namespace HW
