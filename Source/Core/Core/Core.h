#pragma once

#include <string>

#include "Common/Types.h"

namespace Core
{
class System;

enum class State : u32
{
  Uninitialized = 0,
  Paused = 1,  // never stored: a running machine whose CPU is stepping
  Running = 2,
  Stopping = 3,
  Starting = 4,
};

State GetState(System& system);
/// Whether a machine is up, paused or not.
bool IsRunning();
/// For the machine's start and stop only.
void SetState(State state);

/// Whether the same input must give the same run on every host, as movies and online games need.
bool WantsDeterminism();
void SetWantsDeterminism(bool wanted);
bool IsThrottlerTemporarilyDisabled();
void SetThrottlerTemporarilyDisabled(bool disabled);

/// Whether the calling thread may act as the CPU thread: it is the CPU thread, or it has paused it.
bool IsCPUThread();
void SetCPUThreadFlag();
void ClearCPUThreadFlag();

/// Stops the CPU, the DSP and the graphics FIFO for the calling thread. The result goes to
/// `UnlockAndRestoreSystem`. Pauses nest. Not for the CPU thread, which others may wait for while
/// they hold the lock. Prefer `CPUThreadGuard`, which knows this.
bool PauseAndLockSystem(System& system);
void UnlockAndRestoreSystem(System& system, bool unpause);

/// While it lives, the calling thread may touch what belongs to the CPU thread. Operations that
/// need this take a guard as proof.
class CPUThreadGuard final
{
public:
  explicit CPUThreadGuard(System& system);
  ~CPUThreadGuard();
  CPUThreadGuard(const CPUThreadGuard&) = delete;
  CPUThreadGuard& operator=(const CPUThreadGuard&) = delete;

  System& GetSystem() const { return m_system; }

private:
  System& m_system;
  const bool m_was_cpu_thread;
  bool m_was_unpaused = false;
};

/// Shows a line over the picture. Dropped without a machine, or when it isn't plain printable
/// ASCII.
void DisplayOnScreenMessage(std::string message, u32 duration_ms);
/// Passes a HOST_MESSAGE_... (`Core/HostReceiver.h`) to the host receiver, if there is one.
void DispatchHostMessage(int kind);
void SendTimeBaseIfNetPlay();
}  // namespace Core
