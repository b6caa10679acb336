#include "Core/PowerPC/Jit64/DivisorMagic.h"

#include <algorithm>
#include <bit>

namespace
{
/// 2^n / divisor, for one n after the other.
struct LongDivision
{
  explicit LongDivision(u32 divisor_)
      : divisor(divisor_), quotient(0x80000000 / divisor), remainder(0x80000000 % divisor)
  {
  }

  void Double()
  {
    quotient *= 2;
    remainder *= 2;
    if (remainder >= divisor)
    {
      ++quotient;
      remainder -= divisor;
    }
  }

  u32 divisor, quotient, remainder;
};
}  // namespace

int FloorLog2(u64 value)
{
  return 63 - std::countl_zero(value);
}

UnsignedDivisorMagic ComputeUnsignedDivisorMagic(u32 divisor)
{
  const int shift = FloorLog2(divisor);
  const u32 rounded_down = u32((u64(1) << (32 + shift)) / divisor);
  const u32 rounded_up = rounded_down + 1;

  // If rounding up errs at all, then just below the last multiple of the divisor.
  const u32 last_quotient = rounded_down >> shift;
  const u32 worst_dividend = divisor * last_quotient - 1;
  if (u32(u64(worst_dividend) * rounded_up >> (32 + shift)) != last_quotient - 1)
    return {rounded_down, u8(shift), false};

  const int spare_bits = std::min(std::countr_zero(rounded_up), shift);
  return {rounded_up >> spare_bits, u8(shift - spare_bits), true};
}

SignedDivisorMagic ComputeSignedDivisorMagic(s32 divisor)
{
  const u32 magnitude = divisor < 0 ? -u32(divisor) : u32(divisor);
  const u32 limit = 0x80000000 + (divisor < 0);
  LongDivision by_worst_dividend(limit - 1 - limit % magnitude), by_divisor(magnitude);

  // Takes more bits of the reciprocal until its error no longer shows in the worst dividend.
  for (u8 shift = 0;; ++shift)
  {
    by_worst_dividend.Double();
    by_divisor.Double();
    const u32 error = magnitude - by_divisor.remainder;
    if (by_worst_dividend.quotient > error ||
        (by_worst_dividend.quotient == error && by_worst_dividend.remainder != 0))
    {
      const u32 multiplier = by_divisor.quotient + 1;
      return {s32(divisor < 0 ? -multiplier : multiplier), shift};
    }
  }
}
