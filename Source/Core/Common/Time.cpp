/*
 * Reads the clocks, sleeps until steady time points and measures spans with a stopwatch. Relative
 * sleeps and the sleep timer both end in SleepUntilSteadyTime, which gives the kernel an absolute
 * deadline. Only LocalTimeSinceEpoch reads the wall clock, so setting the system's time does not
 * disturb the others.
 */
#include "Common/Time.h"

#include <sys/prctl.h>
#include <cerrno>
#include <ctime>

namespace Common
{
u64 NowMicroseconds()
{
  return u64(std::chrono::duration_cast<std::chrono::microseconds>(
                 std::chrono::steady_clock::now().time_since_epoch())
                 .count());
}

void SleepForMilliseconds(u64 milliseconds)
{
  SleepUntilSteadyTime(std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds));
}

void SleepUntilSteadyTime(std::chrono::steady_clock::time_point time)
{
  // The steady clock is the system's monotonic one.
  const s64 nanoseconds =
      std::chrono::duration_cast<std::chrono::nanoseconds>(time.time_since_epoch()).count();
  // A point at or before the clock's zero has already passed, and a negative timespec would be
  // rejected.
  if (nanoseconds <= 0)
    return;
  const timespec until{.tv_sec = nanoseconds / 1'000'000'000,
                       .tv_nsec = nanoseconds % 1'000'000'000};
  // Because the deadline is absolute, a sleep cut short by a signal resumes without growing
  // longer.
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR)
  {
  }
}

u64 LocalTimeSinceEpoch()
{
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // At UTC+1 the offset adds 3600 seconds.
  return u64(now + local.tm_gmtoff);
}

void Stopwatch::Start()
{
  m_start = std::chrono::steady_clock::now();
  m_running = true;
}

void Stopwatch::Stop()
{
  m_end = std::chrono::steady_clock::now();
  m_running = false;
}

s64 Stopwatch::ElapsedMilliseconds() const
{
  const auto end = m_running ? std::chrono::steady_clock::now() : m_end;
  return std::chrono::duration_cast<std::chrono::milliseconds>(end - m_start).count();
}

void WaitableSleepTimer::SleepUntil(std::chrono::steady_clock::time_point time)
{
  // By default the system may delay a thread's timers by 50 microseconds to gather them.
  thread_local const int slack = prctl(PR_SET_TIMERSLACK, 1UL, 0UL, 0UL, 0UL);
  // The call above runs once per thread, at its first sleep here.
  static_cast<void>(slack);
  SleepUntilSteadyTime(time);
}
}  // namespace Common
