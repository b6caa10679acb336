/*
 * Checks how a worker thread and its queue order the work of several threads. Items keep the order
 * of their producer, a wait covers the handler that still runs, and a shutdown finishes what was
 * pushed. Control functions overtake items, and an empty one stops the worker with items left
 * over. Many results lie in plain variables, so that missing synchronization shows as a race under
 * a sanitizer.
 */
#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <pthread.h>
#include <xmmintrin.h>

#include "Common/Math/HostFloatMode.h"
#include "Common/Threads/AutoResetEvent.h"
#include "Common/Threads/WaitableQueue.h"
#include "Common/Threads/WorkerThread.h"

using namespace Common;

TEST(WorkerThread, WaitsForTheLastHandlerNotForItsStart)
{
  int handled = 0;  // plain: the wait alone must order the handlers before the reader
  WorkerThread<int> worker;
  worker.Start("worker", [&](int item) { handled += item; });
  for (int i = 1; i <= 20'000; ++i)
  {
    worker.Push(1);
    // Frequent waits hit the moment when the queue is already empty but the last handler has not
    // finished.
    if (i % 4 == 0)
    {
      worker.WaitUntilQueueEmpty();
      ASSERT_EQ(handled, i);
    }
  }
}

TEST(WorkerThread, HandsOverEveryItemInOrderAndFinishesBeforeItStops)
{
  constexpr int PRODUCERS = 3, ITEMS = 5'000;
  std::vector<std::pair<int, int>> handled;
  WorkerThread<std::unique_ptr<std::pair<int, int>>> worker;
  std::vector<std::thread> producers;
  // `handled` needs no lock: the worker alone fills it, and it is read only after `Shutdown`.
  worker.Start("worker", [&](auto item) { handled.push_back(*item); });
  for (int producer = 0; producer < PRODUCERS; ++producer)
  {
    producers.emplace_back(
        [&worker, producer]
        {
          for (int i = 0; i < ITEMS; ++i)
            worker.Push(std::make_unique<std::pair<int, int>>(producer, i));
        });
  }
  for (std::thread& producer : producers)
    producer.join();
  worker.Shutdown();

  ASSERT_EQ(handled.size(), PRODUCERS * ITEMS);
  int next[PRODUCERS]{};
  // Producers may mix, but the items of each must count 0, 1, 2 and so on.
  for (const auto& [producer, item] : handled)
    ASSERT_EQ(item, next[producer]++);
}

TEST(WorkerThread, StopsAtAnEmptyControlFunctionWithoutBlockingThoseWhoWait)
{
  std::string calls;
  AutoResetEvent begun, go_on;
  WorkerThread<> worker;
  worker.Start("worker");
  worker.Push(
      [&]
      {
        begun.Set();
        go_on.Wait();
      });
  // From here the worker is held inside its first item, so all that follows is queued before it
  // looks again.
  begun.Wait();
  worker.Push([&] { calls += "item "; });
  worker.PushControl([&] { calls += "control "; });
  worker.PushControl({});
  go_on.Set();
  // `control` runs first, then the empty function ends the thread before `item` has its turn. This
  // wait must return although that item is still queued.
  worker.WaitUntilQueueEmpty();
  worker.Shutdown();
  EXPECT_EQ(calls, "control ");

  // A new start takes up what was left.
  worker.Start("worker");
  worker.WaitUntilQueueEmpty();
  EXPECT_EQ(calls, "control item ");
}

TEST(WorkerThread, StartsWithTheHostsRoundingAndACutName)
{
  // On Linux a new thread inherits the floating-point mode of its creator, so the worker has to
  // set its own.
  SetHostFloatMode(3, true);
  u32 mode = 0;
  char name[32]{};
  WorkerThread<> worker;
  worker.Start("VK submission thread");
  worker.Push(
      [&]
      {
        // The lowest six bits record past exceptions and may vary; the mask keeps the settings.
        mode = _mm_getcsr() & 0xFFC0;
        pthread_getname_np(pthread_self(), name, sizeof(name));
      });
  worker.Shutdown();
  const u32 own_mode = _mm_getcsr() & 0xFFC0;
  // The mode goes back before the checks, so that nothing after them runs with it.
  _mm_setcsr(DEFAULT_MXCSR);
  EXPECT_EQ(mode, 0x1F80u);
  // Compared with the default 0x1F80, this has 0x8000 for flushing to zero and 0x2000 for rounding
  // down.
  EXPECT_EQ(own_mode, 0xBF80u);
  // Linux keeps 16 bytes for a thread's name with its final zero, so 15 characters remain.
  EXPECT_STREQ(name, "VK submission t");
}

TEST(WaitableQueue, CountsEveryItemBetweenTwoThreads)
{
  constexpr u32 ITEMS = 100'000;
  WaitableQueue<u32> queue;
  std::thread consumer(
      [&]
      {
        for (u32 expected = 0; expected < ITEMS;)
        {
          queue.WaitForItem();
          u32 item;
          // An item that can be waited for is there.
          ASSERT_TRUE(queue.Pop(&item));
          ASSERT_EQ(item, expected++);
        }
      });
  for (u32 i = 0; i < ITEMS; ++i)
  {
    queue.Push(i);
    // Without these waits only the consumer would ever sleep, and the wake-up of a waiting
    // producer would go untested.
    if (i % 64 == 0)
      queue.WaitUntilEmpty();
  }
  consumer.join();
  EXPECT_TRUE(queue.Empty());
}
