#pragma once

#include <array>
#include <span>
#include <string_view>
#include <type_traits>

#include <fmt/core.h>

#include "Common/Types.h"

/// Prints a value by a table of names. The letter in the format string picks the form:
///
///     {} or {:u}   Less (1)          Invalid (9)
///     {:n}         Less              Invalid (9)
///     {:s}         0x1u /* Less */   0x9u /* Invalid */     (a literal for shader text)
class NamedEnumFormatter
{
public:
  constexpr auto parse(fmt::format_parse_context& context)
  {
    auto position = context.begin();
    if (position != context.end() && (*position == 'n' || *position == 's' || *position == 'u'))
      m_presentation = *position++;
    return position;
  }

  /// A value past the end of `names`, or one whose name is empty, is invalid.
  fmt::format_context::iterator format(u32 value, std::span<const std::string_view> names,
                                       fmt::format_context& context) const;

private:
  char m_presentation = 'u';
};

/// The names of an enumeration's values from 0 on; "" for a value that has none.
template <typename... Names>
constexpr std::array<std::string_view, sizeof...(Names)> NameTable(Names... names)
{
  return {names...};
}

/// An enumeration becomes printable by a function beside it, in its namespace:
///
///     constexpr auto EnumNames(WrapMode) { return NameTable("Clamp", "Repeat", "Mirror"); }
template <typename Enum>
concept NamedEnum = std::is_enum_v<Enum> && requires(Enum value)
{
  EnumNames(value);
};

template <NamedEnum Enum>
struct fmt::formatter<Enum, char> : NamedEnumFormatter
{
  template <typename Context>
  auto format(Enum value, Context& context) const -> decltype(context.out())
  {
    static constexpr auto names = EnumNames(Enum{});
    return NamedEnumFormatter::format(u32(value), names, context);
  }
};
