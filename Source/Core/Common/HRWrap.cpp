/*
 * Words a result code from a small table and adds the number itself, so codes that share "Unknown
 * error" can still be told apart.
 */
#include "Common/HRWrap.h"

#include <string_view>
#include <utility>

#include <fmt/core.h>

namespace Common
{
static std::string_view Describe(u32 code)
{
  static constexpr std::pair<u32, std::string_view> TEXTS[] = {
      {0x00000000, "Success"},
      {0x80004002, "No such interface"},
      {0x80004005, "Unspecified failure"},
      {0x8007000E, "Not enough memory"},
      {0x80070057, "Invalid argument"},
      {0x887A0001, "Invalid call"},
      {0x887A0002, "Not found"},
      {0x887A0005, "The graphics device was removed"},
      {0x887A0006, "The graphics device does not respond"},
  };
  for (const auto& [known, text] : TEXTS)
  {
    if (known == code)
      return text;
  }
  return "Unknown error";
}

std::string HRWrapFormatter::format(s32 code)
{
  // The width of 10 includes "0x", so 1 becomes 0x00000001. Unsigned, a negative code shows its
  // bits instead of a minus sign.
  return fmt::format("{} ({:#010x})", Describe(u32(code)), u32(code));
}
}  // namespace Common
