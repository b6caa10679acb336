#pragma once

#include <array>

#include "Common/Types.h"

namespace Common
{
/// The guest's table-driven estimates. The relative error is at most 1/4096. No status register is
/// touched, and the host's rounding mode does not matter. The reciprocal is exactly a single; the
/// reciprocal square root has no more fraction bits than one, but a double's range of exponents.
/// One copy serves interpreter and recompiler.
double EstimateReciprocal(double value);
double EstimateReciprocalSqrt(double value);

/// The line segments behind the estimates, in units of 2^-22:
/// base - (decrement * rest >> ESTIMATE_REST_BITS), where `rest` are the fraction bits that follow
/// those that choose the segment. The reciprocal's segment is chosen by the top 5 fraction bits and
/// gives 2/x for x from 1 to 2; the square root's by the exponent's lowest bit and the top 4, and
/// gives 2/sqrt(x) for x from 1 to 4.
struct EstimateSegment
{
  u32 base;
  u32 decrement;
};
constexpr int ESTIMATE_REST_BITS = 18;
extern const std::array<EstimateSegment, 32> RECIPROCAL_SEGMENTS;
extern const std::array<EstimateSegment, 32> RECIPROCAL_SQRT_SEGMENTS;
}  // namespace Common
