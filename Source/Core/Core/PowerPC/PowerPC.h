#pragma once

#include <mutex>

#include "Common/Types.h"
#include "Core/Debugger/BranchRecorder.h"
#include "Core/Debugger/BreakPoints.h"
#include "Core/Debugger/GuestDebugInterface.h"
#include "Core/Debugger/MemoryBreakPoints.h"
#include "Core/Debugger/PPCSymbolDatabase.h"
#include "Core/PowerPC/PowerPCState.h"

namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace PowerPC
{
/// The guest's main processor: its registers, its exceptions, and what a debugger keeps beside
/// them. CPU thread only, but for what says otherwise.
class PowerPCManager
{
public:
  explicit PowerPCManager(Core::System& system);
  ~PowerPCManager();
  PowerPCManager(const PowerPCManager&) = delete;
  PowerPCManager& operator=(const PowerPCManager&) = delete;

  /// Registers the events by which other threads reach the instruction cache and compiled code.
  void Init();
  /// Clears the registers for the next start.
  void Shutdown();

  PowerPCState& GetState() { return m_state; }
  const PowerPCState& GetState() const { return m_state; }
  BreakPoints& GetBreakPoints() { return m_breakpoints; }
  MemoryBreakPoints& GetMemoryBreakPoints() { return m_memory_breakpoints; }
  PPCSymbolDatabase& GetSymbolDatabase() { return m_symbol_database; }
  GuestDebugInterface& GetDebugInterface() { return m_debug_interface; }
  BranchRecorder& GetBranchRecorder() { return m_branch_recorder; }

  /// Delivers the pending exception that goes first.
  void CheckExceptions();
  /// Delivers an interrupt, if MSR[EE] lets it.
  void CheckExternalExceptions();
  /// To be called after every change of the MSR.
  void OnMsrChanged();

  /// To be called after a change of MMCR0 or MMCR1. Returns the flag's new value.
  u32 UpdatePerfMonitorFlag();

  /// Whether execution must stop at the pc.
  bool CheckBreakPoints();

  // Any thread. From another thread than the CPU's they take effect before its next slice.
  void InvalidateICacheLineThreadSafe(u32 address);
  /// Has the recompiler look at an instruction again, though the guest has not changed it.
  void InvalidateCompiledInstruction(u32 address);

private:
  void EnterException(u32 vector, u32 return_address, u32 srr1_cause);
  void RunOnCPUThread(CoreTiming::EventType* const& event, u32 address);

  PowerPCState m_state;  // first: recompiled code takes the manager's address for the state's
  BreakPoints m_breakpoints;
  MemoryBreakPoints m_memory_breakpoints;
  PPCSymbolDatabase m_symbol_database;
  GuestDebugInterface m_debug_interface;
  BranchRecorder m_branch_recorder;
  // Guards the events, which other threads schedule while a machine comes and goes. The event
  // timing's queue may be locked inside.
  std::mutex m_events_mutex;
  // Null while no machine is up.
  CoreTiming::EventType* m_invalidate_icache_event = nullptr;
  CoreTiming::EventType* m_invalidate_compiled_event = nullptr;
  Core::System& m_system;
};

/// Counts what has executed, as the monitor's registers select it.
void UpdatePerformanceMonitor(u32 cycles, u32 load_stores, u32 fp_instructions,
                              PowerPCState& state);
}  // namespace PowerPC

/// Gives the host the rounding that the FPSCR asks for. CPU thread only.
void RoundingModeUpdated(PowerPC::PowerPCState& state);
