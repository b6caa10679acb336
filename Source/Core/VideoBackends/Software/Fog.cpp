/*
 * Mixes a pixel's colour with the fog colour, by its distance from the eye. Depth becomes a
 * distance, is optionally stretched towards the screen's sides, then has C subtracted and is
 * clamped to 0..1 before a curve turns it into a weight. Parameters come from the registers on
 * each call; nothing is kept between pixels.
 */
#include "VideoBackends/Software/Fog.h"

#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW
{
namespace
{
/// Undoes the projection. The result is in units of the fog's length.
float DistanceFromEye(s32 depth)
{
  const FogParams& fog = bpmem.fog;
  if (fog.c.orthographic)
    return float(depth) / float(MAX_DEPTH) * fog.DecodeA();
  const s32 denominator = s32(fog.b_magnitude & BP_VALUE_MASK) - (depth >> (fog.b_shift & 31));
  return fog.DecodeA() * float(MAX_DEPTH) / float(denominator);
}

/// At one depth, the sides of the screen are further from the eye than its centre.
float AdjustForRange(float distance, s32 x)
{
  const FogRange& range = bpmem.fog_range;
  const float offset = float(x - s32(range.base.center) + 342) / xfmem.viewport.half_width;
  // 9 at the centre, 0 from one half-width outwards. An offset of 0.25 gives 6.75: a quarter of
  // factor 6 and three quarters of factor 7.
  const float place = std::clamp(9 - std::abs(offset) * 9, 0.0f, 9.0f);
  const u32 lower = std::min(Common::SaturatingCast<u32>(place), 9u);
  const float weight = float(lower + 1) - place;
  const float k =
      range.Factor(lower) * weight + range.Factor(std::min(lower + 1, 9u)) * (1 - weight);
  return distance * std::sqrt(offset * offset + k * k) / k;
}

// Expects v in 0..1. Exp runs from 0 to 255/256, BackwardsExp from 1/256 to 1.
float Density(FogType function, float v)
{
  switch (function)
  {
    case FogType::Exp:
      return 1 - std::exp2(-8 * v);
    case FogType::ExpSq:
      return 1 - std::exp2(-8 * v * v);
    case FogType::BackwardsExp:
      return std::exp2(-8 * (1 - v));
    case FogType::BackwardsExpSq:
      return std::exp2(-8 * (1 - v) * (1 - v));
    default:
      return v;
  }
}
}  // namespace

RGBA ApplyFog(RGBA color, s32 x, s32 depth)
{
  float distance = DistanceFromEye(depth);
  if (bpmem.fog_range.base.enabled)
    distance = AdjustForRange(distance, x);
  const float density =
      Density(bpmem.fog.c.function, std::clamp(distance - bpmem.fog.DecodeC(), 0.0f, 1.0f));

  // 0..256, not 255, so that full density yields exactly the fog colour. At 128, fog 200 over 100
  // gives 150.
  const u32 weight = Common::SaturatingCast<u32>(density * 256);
  const auto mix = [weight](u32 fog, u8 own)
  { return u8((fog * weight + own * (256 - weight)) >> 8); };
  const FogColor fog = bpmem.fog_color;
  return {mix(fog.r, color[0]), mix(fog.g, color[1]), mix(fog.b, color[2]), color[3]};
}
}  // namespace SW
