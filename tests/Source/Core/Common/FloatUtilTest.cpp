/*
 * Tests the estimates of reciprocals and reciprocal square roots, the class computed for a result,
 * and the switching of the host's rounding mode. The estimates are swept over ranges and compared
 * with exact values, while special values are compared bit by bit. Tests that switch the float
 * mode return to mode 0 before they check anything, so neither the checks nor later tests run in
 * another mode.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "Common/FloatUtil.h"

using namespace Common;

namespace
{
constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr double LARGEST_SINGLE = std::numeric_limits<float>::max();

double FromBits(u64 bits)
{
  return std::bit_cast<double>(bits);
}

struct Worst
{
  double error = 0;
  int not_monotone = 0;
};

/// Runs an estimate over a range in small steps.
template <typename Estimate, typename Exact>
Worst Sweep(double first, double last, Estimate estimate, Exact exact)
{
  Worst worst;
  double previous = INFINITE;
  // The step is 2^-17 of the start, but at least the smallest denormal. From 2^-1060 it would
  // otherwise round to zero and x would stand still.
  for (double x = first; x < last; x += std::max(first * 0x1p-17, 0x1p-1074))
  {
    const double result = estimate(x);
    worst.error = std::max(worst.error, std::abs(result / exact(x) - 1));
    int exponent;
    // The fraction lies from 0.5 up to 1, so this runs from 32 to 64 and is whole where one of 32
    // segments starts. For 1.03125 it is 0.515625 * 64 = 33. Only there may the estimate jump up.
    const double place = std::frexp(x, &exponent) * 64;
    const bool starts_segment = place == std::floor(place);
    worst.not_monotone += result > previous && !starts_segment;
    // The fraction must fit a single.
    if ((std::bit_cast<u64>(result) & 0x1FFFFFFF) != 0)
      ADD_FAILURE() << x << " gives more than a single's fraction";
    previous = result;
  }
  return worst;
}
}  // namespace

TEST(Estimates, KeepWithinTheirErrorAndFallSteadilyInASegment)
{
  for (const double first : {0x1p-128, 0x1p-3, 1.0, 0x1p125})
  {
    const Worst worst = Sweep(first, first * 2, EstimateReciprocal, [](double x) { return 1 / x; });
    EXPECT_LT(worst.error, 1 / 8300.0) << first;
    EXPECT_EQ(worst.not_monotone, 0) << first;
  }
  for (const double first : {0x1p-1060, 0x1p-1022, 0x1p-3, 1.0, 0x1p1020})
  {
    const Worst worst =
        Sweep(first, first * 4, EstimateReciprocalSqrt, [](double x) { return 1 / std::sqrt(x); });
    EXPECT_LT(worst.error, 1 / 5700.0) << first;
    EXPECT_EQ(worst.not_monotone, 0) << first;
  }
}

TEST(Estimates, DoNotDependOnTheRoundingMode)
{
  for (double x = 1; x < 4; x += 0x1.2345p-10)
  {
    const double reciprocal = EstimateReciprocal(x), root = EstimateReciprocalSqrt(x);
    for (int mode = 1; mode < 4; ++mode)
    {
      SetHostFloatMode(mode, true);
      const bool same = EstimateReciprocal(x) == reciprocal && EstimateReciprocalSqrt(x) == root;
      // Comes before the assertion, which leaves the test when it fails.
      SetHostFloatMode(0, false);
      ASSERT_TRUE(same) << x << " in mode " << mode;
    }
  }
}

TEST(Estimates, TreatSpecialValuesAsTheGuestDoes)
{
  // A signalling NaN becomes quiet and keeps its other bits. Just below 2^-128 in size, the
  // reciprocal would exceed the largest single, so that is the result, with the sign kept.
  struct
  {
    double value, reciprocal, reciprocal_sqrt;
  } const cases[] = {
      {0.0, INFINITE, INFINITE},
      {-0.0, -INFINITE, -INFINITE},
      {INFINITE, 0.0, 0.0},
      {-INFINITE, -0.0, FromBits(0x7FF8000000000000)},
      {FromBits(0x7FF0000000000001), FromBits(0x7FF8000000000001), FromBits(0x7FF8000000000001)},
      {FromBits(0xFFF8000000001234), FromBits(0xFFF8000000001234), FromBits(0xFFF8000000001234)},
      {-0x1p-1074, -LARGEST_SINGLE, FromBits(0x7FF8000000000000)},
      {-0x1.FFFFFFFFFFFFFp-129, -LARGEST_SINGLE, FromBits(0x7FF8000000000000)},
      {-0x1p126, -0.0, FromBits(0x7FF8000000000000)},
  };
  for (const auto& c : cases)
  {
    // Compared as bits, because a NaN doesn't equal itself and -0.0 equals 0.0.
    EXPECT_EQ(std::bit_cast<u64>(EstimateReciprocal(c.value)), std::bit_cast<u64>(c.reciprocal))
        << c.value;
    EXPECT_EQ(std::bit_cast<u64>(EstimateReciprocalSqrt(c.value)),
              std::bit_cast<u64>(c.reciprocal_sqrt))
        << c.value;
  }
}

TEST(ResultClass, NamesEveryKindOfValue)
{
  // The classes differ where a single has less range: 2^-140 is normal as a double but denormal as
  // a single, and 2^-1060 is denormal as a double but becomes zero.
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

TEST(HostFloatMode, RoundsAsTheGuestAsksAndComesBack)
{
  // 1 + 2^-60 and its opposite, in the guest's order: nearest, toward zero, up, down.
  const double expected[4][2] = {{1, -1}, {1, -1}, {1 + 0x1p-52, -1}, {1, -1 - 0x1p-52}};
  for (int mode = 0; mode < 4; ++mode)
  {
    // Volatile keeps the compiler from working out the sums in advance, in its own rounding mode.
    volatile double one = 1, little = 0x1p-60, smallest = 0x1p-1022;
    SetHostFloatMode(mode, mode == 1);
    const double up = one + little, down = -one - little;
    const double denormal = smallest / 2;
    double inside;
    {
      // Rounds to nearest while it lives, then brings the guest's mode back: in mode 2 the sum is
      // 1 inside and 1 + 2^-52 again after it.
      ScopedDefaultFloatMode scope;
      inside = one + little;
    }
    const double after = one + little;
    SetHostFloatMode(0, false);
    EXPECT_EQ(up, expected[mode][0]) << mode;
    EXPECT_EQ(down, expected[mode][1]) << mode;
    EXPECT_EQ(denormal, mode == 1 ? 0 : 0x1p-1023) << mode;
    EXPECT_EQ(inside, 1) << mode;
    EXPECT_EQ(after, up) << mode;
  }
}
