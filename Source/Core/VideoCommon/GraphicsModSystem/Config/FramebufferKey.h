#pragma once

#include <cstddef>

#include "Common/Types.h"
#include "VideoCommon/Registers/TextureFormats.h"

/// How a mod knows a copy of the EFB: by its emulated size and its format.
struct FramebufferKey
{
  /// No mod can name the XFB's own format, so it counts as `RGBA8`.
  static FramebufferKey OfCopy(u32 width, u32 height, TextureFormat format)
  {
    return {height, width, format == TextureFormat::XFB ? TextureFormat::RGBA8 : format};
  }

  bool operator==(const FramebufferKey&) const = default;

  u32 height = 0;
  u32 width = 0;
  TextureFormat format = TextureFormat::I4;
};

struct FramebufferKeyHash
{
  std::size_t operator()(const FramebufferKey& key) const;
};
