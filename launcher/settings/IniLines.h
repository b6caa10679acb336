#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
/// Each line with a line feed at its end, the last one too.
std::string JoinLines(const std::vector<std::string>& lines);

/// Splits "key = value" at the first "=" and trims both. False for a line without one.
bool SplitSetting(std::string_view line, std::string* key, std::string* value);

/// Puts `new_lines` where the first line of the section stands that `is_replaced` accepts, and
/// drops all such lines. Without one they go to the section's start; a missing section is added.
/// Section names are compared without regard to case.
void ReplaceSectionLines(std::vector<std::string>* lines, std::string_view section,
                         const std::function<bool(std::string_view trimmed_line)>& is_replaced,
                         const std::vector<std::string>& new_lines);

void SetSectionValue(std::vector<std::string>* lines, std::string_view section,
                     std::string_view key, std::string_view value);
}  // namespace Launcher
