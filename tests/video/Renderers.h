#pragma once

#include <memory>
#include <ostream>
#include <span>
#include <vector>

#include "video/TestWindow.h"

class VideoBackendBase;

/// A backend on one driver, as a row of the suites that all renderers must pass.
struct Renderer
{
  const char* label;  // in the names of tests
  const char* backend_name;
  /// Chooses the driver and arms its judge, whose complaints arrive as error lines of the log type
  /// `HostGPU`.
  void (*prepare)() = nullptr;
  std::unique_ptr<TestWindow> (*open_window)(int width, int height) = OpenX11Window;
  bool needs_window = false;
  /// False where draws are only recorded: a case makes all its calls, and doesn't look at what they
  /// drew.
  bool draws_pixels = true;
  /// False where a query can only tell whether any pixel was drawn.
  bool counts_pixels = true;
  /// For a backend that is not in the list.
  std::unique_ptr<VideoBackendBase> (*make_backend)() = nullptr;

  friend std::ostream& operator<<(std::ostream& out, const Renderer& renderer)
  {
    return out << renderer.label;
  }
};

extern const Renderer SOFTWARE;
extern const Renderer VULKAN;
extern const Renderer OPENGL;
extern const Renderer OPENGL_3_3;
extern const Renderer OPENGL_ES;
// On the stand-in of direct3d/, which draws no pixels.
extern const Renderer DIRECT3D_11;
extern const Renderer DIRECT3D_11_LEVEL_10;  // and without the interface of 11.1
extern const Renderer DIRECT3D_12;
extern const Renderer DIRECT3D_12_PROMPT;  // whose lists run as soon as they are submitted

/// All rows that take shaders.
std::vector<Renderer> HardwareRenderers();
/// Those of them whose draws can be seen.
std::vector<Renderer> PixelRenderers();
