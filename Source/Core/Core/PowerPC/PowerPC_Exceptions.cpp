#include <fmt/format.h>

#include "Common/Alert.h"
#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/Debugger/RemoteDebugLink.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace PowerPC
{
namespace
{
// What SRR1 keeps of the MSR.
constexpr u32 SRR1_MSR_MASK = 0x87C0FFFF;
// What an exception switches off: translation, interrupts, the user's rights, floating point,
// traces.
constexpr u32 MSR_CLEARED_BITS = 0x0004EF36;

constexpr u32 SRR1_ISI_PAGE_FAULT = 0x40000000;

/// An exception that is delivered whatever MSR[EE] says.
struct ExceptionRow
{
  u32 flag;
  u32 vector;
  bool returns_to_next;  // SRR0 is the next instruction, not this one
};

// The first one that is pending is delivered.
constexpr ExceptionRow EXCEPTIONS[] = {
    {EXCEPTION_ISI, 0x400, true},         {EXCEPTION_PROGRAM, 0x700, false},
    {EXCEPTION_SYSTEM_CALL, 0xC00, true}, {EXCEPTION_FP_UNAVAILABLE, 0x800, false},
    {EXCEPTION_MEMORY_CHECK, 0, false},   {EXCEPTION_DSI, 0x300, false},
    {EXCEPTION_ALIGNMENT, 0x600, false},
};

constexpr ExceptionRow INTERRUPTS[] = {
    {EXCEPTION_EXTERNAL_INTERRUPT, 0x500, true},
    {EXCEPTION_PERFORMANCE_MONITOR, 0xF00, true},
    {EXCEPTION_DECREMENTER, 0x900, true},
};
}  // namespace

void PowerPCManager::EnterException(u32 vector, u32 return_address, u32 srr1_cause)
{
  m_state.spr[SPR_SRR0] = return_address;
  m_state.spr[SPR_SRR1] = srr1_cause | (m_state.msr & SRR1_MSR_MASK);
  const bool little_endian = (m_state.msr & MSR_ILE) != 0;
  m_state.msr = ((m_state.msr & ~MSR_LE) | (little_endian ? MSR_LE : 0)) & ~MSR_CLEARED_BITS;
  m_state.pc = m_state.next_pc = vector;
}

void PowerPCManager::CheckExceptions()
{
  for (const ExceptionRow& row : EXCEPTIONS)
  {
    if (!(m_state.pending_exceptions & row.flag))
      continue;

    m_state.pending_exceptions &= ~row.flag;
    if (row.flag == EXCEPTION_MEMORY_CHECK)
    {
      // The access raised a DSI only to be cut short.
      m_state.pending_exceptions &= ~EXCEPTION_DSI;
    }
    else
    {
      // The instruction that raises a program exception has left its cause in SRR1.
      const u32 cause = row.flag == EXCEPTION_ISI       ? SRR1_ISI_PAGE_FAULT
                        : row.flag == EXCEPTION_PROGRAM ? m_state.spr[SPR_SRR1]
                                                        : 0;
      EnterException(row.vector, row.returns_to_next ? m_state.next_pc : m_state.pc, cause);
    }
    OnMsrChanged();
    return;
  }
  CheckExternalExceptions();
}

void PowerPCManager::CheckExternalExceptions()
{
  if (m_state.pending_exceptions == 0 || !(m_state.msr & MSR_EE))
    return;
  // At the end of the last slice before a stop it waits, as in `CoreTimingManager::Advance`.
  const CPU::CPUManager& cpu = m_system.GetCPU();
  if (m_state.downcount <= 0 && cpu.IsStepping() && !cpu.IsInSingleStep())
    return;

  for (const ExceptionRow& row : INTERRUPTS)
  {
    if (!(m_state.pending_exceptions & row.flag))
      continue;

    m_state.pending_exceptions &= ~row.flag;
    EnterException(row.vector, m_state.next_pc, 0);
    OnMsrChanged();
    return;
  }
  Common::LogError(LogType::PowerPC, "Unknown EXTERNAL INTERRUPT exception: Exceptions == {:08x}",
                   m_state.pending_exceptions);
}

bool PowerPCManager::CheckBreakPoints()
{
  // A copy: another thread may remove the breakpoint while its condition is evaluated.
  const std::optional<BreakPoint> breakpoint = m_breakpoints.GetBreakPoint(m_state.pc);
  if (!breakpoint || !breakpoint->is_enabled)
    return false;

  if (breakpoint->condition && breakpoint->condition->Evaluate(m_system) == 0.0)
    return false;

  if (breakpoint->log_on_hit)
  {
    const auto& gpr = m_state.gpr;
    Common::LogNotice(LogType::Debugging,
                      "BP {:08x} {}({:08x} {:08x} {:08x} {:08x} {:08x} {:08x} {:08x} {:08x} {:08x} "
                      "{:08x}) LR={:08x}",
                      m_state.pc, m_symbol_database.DescribeAddress(m_state.pc), gpr[3], gpr[4],
                      gpr[5], gpr[6], gpr[7], gpr[8], gpr[9], gpr[10], gpr[11], gpr[12],
                      m_state.spr[SPR_LR]);
  }
  if (!breakpoint->break_on_hit)
    return false;

  m_system.GetCPU().BreakAt(m_state.pc);
  if (RemoteDebugLink::IsActive())
    RemoteDebugLink::TakeControl();
  return true;
}
}  // namespace PowerPC

void RoundingModeUpdated(PowerPC::PowerPCState& state)
{
  ASSERT(LogType::PowerPC, Core::IsCPUThread());
  Common::SetHostFloatMode(int(state.fpscr & 3), (state.fpscr & 4) != 0);
}
