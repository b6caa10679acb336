/*
 * Counts how often one text is in another, overlaps included: "aa" is in "aaa" twice.
 */
#pragma once

#include <string_view>

inline std::size_t CountOf(std::string_view text, std::string_view part)
{
  std::size_t count = 0;
  for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
    ++count;
  return count;
}
