#pragma once

#include <algorithm>
#include <concepts>

#include <emmintrin.h>

#include "Common/Types.h"

/// From the guest's encodings of a colour to a word with red in its lowest byte and alpha in its
/// highest. A channel is widened by repeating its top bits below it. `T` is `u32`, or a vector of
/// `u16` for several texels at once.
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

/// A texel in two parts of 16 bits, the first channel in the lower byte.
template <typename T>
struct Halves
{
  T red_blue;
  T green_alpha;

  constexpr operator u32() const requires std::same_as<T, u32>
  {
    const auto spread = [](u32 half) { return (half & 0xFF) | (half & 0xFF00) << 8; };
    return spread(red_blue) | spread(green_alpha) << 8;
  }
};

/// Alpha is the upper byte.
template <typename T>
constexpr Halves<T> FromIA8(T v)
{
  const T intensity = v & 0xFF;
  return {intensity | intensity << 8, v};
}

/// Alpha is the upper nibble.
template <typename T>
constexpr Halves<T> FromIA4(T v)
{
  const T nibbles = (v & 0xF0) << 4 | (v & 0x0F);
  return FromIA8<T>(nibbles | nibbles << 4);
}

/// The upper half of the product. With `v` a few bits and zeros below them, this repeats the bits
/// in the lower byte: that is a multiplication by 8.25 for five of them.
template <typename T>
constexpr T MultiplyHigh(T v, u16 factor)
{
  if constexpr (std::same_as<T, u32>)
    return v * factor >> 16;
  else
    return T(_mm_mulhi_epu16(__m128i(v), _mm_set1_epi16(s16(factor))));
}

template <typename T>
constexpr Halves<T> FromRGB565(T v)
{
  const T red = MultiplyHigh<T>(v & 0xF800, 0x0108);
  const T green = MultiplyHigh<T>(v & 0x07E0, 0x2080);
  const T blue = (v & 0x001F) * 0x0840 & 0xFF00;
  return {red | blue, green | 0xFF00};
}

template <typename T>
constexpr Halves<T> FromRGB555(T v)
{
  const T red = MultiplyHigh<T>(v & 0x7C00, 0x0210);
  const T green = MultiplyHigh<T>(v & 0x03E0, 0x4200);
  const T blue = (v & 0x001F) * 0x0840 & 0xFF00;
  return {red | blue, green | 0xFF00};
}

template <typename T>
constexpr Halves<T> FromARGB3444(T v)
{
  const T alpha = MultiplyHigh<T>(v & 0x7000, 0x0248);
  const T red = MultiplyHigh<T>(v & 0x0F00, 0x1100);
  const T green = (v & 0x00F0) | (v >> 4 & 0x000F);
  const T blue = (v & 0x000F) * 0x1100;
  return {red | blue, green | alpha << 8};
}

template <typename T>
constexpr Halves<T> FromRGB5A3(T v)
{
  const Halves<T> opaque = FromRGB555(v), translucent = FromARGB3444(v);
  const auto is_opaque = (v & 0x8000) != 0;
  return {is_opaque ? opaque.red_blue : translucent.red_blue,
          is_opaque ? opaque.green_alpha : translucent.green_alpha};
}

/// Channels that are still to be cut to whole numbers and limited to a byte. `T` is `float`, or a
/// vector of them.
template <typename T>
struct Channels
{
  T red, green, blue;
};

template <typename T>
constexpr Channels<T> FromYUV(T y, T u, T v)
{
  const T luma = 1.164f * (y - 16);
  const T blue_difference = u - 128;
  const T red_difference = v - 128;
  return {luma + 1.596f * red_difference, luma - 0.392f * blue_difference - 0.813f * red_difference,
          luma + 2.017f * blue_difference};
}

inline u32 FromYUV(u8 y, u8 u, u8 v)
{
  const Channels<float> channels = FromYUV<float>(y, u, v);
  const auto limit = [](float value) { return u32(std::clamp(s32(value), 0, 255)); };
  return limit(channels.red) | limit(channels.green) << 8 | limit(channels.blue) << 16 |
         OPAQUE_ALPHA;
}
}  // namespace TexelEncodings
