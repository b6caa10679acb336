/*
 * Turns the times of a repeated event into an average, a smoothed rate and a deviation. `Count`
 * measures the interval since the event before and queues it; `Refresh` later empties the queue
 * through `AddSample`, which keeps the window and its sum. The results are atomics, so other
 * threads can read them. The deque and the sum have no lock, so `Refresh`, `Reset` and
 * `PlotSamples` must not overlap.
 */
#include "VideoCommon/Overlay/TimingSampleTracker.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <fmt/format.h>
#include <implot.h>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
constexpr std::size_t MAX_SAMPLES = 4096;
/// From here on the steps of a staircase would be too narrow to see.
constexpr std::size_t MIN_SAMPLES_FOR_SLOPES = 256;
/// The time constant of the rate, as a share of the window.
constexpr double SMOOTHING = 0.25;

s64 ToNanoseconds(std::chrono::nanoseconds duration)
{
  return duration.count();
}

float ToMilliseconds(s64 nanoseconds)
{
  return float(double(nanoseconds) / 1e6);
}
}  // namespace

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

bool TimingSampleTracker::Count(TimePoint time)
{
  // The time is stored even when the interval is thrown away, so the next event has a valid start.
  const s64 interval = ToNanoseconds(time - m_last_time.exchange(time));
  if (!m_time_valid.exchange(true))
    return false;
  m_last_interval = interval;
  m_incoming.Push(interval);
  return true;
}

// A setting below 1 counts as 1 ms. The override is already in nanoseconds and is taken as it is.
s64 TimingSampleTracker::GetSampleWindow() const
{
  const std::chrono::milliseconds setting{
      std::max(g_active_video_settings.perf_sample_window_ms, 1)};
  return m_window_override.value_or(ToNanoseconds(setting));
}

void TimingSampleTracker::AddSample(s64 interval)
{
  if (m_samples.size() == MAX_SAMPLES)
    DropOldestSample();
  m_samples.push_front(interval);
  m_window_sum += interval;

  const s64 window = GetSampleWindow();
  // A sample goes only if the rest still fill the window. With 100 ms and samples of 30 ms, a
  // fifth makes 150; one is dropped, as 120 remain, and the next stays, as 90 would be too few.
  // One sample is always kept, so the division below has no zero count.
  while (m_samples.size() > 1 && m_window_sum - m_samples.back() >= window)
    DropOldestSample();
  m_average = m_window_sum / s64(m_samples.size());

  const double rate = 1e9 / double(m_average);
  const double time_constant = SMOOTHING * double(std::min(m_window_sum, window));
  // A longer interval weighs more. For a first sample of 16 ms in a larger window the constant is
  // 4 ms and the share 1 - e^-4, about 0.98.
  const double share = 1 - std::exp(-double(interval) / time_constant);
  const double previous = m_rate;
  // After a rate that is infinite or not a number, blending could never recover, so it starts
  // afresh.
  m_rate = std::isfinite(previous) ? previous + share * (rate - previous) : rate;

  LogSample(interval);
}

void TimingSampleTracker::DropOldestSample()
{
  m_window_sum -= m_samples.back();
  m_samples.pop_back();
}

void TimingSampleTracker::LogSample(s64 interval)
{
  if (!m_log_file_name || !g_active_video_settings.log_render_time_to_file)
    return;
  const std::string& folder = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FrameTimeLogs);
  if (m_log.is_open() || FileUtil::OpenOutputFileStream(&m_log, folder + *m_log_file_name))
    m_log << fmt::format("{:.8f}", double(interval) / 1e6) << std::endl;
}

void TimingSampleTracker::Refresh()
{
  for (s64 interval; m_incoming.Pop(&interval);)
    AddSample(interval);
  // Once after the whole batch, since it walks all samples.
  m_deviation = ComputeDeviation();
}

// By Welford's method, which doesn't lose a small spread beside a large mean.
s64 TimingSampleTracker::ComputeDeviation() const
{
  double count = 0, mean = 0, squares = 0;
  for (const s64 interval : m_samples)
  {
    const double seconds = double(interval) / 1e9;
    const double difference = seconds - mean;
    mean += difference / ++count;
    squares += difference * (seconds - mean);
  }
  return count == 0 ? 0 : s64(std::sqrt(squares / count) * 1e9);
}

void TimingSampleTracker::PlotSamples(const char* label) const
{
  if (m_samples.empty())
    return;

  static std::array<float, MAX_SAMPLES + 1> xs, ys;
  int count = 0;
  const auto add_point = [&count](float x, float y)
  {
    xs[count] = x;
    ys[count++] = y;
  };
  const bool staircase = m_samples.size() < MIN_SAMPLES_FOR_SLOPES;

  // The interval that is still running shows once it is the longer, so a stall is seen as it grows.
  const s64 running = ToNanoseconds(std::chrono::steady_clock::now() - m_last_time.load());
  add_point(0, ToMilliseconds(std::max(running, m_samples.front())));
  if (staircase)
    add_point(0, ys[0]);

  float age = 0;
  for (const s64 interval : m_samples)
  {
    const float length = ToMilliseconds(interval);
    if (staircase)
      add_point(age, length);
    // Intervals of 10 and 20 ms give the steps (0, 10), (10, 10), (10, 20), (30, 20).
    age += length;
    add_point(age, length);
  }
  ImPlot::PlotLine(label, xs.data(), ys.data(), count);
}
