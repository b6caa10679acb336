/*
 * Sets up and resets the processor's state, derives its mode flags, and brings invalidations from
 * other threads to the CPU thread. Init registers two timing events and Shutdown nulls them, both
 * under m_events_mutex; in between, RunOnCPUThread runs an event's callback at once on the CPU
 * thread and schedules it from elsewhere. The mode flags are copies of register bits, so they go
 * stale unless the update methods run after a change of the MSR, MMCR0 or MMCR1.
 */
#include "Core/PowerPC/PowerPC.h"

#include <memory>

#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

namespace PowerPC
{
// The debug interface is handed the symbol database, so that member must stay declared before it.
PowerPCManager::PowerPCManager(Core::System& system)
    : m_breakpoints(system),
      m_memory_breakpoints(system),
      m_debug_interface(system, m_symbol_database),
      m_branch_recorder(system),
      m_system(system)
{
}

PowerPCManager::~PowerPCManager() = default;

void PowerPCManager::Init()
{
  CoreTiming::CoreTimingManager& timing = m_system.GetCoreTiming();
  std::lock_guard lock(m_events_mutex);
  m_invalidate_icache_event =
      timing.RegisterEvent("InvalidateICacheLine",
                           [this](Core::System& system, u64 address, s64)
                           {
                             m_state.instruction_cache.Invalidate(
                                 system.GetMemory(), system.GetJitInterface(), u32(address));
                           });
  m_invalidate_compiled_event = timing.RegisterEvent(
      "InvalidateCompiledInstruction", [](Core::System& system, u64 address, s64)
      { system.GetJitInterface().InvalidateICache(u32(address), 4, true); });
}

void PowerPCManager::Shutdown()
{
  {
    std::lock_guard lock(m_events_mutex);
    m_invalidate_icache_event = m_invalidate_compiled_event = nullptr;
  }
  // In its place, since others hold references to it.
  std::destroy_at(&m_state);
  std::construct_at(&m_state);
}

void PowerPCManager::OnMsrChanged()
{
  // MSR[DR] and MSR[IR] stand in the same order.
  constexpr u32 TRANSLATION = MODE_DATA_TRANSLATION | MODE_INSTRUCTION_TRANSLATION;
  // DR is 0x10 and IR is 0x20, so the shift lands them on mode bits 1 and 2: an MSR of 0x8030
  // gives 3.
  m_state.mode_flags = (m_state.mode_flags & ~TRANSLATION) | (m_state.msr >> 4 & TRANSLATION);
  m_state.instruction_cache.ForgetLastLine();
  // While data translation is off, a refresh that is due waits for a later call.
  if ((m_state.msr & MSR_DR) && m_state.page_table_refresh_due)
    m_system.GetMMU().RefreshPageTableMappings();
  m_system.GetJitInterface().UpdateMembase();
}

u32 PowerPCManager::UpdatePerfMonitorFlag()
{
  // A nonzero value in either register sets the flag, and the result is 4 or 0, not 1.
  const u32 flag = m_state.spr[SPR_MMCR0] || m_state.spr[SPR_MMCR1] ? MODE_PERFORMANCE_MONITOR : 0;
  m_state.mode_flags = (m_state.mode_flags & ~MODE_PERFORMANCE_MONITOR) | flag;
  return flag;
}

void PowerPCManager::InvalidateICacheLineThreadSafe(u32 address)
{
  RunOnCPUThread(m_invalidate_icache_event, address);
}

void PowerPCManager::InvalidateCompiledInstruction(u32 address)
{
  RunOnCPUThread(m_invalidate_compiled_event, address);
}

/// `event` is the member itself, to be read under the lock. Without a machine there is nothing to
/// do.
void PowerPCManager::RunOnCPUThread(CoreTiming::EventType* const& event, u32 address)
{
  // Held until the callback or the scheduling is done, so Shutdown can't null the event in
  // between. A callback must not come back here, since a std::mutex can't be locked twice by one
  // thread.
  std::lock_guard lock(m_events_mutex);
  if (!event)
    return;
  // Also while the CPU is said to stand: it may still be about to leave its slice.
  if (Core::IsCPUThread())
    event->callback(m_system, address, 0);
  else
    m_system.GetCoreTiming().ScheduleEvent(0, event, address,
                                           CoreTiming::ScheduleOrigin::OtherThread);
}

// Adds to the counters their selectors choose, then raises the exception if an enabled counter has
// its top bit set. With MMCR0 at 0x8040, select1 is 1 and select2 is 0: 0x20 cycles take PMC1 from
// 0x7FFFFFF0 to 0x80000010, which is negative, so the exception becomes pending.
void UpdatePerformanceMonitor(u32 cycles, u32 load_stores, u32 fp_instructions, PowerPCState& state)
{
  const u32 mmcr0 = state.spr[SPR_MMCR0];
  const u32 mmcr1 = state.spr[SPR_MMCR1];
  // What each counter counts. 1 is cycles for all of them.
  const u32 select1 = (mmcr0 >> 6) & 0x7F;
  const u32 select2 = mmcr0 & 0x3F;
  const u32 select3 = mmcr1 >> 27;
  const u32 select4 = (mmcr1 >> 22) & 0x1F;

  if (select1 == 1)
    state.spr[SPR_PMC1] += cycles;
  if (select2 == 1)
    state.spr[SPR_PMC2] += cycles;
  else if (select2 == 11)
    state.spr[SPR_PMC2] += load_stores;
  if (select3 == 1)
    state.spr[SPR_PMC3] += cycles;
  else if (select3 == 11)
    state.spr[SPR_PMC3] += fp_instructions;
  if (select4 == 1)
    state.spr[SPR_PMC4] += cycles;

  const bool first_negative = s32(state.spr[SPR_PMC1]) < 0;
  // The OR is negative as soon as one of the three is.
  const bool other_negative =
      s32(state.spr[SPR_PMC2] | state.spr[SPR_PMC3] | state.spr[SPR_PMC4]) < 0;
  if (((mmcr0 & 0x8000) && first_negative) || ((mmcr0 & 0x4000) && other_negative))
    state.pending_exceptions |= EXCEPTION_PERFORMANCE_MONITOR;
}
}  // namespace PowerPC
