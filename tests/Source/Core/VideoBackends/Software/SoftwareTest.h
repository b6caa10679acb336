/*
 * Gives the tests of the software renderer a started video system, a scene to draw with and
 * repeatable random data.
 */
#pragma once

#include <random>

#include "video/Scene.h"
#include "video/TestVideo.h"

/// A scene on the software renderer.
class SoftwareTest : public testing::Test
{
protected:
  static constexpr Colour BLACK = {0, 0, 0, 255};
  static constexpr Colour WHITE = {255, 255, 255, 255};
  static constexpr Colour ORANGE = {240, 128, 16, 255};
  static constexpr Cell CELL = {8, 4, 12, 8};

  /// From `low` to `high`, both included.
  int Random(int low, int high) { return low + int(random() % u32(high - low + 1)); }
  Colour RandomColour() { return Colour::FromARGB(u32(random())); }
  Picture Noise(int width, int height)
  {
    Picture picture(width, height);
    std::ranges::generate(picture.pixels, [this] { return RandomColour(); });
    return picture;
  }

  TestVideo video;
  // Starts the renderer before the first Scene exists, so `video` must stay declared above it.
  Scene scene = [this]
  {
    EXPECT_TRUE(video.Start(SOFTWARE));
    return Scene();
  }();
  // The fixed seed makes failures repeat.
  std::mt19937 random{1};
};
