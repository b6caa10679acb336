/*
 * Keeps the machine's run state and lets a thread stop the machine while it works on it. A
 * CPUThreadGuard pauses on construction and restores on destruction, unless it is made on the CPU
 * thread. Pauses nest within a thread: a recursive hold on the mutex is counted per thread, and
 * only the pause that really stopped the machine starts it again. The remaining functions pass
 * messages to the screen, the host and NetPlay.
 */
#include "Core/Core.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "Core/HW/CPU.h"
#include "Core/HW/DSP.h"
#include "Core/HW/DSPEmulator.h"
#include "Core/HostReceiver.h"
#include "Core/NetPlayClient.h"
#include "Core/PauseLock.h"
#include "Core/System.h"
#include "InputCommon/GCAdapter.h"
#include "InputCommon/Pad.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"
#include "VideoCommon/Fifo/Fifo.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"

namespace Core
{
static std::atomic<State> s_state = State::Uninitialized;
static std::atomic<bool> s_wants_determinism = false;
static std::atomic<bool> s_throttler_temporarily_disabled = false;
static thread_local bool t_is_cpu_thread = false;

// One thread at a time pauses the machine. The lock guards the depth below it.
static thread_local int t_pause_depth = 0;
static PauseMutex s_pause_mutex;
static int s_stopping_depth = 0;  // of the pause that has stopped the machine; 0 without one

State GetState(System& system)
{
  const State state = s_state;
  // Stepping shows up only here: IsRunning() still returns true while this reports Paused.
  return state == State::Running && system.GetCPU().IsStepping() ? State::Paused : state;
}

bool IsRunning()
{
  return s_state == State::Running;
}

void SetState(State state)
{
  s_state = state;
}

bool WantsDeterminism()
{
  return s_wants_determinism;
}

void SetWantsDeterminism(bool wanted)
{
  s_wants_determinism = wanted;
}

bool IsThrottlerTemporarilyDisabled()
{
  return s_throttler_temporarily_disabled;
}

void SetThrottlerTemporarilyDisabled(bool disabled)
{
  s_throttler_temporarily_disabled = disabled;
}

bool IsCPUThread()
{
  return t_is_cpu_thread;
}

void SetCPUThreadFlag()
{
  t_is_cpu_thread = true;
}

void ClearCPUThreadFlag()
{
  t_is_cpu_thread = false;
}

static void ResetAllRumble()
{
  GCAdapter::ResetRumble();
  if (!Pad::IsInitialized())
    return;
  for (int pad = 0; pad < 4; ++pad)
    Pad::ResetRumble(pad);
}

void PauseMutex::lock()
{
  // The waiting thread keeps serving GPU requests, since the holder of the lock may itself be
  // waiting for one. try_lock must also succeed for the thread that already holds the mutex, or
  // nested pauses would hang.
  g_gpu_request_queue.ServeUntil([this] { return m_mutex.try_lock(); });
}

void PauseMutex::unlock()
{
  m_mutex.unlock();
  // Waiters sleep in the queue, not on the mutex, so they must be woken to try the lock again.
  g_gpu_request_queue.Wake();
}

bool HoldsPauseLock()
{
  return t_pause_depth != 0;
}

bool PauseAndLockSystem(System& system)
{
  s_pause_mutex.lock();
  ++t_pause_depth;
  if (s_stopping_depth != 0)
    return false;  // an enclosing pause has done it
  if (s_state != State::Running)
    return true;

  // Suppose an outer pause found the machine not running and a nested one finds it running: depth
  // 2 is recorded, and only the nested unlock resumes.
  s_stopping_depth = t_pause_depth;
  const bool was_unpaused = system.GetCPU().PauseAndLock();
  if (DSPEmulator* const dsp = system.GetDSP().GetDSPEmulator())
    dsp->Pause();
  system.GetFifo().WaitForGpuIdle();
  ResetAllRumble();
  return was_unpaused;
}

void UnlockAndRestoreSystem(System& system, bool unpause)
{
  // Adopts the lock taken by PauseAndLockSystem, so this must run on the same thread. It is
  // released last, after the machine has been restored.
  const std::unique_lock unlock_at_exit(s_pause_mutex, std::adopt_lock);
  // What this pause has stopped goes on, whatever has become of the machine's state meanwhile.
  if (s_stopping_depth == t_pause_depth--)
  {
    s_stopping_depth = 0;
    if (DSPEmulator* const dsp = system.GetDSP().GetDSPEmulator())
      dsp->Resume();
    ResetAllRumble();
    system.GetCPU().RestoreStateAndUnlock(unpause);
  }
}

CPUThreadGuard::CPUThreadGuard(System& system) : m_system(system), m_was_cpu_thread(IsCPUThread())
{
  // The CPU thread must not wait for itself to stop. The answer is remembered so that the
  // destructor undoes exactly what was done here.
  if (!m_was_cpu_thread)
    m_was_unpaused = PauseAndLockSystem(m_system);
}

CPUThreadGuard::~CPUThreadGuard()
{
  if (!m_was_cpu_thread)
    UnlockAndRestoreSystem(m_system, m_was_unpaused);
}

void DisplayOnScreenMessage(std::string message, u32 duration_ms)
{
  const State state = s_state;
  if (state != State::Running && state != State::Starting)
    return;
  // One character outside printable ASCII, even a line break or a UTF-8 byte, drops the whole
  // message. An empty message passes.
  if (!std::ranges::all_of(message, [](char c) { return c >= ' ' && c <= '~'; }))
    return;
  OnScreenMessages::AddMessage(std::move(message), duration_ms, OnScreenMessages::YELLOW);
}

void DispatchHostMessage(int kind)
{
  HostReceiver* const receiver = GetHostReceiver();
  if (!receiver)
    return;
  if (kind == HOST_MESSAGE_TAKE_PENDING)
    HostReceiverTakePending(*receiver);
  else if (kind == HOST_MESSAGE_NOTIFY)
    HostReceiverThrottle(*receiver);
}

void SendTimeBaseIfNetPlay()
{
  if (NetPlay::IsNetPlayRunning())
    NetPlay::SendTimeBase();
}
}  // namespace Core
