/*
 * Draws the picture that SetXFB last handed over, clipped to the window, then the on-screen UI
 * above it, and swaps the backbuffer once the frame's time has come. The texture's entry stays
 * locked until another replaces it, so Present can draw the same picture again. Surface size,
 * scale and format are read from the renderer; a change of format means new pipelines for the UI
 * and the post-processor. Each change of surface or picture also runs RecomputeTargetRectangle,
 * which decides where the picture goes.
 */
#include "VideoCommon/Present/Presenter.h"

#include <algorithm>
#include <utility>

#include "Core/Config/MainSettings.h"
#include "Core/CoreTiming.h"
#include "Core/System.h"
#include "InputCommon/InputDeviceRegistry.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/OnScreenUI.h"
#include "VideoCommon/Present/PostProcessor.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/Textures/TCacheEntry.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

namespace VideoCommon
{
namespace
{
using Clock = std::chrono::steady_clock;

constexpr ClearColor BLACK = {0, 0, 0, 1};

/// Takes what lies outside 0 to `limit` off a target's side, and the same share off the source's.
void ClipSide(int& target_begin, int& target_end, int& source_begin, int& source_end, int limit)
{
  // The lengths are taken before any side moves, and as 64-bit values so that the products below
  // cannot overflow. The target must not be empty, as its length divides. With a target from -100
  // to 1100, a source from 0 to 600 and a limit of 1000, each side loses 100 pixels, and each end
  // of the source 100 * 600 / 1200 = 50 texels.
  const s64 target_length = target_end - target_begin;
  const s64 source_length = source_end - source_begin;
  const int before = std::max(-target_begin, 0);
  const int after = std::max(target_end - limit, 0);
  target_begin += before;
  target_end -= after;
  source_begin += int(before * source_length / target_length);
  source_end -= int(after * source_length / target_length);
}

}  // namespace

Presenter::Presenter()
{
  VideoEvents& events = Core::System::GetInstance().GetVideoEvents();
  m_config_hook = events.config_changed.AddHook([this](u32 bits) { OnConfigChanged(bits); });
  m_frame_flag_hook = events.frame_flag_cleared.AddHook([this] { ClearFrameFlag(); });
}

Presenter::~Presenter()
{
  InputCommon::g_input_devices.SetAspectRatioAdjustment(1.0f);
  m_overlay_ui.reset();
  m_postfx.reset();
  ReleaseXFB();
}

bool Presenter::Initialize()
{
  RecomputeTargetRectangle();
  ClearFrameFlag();
  if (g_gfx->IsHeadless())
    return true;

  ReadSurfaceInfo();

  m_postfx = std::make_unique<PostProcessor>();
  if (!m_postfx->Initialize(m_surface_format))
    return false;

  if (g_gfx->SupportsUtilityDrawing())
  {
    m_overlay_ui = std::make_unique<OnScreenUI>();
    if (!m_overlay_ui->Initialize(m_surface_width, m_surface_height, m_surface_scale))
      return false;
  }

  // Or the window shows whatever was there, until the first frame comes.
  g_gfx->BindBackbuffer(BLACK);
  g_gfx->PresentBackbuffer();
  return true;
}

void Presenter::OnConfigChanged(u32 changed_bits)
{
  if (!m_postfx)
    return;

  // The renderer has heard of the change first, and the window may have another format now.
  const bool new_surface = changed_bits & (ConfigChange::Stereo | ConfigChange::HDR);
  if (new_surface)
    ReadSurfaceInfo();

  if (changed_bits & ConfigChange::PostProcessing)
  {
    // The GPU may still be drawing with the shaders and pipelines that are about to be replaced.
    g_gfx->WaitForGPUIdle();
    m_postfx->RebuildAll();
  }
  if (new_surface)
  {
    // ReadSurfaceInfo has stored the new format already, so SetBackbufferSize saw no difference
    // and left the UI's pipeline alone. It has to be rebuilt here.
    if (m_overlay_ui)
      m_overlay_ui->BuildImGuiPipeline();
    m_postfx->RebuildPipelines();
  }
}

void Presenter::NotifySurfaceReplaced(void* new_surface)
{
  // The handle goes first, so that the flag is never raised before the handle it announces is
  // stored.
  m_pending_surface = new_surface;
  m_surface_replaced = true;
}

void Presenter::ReadSurfaceInfo()
{
  const SurfaceInfo surface = g_gfx->GetSurfaceInfo();
  m_surface_scale = surface.scale;
  m_surface_format = surface.format;
  if (m_overlay_ui)
    m_overlay_ui->ApplyScale(m_surface_scale);
  SetBackbufferSize(int(surface.width), int(surface.height));
}

void Presenter::SetBackbufferSize(int width, int height)
{
  m_surface_width = width;
  m_surface_height = height;
  RecomputeTargetRectangle();

  // It may be another surface. Post-processing looks at the format itself.
  const AbstractTextureFormat format = g_gfx->GetSurfaceInfo().format;
  if (std::exchange(m_surface_format, format) != format && m_overlay_ui)
    m_overlay_ui->BuildImGuiPipeline();
}

void Presenter::SetXFB(std::shared_ptr<TCacheEntry> xfb, u32 width, u32 height)
{
  // If the same entry comes again, its count goes down and up, and the argument keeps it alive in
  // between. The new entry must not be null.
  ReleaseXFB();
  m_current_xfb = std::move(xfb);
  ++m_current_xfb->lock_count;
  m_current_xfb_rect = m_current_xfb->texture->GetRect();
  m_xfb_width = width;
  m_xfb_height = height;
  RecomputeTargetRectangle();
}

void Presenter::ReleaseXFB()
{
  // Moving out empties the member, so a second call, or one before the first frame, does nothing.
  if (const std::shared_ptr<TCacheEntry> xfb = std::move(m_current_xfb))
    --xfb->lock_count;
}

const AbstractTexture* Presenter::GetXFBTexture() const
{
  return m_current_xfb ? m_current_xfb->texture.get() : nullptr;
}

void Presenter::CountFrame()
{
  if (!std::exchange(m_frame_flag, true))
    ++m_xfb_frame_counter;
}

void Presenter::Present(PresentInfo* info)
{
  if (g_gfx->IsHeadless() || (!m_overlay_ui && !m_current_xfb))
    return;

  const Rect shown = GetCroppedXFBRect();
  if (!g_gfx->SupportsUtilityDrawing())
  {
    // The backend shows the texture itself here, with no UI and no wait, and `info` stays as it
    // came.
    if (!m_current_xfb)
      return;
    g_gfx->ShowImage(GetXFBTexture(), shown);
    SuggestWindowSize(shown.GetWidth(), shown.GetHeight());
    return;
  }

  g_vertex_manager->Flush();
  // Settings and the game's widescreen state can change between two frames without a new picture
  // or a resize.
  RecomputeTargetRectangle();
  g_gfx->BeginUtilityDrawing();

  // Without a backbuffer the frame still goes through all its other steps.
  const bool bound = g_gfx->BindBackbuffer(BLACK);
  if (bound && m_current_xfb)
    DrawClippedXFB();
  if (m_overlay_ui)
  {
    // Prepared even without a backbuffer, so that it still alternates with StartFrame below, which
    // opens the UI's next frame.
    m_overlay_ui->PrepareDrawData();
    if (bound)
      m_overlay_ui->RenderDrawData();
  }

  {
    const std::lock_guard lock(m_present_lock);
    if (info)
      WaitForTurn(*info);
    g_gfx->PresentBackbuffer();
  }

  if (m_current_xfb)
    SuggestWindowSize(shown.GetWidth(), shown.GetHeight());
  if (m_overlay_ui)
    m_overlay_ui->StartFrame(m_surface_width, m_surface_height);
  g_gfx->EndUtilityDrawing();
}

void Presenter::DrawClippedXFB()
{
  Rect target = m_draw_rect;
  Rect source = GetCroppedXFBRect();
  // ClipSide divides by the target's lengths. The target is empty when the window or the picture
  // has no area.
  if (target.IsEmpty() || source.IsEmpty())
    return;
  ClipSide(target.left, target.right, source.left, source.right, m_surface_width);
  ClipSide(target.top, target.bottom, source.top, source.bottom, m_surface_height);
  DrawXFBToScreen(target, GetXFBTexture(), source);
}

void Presenter::DrawXFBToScreen(const Rect& target, const AbstractTexture* source_texture,
                                const Rect& source)
{
  const auto draw = [&](const Rect& where, int layer)
  { m_postfx->Blit(where, source, source_texture, layer); };

  const StereoMode stereo = g_active_video_settings.stereo_mode;
  // Without explicit quad buffering this mode ends up in the last branch, which hands over all
  // layers in one draw.
  if (stereo == StereoMode::QuadBuffer && g_backend_info.explicit_quad_buffering)
  {
    g_gfx->SelectLeftBuffer();
    draw(target, 0);
    g_gfx->SelectRightBuffer();
    draw(target, 1);
    g_gfx->SelectMainBuffer();
  }
  else if (stereo == StereoMode::SideBySide)
  {
    // Half as wide, in the middle of each half of the window.
    const int inset = target.GetWidth() / 4;
    // When the target fills a window 1920 wide, the inset is 480: layer 0 gets 0 to 960 and layer
    // 1 gets 960 to 1920.
    const auto eye = [&](int shift) -> Rect {
      return {target.left + inset + shift, target.top, target.right - inset + shift, target.bottom};
    };
    draw(eye(-m_surface_width / 4), 0);
    draw(eye(m_surface_width / 4), 1);
  }
  else if (stereo == StereoMode::TopAndBottom)
  {
    const int inset = target.GetHeight() / 4;
    const auto eye = [&](int shift) -> Rect {
      return {target.left, target.top + inset + shift, target.right, target.bottom - inset + shift};
    };
    draw(eye(-m_surface_height / 4), 0);
    draw(eye(m_surface_height / 4), 1);
  }
  else
  {
    draw(target, PostProcessor::ALL_LAYERS);
  }
}

void Presenter::WaitForTurn(PresentInfo& info)
{
  const Clock::time_point now = Clock::now();
  // Negative for a frame that comes early, and zero for a late one, however late.
  const Clock::duration arrival = std::min(now - info.due_time, Clock::duration::zero());

  Clock::time_point turn = info.due_time;
  if (MainSettings::SmoothEarlyPresentation.Get())
  {
    // Frames are shown as early as they steadily come: a late one counts at once, and early ones
    // only when there are many.
    m_present_lag += (arrival - m_present_lag) / (arrival < m_present_lag ? 100 : 2);
    // From a lag of -4 ms, a frame that comes 2 ms early moves it halfway, to -3 ms, while one
    // that comes 14 ms early moves it by a hundredth of the difference, to -4.1 ms. The turn lies
    // that much before the due time.
    turn += m_present_lag;
  }
  else
  {
    // Kept up while smoothing is off, so that smoothing starts from a current value when it is
    // switched on.
    m_present_lag = arrival;
    if (g_active_video_settings.present_immediately || MainSettings::RushFramePresentation.Get())
      turn = now;
  }

  Core::System::GetInstance().GetCoreTiming().SleepUntil(turn);
  info.shown_time = Clock::now();
  info.timing_kind = PresentInfo::TimingKind::BeforePresenting;
}
}  // namespace VideoCommon
