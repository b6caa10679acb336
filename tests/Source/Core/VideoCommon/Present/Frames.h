#pragma once

#include <functional>
#include <string>

#include "video/Scene.h"
#include "video/TestVideo.h"

constexpr u32 XFB_ADDRESS = 0x00300000;
constexpr Colour BLACK = {0, 0, 0};

/// Makes an XFB of the EFB's top left part.
void CopyToXFB(int width = 640, int height = 528);
/// Of whatever lies at `XFB_ADDRESS`.
void OutputXFB(int width = 640, int height = 528);

/// Four flat colours that meet away from the middle, so that the picture is symmetric in no
/// direction. In the order of reading.
struct Card
{
  static constexpr Pixel MEETING = {200, 150};
  std::array<Colour, 4> colours = {{{200, 40, 30}, {40, 190, 60}, {50, 70, 210}, {220, 210, 80}}};

  /// Draws it, copies it and puts the frame out.
  void Output(Scene& scene) const;
  /// Whether `part` of the card fills `place` in the picture.
  testing::AssertionResult IsShown(const Picture& picture, const Rect& place,
                                   const Rect& part = {0, 0, 640, 528}) const;
};

/// Puts out frames until the window passes the check: it may lag behind.
testing::AssertionResult ComesToShow(
    const TestWindow& window, const std::function<void()>& output_frame,
    const std::function<testing::AssertionResult(const Picture&)>& check);

/// What ImageMagick makes of a file with these operations. Empty when it fails.
Picture Convert(const std::string& path, const std::string& operations = "");
