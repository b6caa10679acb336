#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/mods/ModLibrary.h"
#include "launcher/settings/FrontendSettings.h"

namespace Launcher
{
/// Writes all that the runner reads from the user directory: settings, cheats, mods. The controller
/// profile must be there already (`EnsureControllerProfile`). False with a text when one of them
/// can't be written; don't start the runner then.
bool WriteSessionFiles(const std::filesystem::path& user_directory, std::string_view disc_id,
                       const std::vector<ModEntry>& mods, FrontendSettings* settings,
                       std::string* error);
}  // namespace Launcher
