#pragma once

#include <functional>

class CPUCoreBase;
struct JitOptions;
namespace Core
{
class System;

struct MachineOptions
{
  bool wii = false;
  /// Translation faults raise the guest's exceptions. Without it they are reported to the user, and
  /// the guest gets memory at 0x40000000 and 0x70000000 that needs no page table.
  bool mmu = false;
  bool pause_on_panic = false;
  float overclock = 1;  // factor on the speed of the guest's CPU

  /// Guest code is recompiled, not interpreted.
  bool recompiler = false;
  /// Changes what the settings have given the recompiler, each time that it reads them.
  std::function<void(JitOptions&)> adjust_recompiler = nullptr;
  /// Executes guest code in the place of either; it must outlive the machine.
  CPUCoreBase* cpu_core = nullptr;

  /// The code of the audio DSP is recompiled, not interpreted.
  bool dsp_recompiler = false;
};

/// Brings a machine up, with its memory zeroed and its CPU stepping, so that the caller can load a
/// program, set `pc` and `next_pc` and call `CPU::CPUManager::SetStepping(false)`. False when one
/// is up already or the host lacks memory or threads for it, and under the caller's own pause or
/// `CPUThreadGuard`, which would not hold the new machine. Whoever starts a machine stops it, on
/// any thread but the CPU's.
/// The recompiler answers memory faults: install a crash handler of your own before the start, or
/// else pass on what isn't yours. A child of `fork` has no CPU thread: it leaves by `_exit` or
/// `exec`.
bool StartMachine(System& system, const MachineOptions& options = {});

/// Waits for the CPU thread and clears all that the machine has left, for the next start.
void StopMachine(System& system);
}  // namespace Core
