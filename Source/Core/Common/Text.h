#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace Common
{
/// Removes the last character if it is `character`; at most one.
void StripTrailingChar(std::string* text, char character);

std::string ReplaceBackslashes(std::string text);
void ReplaceBackslashesInPlace(std::string* text);
std::string ReplaceAll(std::string text, std::string_view search, std::string_view replacement);

/// ASCII letters only, whatever the locale.
void ToLowerInPlace(std::string* text);
bool EqualsIgnoringCase(std::string_view a, std::string_view b);
/// Less-than without regard to the case of ASCII letters, for ordered containers.
struct LessIgnoringCase
{
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};
std::string_view TrimBlanks(std::string_view text);

/// The pieces between delimiters. A trailing delimiter adds no empty piece.
std::vector<std::string> SplitString(std::string_view text, char delimiter);

/// "a/b/c.d" gives "a/b/", "c" and ".d". False for an empty path; each output may be null.
bool SplitPath(std::string_view path, std::string* folder, std::string* name,
               std::string* extension);

/// Whole-text conversions in the classic locale; the output is untouched on failure.
template <typename T>
bool ParseText(std::string_view text, T* out);
template <>
bool ParseText(std::string_view text, bool* out);
template <>
bool ParseText(std::string_view text, int* out);
template <>
bool ParseText(std::string_view text, u16* out);
template <>
bool ParseText(std::string_view text, u32* out);
template <>
bool ParseText(std::string_view text, float* out);
template <>
bool ParseText(std::string_view text, std::string* out);

/// As strtoull reads it (base 0: decimal, "0x" hexadecimal, leading "0" octal). Empty text is 0.
bool ParseUnsigned32(const std::string& text, u32* out, int base = 0);

/// "1.5 KiB"
std::string FormatSize(u64 bytes, int decimals = 2);

/// Surrogate pairs are joined, lone ones become U+FFFD.
std::string EncodeUTF16ToUTF8(std::u16string_view text);
/// To UTF-16. What is not UTF-8 becomes U+FFFD.
std::u16string UTF8ToWString(std::string_view text);

/// A path's native text is UTF-8 on this system.
inline std::string PathToUTF8(std::string path)
{
  return path;
}

/// Code page 932. Bytes that do not convert are replaced.
std::string ShiftJISToUTF8(std::string_view text);
std::string UTF8ToShiftJIS(std::string_view text);
}  // namespace Common
