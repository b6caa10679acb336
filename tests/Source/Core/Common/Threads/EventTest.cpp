/*
 * Puts pressure on an event that resets itself when a wait returns, and on events that call hooks.
 * A hook lives as long as its handle, so the tests drop handles at awkward moments: inside the
 * hook, in a nested round, before an exception, after the event's end and while another thread
 * raises it. Several faults of this kind would show only as a race, a hang or a use of freed
 * memory, which a sanitizer makes visible.
 */
#include <memory>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>

#include "Common/HookableEvent.h"
#include "Common/Threads/AutoResetEvent.h"

using namespace Common;

TEST(AutoResetEvent, LosesNoHandOff)
{
  constexpr int ROUNDS = 100'000;
  AutoResetEvent ping, pong;
  int value = 0;  // a plain variable: the events alone order the two threads
  std::thread other(
      [&]
      {
        for (int i = 0; i < ROUNDS; ++i)
        {
          ping.Wait();
          ++value;
          pong.Set();
        }
      });
  for (int i = 0; i < ROUNDS; ++i)
  {
    ping.Set();
    pong.Wait();
    ASSERT_EQ(value, i + 1);
  }
  other.join();
}

TEST(AutoResetEvent, MayGoAsSoonAsItsWaitReturns)
{
  std::atomic<AutoResetEvent*> shared = nullptr;
  std::atomic<bool> stop = false;
  std::thread setter(
      [&]
      {
        while (!stop)
        {
          // The exchange takes each address once, so the setter never sets an event of an earlier
          // round.
          if (AutoResetEvent* const event = shared.exchange(nullptr))
            event->Set();
        }
      });
  for (int i = 0; i < 10'000; ++i)
  {
    const auto event = std::make_unique<AutoResetEvent>();
    shared = event.get();
    // The event is destroyed as soon as this returns, perhaps while the setter is still leaving
    // `Set`, which must not touch it any more by then.
    event->Wait();
  }
  stop = true;
  setter.join();
}

TEST(HookableEvent, LetsHooksAddAndRemoveHooksWhileItRuns)
{
  HookableEvent<int> event;
  std::string calls;
  std::unique_ptr<HookBase> first, second, third;
  std::vector<std::unique_ptr<HookBase>> added;
  first = event.AddHook(
      [&](int round)
      {
        calls += "1";
        if (round != 1)
          return;
        // The function that is running must outlive its own removal, since it still uses its
        // captures below.
        first.reset();   // itself
        second.reset();  // one whose turn is still to come
        // So many additions would make a growing list move while the round still walks over it.
        // Only the last one leaves a mark, to keep the expected text short.
        for (int i = 0; i < 100; ++i)
          added.push_back(event.AddHook([&calls, i](int) { calls += i == 99 ? "n" : ""; }));
      });
  second = event.AddHook([&](int) { calls += "2"; });
  third = event.AddHook([&](int) { calls += "3"; });

  event.Trigger(0);
  EXPECT_EQ(std::exchange(calls, ""), "123");
  event.Trigger(1);
  // The second hook goes before its turn, and the new ones wait for the next round.
  EXPECT_EQ(std::exchange(calls, ""), "13");
  event.Trigger(2);
  EXPECT_EQ(std::exchange(calls, ""), "3n");
}

TEST(HookableEvent, MayRaiseItselfAndHoldItsOwnHandles)
{
  HookableEvent<int> event;
  int calls = 0;
  // The first function holds the handle of the second hook, so freeing that function removes
  // another hook of the same event in the middle of the clean-up.
  auto owner = std::make_shared<std::unique_ptr<HookBase>>();
  std::unique_ptr<HookBase> outer = event.AddHook(
      [&, owner](int depth)
      {
        ++calls;
        if (depth < 3)
          event.Trigger(depth + 1);
        else
          outer.reset();
      });
  // Goes with the function that is removed above.
  *owner = event.AddHook([](int) {});
  owner.reset();
  // Depths 0 to 3 make four calls. The deepest removes the hook while the three outer ones are
  // still inside it, and the second trigger adds none.
  event.Trigger(0);
  event.Trigger(0);
  EXPECT_EQ(calls, 4);
}

TEST(HookableEvent, LetsGoOfHooksAfterAnException)
{
  HookableEvent<> event;
  const auto held = std::make_shared<int>();
  std::unique_ptr<HookBase> handle = event.AddHook(
      [&, held]
      {
        handle.reset();
        throw std::runtime_error("hook");
      });
  EXPECT_THROW(event.Trigger(), std::runtime_error);
  // The count falls to 1 only if the function, with its copy of `held`, was freed although the
  // round ended in an exception.
  EXPECT_EQ(held.use_count(), 1);
  event.Trigger();
}

TEST(HookableEvent, LeavesHandlesThatOutliveIt)
{
  std::unique_ptr<HookBase> handle;
  {
    HookableEvent<> event;
    handle = event.AddHook([] {});
  }
  // The event is gone, so the handle must not reach for it.
  handle.reset();
}

TEST(HookableEvent, NoLongerCallsAHookOnceItsHandleIsGone)
{
  HookableEvent<> event;
  std::atomic<bool> stop = false;
  std::thread raiser(
      [&]
      {
        while (!stop)
          event.Trigger();
      });
  for (int i = 0; i < 2'000; ++i)
  {
    auto called = std::make_unique<int>(0);
    std::unique_ptr<HookBase> handle = event.AddHook([&called] { ++*called; });
    // When this returns, the raiser must have left the hook and must not enter it again, because
    // `called` is freed next.
    handle.reset();
    called.reset();
  }
  stop = true;
  raiser.join();
}

TEST(GlobalEvent, ReachesItsHooks)
{
  int calls = 0;
  std::unique_ptr<HookBase> handle = AddGlobalEventHook([&] { ++calls; });
  TriggerGlobalEvent();
  handle.reset();
  TriggerGlobalEvent();
  EXPECT_EQ(calls, 1);
}
