/*
 * Prints an enumeration's value through its table of names.
 */
#include "VideoCommon/Registers/NamedEnumFormatter.h"

fmt::format_context::iterator NamedEnumFormatter::format(u32 value,
                                                         std::span<const std::string_view> names,
                                                         fmt::format_context& context) const
{
  // A gap in the table, such as 1 in `FogType`, becomes empty like a value past its end.
  const std::string_view name = value < names.size() ? names[value] : std::string_view();
  // Precedes the empty-name check because this form keeps its literal even for an invalid value.
  if (m_presentation == 's')
    return fmt::format_to(context.out(), "{:#x}u /* {} */", value, name.empty() ? "Invalid" : name);
  if (name.empty())
    return fmt::format_to(context.out(), "Invalid ({})", value);
  if (m_presentation == 'n')
    return fmt::format_to(context.out(), "{}", name);
  return fmt::format_to(context.out(), "{} ({})", name, value);
}
