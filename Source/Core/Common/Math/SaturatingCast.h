#pragma once

#include <concepts>
#include <limits>

namespace Common
{
/// Cuts the fraction off as a cast does, but is defined for every value: what is out of range gives
/// the nearest limit, and NaN gives 0.
template <std::integral To, std::floating_point From>
constexpr To SaturatingCast(From value)
{
  using Limits = std::numeric_limits<To>;
  // The upper limit may be rounded up on its way to `From`; all that is below it then still fits.
  if (value >= From(Limits::max()))
    return Limits::max();
  if (value > From(Limits::min()))
    return To(value);
  return value != value ? 0 : Limits::min();
}
}  // namespace Common
