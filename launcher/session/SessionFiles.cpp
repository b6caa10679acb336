#include "launcher/session/SessionFiles.h"

#include "launcher/mods/ModChoices.h"
#include "launcher/session/CheatSettings.h"

namespace Launcher
{
bool WriteSessionFiles(const std::filesystem::path& user_directory, std::string_view disc_id,
                       const std::vector<ModEntry>& mods, FrontendSettings* settings,
                       std::string* error)
{
  try
  {
    // Saving the settings writes the cheats too, but doesn't tell when that fails.
    return SaveFrontendSettings(user_directory, *settings, error) &&
           WriteCheatSettings(user_directory, settings->cheats, settings->gecko_codes, error) &&
           ApplyMods(user_directory, disc_id, mods, settings, error);
  }
  catch (const std::filesystem::filesystem_error& exception)
  {
    *error = exception.what();
    return false;
  }
}
}  // namespace Launcher
