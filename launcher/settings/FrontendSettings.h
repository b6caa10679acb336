#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace Launcher
{
/// The player's choices, as `config.ini` in the user directory keeps them.
struct FrontendSettings
{
  // The next three follow from `resolution` when the file is read.
  s32 scale = 0;
  s32 width = 0;   // 0 unless the resolution is a preset
  s32 height = 0;  // 0 unless the resolution is a preset
  bool vsync = false;
  bool boost_on_x = false;
  std::string anti_aliasing = "off";  // "off", "fxaa", "msaa4"
  s32 anisotropy = 1;                 // 1, 2, 4, 8, 16
  std::string resolution;             // "1920x1080"
  std::string backend = "D3D";        // a value of `GetBackendChoices`
  std::string controller;             // the first of `controllers`; older files have only this one
  std::vector<std::string> controllers;  // the devices of ports 1 to 4
  bool show_fps_in_title = true;
  bool fullscreen = false;
  bool custom_textures = false;
  bool graphics_mods = false;
  bool cheats = false;  // the unlock set
  bool steering_wheel = false;
  std::string wheel_device;
  std::string wheel_steering = "Axis 0+";
  std::string wheel_gas = "Axis 2-";
  std::string wheel_brake = "Axis 3-";
  bool wheel_force_reverse = false;
  std::string z_button_device;
  std::string z_button;                  // empty: the profile's default
  std::vector<std::string> gecko_codes;  // ids of the cheat catalog
  std::string aspect_ratio;              // empty (preserve), "16:9", "21:9", "4:3"
  std::string nickname = "Player";
  std::string address = "127.0.0.1";  // room code or host
  u16 port = 2626;
  std::string buffer = "auto";  // or 1 to 20 frames
  std::string error;            // why the file could not be read; all else is at its default then

  bool operator==(const FrontendSettings&) const = default;
};

struct ResolutionPreset
{
  std::string_view key;  // what `resolution` holds
  s32 scale;
  std::string_view label;
  s32 width;
  s32 height;
};
std::span<const ResolutionPreset> GetResolutionPresets();

struct BackendChoice
{
  std::string_view value;
  std::string_view label;
};
std::span<const BackendChoice> GetBackendChoices();
/// Those that this system has.
std::span<const BackendChoice> GetAvailableBackends();
/// Puts an available backend in the place of one that this system lacks: the record's default, or a
/// file from another system.
void ReplaceUnavailableBackend(FrontendSettings* settings);

/// Reads and checks `config.ini`. The caller looks at `error` first. Throws
/// `std::filesystem::filesystem_error` when the system refuses to say whether the file exists.
FrontendSettings LoadFrontendSettings(const std::filesystem::path& user_directory,
                                      bool create_if_missing);

/// Checks the settings, replaces `config.ini` whole and brings the runner's cheat files in line.
/// Whatever this accepts, `LoadFrontendSettings` accepts. On failure the old file stays.
bool SaveFrontendSettings(const std::filesystem::path& user_directory,
                          const FrontendSettings& settings, std::string* error = nullptr);

/// Changes three choices in the file. Another controller than the file's first one becomes the only
/// one; the same one keeps the others. A file that can't be read is replaced.
bool SaveControllerChoice(const std::filesystem::path& user_directory, std::string_view resolution,
                          bool show_fps, std::string_view controller, std::string* error = nullptr);
}  // namespace Launcher
