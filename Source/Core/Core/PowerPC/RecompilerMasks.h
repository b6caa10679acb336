#pragma once

#include "Common/Types.h"

/// 128-bit constants that generated code uses as memory operands.
namespace PowerPC::RecompilerMasks
{
struct alignas(16) Constant128
{
  u64 low;
  u64 high;
};

// clang-format off
inline constexpr Constant128 QUIET_BIT_CLEAR   {0xFFF7FFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF};
inline constexpr Constant128 BITS_29_TO_58     {0x07FFFFFFE0000000, 0};
inline constexpr Constant128 LOWEST_EXPONENT   {0x0010000000000000, 0};
inline constexpr Constant128 FRACTION          {0x000FFFFFFFFFFFFF, 0};
inline constexpr Constant128 ONES              {1, 1};
inline constexpr Constant128 SIGNS             {0x8000000000000000, 0x8000000000000000};
inline constexpr Constant128 MINUS_TWO         {0xC000000000000000, 0};
// clang-format on
}  // namespace PowerPC::RecompilerMasks
