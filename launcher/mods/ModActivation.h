#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/mods/ModLibrary.h"

namespace Launcher
{
/// Makes the game's Load folders mirror the list: one link for each enabled mod, and no other link.
/// Then enables the graphics mods that are found there. The mod folders themselves never move.
/// A mod that can't be read is no failure, but gets a line in `error`. May throw
/// `std::filesystem::filesystem_error`.
bool LinkModFolders(const std::filesystem::path& user_directory, std::string_view disc_id,
                    const std::vector<ModEntry>& entries, bool* custom_textures,
                    bool* graphics_mods, std::string* error = nullptr);
}  // namespace Launcher
