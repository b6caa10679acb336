#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"

namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace Fifo
{
constexpr std::size_t VIDEO_BUFFER_SIZE = 0x200004;
constexpr std::size_t AUX_BUFFER_SIZE = 0x200000;

/// How the thread that runs the graphics processor sleeps and is woken.
struct GpuBlockingLoop
{
  enum RunningState : int
  {
    Sleeping = 0,  // only `m_new_work_event` wakes it
    Idle = 1,
    Busy = 2,
    BusyWithNewWork = 3,
  };

  enum class StopMode
  {
    DontWait = 0,
    Wait = 1,
    WaitOrGiveUp = 2,
  };

  /// For the thread's start.
  void Prepare();
  /// There is new work.
  void Wake();
  bool IsDone() const { return m_stopped || m_running_state < Busy; }
  /// Until the work is done. With `give_up` a thread that shows no sign for a while counts as
  /// stopped.
  void Wait(bool give_up = false);
  void Stop(StopMode mode = StopMode::WaitOrGiveUp);

  std::mutex m_wait_lock;  // one thread at a time waits for `m_done_event`
  std::mutex m_prepare_lock;
  std::atomic<bool> m_stopped = true;
  std::atomic<bool> m_shutdown = true;
  Common::AutoResetEvent m_new_work_event;
  Common::AutoResetEvent m_done_event;
  std::atomic<int> m_running_state = Sleeping;
  std::atomic<bool> m_may_sleep = false;
};

/// Brings the guest's graphics commands to the graphics processor, on a thread of its own or on the
/// CPU thread. The operations belong to the CPU thread.
class FifoManager
{
public:
  explicit FifoManager(Core::System& system);
  ~FifoManager();

  void Init();
  void Shutdown();
  void RefreshConfig();

  /// For the thread that runs the graphics processor, and for its start and end.
  GpuBlockingLoop& GetGpuLoop() { return m_gpu_loop; }
  /// The graphics thread works in step with the CPU: `SyncGPU` waits for it, and `FlushGpu`
  /// doesn't.
  void SetDeterministicGpuThread(bool enabled) { m_use_deterministic_gpu_thread = enabled; }
  /// For the event that gives the graphics processor its time, when there is nothing left to do:
  /// `RunGpu` schedules it again.
  void SuspendSyncing(CoreTiming::EventType* sync_event);

  void SetEmulatorRunning(bool running);
  /// There are new commands.
  void RunGpu();
  /// Waits until a graphics thread has done what there is.
  void FlushGpu();
  void SyncGPU(bool move_read_pointer);
  void WaitForGpuIdle();

private:
  /// A thread of its own runs the graphics processor, as fast as it likes.
  bool HasFreeGpuThread() const;

  GpuBlockingLoop m_gpu_loop;
  std::atomic<bool> m_emulator_running = false;

  std::unique_ptr<u8[]> m_aux_buffer;
  u8* m_aux_write_pointer = nullptr;
  u8* m_aux_read_pointer = nullptr;

  bool m_use_deterministic_gpu_thread = false;
  CoreTiming::EventType* m_sync_event = nullptr;

  u8* m_video_buffer = nullptr;
  u8* m_read_pointer = nullptr;
  std::atomic<u8*> m_write_pointer = nullptr;
  std::atomic<u8*> m_seen_pointer = nullptr;
  u8* m_preprocess_read_pointer = nullptr;
  std::atomic<int> m_sync_ticks = 0;
  // The video thread ends the FIFO, perhaps while the CPU thread still asks it for something.
  std::atomic<bool> m_syncing_suspended = false;

  u64 m_config_callback_id = 0;
  bool m_config_callback_registered = false;
  // Written by whichever thread changes a setting.
  std::atomic<bool> m_config_sync_gpu = false;
  std::atomic<int> m_config_sync_gpu_max_distance = 0;
  std::atomic<int> m_config_sync_gpu_min_distance = 0;
  std::atomic<float> m_config_sync_gpu_overclock = 0;

  Core::System& m_system;
};
}  // namespace Fifo
