/*
 * Checks the estimates of the reciprocal and the reciprocal square root. Sweep walks a range,
 * compares each result with the exact one, and gathers the largest relative error and the number
 * of unexpected rises. The other tests repeat the estimates in each rounding mode and compare
 * exact bits for zeros, infinities, NaNs and values near the limits.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "Common/Math/FloatEstimates.h"
#include "Common/Math/HostFloatMode.h"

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
  // Infinity keeps the first result from counting as a rise.
  double previous = INFINITE;
  // The lower bound on the step keeps x moving: 2^-1060 * 2^-17 would round to zero, and the loop
  // would not end.
  for (double x = first; x < last; x += std::max(first * 0x1p-17, 0x1p-1074))
  {
    const double result = estimate(x);
    worst.error = std::max(worst.error, std::abs(result / exact(x) - 1));
    int exponent;
    // The fraction from frexp is at least 0.5 and below 1, so place runs from 32 to 64 and cuts
    // each power of two into 32 segments. 1.5 gives 0.75 * 64 = 48, a whole number and so the
    // start of one.
    const double place = std::frexp(x, &exponent) * 64;
    const bool starts_segment = place == std::floor(place);
    // Both functions fall as x grows. A rise is allowed only where a new segment starts.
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
  // The outer ranges touch the limits: just below 2^-128 the reciprocal is held at the largest
  // single, and from 2^126 on it is zero.
  for (const double first : {0x1p-128, 0x1p-3, 1.0, 0x1p125})
  {
    const Worst worst = Sweep(first, first * 2, EstimateReciprocal, [](double x) { return 1 / x; });
    EXPECT_LT(worst.error, 1 / 8300.0) << first;
    EXPECT_EQ(worst.not_monotone, 0) << first;
  }
  // The ranges span a factor of four to cover an even and an odd exponent, which a square root
  // treats differently.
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
      // The mode goes back before the assertion, which leaves the function on failure and would
      // otherwise leave the mode changed for later tests.
      SetHostFloatMode(0, false);
      ASSERT_TRUE(same) << x << " in mode " << mode;
    }
  }
}

TEST(Estimates, TreatSpecialValuesAsTheGuestDoes)
{
  // A NaN keeps its sign and payload but becomes quiet, so 0x7FF0000000000001 turns into
  // 0x7FF8000000000001. Negative values other than zero have no real root and give the plain NaN
  // 0x7FF8000000000000, while -0.0 gives negative infinity.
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
    // Compares bits, because a NaN never equals itself and -0.0 equals 0.0.
    EXPECT_EQ(std::bit_cast<u64>(EstimateReciprocal(c.value)), std::bit_cast<u64>(c.reciprocal))
        << c.value;
    EXPECT_EQ(std::bit_cast<u64>(EstimateReciprocalSqrt(c.value)),
              std::bit_cast<u64>(c.reciprocal_sqrt))
        << c.value;
  }
}
