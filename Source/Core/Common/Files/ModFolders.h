#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Where texture packs and graphics mods lie. The launcher and the core must find the same.
namespace Common
{
/// What is meant for a game below `root`: the folder named after its ID, or else after the ID's
/// first three letters, and each folder that holds, at any depth, a ".txt" file named after one of
/// those or "all". Sorted; none for an empty ID.
std::vector<std::string> FindGameFolders(const std::filesystem::path& root,
                                         const std::string& game_id);

/// Whether a file of that name describes a graphics mod.
bool IsModDescription(const std::filesystem::path& file);
/// Those in the folders of a game. Sorted, and each real folder only once.
std::vector<std::string> FindModDescriptions(const std::filesystem::path& root,
                                             const std::string& game_id);
}  // namespace Common
