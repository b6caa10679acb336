/*
 * Derives the size and row stride of a texture's mip levels.
 */
#include "VideoCommon/Gfx/TextureConfig.h"

#include "VideoCommon/Gfx/AbstractTexture.h"

namespace
{
u32 SideOfLevel(u32 side, u32 level)
{
  // Halves per level but never reaches 0: 5 gives 2, 1, 1. The remainder keeps the shift below 32,
  // beyond which it is undefined.
  return std::max(side >> (level % 32), 1u);
}
}  // namespace

Common::Rectangle<int> TextureConfig::GetMipRect(u32 level) const
{
  return {0, 0, int(SideOfLevel(width, level)), int(SideOfLevel(height, level))};
}

std::size_t TextureConfig::GetStride() const
{
  return AbstractTexture::GetStrideForFormat(format, width);
}

std::size_t TextureConfig::GetMipStride(u32 level) const
{
  return AbstractTexture::GetStrideForFormat(format, SideOfLevel(width, level));
}
