#pragma once

#include "Common/Types.h"

namespace VideoCommon
{
/// One uniform block of an emulated draw, where its shader manager keeps it.
struct ConstantBlock
{
  const void* data;
  u32 size;
  bool& dirty;  // cleared by the backend that uploads the block
};

struct ConstantBlocks
{
  ConstantBlock pixel, vertex, geometry;
  ConstantBlock custom_pixel;  // empty unless a mod's shader has constants

  bool IsAnyDirty() const
  {
    return pixel.dirty || vertex.dirty || geometry.dirty || custom_pixel.dirty;
  }
};

/// What a backend uploads before a draw. Video thread only.
ConstantBlocks GetConstantBlocks();
}  // namespace VideoCommon
