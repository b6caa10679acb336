#include "Common/Text.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include <fmt/format.h>
#include <iconv.h>

namespace Common
{
static constexpr char ToLower(char c)
{
  return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
}

void StripTrailingChar(std::string* text, char character)
{
  if (text->ends_with(character))
    text->pop_back();
}

std::string ReplaceBackslashes(std::string text)
{
  ReplaceBackslashesInPlace(&text);
  return text;
}

void ReplaceBackslashesInPlace(std::string* text)
{
  std::replace(text->begin(), text->end(), '\\', '/');
}

std::string ReplaceAll(std::string text, std::string_view search, std::string_view replacement)
{
  if (search.empty())
    return text;
  for (std::size_t at = 0; (at = text.find(search, at)) != text.npos; at += replacement.size())
    text.replace(at, search.size(), replacement);
  return text;
}

void ToLowerInPlace(std::string* text)
{
  std::transform(text->begin(), text->end(), text->begin(), ToLower);
}

bool EqualsIgnoringCase(std::string_view a, std::string_view b)
{
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return ToLower(x) == ToLower(y); });
}

bool LessIgnoringCase::operator()(std::string_view a, std::string_view b) const
{
  return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                      [](char x, char y)
                                      { return u8(ToLower(x)) < u8(ToLower(y)); });
}

std::string_view TrimBlanks(std::string_view text)
{
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t begin = text.find_first_not_of(blanks);
  if (begin == text.npos)
    return {};
  return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

std::vector<std::string> SplitString(std::string_view text, char delimiter)
{
  std::vector<std::string> pieces;
  while (!text.empty())
  {
    const std::size_t end = std::min(text.find(delimiter), text.size());
    pieces.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return pieces;
}

bool SplitPath(std::string_view path, std::string* folder, std::string* name,
               std::string* extension)
{
  if (path.empty())
    return false;

  const std::size_t name_begin = path.rfind('/') + 1;  // 0 without one
  const std::size_t dot = path.rfind('.');
  const std::size_t name_end = dot == path.npos || dot < name_begin ? path.size() : dot;
  if (folder)
    *folder = path.substr(0, name_begin);
  if (name)
    *name = path.substr(name_begin, name_end - name_begin);
  if (extension)
    *extension = path.substr(name_end);
  return true;
}

template <>
bool ParseText(std::string_view text, float* out)
{
  // Blanks may stand before it, as before an integer.
  std::string number(text.substr(std::min(text.find_first_not_of(" \t"), text.size())));
  std::replace(number.begin(), number.end(), ',', '.');
  const char* begin = number.data();
  const char* const end = begin + number.size();
  if (number.size() > 1 && number[0] == '+' && number[1] != '-')
    ++begin;
  float value;
  const auto [parsed, error] = std::from_chars(begin, end, value);
  if (error != std::errc() || parsed != end || !std::isfinite(value))
    return false;
  *out = value;
  return true;
}

template <>
bool ParseText(std::string_view text, bool* out)
{
  float number;
  if (ParseText(text, &number) && (number == 0 || number == 1))
    *out = number == 1;
  else if (EqualsIgnoringCase(text, "true"))
    *out = true;
  else if (EqualsIgnoringCase(text, "false"))
    *out = false;
  else
    return false;
  return true;
}

template <typename T>
static bool ParseInteger(std::string_view text, T* out)
{
  const std::string number(text);
  char* end = nullptr;
  errno = 0;
  const long long value = std::strtoll(number.c_str(), &end, 0);
  if (number.empty() || end != number.c_str() + number.size() || errno != 0 ||
      value < std::numeric_limits<T>::min() || value > std::numeric_limits<T>::max())
  {
    return false;
  }
  *out = T(value);
  return true;
}

template <>
bool ParseText(std::string_view text, int* out)
{
  return ParseInteger(text, out);
}

template <>
bool ParseText(std::string_view text, u16* out)
{
  return ParseInteger(text, out);
}

template <>
bool ParseText(std::string_view text, u32* out)
{
  return ParseInteger(text, out);
}

template <>
bool ParseText(std::string_view text, std::string* out)
{
  *out = text;
  return true;
}

bool ParseUnsigned32(const std::string& text, u32* out, int base)
{
  char* end = nullptr;
  errno = 0;
  const unsigned long long value = std::strtoull(text.c_str(), &end, base);
  if (end != text.c_str() + text.size() || errno != 0 || value > std::numeric_limits<u32>::max())
    return false;
  *out = u32(value);
  return true;
}

std::string FormatSize(u64 bytes, int decimals)
{
  constexpr std::array units{"B", "KiB", "MiB", "GiB", "TiB", "PiB", "EiB"};
  std::size_t unit = 0;
  while (unit + 1 < units.size() && bytes >> (10 * (unit + 1)) != 0)
    ++unit;
  return fmt::format("{:.{}Lf} {}", double(bytes) / double(u64(1) << (10 * unit)), decimals,
                     units[unit]);
}

static void AppendUTF8(std::string* text, u32 character)
{
  if (character < 0x80)
  {
    *text += char(character);
    return;
  }
  const int continuation_bytes = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  constexpr std::array<u8, 4> lead{0x00, 0xC0, 0xE0, 0xF0};
  *text += char(lead[continuation_bytes] | character >> (6 * continuation_bytes));
  for (int i = continuation_bytes - 1; i >= 0; --i)
    *text += char(0x80 | (character >> (6 * i) & 0x3F));
}

std::string EncodeUTF16ToUTF8(std::u16string_view text)
{
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i)
  {
    u32 character = text[i];
    const bool surrogate = (character & 0xF800) == 0xD800;
    if (surrogate && character < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00)
      character = 0x10000 + ((character & 0x3FF) << 10) + (text[++i] & 0x3FF);
    else if (surrogate)
      character = 0xFFFD;
    AppendUTF8(&result, character);
  }
  return result;
}

/// What doesn't convert becomes `replacement`; `skip` tells how many bytes of it to pass over.
static std::string Convert(std::string_view text, const char* from, const char* to,
                           std::string_view replacement, std::size_t (*skip)(std::string_view))
{
  std::string result;
  const iconv_t converter = iconv_open(to, from);
  const bool available = converter != iconv_t(-1);
  while (!text.empty())
  {
    std::array<char, 256> buffer;
    char* input = const_cast<char*>(text.data());
    std::size_t input_left = text.size();
    char* output = buffer.data();
    std::size_t output_left = buffer.size();
    errno = EILSEQ;
    const bool done = available && iconv(converter, &input, &input_left, &output, &output_left) !=
                                       std::size_t(-1);
    const int error = errno;
    result.append(buffer.data(), output);
    text.remove_prefix(text.size() - input_left);
    if (!done && error != E2BIG && !text.empty())
    {
      result += replacement;
      text.remove_prefix(std::min(skip(text), text.size()));
    }
  }
  if (available)
    iconv_close(converter);
  return result;
}

std::u16string UTF8ToWString(std::string_view text)
{
  const std::string bytes = Convert(text, "UTF-8", "UTF-16LE", "\xFD\xFF",
                                    [](std::string_view) { return std::size_t(1); });
  std::u16string result(bytes.size() / sizeof(char16_t), u'\0');
  bytes.copy(reinterpret_cast<char*>(result.data()), bytes.size());
  return result;
}

std::string ShiftJISToUTF8(std::string_view text)
{
  return Convert(text, "CP932", "UTF-8", "\uFFFD", [](std::string_view) { return std::size_t(1); });
}

std::string UTF8ToShiftJIS(std::string_view text)
{
  return Convert(text, "UTF-8", "CP932", "?",
                 [](std::string_view rest)
                 {
                   std::size_t size = 1;
                   while (size < rest.size() && (rest[size] & 0xC0) == 0x80)
                     ++size;
                   return size;
                 });
}
}  // namespace Common
