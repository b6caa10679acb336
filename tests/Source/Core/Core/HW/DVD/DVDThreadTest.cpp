/*
 * Runs the disc thread with made-up readers in place of a disc image. Reads are started in one
 * order and finished in another, matched by the number StartRead returned; one that fails yields
 * an empty result. Later the thread object is destroyed with reads still waiting.
 */
#include "Core/HW/DVD/DVDThread.h"

#include <atomic>

#include <gtest/gtest.h>

#include "Common/Time.h"
#include "Core/System.h"

/// A disc of 1000 bytes, each of which is its offset.
static bool ReadSmallDisc(u64 offset, std::vector<u8>* data)
{
  // The buffer comes already sized to the request: 999 + 2 is past 1000 and fails, 258 + 1 passes.
  if (offset + data->size() > 1000)
    return false;
  for (std::size_t i = 0; i < data->size(); ++i)
    (*data)[i] = u8(offset + i);
  return true;
}

TEST(DVDThread, GivesEachRequestItsBytesInAnyOrder)
{
  DVDThread thread(Core::System::GetInstance());
  thread.Start(ReadSmallDisc);
  const u64 first = thread.StartRead(5, 2);
  const u64 past_end = thread.StartRead(999, 2);
  const u64 too_long = thread.StartRead(0, DVDThread::LONGEST_READ + 1);
  const u64 last = thread.StartRead(258, 1);
  // 258 is 0x102, of which u8 keeps 2.
  EXPECT_EQ(thread.FinishRead(last), std::vector<u8>{2});
  EXPECT_EQ(thread.FinishRead(too_long), std::nullopt);
  EXPECT_EQ(thread.FinishRead(past_end), std::nullopt);
  EXPECT_EQ(thread.FinishRead(first), (std::vector<u8>{5, 6}));
  EXPECT_EQ(thread.FinishRead(first), std::nullopt) << "taken already";
}

TEST(DVDThread, ReadsWhatWaitsBeforeItGoes)
{
  std::atomic<int> reads = 0;
  {
    DVDThread thread(Core::System::GetInstance());
    thread.Start(
        [&reads](u64, std::vector<u8>*)
        {
          Common::SleepForMilliseconds(1);
          ++reads;
          return true;
        });
    for (int i = 0; i < 20; ++i)
      thread.StartRead(0, 16);
  }
  // The destructor ran at the brace above, so the count is final.
  EXPECT_EQ(reads, 20);
  DVDThread never_started(Core::System::GetInstance());
}
