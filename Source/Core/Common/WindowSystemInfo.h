#pragma once

#include "Common/Types.h"

enum class WindowSystemType : u32
{
  Headless = 0,
  Windows = 1,
  X11 = 2,
};

/// Where a video backend shows its picture. The window belongs to whoever starts the video.
struct WindowSystemInfo
{
  WindowSystemType type = WindowSystemType::Headless;
  void* display_connection = nullptr;  // X11: the `Display*`
  void* render_window = nullptr;
  void* render_surface = nullptr;  // X11: the window's id. Null when headless
  float render_surface_scale = 1.0f;
};
