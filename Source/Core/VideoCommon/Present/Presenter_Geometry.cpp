/*
 * Works out the picture's shape, its place in the window, the EFB scale it calls for and the
 * window size to ask the host for. The shape comes first, from the video signal, the game's
 * widescreen state, the custom crop and the aspect mode; sizes are then computed in floats and
 * rounded so as to keep that shape. RecomputeTargetRectangle leaves its result in m_draw_rect,
 * which ComputeAutoScale reads, so it has to run before. A window or picture without area gives an
 * aspect that IsUsable turns away.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "Common/Align.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/HW/VideoInterface.h"
#include "Core/HostReceiver.h"
#include "Core/System.h"
#include "InputCommon/InputDeviceRegistry.h"
#include "VideoCommon/Draw/WidescreenManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"

namespace VideoCommon
{
namespace
{
constexpr float WIDE_ASPECT = 16.0f / 9.0f;
constexpr float STANDARD_ASPECT = 4.0f / 3.0f;
constexpr float WIDESCREEN_FACTOR = WIDE_ASPECT / STANDARD_ASPECT;
/// Far beyond any screen. It keeps the sizes of an absurd aspect within the integers.
constexpr float LARGEST_SIDE = 1 << 24;

/// Not so for a window without area, or a picture that is cropped away.
bool IsUsable(float aspect)
{
  return std::isnormal(aspect) && aspect > 0;
}

int RoundUp(float length)
{
  return int(std::ceil(std::min(length, LARGEST_SIDE)));
}

int RoundDown(float length)
{
  return int(std::min(length, LARGEST_SIDE));
}

float GetVideoAspect()
{
  return Core::System::GetInstance().GetVideoInterface().GetAspectRatio();
}

/// A widescreen game squeezes its picture into the same signal.
float GetGameFactor()
{
  return g_widescreen->IsGameWidescreen() ? WIDESCREEN_FACTOR : 1.0f;
}

float GetCustomAspect()
{
  return float(std::max(g_active_video_settings.custom_aspect_width, 1)) /
         float(std::max(g_active_video_settings.custom_aspect_height, 1));
}

AspectMode GetAspectMode(bool allow_stretch)
{
  // A window size cannot be derived from the window's own shape, so SuggestWindowSize asks without
  // stretching and gets the automatic shape.
  const AspectMode mode = g_active_video_settings.aspect_mode;
  return mode == AspectMode::Stretch && !allow_stretch ? AspectMode::Auto : mode;
}

/// The exact shape that `crop` cuts out of a picture, whose own is seldom quite that.
float GetExpectedAspect(AspectMode mode)
{
  switch (mode)
  {
    case AspectMode::ForceWide:
      return WIDE_ASPECT;
    case AspectMode::ForceStandard:
      return STANDARD_ASPECT;
    case AspectMode::CustomRelative:
    case AspectMode::CustomAbsolute:
      return GetCustomAspect();
    default:
      return g_widescreen->IsGameWidescreen() ? WIDE_ASPECT : STANDARD_ASPECT;
  }
}

bool CropsToExpectedAspect(AspectMode mode)
{
  return g_active_video_settings.crop && mode != AspectMode::Stretch && mode != AspectMode::XFBSize;
}

/// The hack widens the game's field of view until its picture has the shape of the display.
void UpdateWidescreenHack(float display_aspect)
{
  // With a 4:3 signal, a game that is not widescreen and a display aspect of 16:9 this is 0.75, so
  // x becomes 0.75 and y stays 1. A display aspect of 1 gives 1.33: x stays 1 and y becomes 0.75.
  const float adjust = g_active_video_settings.widescreen_hack && IsUsable(display_aspect)
                           ? GetVideoAspect() * GetGameFactor() / display_aspect
                           : 1.0f;
  g_video_settings.widescreen_hack_x_factor = adjust > 1 ? 1 : adjust;
  g_video_settings.widescreen_hack_y_factor = adjust > 1 ? 1 / adjust : 1;
}

int Centre(int length, int room)
{
  // Negative when the picture is longer than the room: 1620 in 1440 starts at -90. DrawClippedXFB
  // cuts off what hangs over.
  return int(std::round(room * 0.5 - length * 0.5));
}

u32 CountCopiesToCover(u32 target, u32 source)
{
  return source == 0 ? 1 : Common::DivideRoundingUp(target, source);
}
}  // namespace

float Presenter::ComputeDisplayAspect(bool allow_stretch) const
{
  const VideoSettings& settings = g_active_video_settings;

  float aspect = GetVideoAspect();
  const Rect& whole = m_current_xfb_rect;
  if (settings.custom_crop && whole.GetWidth() > 0 && whole.GetHeight() > 0)
  {
    // Cropping 576 rows to 432 multiplies the aspect by 1 / 0.75. A crop that leaves no area gives
    // zero, infinity or NaN here, which the callers in this file test for.
    const Rect cropped = CropSourceRectangle(whole);
    aspect *= (float(cropped.GetWidth()) / float(whole.GetWidth())) /
              (float(cropped.GetHeight()) / float(whole.GetHeight()));
  }

  switch (GetAspectMode(allow_stretch))
  {
    case AspectMode::Auto:
      aspect *= GetGameFactor();
      break;
    case AspectMode::ForceWide:
      aspect *= WIDESCREEN_FACTOR;
      break;
    case AspectMode::ForceStandard:
      break;
    case AspectMode::Stretch:
      aspect = float(m_surface_width) / float(m_surface_height);
      break;
    case AspectMode::CustomRelative:
      aspect *= GetCustomAspect() / STANDARD_ASPECT;
      break;
    case AspectMode::CustomAbsolute:
      aspect = GetCustomAspect();
      break;
    case AspectMode::XFBSize:
      aspect = m_current_xfb ? float(m_xfb_width) / float(m_xfb_height) : 1.0f;
      break;
  }

  // DrawXFBToScreen halves the width or height for each eye, so the whole is made twice as wide or
  // as high beforehand.
  if (settings.stereo_full_resolution_per_eye && settings.stereo_mode == StereoMode::SideBySide)
    return aspect * 2;
  if (settings.stereo_full_resolution_per_eye && settings.stereo_mode == StereoMode::TopAndBottom)
    return aspect / 2;
  return aspect;
}

Presenter::Rect Presenter::CropSourceRectangle(const Rect& rect) const
{
  const VideoSettings& settings = g_active_video_settings;
  if (!settings.custom_crop)
    return rect;

  // The margins count emulated pixels. Not every XFB has the EFB's scale: one that comes from guest
  // memory never has.
  const s64 scale = std::max(m_current_xfb_rect.GetWidth() / int(m_xfb_width), 1);
  const auto margin = [scale](int pixels, int room)
  { return int(std::clamp<s64>(scale * pixels, 0, room)); };
  // Right and bottom get at most what left and top have left over, so the result can be empty but
  // never inside out. At 2 texels per emulated pixel and a width of 1440, margins of 400 and 400
  // become 800 and 640.
  const int left = margin(settings.custom_crop_left, rect.GetWidth());
  const int top = margin(settings.custom_crop_top, rect.GetHeight());
  const int right = margin(settings.custom_crop_right, rect.GetWidth() - left);
  const int bottom = margin(settings.custom_crop_bottom, rect.GetHeight() - top);
  return {rect.left + left, rect.top + top, rect.right - right, rect.bottom - bottom};
}

Presenter::Size Presenter::FindNearestSizeForAspect(float width, float height, float aspect)
{
  Size best{RoundDown(width), RoundDown(height)};
  float least_error = FLT_MAX;
  // Rounding up is tried first and wins a tie. For 1066.67 by 600 at 16:9, a width of 1067 is off
  // by 0.0003 and 1066 by 0.0006, so 1067 by 600 is chosen.
  for (const int w : {RoundUp(width), RoundDown(width)})
  {
    for (const int h : {RoundUp(height), RoundDown(height)})
    {
      const float error = std::abs(float(w) / float(h) / aspect - 1);
      if (error < least_error)
      {
        least_error = error;
        best = {w, h};
      }
    }
  }
  return best;
}

/// To be off by one emulated pixel would blur the whole picture, and nobody sees it in the shape.
Presenter::Size Presenter::SnapSizeToXfb(Size size, const Rect& xfb)
{
  const Size exact{xfb.GetWidth(), xfb.GetHeight()};
  if (exact.width == 0 || exact.height == 0)
    return size;
  const int dw = std::abs(size.width - exact.width);
  const int dh = std::abs(size.height - exact.height);
  // One emulated pixel in texels. At scale 2, 1280 by 958 snaps to an XFB of 1280 by 960, but 1279
  // by 959 stays, as one side has to match exactly.
  const int tolerance = g_framebuffer_manager->GetEFBScale();
  return (dw <= tolerance && dh == 0) || (dh <= tolerance && dw == 0) ? exact : size;
}

Presenter::Size Presenter::FitIntoSurface(float aspect) const
{
  const AspectMode mode = GetAspectMode(true);
  const Rect xfb = GetCroppedXFBRect();
  // One texel per pixel, whatever the window's size; what does not fit is cut off when drawing.
  if (mode == AspectMode::XFBSize && m_current_xfb)
    return {xfb.GetWidth(), xfb.GetHeight()};

  // The part that must be seen, of a picture whose height is 1.
  float kept_width = aspect;
  float kept_height = 1;
  // With an aspect of 1.5 and an expected 4:3, only a width of 1.33 must be seen. A window of 1440
  // by 1080 then gives a picture of 1620 by 1080, with 90 pixels hanging over at the left and at
  // the right.
  if (CropsToExpectedAspect(mode))
  {
    const float expected = GetExpectedAspect(mode);
    if (aspect > expected)
      kept_width = expected;
    else
      kept_height = aspect / expected;
  }

  const float room_width = float(m_surface_width);
  const float room_height = float(m_surface_height);
  const float scale = room_width / room_height >= kept_width / kept_height
                          ? room_height / kept_height
                          : room_width / kept_width;
  Size size = FindNearestSizeForAspect(scale * aspect, scale, scale * aspect / scale);
  if (g_active_video_settings.crop)
    return size;

  if (mode != AspectMode::Stretch)
    size = SnapSizeToXfb(size, xfb);
  return {std::min(size.width, m_surface_width), std::min(size.height, m_surface_height)};
}

void Presenter::RecomputeTargetRectangle()
{
  const float aspect = ComputeDisplayAspect(true);
  // Before the early return, because an unusable aspect has to set the hack's factors back to 1 as
  // well.
  UpdateWidescreenHack(aspect);

  const float surface_aspect = float(m_surface_width) / float(m_surface_height);
  if (!IsUsable(aspect) || !IsUsable(surface_aspect))
  {
    InputCommon::g_input_devices.SetAspectRatioAdjustment(1.0f);
    m_draw_rect = {};
    return;
  }
  InputCommon::g_input_devices.SetAspectRatioAdjustment(aspect / surface_aspect);

  const auto [width, height] = FitIntoSurface(aspect);
  const int left = Centre(width, m_surface_width);
  const int top = Centre(height, m_surface_height);
  m_draw_rect = {left, top, left + width, top + height};
}

u32 Presenter::ComputeAutoScale() const
{
  const u32 target_width = m_draw_rect.GetWidth();
  const u32 target_height = m_draw_rect.GetHeight();
  const float target_aspect = float(target_width) / float(target_height);
  if (!IsUsable(target_aspect))
    return 1;

  // The side that is stretched more decides.
  u32 width = m_xfb_width;
  u32 height = m_xfb_height;
  // The other side is shortened until both are stretched alike. For 720 by 576 in a target of 1920
  // by 1080 the height becomes 405, both ratios are 2.67, and the scale is 3.
  if (float(width) / float(height) >= target_aspect)
    width = u32(std::round(float(height) * target_aspect));
  else
    height = u32(std::round(float(width) / target_aspect));

  const u32 scale =
      std::max(CountCopiesToCover(target_width, width), CountCopiesToCover(target_height, height));
  return std::max(std::min(scale, u32(GraphicsSettings::MaxInternalResolution.Get())), 1u);
}

void Presenter::SuggestWindowSize(int width, int height)
{
  const float aspect = ComputeDisplayAspect(false);
  if (!IsUsable(aspect))
    return;

  // The smallest picture of that shape that loses no texel.
  float w = float(std::max(width, 1));
  float h = float(std::max(height, 1));
  // Only one side grows: 720 by 576 at 4:3 becomes 768 by 576.
  if (w / h >= aspect)
    h = w / aspect;
  else
    w = aspect * h;

  Size size;
  const AspectMode mode = GetAspectMode(false);
  if (CropsToExpectedAspect(mode))
  {
    // The window needs just the part that cropping leaves. At an aspect of 1.5, 720 by 576 has
    // grown to 864 by 576, and an expected 4:3 brings that down to 768 by 576.
    const float expected = GetExpectedAspect(mode);
    if (w / h > expected)
      w = expected * h;
    else
      h = w / expected;
    size = {RoundUp(w), RoundUp(h)};
  }
  else
  {
    size = FindNearestSizeForAspect(w, h, aspect);
    if (mode != AspectMode::XFBSize)
      size = SnapSizeToXfb(size, m_current_xfb_rect);
  }

  // Present comes here frame after frame, but the host is asked only when the answer changes, so a
  // window that the user has resized is left alone until then.
  if (std::exchange(m_requested_window_size, size) != size)
    HostRequestWindowSize(size.width, size.height);
}
}  // namespace VideoCommon
