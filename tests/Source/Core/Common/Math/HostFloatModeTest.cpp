/*
 * Checks that each guest rounding mode takes effect, that denormals become zero only on request,
 * and that ScopedDefaultFloatMode restores the mode it found.
 */
#include <gtest/gtest.h>

#include "Common/Math/HostFloatMode.h"

using namespace Common;

TEST(HostFloatMode, RoundsAsTheGuestAsksAndComesBack)
{
  // 1 + 2^-60 and its opposite, in the guest's order: nearest, toward zero, up, down.
  const double expected[4][2] = {{1, -1}, {1, -1}, {1 + 0x1p-52, -1}, {1, -1 - 0x1p-52}};
  for (int mode = 0; mode < 4; ++mode)
  {
    // Volatile keeps the compiler from working out the sums beforehand in its own rounding mode.
    volatile double one = 1, little = 0x1p-60, smallest = 0x1p-1022;
    SetHostFloatMode(mode, mode == 1);
    const double up = one + little, down = -one - little;
    const double denormal = smallest / 2;
    double inside;
    {
      ScopedDefaultFloatMode scope;
      inside = one + little;
    }
    const double after = one + little;
    // Back to the default before the checks, so that these do not run in a changed mode.
    SetHostFloatMode(0, false);
    EXPECT_EQ(up, expected[mode][0]) << mode;
    EXPECT_EQ(down, expected[mode][1]) << mode;
    EXPECT_EQ(denormal, mode == 1 ? 0 : 0x1p-1023) << mode;
    EXPECT_EQ(inside, 1) << mode;
    EXPECT_EQ(after, up) << mode;
  }
}
