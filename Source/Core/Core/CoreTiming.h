#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "Common/Threads/WaitableQueue.h"
#include "Common/Time.h"
#include "Common/Types.h"

namespace Core
{
class System;
}

namespace CoreTiming
{
constexpr int MAX_SLICE_LENGTH = 20000;

using EventCallback = std::function<void(Core::System& system, u64 user_data, s64 cycles_late)>;

struct EventType
{
  EventCallback callback;
  const std::string* name = nullptr;
};

struct Event
{
  s64 time = 0;       // in ticks; until it reaches the heap, relative
  u64 insertion = 0;  // orders events of the same tick
  u64 user_data = 0;
  EventType* type = nullptr;
};

enum class ScheduleOrigin
{
  CPUThread = 0,
  OtherThread = 1,
  AskAtCall = 2,
};

/// What it takes to tell the time from the downcount. Recompiled code reads it.
struct TimingGlobals
{
  s64 global_timer = 0;  // ticks at the start of the slice; exact while events run
  s32 slice_length = 0;
  u64 time_base_start_value = 0;
  u64 time_base_start_ticks = 0;
  float ticks_per_downcount = 0;  // 1 / overclock, as the current slice has it
};

/// Timed events of the machine, counted in CPU ticks.
/// The CPU thread owns the heap and all else here; any thread may schedule.
class CoreTimingManager
{
public:
  explicit CoreTimingManager(Core::System& system);
  ~CoreTimingManager();

  /// Names are registered once, during a start. The type stays valid until `ClearEventTypes`.
  EventType* RegisterEvent(const std::string& name, EventCallback callback);
  /// For what may start more than once on one machine, as the video core does.
  EventType* FindOrRegisterEvent(const std::string& name, EventCallback callback);
  /// For the CPU thread the cycles count from now, for others from the start of the slice in which
  /// the CPU thread notices.
  void ScheduleEvent(s64 cycles_into_future, EventType* event_type, u64 user_data = 0,
                     ScheduleOrigin origin = ScheduleOrigin::CPUThread);
  /// Forgets what the CPU thread has scheduled.
  void RemoveEvent(EventType* type);
  /// The same with what other threads have scheduled.
  void RemoveAllEvents(EventType* type);
  /// For the machine's stop: forgets all events and types, and time begins again at 0.
  void ClearEventTypes();

  /// Takes in what other threads have scheduled.
  void MoveEvents();
  /// Runs what is due and starts the next slice. False when the CPU has been asked to stop. If not,
  /// it must execute the slice: it may stand at an interrupt's vector.
  bool Advance();
  void ShortenCurrentSlice(s64 cycles);
  /// For single steps, which do not count the cycles of an instruction.
  void SetSliceLength(s32 length) { m_globals.slice_length = length; }
  s64 GetTicks() const;
  const TimingGlobals& GetGlobals() const { return m_globals; }
  /// The guest waits: ends the slice.
  void Idle();
  void SleepUntil(std::chrono::steady_clock::time_point time);

  /// The user's factor on the CPU's speed, above 0; from the next slice on.
  void SetOverclock(float factor);
  void SetSyncOnIdle(bool sync) { m_sync_gpu_on_idle = sync; }

  // Where time base and decrementer were last written, for `HW::TimerUnit`.
  u64 GetTimeBaseStartValue() const { return m_globals.time_base_start_value; }
  void SetTimeBaseStartValue(u64 value) { m_globals.time_base_start_value = value; }
  u64 GetTimeBaseStartTicks() const { return m_globals.time_base_start_ticks; }
  void SetTimeBaseStartTicks(u64 ticks) { m_globals.time_base_start_ticks = ticks; }
  u32 GetDecrementerStartValue() const { return m_decrementer_start_value; }
  void SetDecrementerStartValue(u32 value) { m_decrementer_start_value = value; }
  u64 GetDecrementerStartTicks() const { return m_decrementer_start_ticks; }
  void SetDecrementerStartTicks(u64 ticks) { m_decrementer_start_ticks = ticks; }

private:
  s64 GetRemainingTicks() const;
  void PushEvent(Event event);

  TimingGlobals m_globals;
  float m_downcount_per_tick = 0;  // the overclock of the current slice
  Core::System& m_system;

  std::unordered_map<std::string, EventType> m_event_types;
  std::vector<Event> m_events;  // a heap, the next event first
  u64 m_insertion_counter = 0;

  std::mutex m_queue_mutex;  // orders the other threads that schedule
  Common::WaitableQueue<Event> m_queue;

  s64 m_idled_cycles = 0;
  u32 m_decrementer_start_value = 0;
  u64 m_decrementer_start_ticks = 0;
  bool m_in_event_loop = false;

  // The factors that the next slice takes.
  float m_configured_ticks_per_downcount = 1;
  float m_configured_downcount_per_tick = 1;
  bool m_sync_gpu_on_idle = false;

  bool m_use_precision_timer = false;
  Common::WaitableSleepTimer m_cpu_thread_timer, m_other_threads_timer;
};
}  // namespace CoreTiming
