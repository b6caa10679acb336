#include "launcher/session/CheatSettings.h"

#include <algorithm>
#include <string_view>

#include "Common/Text.h"
#include "launcher/UserFile.h"
#include "launcher/game/DiscIds.h"
#include "launcher/settings/BuiltinCheats.h"
#include "launcher/settings/IniLines.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// Hands the lines of an ini file to `edit` and replaces the file if that changed them. A missing
/// file is an empty one; one that can't be read is left alone.
template <typename Edit>
bool EditIniFile(const fs::path& path, const Edit& edit, std::string* error)
{
  std::string text;
  if (!ReadUserFile(path, &text, error))
    return false;

  std::vector<std::string> lines = Common::SplitString(text, '\n');
  edit(&lines);
  const std::string new_text = JoinLines(lines);
  return new_text == text || WriteUserFile(path, new_text, error);
}

/// Whether the launcher writes this code. One that it offers but lacks can only be the player's.
bool IsOurCheat(std::string_view ini_name, std::string_view disc_id)
{
  const auto writes = [&](const BuiltinCheat& cheat)
  { return cheat.ini_name == ini_name && !cheat.GetCode(disc_id).empty(); };
  return writes(GetUnlockSet()) || std::ranges::any_of(GetBuiltinCheats(), writes);
}

/// Writes what the runner reads for one release of the game. Codes that someone added by hand stay.
bool WriteGameIni(const fs::path& user_directory, std::string_view disc_id,
                  const std::vector<const BuiltinCheat*>& cheats, std::string* error)
{
  std::vector<std::string> codes;
  std::vector<std::string> enabled;
  for (const BuiltinCheat* cheat : cheats)
  {
    const std::string_view code = cheat->GetCode(disc_id);
    if (code.empty())
      continue;
    enabled.emplace_back(cheat->ini_name);
    codes.emplace_back(cheat->ini_name);
    std::ranges::move(Common::SplitString(code, '\n'), std::back_inserter(codes));
  }

  const auto edit = [&](std::vector<std::string>* lines)
  {
    // 60 Hz on both releases, or they could not race each other.
    SetSectionValue(lines, "Core", "PAL60", "True");

    bool in_our_code = false;
    const auto is_our_code = [&](std::string_view line)
    {
      if (line.starts_with('$'))
        in_our_code = IsOurCheat(line, disc_id);
      return in_our_code && !line.empty() && !line.starts_with('#') && !line.starts_with(';');
    };
    ReplaceSectionLines(lines, "Gecko", is_our_code, codes);
    ReplaceSectionLines(
        lines, "Gecko_Enabled", [&](std::string_view line) { return IsOurCheat(line, disc_id); },
        enabled);
    ReplaceSectionLines(lines, "ActionReplay_Enabled", [](std::string_view) { return false; }, {});
  };
  const fs::path path = user_directory / "GameSettings" / (std::string(disc_id) + ".ini");
  return EditIniFile(path, edit, error);
}
}  // namespace

bool WriteCheatSettings(const fs::path& user_directory, bool unlock_everything,
                        const std::vector<std::string>& cheat_ids, std::string* error)
{
  std::vector<const BuiltinCheat*> cheats;
  if (unlock_everything)
    cheats.push_back(&GetUnlockSet());
  for (const BuiltinCheat& cheat : GetBuiltinCheats())
  {
    if (std::ranges::count(cheat_ids, cheat.id) != 0)
      cheats.push_back(&cheat);
  }

  const auto switch_cheats = [&](std::vector<std::string>* lines)
  { SetSectionValue(lines, "Core", "EnableCheats", cheats.empty() ? "False" : "True"); };
  return EditIniFile(user_directory / "Config/Pelorin.ini", switch_cheats, error) &&
         WriteGameIni(user_directory, AMERICAN_DISC_ID, cheats, error) &&
         WriteGameIni(user_directory, EUROPEAN_DISC_ID, cheats, error);
}
}  // namespace Launcher
