#include "Core/Machine.h"

#include <exception>
#include <new>

#include "Common/Log.h"
#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/CPU.h"
#include "Core/HW/DSP.h"
#include "Core/HW/DVD/DVDThread.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/HW/TimerUnit.h"
#include "Core/IOS/Kernel.h"
#include "Core/PauseLock.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace Core
{
namespace
{
// The processor versions of the two consoles.
constexpr u32 PVR_GAMECUBE = 0x00083214;
constexpr u32 PVR_WII = 0x00087102;

/// The calling thread does the CPU thread's work while there is none.
class ActingAsCPUThread
{
public:
  ActingAsCPUThread() { SetCPUThreadFlag(); }
  ~ActingAsCPUThread()
  {
    if (!m_was_cpu_thread)
      ClearCPUThreadFlag();
  }
  ActingAsCPUThread(const ActingAsCPUThread&) = delete;
  ActingAsCPUThread& operator=(const ActingAsCPUThread&) = delete;

private:
  const bool m_was_cpu_thread = IsCPUThread();
};

void InitProcessor(System& system)
{
  PowerPC::PowerPCManager& power_pc = system.GetPowerPC();
  PowerPC::PowerPCState& state = power_pc.GetState();
  power_pc.Init();
  state.spr[PowerPC::SPR_PVR] = system.IsWii() ? PVR_WII : PVR_GAMECUBE;
  state.data_cache_on = MainSettings::AccurateCPUCache.Get();
  state.data_cache.Init(system.GetMemory());
  state.instruction_cache.Init(system.GetMemory());

  system.GetMMU().RebuildDataBATTable();
  system.GetMMU().RebuildInstructionBATTable();
  power_pc.OnMsrChanged();
  power_pc.GetDebugInterface().Init();
}

CPUCoreBase& ChooseCore(System& system, const MachineOptions& options)
{
  if (options.cpu_core)
    return *options.cpu_core;
  if (!options.recompiler)
    return system.GetInterpreter();
  system.GetJitInterface().SetCore(std::make_unique<Jit64>(system, options.adjust_recompiler));
  return *system.GetJitInterface().GetCore();
}

/// All but the CPU thread.
void BringUp(System& system, const MachineOptions& options, CPUCoreBase& core)
{
  const ActingAsCPUThread acting;
  if (!system.GetMemory().Init())
    throw std::bad_alloc();
  system.GetCoreTiming().SetOverclock(options.overclock);
  system.GetTimerUnit().Init();
  system.GetProcessorInterface().Init();
  system.GetGPFifo().Init();
  system.GetDSP().Init(options.dsp_recompiler);
  InitProcessor(system);
  core.Init();
}

/// What is left to do without a CPU thread, however far the start has come.
void TakeDown(System& system, CPUCoreBase& core)
{
  const ActingAsCPUThread acting;
  system.GetPowerPC().GetDebugInterface().Shutdown();  // takes patches out of what is still there
  core.Shutdown();
  if (system.GetJitInterface().GetCore() == &core)
    system.GetJitInterface().SetCore(nullptr);
  system.GetDVDThread().Stop();
  system.SetIOS(nullptr);          // takes its events out of the timing
  system.GetPowerPC().Shutdown();  // no thread schedules its events from here on
  system.GetCoreTiming().ClearEventTypes();
  system.GetMMU().Shutdown();
  system.GetDSP().Shutdown();
  system.GetMemory().Shutdown();
  SetState(State::Uninitialized);
}
}  // namespace

bool StartMachine(System& system, const MachineOptions& options)
{
  if (HoldsPauseLock())
    return false;
  // Who wants to pause the machine sees all of it or none, here and at its stop.
  const CPUThreadGuard guard(system);
  if (GetState(system) != State::Uninitialized)
    return false;
  SetState(State::Starting);
  system.SetIsWii(options.wii);
  system.SetMMUMode(options.mmu);
  system.SetPauseOnPanicMode(options.pause_on_panic);

  CPUCoreBase& core = ChooseCore(system, options);
  try
  {
    BringUp(system, options, core);
    system.GetCPU().Start(core);
  }
  catch (const std::exception& error)
  {
    LogError(LogType::PowerPC, "can't start the machine: {}", error.what());
    TakeDown(system, core);
    return false;
  }
  SetState(State::Running);
  return true;
}

void StopMachine(System& system)
{
  const CPUThreadGuard guard(system);
  if (GetState(system) == State::Uninitialized)
    return;
  SetState(State::Stopping);
  system.GetCPU().Stop();
  TakeDown(system, system.GetCPU().GetCore());
}
}  // namespace Core
