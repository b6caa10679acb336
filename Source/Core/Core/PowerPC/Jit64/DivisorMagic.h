#pragma once

#include "Common/Types.h"

// Division by a constant, as a multiplication by its reciprocal.

/// x / d = (x + increment) * multiplier >> (32 + shift), in 64 bits.
struct UnsignedDivisorMagic
{
  u32 multiplier;
  u8 shift;
  bool no_increment;
};

struct SignedDivisorMagic
{
  s32 multiplier;  // where its sign is not the divisor's, it has wrapped round
  u8 shift;
};

/// -1 for 0.
int FloorLog2(u64 value);

// Not for 0, nor for a power of two or its negative.
UnsignedDivisorMagic ComputeUnsignedDivisorMagic(u32 divisor);
SignedDivisorMagic ComputeSignedDivisorMagic(s32 divisor);
