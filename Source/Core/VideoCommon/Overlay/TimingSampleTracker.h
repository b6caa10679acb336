#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <fstream>
#include <optional>
#include <string>

#include "Common/Threads/WaitableQueue.h"
#include "Common/Types.h"

/// The rate of something that happens again and again, over a sliding window. All durations are in
/// nanoseconds. One thread counts and never waits; the video thread refreshes; any thread reads.
class TimingSampleTracker
{
public:
  using TimePoint = std::chrono::steady_clock::time_point;

  explicit TimingSampleTracker(std::optional<std::string> log_file_name = std::nullopt,
                               std::optional<s64> window_override = std::nullopt);

  void Reset();
  /// The time up to the next event is no interval: the machine was paused, say. Any thread.
  void InvalidateTime() { m_time_valid = false; }
  /// It has happened again. False when that ends no interval.
  bool Count(TimePoint time);

  s64 GetSampleWindow() const;
  void AddSample(s64 interval);
  /// Takes in the intervals that wait.
  void Refresh();

  s64 GetAverageInterval() const { return m_average; }
  double GetRate() const { return m_rate; }
  s64 GetDeviation() const { return m_deviation; }
  s64 GetLastInterval() const { return m_last_interval; }

  /// A line in the open plot: each interval over its age, both in milliseconds.
  void PlotSamples(const char* label) const;

private:
  void DropOldestSample();
  s64 ComputeDeviation() const;
  void LogSample(s64 interval);

  std::optional<std::string> m_log_file_name;
  std::ofstream m_log;
  std::atomic<TimePoint> m_last_time;
  std::atomic<bool> m_time_valid = false;
  Common::WaitableQueue<s64> m_incoming;
  std::atomic<s64> m_last_interval = 0;
  std::optional<s64> m_window_override;
  s64 m_window_sum = 0;
  std::deque<s64> m_samples;  // the newest first
  std::atomic<s64> m_average = 0;
  std::atomic<double> m_rate = 0;  // a second, smoothed
  std::atomic<s64> m_deviation = 0;
};
