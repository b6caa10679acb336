/*
 * Checks the event scheduler and the guest timers that run on it. A long random run makes the same
 * calls on CoreTiming and on a slow, simple model, then compares the clock, the slice ends and the
 * fired events. Shorter tests cover scheduling from a second thread, bad calls, and the time base
 * and decrementer. Time passes when a test lowers the downcount; once that reaches zero the slice
 * is over, and Advance runs what is due and starts another. The tests share one global System, so
 * the fixture has to undo its changes.
 */
#include "Core/CoreTiming.h"

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "Core/Core.h"
#include "Core/HW/TimerUnit.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using CoreTiming::EventType;
using CoreTiming::ScheduleOrigin;
using testing::HasSubstr;

namespace
{
struct Firing
{
  int type;
  u64 user_data;
  // Ticks from the due time to the call; comparing it checks the due time as well.
  s64 cycles_late;

  bool operator==(const Firing&) const = default;
};

/// The same rules with exact ticks, a plain list and a search through all of it.
struct NaiveTiming
{
  struct Entry
  {
    // An absolute tick in entries, but still a delay in queue until TakeQueue adds the base.
    s64 time;
    // Breaks ties: events due at the same tick fire in the order they were added.
    u64 order;
    int type;
    u64 user_data;
  };

  void Schedule(s64 cycles, int type, u64 user_data)
  {
    entries.push_back({now + cycles, next_order++, type, user_data});
    // Advance works out slice_end again after its callbacks, so only a call from outside them has
    // to shorten the slice. A negative delay counts as zero here, but the entry keeps its earlier
    // due time.
    if (!firing)
      slice_end = std::min(slice_end, now + std::max<s64>(cycles, 0));
  }
  // Queued delays count from the start of the slice, not from the call. With slice_start at 5000,
  // a delay of 100 queued at tick 5700 is due at 5100 and fires late. The current slice isn't
  // shortened for it.
  void TakeQueue(s64 base)
  {
    for (const Entry& entry : queue)
      entries.push_back({base + entry.time, next_order++, entry.type, entry.user_data});
    queue.clear();
  }
  void Remove(int type)
  {
    std::erase_if(entries, [type](const Entry& entry) { return entry.type == type; });
  }
  template <typename Callback>
  void Advance(Callback callback)
  {
    // Has to happen before slice_start moves on below.
    TakeQueue(slice_start);
    firing = true;
    while (true)
    {
      const auto first = std::ranges::min_element(
          entries, {}, [](const Entry& entry) { return std::pair(entry.time, entry.order); });
      if (first == entries.end() || first->time > now)
      {
        slice_start = now;
        slice_end = now + 20000;
        if (first != entries.end())
          slice_end = std::min(slice_end, first->time);
        break;
      }
      // Copied and erased before the call, since the callback may add or remove entries and
      // invalidate the iterator.
      const Entry entry = *first;
      entries.erase(first);
      callback(Firing{entry.type, entry.user_data, now - entry.time});
    }
    firing = false;
  }

  s64 now = 0, slice_start = 0, slice_end = 0;
  u64 next_order = 0;
  bool firing = false;
  std::vector<Entry> entries, queue;
};

class EventTiming : public testing::Test
{
protected:
  void SetUp() override { Core::SetCPUThreadFlag(); }
  // The callbacks refer to locals of the finished test, so their event types must be gone before
  // another test runs.
  void TearDown() override
  {
    timing.SetOverclock(1);
    timing.ClearEventTypes();
    system.GetPowerPC().Shutdown();
    Core::ClearCPUThreadFlag();
  }

  Core::System& system = Core::System::GetInstance();
  CoreTiming::CoreTimingManager& timing = system.GetCoreTiming();
  PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
  AlertRecorder alerts;
};
}  // namespace

TEST_F(EventTiming, AgreesWithANaiveModel)
{
  constexpr int TYPES = 5;
  std::mt19937 random(4104);
  // The seed is fixed and the modulo doesn't depend on the library, unlike the standard
  // distributions, so a failure comes back at the same step.
  const auto below = [&random](u32 limit) { return s64(random() % limit); };

  NaiveTiming model;
  std::vector<EventType*> types;
  std::vector<Firing> fired, expected;

  // Some events schedule another one, or remove all of a type.
  const auto react = [](const Firing& firing, auto schedule, auto remove)
  {
    // The low octal digit picks the reaction and the rest is passed on. For 801, rest is 100 and
    // the digit 1, so an event of type 0 follows in 50 cycles with data 100; its digit 4 then does
    // nothing. A small rest gives a negative delay, which is due within the same Advance.
    const u64 rest = firing.user_data / 8;
    const int type = int(rest % TYPES);
    if (firing.user_data % 8 < 3)
      schedule(s64(rest % 30000) - 50, type, rest);
    else if (firing.user_data % 8 == 3)
      remove(type);
  };
  for (int type = 0; type < TYPES; ++type)
  {
    types.push_back(
        timing.RegisterEvent("Test" + std::to_string(type),
                             [&, type](Core::System&, u64 user_data, s64 late)
                             {
                               fired.push_back({type, user_data, late});
                               react(
                                   fired.back(),
                                   [&](s64 cycles, int other, u64 data)
                                   { timing.ScheduleEvent(cycles, types[other], data); },
                                   [&](int other) { timing.RemoveEvent(types[other]); });
                             }));
  }

  // A new factor applies from the next Advance on, so the one in use is kept apart from the one
  // last set.
  int overclock = 1, next_overclock = 1;
  const auto advance = [&]
  {
    timing.Advance();
    model.Advance(
        [&](const Firing& firing)
        {
          expected.push_back(firing);
          react(
              firing, [&](s64 cycles, int type, u64 data) { model.Schedule(cycles, type, data); },
              [&](int type) { model.Remove(type); });
        });
    overclock = next_overclock;
  };
  advance();

  std::size_t total = 0;
  for (int step = 0; step < 100'000; ++step)
  {
    const int type = int(below(TYPES));
    // One delay in eight may be negative or outlast a whole slice of 20000 ticks.
    const s64 cycles = below(8) == 0 ? below(60000) - 100 : below(2000);
    const u64 user_data = random();
    switch (below(12))
    {
      case 0:
      case 1:
      case 2:
        timing.ScheduleEvent(cycles, types[type], user_data);
        model.Schedule(cycles, type, user_data);
        break;
      case 3:
        // AskAtCall goes by this flag, so without it the call counts as coming from another thread
        // and the event is queued.
        Core::ClearCPUThreadFlag();
        timing.ScheduleEvent(cycles, types[type], user_data, ScheduleOrigin::AskAtCall);
        Core::SetCPUThreadFlag();
        model.queue.push_back({cycles, 0, type, user_data});
        break;
      case 4:
        if (below(4) == 0)
        {
          // Queued events survive this call, whereas RemoveAllEvents takes them in first and so
          // reaches them too.
          timing.RemoveEvent(types[type]);
          model.Remove(type);
        }
        break;
      case 5:
        if (below(4) == 0)
        {
          timing.RemoveAllEvents(types[type]);
          model.TakeQueue(model.slice_start);
          model.Remove(type);
        }
        break;
      case 6:
        next_overclock = 1 + int(below(2));
        timing.SetOverclock(float(next_overclock));
        break;
      default:
      {
        const s64 ticks = below(1000);
        // The downcount is in overclocked cycles: with a factor of 2, 500 ticks take 1000 off it.
        state.downcount -= s32(ticks) * overclock;
        model.now += ticks;
        break;
      }
    }
    ASSERT_EQ(timing.GetTicks(), model.now) << step;
    ASSERT_EQ(state.downcount <= 0, model.now >= model.slice_end) << step;
    if (state.downcount <= 0)
    {
      advance();
      ASSERT_EQ(fired, expected) << step;
      total += fired.size();
      fired.clear();
      expected.clear();
    }
  }
  // Agreement would mean little if hardly anything had fired.
  EXPECT_GT(total, 10'000u);
  EXPECT_EQ(alerts.Take(), "");
}

TEST_F(EventTiming, TakesEventsFromAnotherThread)
{
  constexpr u64 COUNT = 20'000;
  u64 arrived = 0;
  // Advance runs the callback on this thread, so arrived needs no lock. Equal delays must keep the
  // order in which the producer sent them.
  EventType* const type = timing.RegisterEvent(
      "Test", [&](Core::System&, u64 user_data, s64) { EXPECT_EQ(user_data, arrived++); });
  std::jthread producer(
      [&]
      {
        for (u64 i = 0; i < COUNT; ++i)
          timing.ScheduleEvent(0, type, i, ScheduleOrigin::OtherThread);
      });
  while (arrived < COUNT)
  {
    timing.Advance();
    // Uses up the slice at once. A lost event would keep this loop from ending.
    state.downcount = 0;
  }
}

TEST_F(EventTiming, RefusesWhatCannotBeRight)
{
  int first = 0, second = 0;
  EventType* const type = timing.RegisterEvent("Test", [&](Core::System&, u64, s64) { ++first; });
  // The second registration returns the existing type and its callback is dropped, as the counts
  // at the end show.
  EXPECT_EQ(timing.RegisterEvent("Test", [&](Core::System&, u64, s64) { ++second; }), type);
  EXPECT_THAT(alerts.Take(), HasSubstr("CoreTiming Event \"Test\" is already registered."));

  timing.ScheduleEvent(0, nullptr);
  EXPECT_THAT(alerts.Take(), HasSubstr("Event type is nullptr"));

  // Still it is scheduled as declared.
  timing.ScheduleEvent(0, type, 0, ScheduleOrigin::OtherThread);
  EXPECT_THAT(alerts.Take(),
              HasSubstr("A \"Test\" event was scheduled from the wrong thread (non-CPU)"));
  timing.Advance();
  EXPECT_EQ(first, 1);
  EXPECT_EQ(second, 0);
}

TEST_F(EventTiming, CountsTheGuestsTimers)
{
  HW::TimerUnit& timers = system.GetTimerUnit();
  timers.Init();
  timing.Advance();
  const auto run = [&](s64 ticks)
  {
    for (const s64 end = timing.GetTicks() + ticks; timing.GetTicks() < end;)
    {
      // Never steps past the end of the slice, so events fire on their exact tick. Ticks and
      // downcount are equal here because the overclock is 1.
      state.downcount -= s32(std::min<s64>(end - timing.GetTicks(), state.downcount));
      if (state.downcount <= 0)
        timing.Advance();
    }
  };

  run(1000);
  // The timers step once in 12 ticks, so 24 ticks add 2 and carry into the upper word.
  state.SetTimeBase(0x1234567'FFFFFFFF);
  timers.OnTimeBaseWrite();
  EXPECT_EQ(timers.ComputeTimeBase(), 0x1234567'FFFFFFFFu);
  run(24);
  EXPECT_EQ(timers.ComputeTimeBase(), 0x1234568'00000001u);

  // After 1199 ticks 99 steps are done and 1 is left; tick 1200 brings the exception. Cut to 32
  // bits, 0x15555556 * 12 would be 8 and 0x40000000 * 12 would be 0, and both would fire far too
  // early.
  struct
  {
    u32 value;
    s64 ticks;
    bool fires;
    u32 left;
  } const cases[] = {
      {100, 1199, false, 1},
      {100, 1200, true, 0},
      // The product with 12 doesn't fit in 32 bits.
      {0x15555556, 100'000, false, 0x15555556 - 8333},
      {0x40000000, 100'000, false, 0x40000000 - 8333},
  };
  for (const auto& c : cases)
  {
    state.pending_exceptions = 0;
    state.spr[PowerPC::SPR_DEC] = c.value;
    timers.OnDecrementerWrite();
    EXPECT_EQ(timers.ComputeDecrementer(), c.value);
    run(c.ticks);
    EXPECT_EQ(state.pending_exceptions, c.fires ? PowerPC::EXCEPTION_DECREMENTER : 0) << c.value;
    // The register keeps the written value while counting; ComputeDecrementer derives the current
    // one from the clock.
    EXPECT_EQ(state.spr[PowerPC::SPR_DEC], c.fires ? 0xFFFFFFFF : c.value);
    EXPECT_EQ(timers.ComputeDecrementer(), c.left);
  }

  // A negative value takes the pending event away.
  state.pending_exceptions = 0;
  // Due after 120 ticks, well within the run below, so an event left behind would show.
  state.spr[PowerPC::SPR_DEC] = 10;
  timers.OnDecrementerWrite();
  state.spr[PowerPC::SPR_DEC] = 0x80000000;
  timers.OnDecrementerWrite();
  run(1000);
  EXPECT_EQ(state.pending_exceptions, 0u);
  EXPECT_EQ(alerts.Take(), "");
}
