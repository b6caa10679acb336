/*
 * Checks the class codes of doubles and singles with one value of each kind.
 */
#include <limits>

#include <gtest/gtest.h>

#include "Common/Math/FloatResultClass.h"

using namespace Common;

TEST(ResultClass, NamesEveryKindOfValue)
{
  constexpr double INFINITE = std::numeric_limits<double>::infinity();
  // The codes can differ for one value: 2^-140 is normal as a double but denormal as a single, and
  // 2^-1060 becomes zero in the cast to float.
  struct
  {
    double value;
    u32 of_double;
    u32 of_float;
  } const cases[] = {
      {std::numeric_limits<double>::quiet_NaN(), 0x11, 0x11},
      {-INFINITE, 0x09, 0x09},
      {-1.5, 0x08, 0x08},
      {-0x1p-140, 0x08, 0x18},
      {-0.0, 0x12, 0x12},
      {0.0, 0x02, 0x02},
      {0x1p-140, 0x04, 0x14},
      {0x1p-1060, 0x14, 0x02},
      {1.5, 0x04, 0x04},
      {INFINITE, 0x05, 0x05},
  };
  for (const auto& c : cases)
  {
    EXPECT_EQ(ComputeFprfOfDouble(c.value), c.of_double) << c.value;
    EXPECT_EQ(ComputeFprfOfFloat(float(c.value)), c.of_float) << c.value;
  }
}
