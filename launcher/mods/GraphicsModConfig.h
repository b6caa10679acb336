#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
/// One `metadata.json` in the runner's graphics mod folders.
struct GraphicsModEntry
{
  std::string title;
  std::string author;
  std::string description;
  bool is_system = false;  // found in the system folder, not in the user's
  std::string path;        // of the file, below the scanned folder
  bool enabled = false;
};

/// The enable list that the runner reads, `Config/GraphicMods/DISC ID.json`.
std::filesystem::path GetGraphicsModConfigPath(const std::filesystem::path& user_directory,
                                               std::string_view disc_id);

/// The graphics mods of a game, the user's first, then by title. `system_folder` may be empty.
/// `faults` gets a line for each description that can't be used.
std::vector<GraphicsModEntry> CollectGraphicsModEntries(const std::filesystem::path& user_directory,
                                                        const std::filesystem::path& system_folder,
                                                        std::string_view disc_id,
                                                        std::vector<std::string>* faults = nullptr);

/// Brings the `enabled` of these mods into the list; all else in the file stays.
bool WriteGraphicsModConfig(const std::filesystem::path& user_directory, std::string_view disc_id,
                            const std::vector<GraphicsModEntry>& entries,
                            std::string* error = nullptr);
}  // namespace Launcher
