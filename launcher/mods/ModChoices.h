#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/mods/ModLibrary.h"
#include "launcher/settings/FrontendSettings.h"

namespace Launcher
{
/// Saves the list, links the mods and stores in the settings what the runner has to load. Run it
/// for each new game, after each change of the list and before a session.
bool ApplyMods(const std::filesystem::path& user_directory, std::string_view disc_id,
               const std::vector<ModEntry>& entries, FrontendSettings* settings,
               std::string* error = nullptr);

/// Appends a folder that the player chose, enabled, unless it holds no mod or is there already.
bool AddModFolder(const std::filesystem::path& user_directory, const std::filesystem::path& folder,
                  std::vector<ModEntry>* entries, std::string* error);

/// A mod that lies in the Load folder itself moves into the library before it is switched off.
bool SwitchMod(const std::filesystem::path& user_directory, ModEntry* entry, bool enabled,
               std::string* error);
}  // namespace Launcher
