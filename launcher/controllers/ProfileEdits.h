#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
/// What presses the Z button of a gamepad unless the player chose an input for it.
constexpr std::string_view DEFAULT_Z_BINDING = "`Shoulder R` | `Shoulder L` | Back";

/// `Config/GCPadNew.ini` in the user directory: what each GameCube controller port is driven by.
std::filesystem::path GetProfilePath(const std::filesystem::path& user_directory);

/// The devices of the ports in their order; ports without one are left out.
std::vector<std::string> ReadProfileDevices(const std::filesystem::path& user_directory);

// The edits below change the lines that they are about and keep every other one as it stands.

/// Swaps the X and Y buttons of every port, or puts them back. A profile with other bindings there
/// is refused.
bool ApplyBoostOnX(const std::filesystem::path& user_directory, bool boost_on_x,
                   std::string* error = nullptr);

/// Binds the Z button of every port that `device` drives; an empty binding is the default one. A
/// profile without that device is left alone, which is no failure: `found` tells.
bool WriteZBinding(const std::filesystem::path& user_directory, std::string_view device,
                   std::string_view binding, bool* found, std::string* error = nullptr);
}  // namespace Launcher
