#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace Launcher
{
/// Writes the runner's cheat switch and the codes of both releases of the game. Lines that are not
/// the launcher's stay as they are. May throw `std::filesystem::filesystem_error`.
bool WriteCheatSettings(const std::filesystem::path& user_directory, bool unlock_everything,
                        const std::vector<std::string>& cheat_ids, std::string* error = nullptr);
}  // namespace Launcher
