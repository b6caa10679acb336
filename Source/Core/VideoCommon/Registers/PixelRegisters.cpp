/*
 * Decodes the fog's shortened floats, whose A and C belong together through a shared check, the
 * alpha test's outcome where no fragment is needed, and the copy filter's weights.
 */
#include "VideoCommon/Registers/PixelRegisters.h"

#include <bit>
#include <limits>

namespace
{
constexpr u32 FOG_EXPONENT = 0xFF << 11;
constexpr u32 FOG_SIGN = 1 << 19;

/// With both parameters infinite or no number, the hardware fogs all or nothing by their signs.
bool AreBothUnbounded(const FogParams& fog)
{
  return (fog.a & fog.c.hex & FOG_EXPONENT) == FOG_EXPONENT;
}
}  // namespace

float FogParams::DecodeA() const
{
  // The shift drops the bits above the sign: 0x3F800 becomes 0x3F800000, which is 1.0.
  return AreBothUnbounded(*this) ? 0.0f : std::bit_cast<float>(a << 12);
}

float FogParams::DecodeC() const
{
  constexpr float infinity = std::numeric_limits<float>::infinity();
  // A is 0 in this case, so the infinity alone carries the result: positive if either sign bit is
  // set.
  if (AreBothUnbounded(*this))
    return (a | c.hex) & FOG_SIGN ? infinity : -infinity;
  return std::bit_cast<float>(c.hex << 12);
}

AlphaTestResult AlphaTest::Precheck() const
{
  // Only constant comparisons count: Always with Less stays undetermined under And, but passes
  // under Or.
  const u32 always = (compare0 == CompareMode::Always) + (compare1 == CompareMode::Always);
  const u32 never = (compare0 == CompareMode::Never) + (compare1 == CompareMode::Never);
  const auto result = [](bool passes, bool fails)
  {
    if (passes)
      return AlphaTestResult::Pass;
    return fails ? AlphaTestResult::Fail : AlphaTestResult::Undetermined;
  };

  const bool differ = always == 1 && never == 1;
  const bool agree = always == 2 || never == 2;
  switch (logic)
  {
    case AlphaTestOp::And:
      return result(always == 2, never != 0);
    case AlphaTestOp::Or:
      return result(always != 0, never == 2);
    case AlphaTestOp::Xor:
      return result(differ, agree);
    default:
      return result(agree, differ);
  }
}

std::array<u8, 7> CopyFilter::Coefficients() const
{
  std::array<u8, 7> coefficients;
  // Each word holds up to four weights of six bits: number 5 is bits 6 to 11 of the second word.
  for (u32 i = 0; i < coefficients.size(); ++i)
    coefficients[i] = words[i / 4] >> (i % 4 * 6) & 0x3F;
  return coefficients;
}
