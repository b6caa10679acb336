#pragma once

#include <type_traits>

#include <fmt/core.h>

#include "Common/Types.h"

namespace Common
{
/// `Width` bits of a word from bit `First` upwards, read and written as a `T`: an integer, a bool
/// or an enumeration. A signed `T` extends the field's top bit.
///
/// A field holds the whole word, so the fields of one word stand side by side in a union:
///
///     union Position
///     {
///       u32 hex = 0;
///       BitField<0, 10, u32> x;
///       BitField<10, 10, s32> y;
///     };
template <u32 First, u32 Width, typename T, typename Word = u32>
class BitField
{
public:
  using Type = T;
  static constexpr u32 FIRST_BIT = First;
  static constexpr u32 WIDTH = Width;
  static constexpr bool IS_SIGNED = std::is_signed_v<T>;
  static constexpr Word MASK = Word(Word(~Word{0}) >> (8 * sizeof(Word) - Width)) << First;

  BitField() = default;
  BitField(const BitField&) = default;
  /// For the union's own assignment, which copies the whole word as this does.
  [[deprecated("copies the neighbouring fields too: assign other.Value()")]] BitField& operator=(
      const BitField&) = default;

  constexpr BitField& operator=(T value)
  {
    m_word = Word((m_word & ~MASK) | ((Word(value) << First) & MASK));
    return *this;
  }

  constexpr T Value() const
  {
    if constexpr (IS_SIGNED)
    {
      constexpr u32 spare_bits = 8 * sizeof(Word) - Width;
      return T(std::make_signed_t<Word>(m_word << (spare_bits - First)) >> spare_bits);
    }
    else
    {
      return T((m_word & MASK) >> First);
    }
  }
  constexpr operator T() const { return Value(); }

private:
  static_assert(std::is_unsigned_v<Word> && Width > 0 && First + Width <= 8 * sizeof(Word));

  Word m_word;
};
}  // namespace Common

/// A field prints as its value does. For a width or a base, print the `Value()` of a number.
template <u32 First, u32 Width, typename T, typename Word>
struct fmt::formatter<Common::BitField<First, Width, T, Word>> : fmt::formatter<T>
{
  constexpr auto parse(fmt::format_parse_context& context)
  {
    if constexpr (std::is_enum_v<T>)
      return fmt::formatter<T>::parse(context);
    else
      return context.begin();
  }

  template <typename Context>
  auto format(const Common::BitField<First, Width, T, Word>& field, Context& context) const
      -> decltype(context.out())
  {
    // The formatter of a number has its body in fmt/format.h, which most files do without.
    if constexpr (std::is_enum_v<T>)
      return fmt::formatter<T>::format(field.Value(), context);
    else
      return fmt::format_to(context.out(), "{}", field.Value());
  }
};
