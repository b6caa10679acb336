#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace Launcher
{
enum class ModKind : u32
{
  TexturePack = 0,
  GraphicsModFolder = 1,
};
std::string_view ModKindName(ModKind kind);

struct ModEntry
{
  std::filesystem::path path;
  ModKind kind = ModKind::TexturePack;
  bool enabled = false;
  bool in_load_folder = false;  // a real folder that someone put into the game's Load folder

  bool operator==(const ModEntry&) const = default;
};

struct ModDetection
{
  ModKind kind = ModKind::TexturePack;  // only when found
  bool found = false;
};
/// What kind of mod a folder holds, at any depth.
ModDetection DetectModKind(const std::filesystem::path& folder);

std::filesystem::path GetModListPath(const std::filesystem::path& user_directory);

/// Where the runner looks for the mods of one game.
std::filesystem::path GetTexturesLoadFolder(const std::filesystem::path& user_directory,
                                            std::string_view disc_id);
std::filesystem::path GetGraphicModsLoadFolder(const std::filesystem::path& user_directory,
                                               std::string_view disc_id);

/// The mods of the list file, then the real folders in the game's Load folders. None, and a text
/// in `error`, when the list can't be read. May throw `std::filesystem::filesystem_error`.
std::vector<ModEntry> LoadModList(const std::filesystem::path& user_directory,
                                  std::string_view disc_id, std::string* error = nullptr);
bool SaveModList(const std::filesystem::path& user_directory, const std::vector<ModEntry>& entries,
                 std::string* error = nullptr);

/// Moves a mod out of the Load folder into `Mods`, so that it can be switched off.
bool MoveModIntoLibrary(const std::filesystem::path& user_directory, ModEntry* entry,
                        std::string* error = nullptr);
}  // namespace Launcher
