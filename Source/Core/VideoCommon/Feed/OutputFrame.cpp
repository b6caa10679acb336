/*
 * Closes a frame in a fixed order: finish its drawing, pick its picture, capture, present,
 * measure, and only then let new settings in. One `PresentInfo` goes through all these steps; it
 * starts with the emulated and due times, and the measurement reads its timing after presentation.
 * Listeners to the video events are called between the steps, so moving a step changes what they
 * see.
 */
#include "VideoCommon/Feed/OutputFrame.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Core/HW/TimerUnit.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"
#include "VideoCommon/Feed/ApplyChangedSettings.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Present/FrameDumper.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoEvents.h"

namespace
{
/// At the XFB's own height, and in the shape in which it is meant to be seen.
void CaptureFrame(const PresentInfo& info)
{
  const AbstractTexture* const xfb = g_presenter->GetXFBTexture();
  const Common::Rectangle<int> shown = g_presenter->GetCroppedXFBRect();
  if (!xfb || shown.IsEmpty())
    return;

  // Only the width is adjusted for the shape: 480 rows at an aspect of 4:3 give 640 columns. The
  // limits keep an extreme aspect from asking for an empty or oversized image.
  const float width = float(shown.GetHeight()) * g_presenter->ComputeDisplayAspect(false);
  g_frame_dumper->Capture(
      xfb, shown, u32(std::clamp(std::round(width), 1.0f, float(g_backend_info.max_texture_size))),
      shown.GetHeight(), {g_presenter->GetFrameCount(), info.emulated_ticks, info.due_time});
}

void ShowFrame(PresentInfo& info)
{
  g_presenter->Present(&info);
  // A renderer gives back what a frame has used when it is presented, with a window or without.
  if (g_gfx->IsHeadless())
    g_gfx->PresentBackbuffer();
}

void MeasureFrame(const PresentInfo& info)
{
  const Core::System& system = Core::System::GetInstance();
  const PerformanceMetrics::Seconds emulated_time{double(info.emulated_ticks) /
                                                  system.GetTimerUnit().GetTicksPerSecond()};
  const bool timed = info.timing_kind != PresentInfo::TimingKind::Unknown;

  PerformanceMetrics& metrics = system.GetPerformanceMetrics();
  // Without a known time of display, the present moment stands in for it.
  metrics.CountFrame(emulated_time, info.due_time,
                     timed ? info.shown_time : std::chrono::steady_clock::now());
  // Otherwise nobody takes the intervals, and they pile up.
  if (!g_presenter->GetOverlay())
    metrics.Refresh();
}
}  // namespace

void OutputFrame(u32 address, u32 width, u32 stride, u32 height, u64 ticks,
                 std::chrono::steady_clock::time_point due_time)
{
  VideoEvents& events = Core::System::GetInstance().GetVideoEvents();
  PresentInfo info{.emulated_ticks = ticks, .due_time = due_time};

  // Requests from other threads run first, so that their accesses still belong to the frame that
  // ends here.
  g_gpu_request_queue.RunWaiting();
  g_vertex_manager->Flush();
  events.frame_flag_cleared.Trigger();

  // Without a picture there, the last one stays.
  if (auto xfb = g_texture_cache->GetXFBTexture(address, width, height, stride))
    g_presenter->SetXFB(std::move(xfb), width, height);
  // Counts a frame that repeats the last picture too, and comes before the capture, which records
  // the number.
  g_presenter->CountFrame();

  if (g_frame_dumper->WantsFrames())
    CaptureFrame(info);
  else
    g_frame_dumper->StopDumping();

  events.frame_end.Trigger();
  // Must precede the measurement, which depends on the timing kind and shown time in `info`.
  ShowFrame(info);
  events.after_present.Trigger(info);

  MeasureFrame(info);
  g_video_statistics.ResetFrame();
  // Settings change only after everything above has used the old ones. The framebuffer follows
  // afterwards, so that it sees the new scale.
  ApplyChangedSettings();
  g_framebuffer_manager->FollowScale();
}

void RequestScreenshot(std::string path)
{
  g_frame_dumper->RequestScreenshot(std::move(path));
}
