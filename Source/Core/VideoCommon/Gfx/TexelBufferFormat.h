/*
 * Numbers texel formats by size, so that a shift yields an element's bytes.
 */
#pragma once

#include "Common/Types.h"

/// All are unsigned integers.
enum class TexelBufferFormat : u32
{
  R8 = 0,
  R16 = 1,
  RGBA8 = 2,
  R32G32 = 3,
};
constexpr u32 NUM_TEXEL_BUFFER_FORMATS = 4;

constexpr u32 GetTexelBufferElementSize(TexelBufferFormat format)
{
  // R32G32: 1 << 3 = 8.
  return 1u << u32(format);
}
