/*
 * Text rules for reading and checking settings: trimming, lower case, and which words, host names
 * and input bindings count as valid. They work on their arguments alone and report bad text by
 * false or an empty string.
 */
#include "launcher/settings/TextRules.h"

#include <algorithm>
#include <iterator>

#include "Common/Text.h"

namespace Launcher
{
namespace
{
bool IsDigit(char c)
{
  return c >= '0' && c <= '9';
}

bool IsHostNameCharacter(char c)
{
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '.' ||
         c == '_';
}

// Empty text is refused explicitly, because `all_of` is true for an empty range.
bool IsDigits(std::string_view text, std::size_t longest)
{
  return !text.empty() && text.size() <= longest && std::ranges::all_of(text, IsDigit);
}

// The compiler takes N from the braced list at the call. The comparison is exact, so callers lower
// the text first where case shouldn't matter.
template <std::size_t N>
bool IsOneOf(std::string_view text, const std::string_view (&texts)[N])
{
  return std::ranges::find(texts, text) != std::end(texts);
}
}  // namespace

std::string TrimAscii(std::string_view text)
{
  constexpr std::string_view WHITE_SPACE = " \t\n\v\f\r";
  const std::size_t begin = text.find_first_not_of(WHITE_SPACE);
  if (begin == text.npos)
    return {};
  // For "  ab " the first kept index is 2 and the last is 3, which gives a length of 2.
  return std::string(text.substr(begin, text.find_last_not_of(WHITE_SPACE) - begin + 1));
}

std::string ToLowerAscii(std::string_view text)
{
  std::string lower(text);
  Common::ToLowerInPlace(&lower);
  return lower;
}

bool ParseBoolValue(std::string_view text, bool* value)
{
  if (IsOneOf(text, {"true", "1", "yes", "on"}))
    *value = true;
  else if (IsOneOf(text, {"false", "0", "no", "off"}))
    *value = false;
  else
    return false;
  return true;
}

// Its own results pass through unchanged, so a name may be normalized again on reading and saving.
std::string NormalizeBackendName(std::string_view text)
{
  const std::string name = ToLowerAscii(TrimAscii(text));
  if (name == "vulkan")
    return "Vulkan";
  if (IsOneOf(name, {"opengl", "ogl"}))
    return "OGL";
  if (IsOneOf(name, {"d3d", "d3d11", "direct3d 11"}))
    return "D3D";
  if (IsOneOf(name, {"d3d12", "direct3d 12"}))
    return "D3D12";
  return {};
}

bool IsValidHostName(std::string_view text)
{
  // Looks at length and characters only. A colon isn't among them, so neither an IPv6 address nor
  // "host:port" passes.
  return !text.empty() && text.size() <= 253 && std::ranges::all_of(text, IsHostNameCharacter);
}

bool IsValidAxisBinding(std::string_view text)
{
  if (text.starts_with("Full "))
    text.remove_prefix(5);
  if (!text.starts_with("Axis ") || !(text.ends_with('+') || text.ends_with('-')))
    return false;
  // The text has at least six characters here, five for "Axis " and one for the sign, so the
  // subtraction can't wrap. "Axis 12-" has eight, which leaves the two digits "12"; "Axis +"
  // leaves none and is refused.
  return IsDigits(text.substr(5, text.size() - 6), 2);
}

bool IsAllowedZTrigger(std::string_view input)
{
  if (input.starts_with("Button "))
    return IsDigits(input.substr(7), 3);
  return IsOneOf(input,
                 {"Back", "Thumb L", "Thumb R", "Shoulder L", "Shoulder R", "Misc 1", "Paddle 1",
                  "Paddle 2", "Paddle 3", "Paddle 4", "Touchpad", "Trigger L", "Trigger R"});
}
}  // namespace Launcher
