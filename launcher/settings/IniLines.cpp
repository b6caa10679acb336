/*
 * Edits INI text held as a list of lines, so that lines outside the change keep their wording and
 * order. `SetSectionValue` describes the lines to replace by their key and leaves the work to
 * `ReplaceSectionLines`, which rebuilds the list in one pass.
 */
#include "launcher/settings/IniLines.h"

#include <optional>

#include "Common/Text.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
std::string JoinLines(const std::vector<std::string>& lines)
{
  std::string text;
  for (const std::string& line : lines)
    text += line + '\n';
  return text;
}

bool SplitSetting(std::string_view line, std::string* key, std::string* value)
{
  // Only the first "=" splits, so a value may contain more of them.
  const std::size_t equals = line.find('=');
  if (equals == line.npos)
    return false;
  *key = TrimAscii(line.substr(0, equals));
  *value = TrimAscii(line.substr(equals + 1));
  return true;
}

void ReplaceSectionLines(std::vector<std::string>* lines, std::string_view section,
                         const std::function<bool(std::string_view trimmed_line)>& is_replaced,
                         const std::vector<std::string>& new_lines)
{
  const std::string header = "[" + std::string(section) + "]";
  std::vector<std::string> result;
  // An index into `result`, not into `lines`, because dropped lines shift what follows.
  std::optional<std::size_t> place;
  bool in_section = false;
  bool any_replaced = false;
  for (std::string& line : *lines)
  {
    const std::string trimmed = TrimAscii(line);
    const bool is_header = trimmed.starts_with('[');
    if (is_header)
      in_section = Common::EqualsIgnoringCase(trimmed, header);

    // Kept lines go over with their own spacing; the trimmed copy serves only the comparisons.
    if (!is_header && in_section && is_replaced(trimmed))
    {
      // The first replaced line overrides the place noted after the header. With "[A]", "x = 1",
      // "y = 2" and a new y, the place moves from 1 to 2, and x stays in front.
      if (!any_replaced)
        place = result.size();
      any_replaced = true;
      continue;
    }
    result.push_back(std::move(line));
    if (is_header && in_section && !place)
      place = result.size();
  }
  // No header matched, so the section is added at the end.
  if (!place)
  {
    result.push_back(header);
    place = result.size();
  }
  result.insert(result.begin() + std::ptrdiff_t(*place), new_lines.begin(), new_lines.end());
  *lines = std::move(result);
}

void SetSectionValue(std::vector<std::string>* lines, std::string_view section,
                     std::string_view key, std::string_view value)
{
  const auto sets_key = [key](std::string_view line)
  {
    std::string line_key, line_value;
    // A line such as "#key = 1" yields the key "#key" and therefore stays.
    return SplitSetting(line, &line_key, &line_value) && Common::EqualsIgnoringCase(line_key, key);
  };
  ReplaceSectionLines(lines, section, sets_key, {std::string(key) + " = " + std::string(value)});
}
}  // namespace Launcher
