/*
 * Holds pictures as tightly packed RGBA bytes, so that the PNG writer can take the pixel vector as
 * it is, and gives tests a tolerance matcher for single colours. FromARGB and ToARGB convert from
 * and to packed words.
 */
#pragma once

#include <algorithm>
#include <cstdlib>
#include <ostream>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "Common/Formats/PNG.h"
#include "Common/Math/Rectangle.h"
#include "Common/Types.h"

using Rect = Common::Rectangle<int>;

/// In the order of an `RGBA8` texel.
struct Colour
{
  u8 r = 0, g = 0, b = 0, a = 255;

  bool operator==(const Colour&) const = default;

  static Colour FromARGB(u32 argb)
  {
    return {u8(argb >> 16), u8(argb >> 8), u8(argb), u8(argb >> 24)};
  }
  // Without the cast, an alpha of 128 or more would be shifted into the sign bit of an int.
  u32 ToARGB() const { return u32(a) << 24 | r << 16 | g << 8 | b; }
  /// In the channel that differs most.
  int DistanceTo(const Colour& other) const
  {
    return std::max({std::abs(r - other.r), std::abs(g - other.g), std::abs(b - other.b),
                     std::abs(a - other.a)});
  }

  friend std::ostream& operator<<(std::ostream& out, const Colour& c)
  {
    // The plus signs promote the bytes to int; otherwise they would print as characters.
    return out << "{" << +c.r << ", " << +c.g << ", " << +c.b << ", " << +c.a << "}";
  }
};

MATCHER_P2(IsWithinImpl, tolerance, expected,
           "is within " + std::to_string(tolerance) + " of " + testing::PrintToString(expected))
{
  return arg.DistanceTo(expected) <= tolerance;
}
// Fixes the type of `expected`, so that callers can pass a braced list, which the matcher's own
// template couldn't deduce.
inline auto IsWithin(int tolerance, const Colour& expected)
{
  return IsWithinImpl(tolerance, expected);
}

/// Rows from the top.
struct Picture
{
  Picture() = default;
  Picture(int width_, int height_, Colour fill = {})
      : width(width_), height(height_), pixels(std::size_t(width_) * height_, fill)
  {
  }

  // Only the whole index is checked: in a picture 4 wide and 2 high, (5, 0) gives the pixel at (1,
  // 1).
  Colour& At(int x, int y) { return pixels.at(std::size_t(y) * width + x); }
  const Colour& At(int x, int y) const { return pixels.at(std::size_t(y) * width + x); }
  // Needs at least one pixel, since an empty vector has no front.
  const u8* Bytes() const { return &pixels.front().r; }
  /// To look at.
  bool Save(const std::string& path) const
  {
    return Common::SaveRGBA8AsRGBPNG(path, Bytes(), width, height, width * sizeof(Colour));
  }

  int width = 0;
  int height = 0;
  std::vector<Colour> pixels;
};

/// Random in all four channels, and the same for a seed on every machine.
Picture Noise(int width, int height, u32 seed);
