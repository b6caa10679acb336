#pragma once

#include <filesystem>
#include <string>

namespace Launcher
{
/// Switches the flags in the game's customize module, whichever release the folder holds. True when
/// every module that is there has them as asked; a module that has them already is not written.
///
/// Do this before the game is checked: a change gives the module a new time, and the check then
/// reads every file again. Throws `std::filesystem::filesystem_error` when the system refuses to
/// say whether a module exists.
bool PatchCustomizeModule(const std::filesystem::path& game_folder, bool enable,
                          std::string* error = nullptr);
}  // namespace Launcher
