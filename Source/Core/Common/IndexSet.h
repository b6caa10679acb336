/*
 * Keeps a set of small numbers in the bits of one word, so that set operations are single bit
 * operations and a copy costs no more than an integer. Loops take the word apart from its lowest
 * bit upwards.
 */
#pragma once

#include <bit>

#include "Common/Types.h"

namespace Common
{
/// A set of the numbers 0 to 31, such as registers. Iterates in ascending order.
class IndexSet
{
public:
  // Holds the members still to come, in a copy of the word, so changing the set during a loop
  // doesn't affect that loop.
  class Iterator
  {
  public:
    constexpr explicit Iterator(u32 rest) : m_rest(rest) {}
    constexpr u32 operator*() const { return u32(std::countr_zero(m_rest)); }
    // Clears the lowest set bit: 0b10100 yields 2, then 0b10000 yields 4, then 0 is left, which
    // equals end().
    constexpr void operator++() { m_rest &= m_rest - 1; }
    constexpr bool operator==(const Iterator&) const = default;

  private:
    u32 m_rest;
  };

  constexpr IndexSet() = default;
  /// Bit n stands for the number n.
  static constexpr IndexSet FromBits(u32 bits) { return IndexSet(bits); }
  static constexpr IndexSet All() { return IndexSet(~0u); }
  template <typename... Indices>
  static constexpr IndexSet Of(Indices... indices)
  {
    // The leading 0u makes Of() the empty set. Of(1, 3) gives 0b1010, and a repeated index changes
    // nothing.
    return IndexSet((0u | ... | (1u << u32(indices))));
  }

  constexpr u32 Bits() const { return m_bits; }
  constexpr bool IsEmpty() const { return m_bits == 0; }
  constexpr u32 Count() const { return u32(std::popcount(m_bits)); }
  // The index must be below 32, here and in Add and Remove: a wider shift is undefined.
  constexpr bool Contains(u32 index) const { return (m_bits >> index & 1) != 0; }

  constexpr void Add(u32 index) { m_bits |= 1u << index; }
  constexpr void Remove(u32 index) { m_bits &= ~(1u << index); }
  constexpr void Set(u32 index, bool member) { member ? Add(index) : Remove(index); }

  constexpr IndexSet operator~() const { return IndexSet(~m_bits); }
  constexpr IndexSet operator|(IndexSet other) const { return IndexSet(m_bits | other.m_bits); }
  constexpr IndexSet operator&(IndexSet other) const { return IndexSet(m_bits & other.m_bits); }
  constexpr IndexSet operator-(IndexSet other) const { return *this & ~other; }
  constexpr IndexSet& operator|=(IndexSet other) { return *this = *this | other; }
  constexpr IndexSet& operator&=(IndexSet other) { return *this = *this & other; }
  constexpr IndexSet& operator-=(IndexSet other) { return *this = *this - other; }
  constexpr bool operator==(const IndexSet&) const = default;

  constexpr Iterator begin() const { return Iterator(m_bits); }
  constexpr Iterator end() const { return Iterator(0); }

private:
  constexpr explicit IndexSet(u32 bits) : m_bits(bits) {}

  u32 m_bits = 0;
};
}  // namespace Common
