#pragma once

#include <memory>

#include "Common/WindowSystemInfo.h"
#include "video/Picture.h"

/// A window for a backend to present into.
class TestWindow
{
public:
  virtual ~TestWindow() = default;

  virtual WindowSystemInfo GetInfo() const = 0;
  virtual void Resize(int width, int height) = 0;
  /// What a person would see now.
  virtual Picture Read() const = 0;
  /// As a window manager does to close the window of a program that takes no part in that.
  virtual void CutConnection() const {}
  /// Speaks to the server past Xlib, as toolkits and drivers do.
  virtual void SpeakXcb() const {}
};

/// On a screen of 2048 x 1200 that the process starts for itself at the first call, in its top left
/// corner and above all earlier windows.
std::unique_ptr<TestWindow> OpenX11Window(int width, int height);
/// There, with 32 bits for a colour instead of 24.
std::unique_ptr<TestWindow> OpenDeepX11Window(int width, int height);
/// What a driver still sends that hasn't noticed the end of its window.
void DrawOnX11Window(const WindowSystemInfo& window);
/// Sets handlers with which Xlib lets the process go on when that connection breaks.
void OutliveX11Connection();
