#pragma once

#include <concepts>
#include <type_traits>

namespace Common
{
/// How many parts of `size` it takes to hold `value`.
template <std::unsigned_integral T>
constexpr T DivideRoundingUp(T value, std::type_identity_t<T> size)
{
  return (value + size - 1) / size;
}

/// The first multiple of `alignment` from `value` on. Any alignment but 0 will do, also one that is
/// no power of two, such as a vertex's stride.
template <std::unsigned_integral T>
constexpr T AlignUp(T value, std::type_identity_t<T> alignment)
{
  return DivideRoundingUp(value, alignment) * alignment;
}
}  // namespace Common
