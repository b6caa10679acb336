#include "VideoCommon/Overlay/PerformanceMetrics.h"

#include "Common/HookableEvent.h"

TimingSampleTracker::TimingSampleTracker(std::optional<std::string> log_file_name,
                                         std::optional<s64> window_override)
    : m_log_file_name(std::move(log_file_name)), m_window_override(window_override)
{
  Reset();
}

void TimingSampleTracker::Reset()
{
  m_incoming.Clear();
  m_samples.clear();
  m_window_sum = 0;
  m_last_interval = 0;
  m_last_time = std::chrono::steady_clock::now();
  m_rate = 0;
  m_average = 0;
  m_deviation = 0;
  m_time_valid = false;
}

PerformanceMetrics::PerformanceMetrics()
{
  m_global_hook = Common::AddGlobalEventHook(
      [this]
      {
        m_frame_tracker.InvalidateTime();
        m_vblank_tracker.InvalidateTime();
      });
}

PerformanceMetrics::~PerformanceMetrics() = default;
