#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <memory>

#include "Common/Types.h"
#include "VideoCommon/Overlay/TimingSampleTracker.h"

namespace Common
{
class HookBase;
}

/// How fast the machine runs, for the on-screen display. Video thread, but for `AddThrottleSleep`.
class PerformanceMetrics
{
public:
  using Seconds = std::chrono::duration<double>;
  using TimePoint = TimingSampleTracker::TimePoint;

  PerformanceMetrics();
  ~PerformanceMetrics();

  /// Forgets all frames, so that the time without video counts as none.
  void Reset();
  /// Time that the CPU thread has slept to keep the machine's pace.
  void AddThrottleSleep(u64 nanoseconds) { m_time_sleeping += nanoseconds; }
  /// A frame, and with it a vertical blank, has been put out at that time of the machine's clock.
  /// Without a due time, which is then 0, it can't be late.
  void CountFrame(Seconds emulated_time, TimePoint due_time, TimePoint shown_time);
  /// Takes in what was counted. `DrawOverlay` begins with it.
  void Refresh();
  /// In the open frame of the on-screen UI.
  void DrawOverlay(float scale);

  const TimingSampleTracker& GetFrameTracker() const { return m_frame_tracker; }
  /// 1 is full speed.
  double GetSpeed() const { return m_speed; }
  /// What the speed would be without the sleeps.
  double GetMaxSpeed() const { return m_max_speed; }

private:
  /// Three clocks at one frame.
  struct SpeedSample
  {
    Seconds emulated;
    TimePoint shown;
    std::chrono::nanoseconds slept;
  };
  class Layout;

  void MeasureSpeed(const SpeedSample& now);

  // PerformanceMetrics_Overlay.cpp
  void DrawGraph(float scale);
  void FollowGraphRange();
  void DrawReadouts(Layout& layout) const;

  TimingSampleTracker m_frame_tracker{"render_times.txt"};
  TimingSampleTracker m_vblank_tracker{"vblank_times.txt"};
  double m_graph_range = 0;  // milliseconds
  double m_speed = 0;
  double m_max_speed = 0;
  s64 m_time_offset = 0;                    // how late the last frame was shown, in nanoseconds
  std::deque<SpeedSample> m_speed_samples;  // the oldest first
  std::atomic<u64> m_time_sleeping = 0;
  float m_display_width = -1;  // at the last draw
  float m_display_height = -1;
  std::unique_ptr<Common::HookBase> m_global_hook;  // last: it uses the trackers
};
