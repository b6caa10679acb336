#pragma once

#include <filesystem>
#include <vector>

#include "Common/Types.h"

struct SDL_Renderer;
struct SDL_Texture;

namespace Launcher
{
/// A PNG file in memory. Empty when the file is missing or broken: the window does without.
struct Picture
{
  std::vector<u8> pixels;  // RGBA
  u32 width = 0;
  u32 height = 0;
};

Picture LoadPicture(const std::filesystem::path& file);

/// Half as wide and half as high, as often as the result still has `width`. A renderer that shrinks
/// a picture much more than to a half leaves pixels out.
Picture ShrinkPicture(Picture picture, u32 width);

/// Null for an empty picture.
SDL_Texture* MakeTexture(SDL_Renderer* renderer, const Picture& picture);
}  // namespace Launcher
