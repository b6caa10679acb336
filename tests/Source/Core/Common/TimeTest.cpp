/*
 * Checks sleeps against lower limits only, as a busy machine may oversleep, and the local time in
 * a zone set just for the test.
 */
#include <cstdlib>
#include <ctime>

#include <gtest/gtest.h>

#include "Common/Time.h"

using namespace Common;

TEST(Time, SleepsAtLeastAsLongAsAsked)
{
  Stopwatch watch;
  watch.Start();
  const u64 start = NowMicroseconds();
  SleepForMilliseconds(20);
  EXPECT_GE(NowMicroseconds() - start, 20'000u);
  EXPECT_GE(watch.ElapsedMilliseconds(), 20);

  const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(5);
  WaitableSleepTimer().SleepUntil(until);
  EXPECT_GE(std::chrono::steady_clock::now(), until);

  watch.Stop();
  const s64 elapsed = watch.ElapsedMilliseconds();
  SleepForMilliseconds(10);
  EXPECT_EQ(watch.ElapsedMilliseconds(), elapsed);
}

TEST(Time, ShiftsTheLocalTimeByTheZonesOffset)
{
  const char* const old_zone = std::getenv("TZ");
  // A copy is needed, as `setenv` may invalidate what `getenv` returned.
  const std::string saved = old_zone ? old_zone : "";
  setenv("TZ", "XYZ-5:30", 1);  // POSIX counts westward
  tzset();
  const u64 local = LocalTimeSinceEpoch();
  const u64 universal = u64(std::time(nullptr));
  old_zone ? setenv("TZ", saved.c_str(), 1) : unsetenv("TZ");
  tzset();
  // 5.5 hours are 19800 seconds; the clock may tick between the two readings, hence the tolerance
  // of 1.
  EXPECT_NEAR(double(local - universal), 19800, 1);
}
