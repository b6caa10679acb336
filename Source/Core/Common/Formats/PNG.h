#pragma once

#include <span>
#include <string>
#include <vector>

#include "Common/Types.h"

namespace Common
{
enum class PNGFormat : u8
{
  RGB = 0,
  RGBA = 1,
};

/// Any PNG to 8-bit RGBA, rows top to bottom.
bool LoadPNG(std::span<const u8> file, std::vector<u8>* pixels, u32* width, u32* height);
bool SavePNG(const std::string& path, const u8* pixels, PNGFormat format, u32 width, u32 height,
             u32 stride, int level = 6);
/// Drops the alpha channel.
bool SaveRGBA8AsRGBPNG(const std::string& path, const u8* pixels, u32 width, u32 height, u32 stride,
                       int level = 6);
}  // namespace Common
