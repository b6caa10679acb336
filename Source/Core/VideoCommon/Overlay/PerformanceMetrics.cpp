/*
 * Turns the times of shown frames into a current speed and a speed without sleeps. CountFrame
 * feeds both trackers, notes how late the frame was and passes three clocks to MeasureSpeed, which
 * compares the newest sample with the oldest one kept. A pause drops the samples but not the
 * speeds, which stand until a second sample gives a new difference.
 */
#include "VideoCommon/Overlay/PerformanceMetrics.h"

#include "Common/HookableEvent.h"

using std::chrono::nanoseconds;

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

void PerformanceMetrics::Reset()
{
  m_frame_tracker.Reset();
  m_vblank_tracker.Reset();
  m_speed_samples.clear();
  m_graph_range = m_speed = m_max_speed = 0;
  m_time_offset = 0;
}

void PerformanceMetrics::CountFrame(Seconds emulated_time, TimePoint due_time, TimePoint shown_time)
{
  m_vblank_tracker.Count(shown_time);
  const bool continues = m_frame_tracker.Count(shown_time);
  m_time_offset = due_time == TimePoint() ? 0 : nanoseconds(shown_time - due_time).count();

  // No speed can be told across a pause, or when the machine's clock was set back.
  if (!continues || (!m_speed_samples.empty() && emulated_time < m_speed_samples.back().emulated))
    m_speed_samples.clear();
  MeasureSpeed({emulated_time, shown_time, nanoseconds(m_time_sleeping.load())});
}

void PerformanceMetrics::MeasureSpeed(const SpeedSample& now)
{
  const nanoseconds window{m_frame_tracker.GetSampleWindow()};
  m_speed_samples.push_back(now);
  // The front goes only when the second sample also spans the window. With a window of 1000 ms and
  // samples 1200 and 1010 ms old, the older one is dropped.
  while (m_speed_samples.size() > 2 && now.shown - m_speed_samples[1].shown >= window)
    m_speed_samples.pop_front();

  const SpeedSample& then = m_speed_samples.front();
  const Seconds emulated = now.emulated - then.emulated;
  const Seconds elapsed = now.shown - then.shown;
  // A sleep counts when it ends, so one that began before the window can outweigh it.
  const Seconds awake = elapsed - (now.slept - then.slept);
  if (elapsed > Seconds::zero())
    m_speed = emulated / elapsed;
  if (awake > Seconds::zero())
    m_max_speed = emulated / awake;
}

void PerformanceMetrics::Refresh()
{
  m_vblank_tracker.Refresh();
  m_frame_tracker.Refresh();
}
