#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/settings/FrontendSettings.h"

namespace Launcher
{
constexpr std::string_view KEYBOARD_DEVICE = "DInput/0/Keyboard Mouse";
constexpr char NO_CONFIGURED_DEVICE[] = "GCPadNew.ini has no configured controller device";

/// One device text for each gamepad name, by which the profile, the settings and the runner know
/// the pad. Pads of the same name are counted.
std::vector<std::string> MakeGamepadDeviceTexts(std::span<const std::string> names);

/// Writes a whole profile: `devices` drive ports 1 to 4. Boost on X and the Z button come from the
/// settings file.
bool WriteControllerProfile(const std::filesystem::path& user_directory,
                            std::span<const std::string> devices, std::string* error = nullptr);

/// Gives port 1 to the steering wheel of the settings; the other ports stay as they are.
bool WriteWheelProfile(const std::filesystem::path& user_directory,
                       const FrontendSettings& settings, std::string* error = nullptr);

// The operations below change the window's settings record together with the files. On failure the
// record is as before.

/// Writes a fresh profile, for the wheel when the settings ask for it, and stores its devices. A
/// profile that someone wrote by hand is kept beside it with ".bak" at the end, or the next free
/// name.
bool GenerateControllerProfile(const std::filesystem::path& user_directory,
                               std::span<const std::string> devices, FrontendSettings* settings,
                               std::string* error = nullptr);

/// The same, but with a wheel on port 1 the other ports are written anew too.
bool GenerateAllPorts(const std::filesystem::path& user_directory,
                      std::span<const std::string> devices, FrontendSettings* settings,
                      std::string* error = nullptr);

/// Keeps the profile when its first device is that of `devices`, else generates one. Either way the
/// settings then name the devices of its ports. `status` gets the text for the player, also on
/// failure.
bool EnsureControllerProfile(const std::filesystem::path& user_directory,
                             std::span<const std::string> devices, FrontendSettings* settings,
                             std::string* status);

/// Stores the Z button of a gamepad and binds it; an empty binding is the default one. `status`
/// gets the text for the player, also on failure.
bool ApplyZButtonChoice(const std::filesystem::path& user_directory, std::string_view device,
                        std::string_view binding, FrontendSettings* settings, std::string* status);

/// Stores the choice and swaps the buttons of the profile.
bool ApplyBoostChoice(const std::filesystem::path& user_directory, bool boost_on_x,
                      FrontendSettings* settings, std::string* error = nullptr);
}  // namespace Launcher
