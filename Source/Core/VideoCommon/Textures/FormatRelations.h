#pragma once

#include <algorithm>
#include <initializer_list>

#include "VideoCommon/Registers/TextureFormats.h"

// When an EFB copy of one format can serve as a texture of another.

constexpr bool AreBothAmong(TextureFormat a, TextureFormat b,
                            std::initializer_list<TextureFormat> formats)
{
  return std::ranges::count(formats, a) != 0 && std::ranges::count(formats, b) != 0;
}

/// As it is, or with a palette for which its intensities are the indices.
constexpr bool AreFormatsCompatible(TextureFormat a, TextureFormat b)
{
  using enum TextureFormat;
  return a == b || AreBothAmong(a, b, {I4, C4}) || AreBothAmong(a, b, {I8, C8});
}

/// After a shader has read the bits of its texels anew.
constexpr bool AreFormatsReinterpretable(TextureFormat a, TextureFormat b)
{
  using enum TextureFormat;
  return AreBothAmong(a, b, {I8, IA4}) || AreBothAmong(a, b, {IA8, RGB565, RGB5A3});
}
