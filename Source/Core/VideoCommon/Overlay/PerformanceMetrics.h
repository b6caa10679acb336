#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <fstream>
#include <memory>
#include <optional>
#include <string>

#include "Common/Types.h"
#include "Common/WaitableQueue.h"

namespace Common
{
class HookBase;
}

/// The rate of something that happens again and again, over a sliding window. All durations are in
/// nanoseconds. One thread hands intervals in, another one refreshes and reads.
class TimingSampleTracker
{
public:
  explicit TimingSampleTracker(std::optional<std::string> log_file_name = std::nullopt,
                               std::optional<s64> window_override = std::nullopt);

  void Reset();
  void InvalidateTime() { m_time_valid = false; }

  s64 GetSampleWindow() const;
  void AddSample(s64 interval);
  /// Takes in the intervals that wait.
  void Refresh();

  s64 GetAverageInterval() const { return m_average; }
  double GetRate() const { return m_rate; }
  s64 GetDeviation() const { return m_deviation; }
  s64 GetLastInterval() const { return m_last_interval; }

  void PlotSamples(const char* label);

private:
  std::optional<std::string> m_log_file_name;
  std::ofstream m_log;
  std::chrono::steady_clock::time_point m_last_time;
  std::atomic<bool> m_time_valid = false;
  Common::WaitableQueue<s64> m_incoming;
  std::atomic<s64> m_last_interval = 0;
  std::optional<s64> m_window_override;
  s64 m_window_sum = 0;
  std::deque<s64> m_samples;  // the newest first
  std::atomic<s64> m_average = 0;
  std::atomic<double> m_rate = 0;
  std::atomic<s64> m_deviation = 0;
};

/// How fast the machine runs, for the on-screen display.
class PerformanceMetrics
{
public:
  PerformanceMetrics();
  ~PerformanceMetrics();

  /// Time that the CPU thread has slept to keep the machine's pace.
  void AddThrottleSleep(u64 nanoseconds) { m_time_sleeping += nanoseconds; }

  void DrawOverlay(float scale);

private:
  TimingSampleTracker m_frame_tracker{"render_times.txt"};
  TimingSampleTracker m_vblank_tracker{"vblank_times.txt"};
  double m_graph_range = 0;  // milliseconds
  double m_speed = 0;        // 1 is full speed
  double m_max_speed = 0;
  s64 m_time_offset = 0;
  u64 m_time_sleeping = 0;
  std::unique_ptr<Common::HookBase> m_global_hook;  // last: it uses the trackers
};
