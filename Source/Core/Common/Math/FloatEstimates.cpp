#include "Common/Math/FloatEstimates.h"

#include <array>
#include <bit>
#include <limits>

namespace Common
{
namespace
{
constexpr u64 SIGN = 0x8000000000000000;
constexpr u64 INFINITY_BITS = 0x7FF0000000000000;
constexpr u64 QUIET = 0x0008000000000000;
constexpr u64 FRACTION = 0x000FFFFFFFFFFFFF;
constexpr int FRACTION_BITS = 52;
constexpr int BIAS = 1023;

constexpr double SquareRoot(double value)
{
  double root = value;
  for (int i = 0; i < 8; ++i)
    root = (root + value / root) / 2;
  return root;
}

/// A line `constant - slope * x`.
struct Line
{
  double constant, slope;
};

/// The segment of a line from a to b, in units of 2^-22.
constexpr EstimateSegment ToSegment(const Line& line, double a, double b)
{
  constexpr double UNIT = 0x1p22;
  return {u32((line.constant - line.slope * a) * UNIT + 0.5),
          u32(line.slope * (b - a) * UNIT + 0.5)};
}

/// The line with the least worst relative error from 2/x between a and b: its error is the same at
/// both ends, and the opposite where it is deepest, at the middle.
constexpr Line FitReciprocal(double a, double b)
{
  const double sum = a + b;
  const double slope = 4 / (a * b + sum * sum / 4);
  return {slope * sum, slope};
}

/// The same for 2/sqrt(x), which is deepest at a third of `sum`.
constexpr Line FitReciprocalSqrt(double a, double b)
{
  const double sum = a + b + SquareRoot(a * b);
  const double slope = 4 / ((sum - a) * SquareRoot(a) + sum * 2 / 3 * SquareRoot(sum / 3));
  return {slope * sum, slope};
}

constexpr std::array<EstimateSegment, 32> MakeReciprocalSegments()
{
  std::array<EstimateSegment, 32> segments{};
  for (int i = 0; i < 32; ++i)
  {
    const double a = 1 + i / 32.0, b = 1 + (i + 1) / 32.0;
    segments[i] = ToSegment(FitReciprocal(a, b), a, b);
  }
  return segments;
}

constexpr std::array<EstimateSegment, 32> MakeReciprocalSqrtSegments()
{
  std::array<EstimateSegment, 32> segments{};
  for (int i = 0; i < 32; ++i)
  {
    // 16 segments from 1 to 2, and 16 from 2 to 4.
    const double scale = i < 16 ? 1 : 2;
    const double a = scale * (1 + i % 16 / 16.0), b = scale * (1 + (i % 16 + 1) / 16.0);
    segments[i] = ToSegment(FitReciprocalSqrt(a, b), a, b);
  }
  return segments;
}

/// The value of a segment, times 2^exponent. `fraction_bits_used` top bits of the fraction chose
/// it.
double Interpolate(const EstimateSegment& segment, u64 fraction, int fraction_bits_used,
                   int exponent)
{
  const u64 rest = fraction >> (FRACTION_BITS - fraction_bits_used - ESTIMATE_REST_BITS) &
                   ((u64(1) << ESTIMATE_REST_BITS) - 1);
  const u64 units = segment.base - (segment.decrement * rest >> ESTIMATE_REST_BITS);
  // Both factors and the product are exact in every rounding mode.
  return double(units) * std::bit_cast<double>(u64(BIAS + exponent - 22) << FRACTION_BITS);
}
}  // namespace

constinit const std::array<EstimateSegment, 32> RECIPROCAL_SEGMENTS = MakeReciprocalSegments();
constinit const std::array<EstimateSegment, 32> RECIPROCAL_SQRT_SEGMENTS =
    MakeReciprocalSqrtSegments();

double EstimateReciprocal(double value)
{
  const u64 bits = std::bit_cast<u64>(value);
  const u64 sign = bits & SIGN;
  const u64 magnitude = bits & ~SIGN;
  if (magnitude > INFINITY_BITS)
    return std::bit_cast<double>(bits | QUIET);
  if (magnitude == 0)
    return std::bit_cast<double>(sign | INFINITY_BITS);

  const int exponent = int(magnitude >> FRACTION_BITS) - BIAS;
  if (exponent >= 126)
    return std::bit_cast<double>(sign);
  double estimate = std::numeric_limits<float>::max();
  if (exponent >= -128)
  {
    const u64 fraction = magnitude & FRACTION;
    // The segments hold 2/x.
    estimate = Interpolate(RECIPROCAL_SEGMENTS[fraction >> (FRACTION_BITS - 5)], fraction, 5,
                           -exponent - 1);
  }
  return std::bit_cast<double>(std::bit_cast<u64>(estimate) | sign);
}

double EstimateReciprocalSqrt(double value)
{
  const u64 bits = std::bit_cast<u64>(value);
  const u64 magnitude = bits & ~SIGN;
  if (magnitude > INFINITY_BITS)
    return std::bit_cast<double>(bits | QUIET);
  if (magnitude == 0)
    return std::bit_cast<double>(bits | INFINITY_BITS);
  if (bits != magnitude)
    return std::bit_cast<double>(INFINITY_BITS | QUIET);
  if (magnitude == INFINITY_BITS)
    return 0;

  int exponent = int(magnitude >> FRACTION_BITS) - BIAS;
  u64 fraction = magnitude & FRACTION;
  if (exponent == -BIAS)
  {
    // A denormal: bring its first bit to the place of the hidden one.
    const int shift = std::countl_zero(fraction) - (63 - FRACTION_BITS);
    fraction = fraction << shift & FRACTION;
    exponent = 1 - BIAS - shift;
  }
  const bool odd = (exponent & 1) != 0;
  const EstimateSegment& segment =
      RECIPROCAL_SQRT_SEGMENTS[(odd ? 16 : 0) + (fraction >> (FRACTION_BITS - 4))];
  return Interpolate(segment, fraction, 4, -(exponent >> 1) - 1);
}
}  // namespace Common
