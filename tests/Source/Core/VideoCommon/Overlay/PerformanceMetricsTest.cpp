/*
 * Checks how frame times become rates, speeds and the windows that show them. The tracker is first
 * fed with bare intervals, and then the metrics with frames whose times the fixture makes up, so
 * the results are exact and nobody waits. The layout test puts such frames on a recorded 800x600
 * window and reads back its text and rectangles. The last test uses the real clock and can
 * therefore only set bounds.
 */
#include "VideoCommon/Overlay/PerformanceMetrics.h"

#include <cmath>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/HookableEvent.h"
#include "Core/Config/GraphicsSettings.h"
#include "OverlayRig.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/VideoSettings.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace
{
// Intervals are counted in nanoseconds.
constexpr s64 MS = 1'000'000;

class Metrics : public RecordedOverlay
{
protected:
  Metrics()
  {
    VideoSettings::UpdateActive();
    metrics.Reset();
  }

  /// Frames of 20 emulated milliseconds, each 1.5 ms late.
  void CountFrames(int count, std::chrono::nanoseconds apart, std::chrono::nanoseconds asleep)
  {
    for (int frame = 0; frame < count; ++frame)
    {
      now += apart;
      // The sleep is reported before the frame that it belongs to.
      metrics.AddThrottleSleep(asleep.count());
      metrics.CountFrame(emulated += 20ms, now - 1500us, now);
    }
  }

  PerformanceMetrics& metrics = video.system.GetPerformanceMetrics();
  // Both clocks are moved by CountFrames alone and carry on from one call to the next within a
  // test.
  PerformanceMetrics::TimePoint now;
  PerformanceMetrics::Seconds emulated{};
};
}  // namespace

TEST_F(Metrics, TheWindowHoldsTheNewestIntervalsThatFillIt)
{
  TimingSampleTracker tracker;
  EXPECT_EQ(tracker.GetSampleWindow(), 1000 * MS);
  tracker.AddSample(500 * MS);
  // The rate rises towards its target: one interval of 500 ms stands for 2 per second, and the
  // first sample reaches about 98% of that.
  EXPECT_DOUBLE_EQ(tracker.GetRate(), 2 * (1 - std::exp(-4)));

  // These 8 seconds push the 500 ms sample out of the window of one second, which then holds 25
  // pairs: 20 ms on average, each sample 10 ms off.
  for (int pair = 0; pair < 200; ++pair)
  {
    tracker.AddSample(10 * MS);
    tracker.AddSample(30 * MS);
  }
  tracker.Refresh();
  EXPECT_EQ(tracker.GetAverageInterval(), 20 * MS);
  EXPECT_NEAR(tracker.GetDeviation(), 10 * MS, 1);
  EXPECT_NEAR(tracker.GetRate(), 50, 0.5);

  // With so long a window the limit is the number of samples. 4097 ms and 4095 times 1 ms are 8192
  // ms in 4096 samples, so 2 ms each. One more sample drops the oldest, and the average falls to 1
  // ms.
  TimingSampleTracker endless(std::nullopt, 1'000'000 * MS);
  endless.AddSample(4097 * MS);
  for (int sample = 1; sample < 4096; ++sample)
    endless.AddSample(MS);
  EXPECT_EQ(endless.GetAverageInterval(), 2 * MS);
  endless.AddSample(MS);
  EXPECT_EQ(endless.GetAverageInterval(), MS);
}

TEST_F(Metrics, TheLogHoldsWhatCameWhileItWasOn)
{
  const std::string path = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FrameTimeLogs) + "log";
  TimingSampleTracker tracker("log");
  tracker.AddSample(MS);
  EXPECT_FALSE(FileUtil::Exists(path));

  ASSERT_TRUE(FileUtil::StoreFileContents(path, "of an earlier run\n"));
  // The first line replaces the file of the earlier run, the second is appended although logging
  // was off in between, and the sample taken meanwhile is missing.
  for (const bool on : {true, false, true})
  {
    g_active_video_settings.log_render_time_to_file = on;
    tracker.AddSample(16'683'350);
  }
  std::string text;
  // The tracker is still alive here, so its lines have to be in the file already.
  ASSERT_TRUE(FileUtil::LoadFileContents(path, &text));
  EXPECT_EQ(text, "16.68335000\n16.68335000\n");
}

TEST_F(Metrics, TheSpeedIsOfTheLastSecondAndKnowsNoPause)
{
  CountFrames(100, 20ms, 15ms);
  EXPECT_NEAR(metrics.GetSpeed(), 1, 1e-9);
  // The sleep is taken off the real time: 20 / (20 - 15) = 4.
  EXPECT_NEAR(metrics.GetMaxSpeed(), 4, 1e-9);

  // 25 frames of 40 ms fill exactly one second, so nothing of the faster ones before may be left:
  // 500 ms emulated in 1000 ms.
  CountFrames(25, 40ms, 0ms);
  EXPECT_NEAR(metrics.GetSpeed(), 0.5, 1e-9);

  // After this event the measuring starts afresh, so the hour that follows is not taken for a
  // frame.
  Common::TriggerGlobalEvent();
  now += 1h;
  // Two frames are the fewest that have an interval between them.
  CountFrames(2, 40ms, 0ms);
  metrics.Refresh();
  EXPECT_NEAR(metrics.GetSpeed(), 0.5, 1e-9);
  EXPECT_EQ(metrics.GetFrameTracker().GetAverageInterval(), 40 * MS);

  // Emulated time now runs backwards once; only the 20 ms in 10 ms after that may count.
  emulated = {};
  CountFrames(2, 10ms, 0ms);
  EXPECT_NEAR(metrics.GetSpeed(), 2, 1e-9) << "after the machine's clock was set back";
}

TEST_F(Metrics, TheOverlayStandsInAColumnOrBelowTheGraph)
{
  ASSERT_TRUE(video.Start(backend));
  VideoSettings& settings = g_active_video_settings;
  settings.show_speed = settings.show_fps = settings.show_frame_times = true;
  settings.show_internal_resolution = true;
  // 20 ms emulated in 25 ms is 80%, and in the 10 ms left without the sleep 200%. The 1.5 ms are
  // the lateness that CountFrames gives each frame.
  CountFrames(500, 25ms, 15ms);
  Settle();
  const std::string text = ReadText();
  for (const char* const line : {"Speed:  80%", "Max:   200%", "FPS:  40.00", "dt: 25.00ms",
                                 " ±:  0.00ms", "ofs:  1.5ms", "Res: 640x528"})
  {
    EXPECT_THAT(text, HasSubstr(line));
  }

  const auto rect = [](const char* name) { return FindShownWindow(name)->Rect(); };
  // 800 less a margin of 8, which is also the gap between windows.
  EXPECT_EQ(rect("SpeedStats").Max.x, 792);
  EXPECT_EQ(rect("FPSStats").Min.y, rect("SpeedStats").Max.y + 8);

  // As many samples as the graph can hold.
  settings.show_graphs = true;
  CountFrames(5000, 10us, 0ms);
  Settle();
  EXPECT_EQ(rect("PerformanceGraphs").GetWidth(), 216);
  EXPECT_EQ(rect("FPSStats").Min.y, rect("PerformanceGraphs").Max.y + 8);
  EXPECT_EQ(rect("FPSStats").Max.x, rect("SpeedStats").Min.x - 8);

  video.Set(GraphicsSettings::MovablePerformanceMetrics, true);
  // Partly outside, so it is moved back to the margin, while the height it was given stays.
  ImGui::SetWindowPos("SpeedStats", {-50, 300});
  Settle();
  EXPECT_EQ(rect("SpeedStats").Min.x, 8);
  EXPECT_EQ(rect("SpeedStats").Min.y, 300);
  g_presenter->SetBackbufferSize(1200, 600);
  Settle();
  // A new backbuffer size puts the window back at the right edge, at 1200 - 8.
  EXPECT_EQ(rect("SpeedStats").Max.x, 1192);
  EXPECT_EQ(rect("PerformanceGraphs").GetWidth(), 300);

  OutputFrame(0x1000, 16, 32, 16);
  settings.show_frame_times = true;  // a frame's end has taken the stored settings over
  Settle();
  EXPECT_THAT(ReadText(), HasSubstr("ofs:  0.0ms")) << "a frame without a due time";
}

TEST_F(Metrics, FramesAreMeasuredWithoutAWindowToo)
{
  backend.surface = {};
  ASSERT_TRUE(video.Start(backend));
  for (u64 frame = 0; frame < 3; ++frame)
    OutputFrame(0x1000, 16, 32, 16, frame * 8'100'000, std::chrono::steady_clock::now());
  EXPECT_GT(metrics.GetFrameTracker().GetAverageInterval(), 0);
  const double last_interval = double(metrics.GetFrameTracker().GetLastInterval()) / 1e9;
  EXPECT_GT(metrics.GetSpeed(), 0);
  // The speed is the emulated time of two frames, 2/60 s, over a real time that is no shorter than
  // its last interval. The bound therefore holds however slow the machine is.
  EXPECT_LE(metrics.GetSpeed() * last_interval, 2.0 / 60);

  // The time between two starts is no frame.
  ASSERT_TRUE(video.Start(backend));
  OutputFrame(0x1000, 16, 32, 16, 0, std::chrono::steady_clock::now());
  EXPECT_EQ(metrics.GetFrameTracker().GetAverageInterval(), 0);
}
