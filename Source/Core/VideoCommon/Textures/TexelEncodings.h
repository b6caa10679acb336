#pragma once

#include <algorithm>

#include "Common/Types.h"

/// From the guest's encodings of a colour to a word with red in its lowest byte and alpha in its
/// highest. A channel is widened by repeating its top bits below it. `T` is `u32` or a vector of
/// them.
namespace TexelEncodings
{
constexpr u32 OPAQUE_ALPHA = 0xFF000000;

/// From 0xAARRGGBB, or back to it.
constexpr u32 SwapRedAndBlue(u32 color)
{
  return (color & 0xFF00FF00) | (color >> 16 & 0xFF) | (color & 0xFF) << 16;
}

template <typename T>
constexpr T FromI8(T intensity)
{
  const T twice = intensity | intensity << 8;
  return twice | twice << 16;
}

/// Alpha is the upper byte.
template <typename T>
constexpr T FromIA8(T v)
{
  const T intensity = v & 0xFF;
  return intensity | intensity << 8 | v << 16;
}

/// Alpha is the upper nibble.
template <typename T>
constexpr T FromIA4(T v)
{
  const T nibbles = (v & 0xF0) << 4 | (v & 0x0F);
  return FromIA8(nibbles | nibbles << 4);
}

template <typename T>
constexpr T FromRGB565(T v)
{
  const T red_blue = (v >> 8 & 0xF8) | (v << 19 & 0xF80000);
  const T green = (v << 5 & 0xFC00) | (v >> 1 & 0x300);
  return red_blue | (red_blue >> 5 & 0x070007) | green | OPAQUE_ALPHA;
}

template <typename T>
constexpr T FromRGB555(T v)
{
  const T top = (v >> 7 & 0xF8) | (v << 6 & 0xF800) | (v << 19 & 0xF80000);
  return top | (top >> 5 & 0x070707) | OPAQUE_ALPHA;
}

template <typename T>
constexpr T FromARGB3444(T v)
{
  const T nibbles = (v >> 8 & 0xF) | (v << 4 & 0xF00) | (v << 16 & 0xF0000);
  const T alpha = v << 17 & 0xE0000000;
  return nibbles | nibbles << 4 | ((alpha | alpha >> 3 | alpha >> 6) & 0xFF000000);
}

template <typename T>
constexpr T FromRGB5A3(T v)
{
  return (v & 0x8000) != 0 ? FromRGB555(v) : FromARGB3444(v);
}

inline u32 FromYUV(u8 y, u8 u, u8 v)
{
  const float luma = 1.164f * float(y - 16);
  const float blue_difference = float(u - 128);
  const float red_difference = float(v - 128);
  const auto channel = [](float value) { return u32(std::clamp(s32(value), 0, 255)); };
  return channel(luma + 1.596f * red_difference) |
         channel(luma - 0.392f * blue_difference - 0.813f * red_difference) << 8 |
         channel(luma + 2.017f * blue_difference) << 16 | OPAQUE_ALPHA;
}
}  // namespace TexelEncodings
