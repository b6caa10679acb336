/*
 * Wraps a fixed array so that an enumeration's values index it without casts at the place of use;
 * a `last` of 3 gives 4 places.
 */
#pragma once

#include <array>
#include <cstddef>

namespace Common
{
/// An array with a place for each value of an enumeration, from 0 to `last`.
template <typename T, auto last>
class EnumMap
{
public:
  using Enum = decltype(last);

  constexpr EnumMap() = default;
  // Takes exactly one value for each place, in the enumeration's order, or does not compile.
  template <typename... Values>
  requires(sizeof...(Values) == std::size_t(last) + 1) constexpr explicit EnumMap(Values... values)
      : m_values{static_cast<T>(values)...}
  {
  }

  // The index is not checked: it must lie between 0 and `last`.
  constexpr T& operator[](Enum index) { return m_values[std::size_t(index)]; }
  constexpr const T& operator[](Enum index) const { return m_values[std::size_t(index)]; }
  constexpr auto begin() { return m_values.begin(); }
  constexpr auto end() { return m_values.end(); }
  constexpr auto begin() const { return m_values.begin(); }
  constexpr auto end() const { return m_values.end(); }
  constexpr std::size_t size() const { return m_values.size(); }

private:
  std::array<T, std::size_t(last) + 1> m_values{};
};
}  // namespace Common
