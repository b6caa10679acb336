#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
struct SaveState
{
  std::filesystem::path path;
  std::string name;
  std::filesystem::file_time_type time;
};

/// The save states of one game, newest first.
std::vector<SaveState> ListSaveStates(const std::filesystem::path& user_directory,
                                      std::string_view disc_id);
}  // namespace Launcher
