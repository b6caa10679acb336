#pragma once

#include <filesystem>
#include <string>

#include "FileTree.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "TemporaryFolder.h"

/// A launcher's folder with the stand-in runner, a fresh user directory and a home.
struct PlayersDesk
{
  PlayersDesk()
  {
    namespace fs = std::filesystem;
    for (const fs::path& made : {launcher, user, home / "Downloads"})
      fs::create_directories(made);
    fs::copy_file(STAND_IN_RUNNER, launcher / "vantorel-run");
    setenv("HOME", home.c_str(), 1);

    // Nothing of the desktop on which the test runs.
    for (const char* name : {"XDG_CONFIG_HOME", "WAYLAND_DISPLAY", "SteamDeck", "GDK_SCALE",
                             "GAMESCOPE_WAYLAND_DISPLAY", "SDL_VIDEO_DRIVER"})
      unsetenv(name);
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/none", 1);  // without one, a new bus is started
    setenv("SDL_FILE_DIALOG_DRIVER", "none", 1);
  }

  /// What the runner was started with, or nothing yet.
  std::string GetArguments() const
  {
    const std::filesystem::path file = user / "runner-arguments";
    return std::filesystem::exists(file) ? ReadWholeFile(file) : "";
  }

  TemporaryFolder folder;
  std::filesystem::path launcher = folder / "launcher";
  std::filesystem::path user = folder / "user";
  std::filesystem::path home = folder / "home";
};
