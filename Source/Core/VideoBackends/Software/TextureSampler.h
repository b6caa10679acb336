#pragma once

#include "VideoBackends/Software/Vertex.h"

namespace SW
{
/// In 1/128 of a texel.
struct TexCoord
{
  /// The hardware's coordinates have 24 bits.
  static TexCoord From24Bits(u32 s, u32 t) { return {s32(s << 8) >> 8, s32(t << 8) >> 8}; }

  s32 s = 0, t = 0;
};

struct LevelOfDetail
{
  s32 sixteenths = 0;   // of a level, up to 255
  bool linear = false;  // within a level
};

/// Reads filtered texels straight from guest memory and the texture memory. Video thread only.
namespace TextureSampler
{
/// Before each batch: a unit's texture is looked up at its first sample, and kept until this.
void ForgetTextures();

RGBA SampleTexture(TexCoord coord, LevelOfDetail lod, u32 unit);
}  // namespace TextureSampler
}  // namespace SW
