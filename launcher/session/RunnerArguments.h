#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "Common/Types.h"
#include "launcher/settings/FrontendSettings.h"

namespace Launcher
{
enum class SessionMode : u8
{
  Solo,
  Host,
  Join,
};

/// What the player starts; all else comes from the settings.
struct SessionRequest
{
  SessionMode mode = SessionMode::Solo;
  std::filesystem::path dol_path;
  std::filesystem::path save_state;  // empty: normal boot. Solo only.
  bool wayland = false;              // the launcher was started with --wayland
};

/// The runner's command line, without its own name. `ready_file` is what the runner creates once
/// its window stands.
std::vector<std::string> BuildRunnerArguments(const SessionRequest& request,
                                              const FrontendSettings& settings,
                                              const std::filesystem::path& user_directory,
                                              const std::filesystem::path& ready_file);
}  // namespace Launcher
