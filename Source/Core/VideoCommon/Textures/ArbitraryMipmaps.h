#pragma once

#include <span>

#include "Common/Types.h"

/// A decoded level of a texture, four bytes to a texel.
struct MipLevel
{
  std::size_t GetSize() const { return std::size_t(row_length) * height * 4; }

  u32 width = 0;
  u32 height = 0;
  u32 row_length = 0;  // in texels
  const u8* pixels = nullptr;
};

/// Whether the levels are something else than ever smaller pictures of the first: games paint them
/// for effects of distance. False while the detection is off. `scratch` has room for the second
/// level twice.
bool HasArbitraryMipmaps(std::span<const MipLevel> levels, u8* scratch);
