#pragma once

#include <filesystem>
#include <string>

namespace Launcher
{
/// The extracted game folder that the launcher starts with, kept in `default-game.txt`. Empty when
/// none was chosen yet.
std::filesystem::path LoadDefaultGame(const std::filesystem::path& user_directory);
bool SaveDefaultGame(const std::filesystem::path& user_directory,
                     const std::filesystem::path& game_folder, std::string* error = nullptr);
}  // namespace Launcher
