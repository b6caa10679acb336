/*
 * Checks that converting a float to a 32-bit integer cuts toward zero, stops at the nearest end of
 * the target's range and turns NaN into 0, where a plain C++ cast would be undefined.
 */
#include "Common/Math/SaturatingCast.h"

#include <cmath>

#include <gtest/gtest.h>

#include "Common/Types.h"

TEST(SaturatingCast, IsDefinedForEveryFloat)
{
  struct
  {
    float value;
    s32 as_signed;
    u32 as_unsigned;
  } const cases[] = {
      {-1.9f, -1, 0},
      {2147483520.0f, 2147483520, 2147483520},
      {2147483648.0f, INT32_MAX, 0x80000000},
      {INFINITY, INT32_MAX, UINT32_MAX},
      {-1e30f, INT32_MIN, 0},
      {NAN, 0, 0},
  };
  for (const auto& c : cases)
  {
    EXPECT_EQ(Common::SaturatingCast<s32>(c.value), c.as_signed) << c.value;
    EXPECT_EQ(Common::SaturatingCast<u32>(c.value), c.as_unsigned) << c.value;
  }
}
