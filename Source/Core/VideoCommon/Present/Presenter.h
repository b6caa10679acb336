#pragma once

#include <atomic>
#include <memory>

#include "Common/Types.h"

namespace VideoCommon
{
/// Brings the emulated output picture into the window. Video thread, but for the two notifications.
class Presenter
{
public:
  /// From the window's side, on any thread. The backend acts on them before its next frame.
  void NotifySurfaceReplaced(void* new_surface);
  void NotifySurfaceResized() { m_surface_size_dirty = true; }

  /// For the backend: each answers true once for a notification.
  bool TakeSurfaceReplaced() { return m_surface_replaced.exchange(false); }
  bool TakeSurfaceResized() { return m_surface_size_dirty.exchange(false); }
  void* TakeNewSurfaceHandle() { return m_pending_surface.exchange(nullptr); }
  void SetBackbufferSize(int width, int height);

  u64 GetFrameCount() const { return m_xfb_frame_counter; }
  int GetSurfaceWidth() const { return m_surface_width; }
  int GetSurfaceHeight() const { return m_surface_height; }

private:
  u64 m_xfb_frame_counter = 0;
  int m_surface_width = 0;
  int m_surface_height = 0;
  std::atomic<void*> m_pending_surface = nullptr;
  std::atomic<bool> m_surface_replaced = false;
  std::atomic<bool> m_surface_size_dirty = false;
};
}  // namespace VideoCommon

/// Null while no video backend runs.
inline std::unique_ptr<VideoCommon::Presenter> g_presenter;
