#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <queue>
#include <thread>

#include "Common/Types.h"
#include "Core/PauseLock.h"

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

/// The thread that executes guest code, whether it does so, and who may stop it.
class CPUManager
{
public:
  explicit CPUManager(Core::System& system);
  ~CPUManager();

  /// Starts the CPU thread, which waits, stepping. `core` must outlive `Stop`. Throws when the
  /// system has no thread left.
  void Start(CPUCoreBase& core);
  /// Waits for the CPU thread's end, and before for the end of another thread's pause.
  void Stop();

  /// The one that was last started.
  CPUCoreBase& GetCore() const { return *m_core; }

  /// May be read by any thread without a lock. It is `Stepping` also while any thread pauses the
  /// machine. The guest really stands when `Core::PauseAndLockSystem` returns false.
  State GetState() const { return m_state.load(std::memory_order_relaxed); }
  bool IsStepping() const { return GetState() == State::Stepping; }

  /// Asks the CPU to stop and does not wait. Any thread; on the CPU thread it takes effect at the
  /// end of the block.
  void Break();
  /// The same for a breakpoint or memory check at the instruction at `pc`, which has not executed:
  /// it will when the CPU goes on, without stopping again. CPU thread only.
  void BreakAt(u32 pc);
  /// Stops the CPU and waits until it stands, or lets it go on. During a pause of its own, a thread
  /// decides by this what comes after.
  void SetStepping(bool stepping);
  /// Has a CPU that doesn't run execute one instruction, and waits for it. Any thread but the CPU
  /// thread, also while it has paused the machine.
  void Step();
  /// While one instruction executes by itself. Memory checks keep quiet then. CPU thread only.
  bool IsInSingleStep() const { return m_in_single_step; }

  /// For `Core::PauseAndLockSystem`: returns whether the CPU ran.
  bool PauseAndLock();
  void RestoreStateAndUnlock(bool unpause);

private:
  void RunThread();
  void Execute();
  void SingleStep();
  void StopExecution();
  void TellAdjacentSystems(bool running);
  std::unique_lock<Core::PauseMutex> LockUnlessPausedHere();
  void WaitUntilIdle(std::unique_lock<std::mutex>& lock);

  std::atomic<State> m_state = State::PowerDown;

  // Held through a whole pause or step. Locked before `m_state_mutex`, never after it; the CPU
  // thread, which a pause waits for, locks the latter only.
  Core::PauseMutex m_outer_mutex;
  bool m_lent_cpu_thread_flag = false;

  std::mutex m_state_mutex;                 // guards writes of the state, and the fields below
  std::condition_variable m_run_condition;  // the CPU thread has something to do
  bool m_cpu_thread_active = false;
  bool m_paused_and_locked = false;
  std::optional<State> m_state_after_pause;  // in place of the one before it
  bool m_settings_changed = true;
  // For the CPU thread while it waits. Who hands it in holds the outer mutex until it is done.
  std::queue<std::function<void()>> m_pending_work;

  // The CPU thread's own.
  std::optional<u32> m_break_pc;  // of the breakpoint or memory check at which it stands
  bool m_in_single_step = false;

  u64 m_config_callback = 0;
  CPUCoreBase* m_core = nullptr;
  std::thread m_thread;
  Core::System& m_system;
};
}  // namespace CPU
