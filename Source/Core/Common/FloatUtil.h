#pragma once

#include "Common/Types.h"

namespace Common
{
/// The guest's 5-bit class of a floating-point result.
u32 ComputeFprfOfDouble(double value);
u32 ComputeFprfOfFloat(float value);

/// The guest's table-driven estimates; the relative error is at most 1/4096 and the result is
/// exactly a single. No status register is touched. One copy serves interpreter and recompiler.
double EstimateReciprocal(double value);
double EstimateReciprocalSqrt(double value);

/// The line segments behind the estimates: base - decrement * rest of the fraction.
struct EstimateSegment
{
  u32 base;
  u32 decrement;
};
extern const EstimateSegment RECIPROCAL_SEGMENTS[32];
extern const EstimateSegment RECIPROCAL_SQRT_SEGMENTS[32];

/// The host thread's rounding: 0 nearest, 1 toward zero, 2 up, 3 down, as the guest numbers them.
/// `non_ieee` flushes denormal results to zero.
void SetHostFloatMode(int rounding_mode, bool non_ieee);

constexpr u32 DEFAULT_MXCSR = 0x1F80;
/// Gives the host's default mode to a block of host work on the CPU thread, and then the guest's
/// back.
class ScopedDefaultFloatMode
{
public:
  ScopedDefaultFloatMode();
  ~ScopedDefaultFloatMode();

private:
  u32 m_saved;
};
}  // namespace Common
