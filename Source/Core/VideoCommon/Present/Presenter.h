#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

#include "Common/Math/Rectangle.h"
#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"

namespace Common
{
class HookBase;
}
class AbstractTexture;
class OnScreenUI;
class PostProcessor;
struct PresentInfo;
struct TCacheEntry;

namespace VideoCommon
{
/// Brings the emulated output picture, the XFB, into the window: it decides where the picture goes
/// and when it is shown. Video thread, but for the two notifications.
class Presenter
{
public:
  using Rect = Common::Rectangle<int>;

  Presenter();
  virtual ~Presenter();
  Presenter(const Presenter&) = delete;
  Presenter& operator=(const Presenter&) = delete;

  bool Initialize();

  /// The picture to show from now on, which fills the entry's texture. The size is the emulated
  /// one.
  void SetXFB(std::shared_ptr<TCacheEntry> xfb, u32 width, u32 height);
  /// Once between two `frame_flag_cleared` events.
  void CountFrame();
  /// Draws the window anew. With `info` it waits for the frame's time, and notes when that came.
  void Present(PresentInfo* info = nullptr);
  /// With a frame open, to which windows can be added. Null where there is no on-screen UI.
  OnScreenUI* GetOverlay() const { return m_overlay_ui.get(); }

  /// From the window's side, on any thread. The backend acts on them before its next frame.
  void NotifySurfaceReplaced(void* new_surface);
  void NotifySurfaceResized() { m_surface_size_dirty = true; }

  /// For the backend: each answers true once for a notification.
  bool TakeSurfaceReplaced() { return m_surface_replaced.exchange(false); }
  bool TakeSurfaceResized() { return m_surface_size_dirty.exchange(false); }
  void* TakeNewSurfaceHandle() { return m_pending_surface.exchange(nullptr); }
  void SetBackbufferSize(int width, int height);

  /// Width over height of the picture as it is meant to be seen.
  float ComputeDisplayAspect(bool allow_stretch) const;
  /// The smallest EFB scale at which the picture has a texel for each pixel that it covers.
  u32 ComputeAutoScale() const;
  void RecomputeTargetRectangle();

  int GetSurfaceWidth() const { return m_surface_width; }
  int GetSurfaceHeight() const { return m_surface_height; }
  AbstractTextureFormat GetSurfaceFormat() const { return m_surface_format; }
  /// Where the picture goes. It may reach beyond the window.
  const Rect& GetDrawRect() const { return m_draw_rect; }
  u64 GetFrameCount() const { return m_xfb_frame_counter; }
  /// Null before the first frame.
  const AbstractTexture* GetXFBTexture() const;
  /// What is shown of that texture.
  Rect GetCroppedXFBRect() const { return CropSourceRectangle(m_current_xfb_rect); }

protected:
  virtual void DrawXFBToScreen(const Rect& target, const AbstractTexture* source_texture,
                               const Rect& source);

private:
  struct Size
  {
    int width = 0;
    int height = 0;

    bool operator==(const Size&) const = default;
  };

  void OnConfigChanged(u32 changed_bits);
  void ClearFrameFlag() { m_frame_flag = false; }
  void ReadSurfaceInfo();
  void ReleaseXFB();

  void DrawClippedXFB();
  void WaitForTurn(PresentInfo& info);

  // Presenter_Geometry.cpp
  static Size FindNearestSizeForAspect(float width, float height, float aspect);
  static Size SnapSizeToXfb(Size size, const Rect& xfb);
  Rect CropSourceRectangle(const Rect& rect) const;
  Size FitIntoSurface(float aspect) const;
  void SuggestWindowSize(int width, int height);

  std::mutex m_present_lock;  // round the wait for a frame's time and the swap
  int m_surface_width = 0;
  int m_surface_height = 0;
  float m_surface_scale = 1.0f;
  AbstractTextureFormat m_surface_format = AbstractTextureFormat::Undefined;
  std::atomic<void*> m_pending_surface = nullptr;
  std::atomic<bool> m_surface_replaced = false;
  std::atomic<bool> m_surface_size_dirty = false;

  Rect m_draw_rect;
  std::shared_ptr<TCacheEntry> m_current_xfb;  // locked while it is held
  Rect m_current_xfb_rect{0, 0, 720, 576};     // in texels
  Size m_requested_window_size;

  // A headless presenter has none.
  std::unique_ptr<PostProcessor> m_postfx;
  std::unique_ptr<OnScreenUI> m_overlay_ui;  // nor has one whose renderer runs no shaders

  u64 m_xfb_frame_counter = 0;
  u32 m_xfb_width = 720;  // in emulated pixels
  u32 m_xfb_height = 576;
  std::unique_ptr<Common::HookBase> m_config_hook;
  std::unique_ptr<Common::HookBase> m_frame_flag_hook;
  /// How long before their due time frames tend to arrive; never positive.
  std::chrono::steady_clock::duration m_present_lag{};
  bool m_frame_flag = false;  // the frame that is being put out has been counted
};
}  // namespace VideoCommon

/// Null while no video backend runs.
inline Common::GlobalOwner<VideoCommon::Presenter> g_presenter;
