/*
 * Keeps the machine's clock and runs callbacks when their time comes. What the CPU thread
 * schedules goes straight onto a heap ordered by absolute tick; what other threads schedule waits
 * in a queue with a relative time until the CPU thread collects it. Time moves in slices:
 * `Advance` books the ticks of the slice that has ended, runs the due events and sets a downcount
 * that reaches no further than the next one. Within a slice, `GetTicks` works out the present from
 * what is left of that downcount.
 */
#include "Core/CoreTiming.h"

#include <algorithm>

#include "Common/Alert.h"
#include "Common/Config/Layers.h"
#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "VideoCommon/Fifo/Fifo.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"

namespace CoreTiming
{
/// The order of the heap, whose first element is the greatest.
static bool IsLater(const Event& a, const Event& b)
{
  // With "later" in the place of "less", the heap's greatest element is the earliest event. On
  // equal times the one pushed first runs first: insertions 4 and 7 at tick 100 run in that order.
  return a.time != b.time ? a.time > b.time : a.insertion > b.insertion;
}

CoreTimingManager::CoreTimingManager(Core::System& system) : m_system(system) {}

CoreTimingManager::~CoreTimingManager() = default;

EventType* CoreTimingManager::RegisterEvent(const std::string& name, EventCallback callback)
{
  ASSERT_MSG(LogType::PowerPC, !m_event_types.contains(name),
             "CoreTiming Event \"{}\" is already registered. Events should only be registered "
             "during Init to avoid breaking save states.",
             name);
  return FindOrRegisterEvent(name, std::move(callback));
}

EventType* CoreTimingManager::FindOrRegisterEvent(const std::string& name, EventCallback callback)
{
  // A known name keeps its old callback, and the new one is dropped. Elements of an
  // `unordered_map` stay where they are when it grows, so events may hold the returned pointer and
  // the type may point at its own key.
  const auto [it, inserted] = m_event_types.try_emplace(name);
  if (inserted)
    it->second = {std::move(callback), &it->first};
  return &it->second;
}

void CoreTimingManager::ScheduleEvent(s64 cycles_into_future, EventType* event_type, u64 user_data,
                                      ScheduleOrigin origin)
{
  ASSERT_MSG(LogType::PowerPC, event_type, "Event type is nullptr, will crash now.");
  if (!event_type)
    return;

  bool from_cpu_thread = origin == ScheduleOrigin::CPUThread;
  if (origin == ScheduleOrigin::AskAtCall)
  {
    from_cpu_thread = Core::IsCPUThread();
  }
  else
  {
    ASSERT_MSG(LogType::PowerPC, from_cpu_thread == Core::IsCPUThread(),
               "A \"{}\" event was scheduled from the wrong thread ({})", *event_type->name,
               from_cpu_thread ? "CPU" : "non-CPU");
  }

  if (from_cpu_thread)
  {
    const s64 due = GetTicks() + cycles_into_future;
    // While events run there is no slice to cut: the next one is yet to come.
    if (!m_in_event_loop)
      ShortenCurrentSlice(cycles_into_future);
    PushEvent({.time = due, .user_data = user_data, .type = event_type});
    return;
  }

  // Such an event gets its tick from the moment the CPU thread happens to collect it, which
  // differs from run to run.
  if (Core::WantsDeterminism())
  {
    Common::LogError(LogType::PowerPC,
                     "Someone scheduled an off-thread \"{}\" event while netplay or movie "
                     "play/record was active.  This is likely to cause a desync.",
                     *event_type->name);
  }
  std::lock_guard lock(m_queue_mutex);
  m_queue.Push({.time = cycles_into_future, .user_data = user_data, .type = event_type});
}

void CoreTimingManager::PushEvent(Event event)
{
  event.insertion = m_insertion_counter++;
  m_events.push_back(event);
  std::ranges::push_heap(m_events, IsLater);
}

void CoreTimingManager::RemoveEvent(EventType* type)
{
  // Erasing from the middle breaks the heap order, so it is rebuilt, but only if something went.
  if (std::erase_if(m_events, [type](const Event& event) { return event.type == type; }) != 0)
    std::ranges::make_heap(m_events, IsLater);
}

void CoreTimingManager::RemoveAllEvents(EventType* type)
{
  // Once the queue is emptied into the heap, a single search finds the events of both origins.
  MoveEvents();
  RemoveEvent(type);
}

void CoreTimingManager::ClearEventTypes()
{
  // Events point at their types, so they go first. The configured factors stay, and the next
  // `Advance` takes them up again.
  m_queue.Clear();
  m_events.clear();
  m_event_types.clear();

  m_globals = {};
  m_downcount_per_tick = 0;
  m_insertion_counter = 0;
  m_idled_cycles = 0;
  m_decrementer_start_value = 0;
  m_decrementer_start_ticks = 0;
}

void CoreTimingManager::MoveEvents()
{
  for (Event event; m_queue.Pop(&event);)
  {
    event.time += m_globals.global_timer;
    PushEvent(event);
  }
}

bool CoreTimingManager::Advance()
{
  Config::RunCpuThreadCallbacks();
  // Must come before the timer moves on, since queued times count from the start of the old slice.
  // With the timer at 50000, a delay of 300 falls due at 50300; if the slice ran 1000 ticks, the
  // event runs 700 late.
  MoveEvents();

  // The old slice ran at the old factor.
  const s64 executed = m_globals.slice_length - GetRemainingTicks();
  // Under an old factor of 2, a slice of 20000 ticks had a downcount of 40000. If 10000 of it is
  // left, that is 5000 ticks, and 15000 were executed. A negative downcount books more than the
  // slice's length.
  m_globals.ticks_per_downcount = m_configured_ticks_per_downcount;
  m_downcount_per_tick = m_configured_downcount_per_tick;
  m_globals.global_timer += executed;
  m_globals.slice_length = MAX_SLICE_LENGTH;

  // Events are work of the host's, and don't compute in the guest's mode, which they may change.
  constexpr u32 GUEST_MODE = PowerPC::FPSCR_RN | PowerPC::FPSCR_NI;
  PowerPC::PowerPCManager& power_pc = m_system.GetPowerPC();
  PowerPC::PowerPCState& state = power_pc.GetState();
  m_in_event_loop = true;
  // The front is looked up anew each time, so an event that a callback schedules for the present
  // tick still runs in this pass.
  while (!m_events.empty() && m_events.front().time <= m_globals.global_timer)
  {
    std::ranges::pop_heap(m_events, IsLater);
    // Copied and taken off before the call, because a callback may push events and so move the
    // vector's elements.
    const Event event = m_events.back();
    m_events.pop_back();
    if (state.fpscr & GUEST_MODE)
      Common::SetHostFloatMode(0, false);
    event.type->callback(m_system, event.user_data, m_globals.global_timer - event.time);
  }
  m_in_event_loop = false;
  if (state.fpscr & GUEST_MODE)
    RoundingModeUpdated(state);

  if (!m_events.empty())
  {
    // The loop has left only events that lie ahead, so the length is at least 1. The minimum is
    // taken in 64 bits, before the cast could cut off a distant time.
    m_globals.slice_length =
        s32(std::min<s64>(m_events.front().time - m_globals.global_timer, MAX_SLICE_LENGTH));
  }
  state.downcount = s32(float(m_globals.slice_length) * m_downcount_per_tick);
  // A CPU that has been asked to stop takes its interrupts when it goes on: whoever looks in finds
  // the program, not the start of a handler. A single step delivers them behind its instruction, or
  // a debugger whose guest always has one waiting would never get past a breakpoint.
  const CPU::CPUManager& cpu = m_system.GetCPU();
  const bool goes_on = cpu.GetState() == CPU::State::Running;
  if (goes_on && !cpu.IsInSingleStep())
    power_pc.CheckExternalExceptions();
  return goes_on;
}

s64 CoreTimingManager::GetRemainingTicks() const
{
  return s32(float(m_system.GetPowerPC().GetState().downcount) * m_globals.ticks_per_downcount);
}

void CoreTimingManager::ShortenCurrentSlice(s64 cycles)
{
  // Length and downcount shrink by the same number of ticks, so the present doesn't move. At
  // factor 1, with 15000 of 20000 left, a cut to 1000 makes the length 6000, and 5000 ticks have
  // still passed. A slice is not lengthened here.
  cycles = std::max<s64>(cycles, 0);
  const s64 remaining = GetRemainingTicks();
  if (cycles >= remaining)
    return;
  m_globals.slice_length += s32(cycles - remaining);
  m_system.GetPowerPC().GetState().downcount = s32(float(cycles) * m_downcount_per_tick);
}

s64 CoreTimingManager::GetTicks() const
{
  // During events the length is already that of the next slice while the downcount is still the
  // old one, so the formula below would not hold.
  if (m_in_event_loop)
    return m_globals.global_timer;
  return m_globals.global_timer + m_globals.slice_length - GetRemainingTicks();
}

void CoreTimingManager::Idle()
{
  if (m_sync_gpu_on_idle)
    m_system.GetFifo().FlushGpu();
  PowerPC::PowerPCState& state = m_system.GetPowerPC().GetState();
  PowerPC::UpdatePerformanceMonitor(u32(state.downcount), 0, 0, state);
  // The ticks left are noted before the downcount is cleared. With 0 left, the next `Advance`
  // books the whole slice as executed.
  m_idled_cycles += GetRemainingTicks();
  state.downcount = 0;
}

void CoreTimingManager::SleepUntil(std::chrono::steady_clock::time_point time)
{
  const bool is_cpu_thread = Core::IsCPUThread();
  const auto start = std::chrono::steady_clock::now();
  if (!m_use_precision_timer)
    Common::SleepUntilSteadyTime(time);
  else if (is_cpu_thread)
    m_cpu_thread_timer.SleepUntil(time);
  else
    m_other_threads_timer.SleepUntil(time);

  if (is_cpu_thread)
  {
    const std::chrono::nanoseconds slept = std::chrono::steady_clock::now() - start;
    m_system.GetPerformanceMetrics().AddThrottleSleep(u64(slept.count()));
  }
}

void CoreTimingManager::SetOverclock(float factor)
{
  // Only the configured pair changes. A new factor within a slice would make the time jump: a
  // downcount of 10000 is 10000 ticks at factor 1, but 5000 at 2.
  m_configured_ticks_per_downcount = 1 / factor;
  m_configured_downcount_per_tick = factor;
}
}  // namespace CoreTiming
