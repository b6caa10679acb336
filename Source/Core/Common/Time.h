#pragma once

#include <chrono>

#include "Common/Types.h"

namespace Common
{
u64 NowMicroseconds();
void SleepForMilliseconds(u64 milliseconds);
void SleepUntilSteadyTime(std::chrono::steady_clock::time_point time);

/// Seconds since 1970, shifted by the time zone's offset.
u64 LocalTimeSinceEpoch();

class Stopwatch
{
public:
  void Start();
  void Stop();
  /// Up to now while it runs, else up to its stop.
  s64 ElapsedMilliseconds() const;

private:
  std::chrono::steady_clock::time_point m_start, m_end;
  bool m_running = false;
};

/// Waits for a steady time point with the least lateness that the system offers.
class WaitableSleepTimer
{
public:
  void SleepUntil(std::chrono::steady_clock::time_point time);
};
}  // namespace Common
