#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <queue>

#include "Common/AutoResetEvent.h"
#include "Common/Types.h"

class CPUCoreBase;
namespace Core
{
class System;
}

namespace CPU
{
enum class State : u32
{
  Running = 0,
  Stepping = 2,
  PowerDown = 3,
};

/// Whether guest code runs, and who may stop it.
class CPUManager
{
public:
  explicit CPUManager(Core::System& system);
  ~CPUManager();

  /// For `Core::StartMachine`: begins stepping, with a CPU thread that runs `core` when told to.
  void Start(CPUCoreBase& core);
  /// For `Core::StopMachine`: powers down and waits for the CPU thread's end.
  void Stop();

  /// May be read by any thread without a lock.
  State GetState() const { return m_state.load(std::memory_order_relaxed); }
  bool IsStepping() const { return GetState() == State::Stepping; }

  /// Asks the CPU to stop and does not wait. Any thread.
  void Break();
  void SetStepping(bool stepping);

  /// For `Core::PauseAndLockSystem`: returns whether the CPU ran.
  bool PauseAndLock();
  void RestoreStateAndUnlock(bool unpause);

private:
  std::atomic<State> m_state = State::PowerDown;

  // Held through a whole pause. Locked before `m_state_mutex`, never after it.
  std::mutex m_outer_mutex;
  bool m_lent_cpu_thread_flag = false;

  std::mutex m_state_mutex;                  // guards writes of the state, and the flags below
  std::condition_variable m_idle_condition;  // the CPU thread has stopped executing
  std::condition_variable m_run_condition;   // the CPU thread may go on
  bool m_cpu_thread_active = false;
  bool m_paused_and_locked = false;
  bool m_break_pending = false;
  std::queue<std::function<void()>> m_pending_work;  // for the CPU thread while it waits

  Common::AutoResetEvent m_run_event;
  Core::System& m_system;
};
}  // namespace CPU
