/*
 * Runs the launcher from its arguments to its exit code. RunLauncher settles what every mode
 * needs, then asks for confirmation of an exit, extracts an image or opens the window. ShowWindow
 * takes the lock on the user directory, completes the first-launch setup, loads the settings and
 * turns the window until it yields an exit code. Each of these steps builds on the one before, and
 * a failure ends the launch with a message.
 */
#include "launcher/Launcher.h"

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include <SDL3/SDL.h>

#include "Common/Files/FileLock.h"
#include "launcher/CommandLine.h"
#include "launcher/game/ExtractCommand.h"
#include "launcher/session/RunnerSession.h"
#include "launcher/settings/FirstLaunchSetup.h"
#include "launcher/settings/FrontendSettings.h"
#include "launcher/window/ExitDialog.h"
#include "launcher/window/LauncherWindow.h"
#include "launcher/window/VideoSystem.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

constexpr int EXIT_FAILED = 1;
constexpr int EXIT_INVALID_SETTINGS = 2;

/// For someone who clicked an icon and sees no terminal too.
void ShowError(const char* title, const std::string& text)
{
  // Written first, so the text is there even if no message box can be shown.
  std::fprintf(stderr, "%s\n", text.c_str());
  SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title, text.c_str(), nullptr);
}

/// Whether the player sits before a television or holds the computer in hand, as a session of that
/// kind tells its programs.
bool IsConsoleSession()
{
  // This variable must be exactly "1", while the other one counts as soon as it is set, even to
  // nothing.
  const char* const deck = std::getenv("SteamDeck");
  return (deck && std::string_view(deck) == "1") || std::getenv("GAMESCOPE_WAYLAND_DISPLAY");
}

int ShowWindow(const CommandLine& line, const fs::path& launcher_folder)
{
  const fs::path& user_directory = line.user_directory;
  // Held until this function returns, so one user directory has one launcher window at a time.
  const FileUtil::FileLock lock(user_directory / ".launcher-lock");
  if (lock.IsTaken())
  {
    ShowError("TOVRAX MORVIN",
              "The launcher is open already, or a race that it started still runs.");
    return EXIT_FAILED;
  }
  // Only under the lock, since another launcher could still be using such files.
  RemoveStaleReadyFiles(user_directory);

  std::string error;
  if (!RunFirstLaunchSetup(user_directory, launcher_folder / "Seeds/GXQE01-widescreen.gci", &error))
  {
    ShowError("TOVRAX MORVIN", "First-launch setup failed: " + error);
    return EXIT_FAILED;
  }
  FrontendSettings settings = LoadFrontendSettings(user_directory, true);
  if (!settings.error.empty())
  {
    ShowError("Invalid TOVRAX MORVIN config.ini", settings.error);
    return EXIT_INVALID_SETTINGS;
  }
  // Must come before the settings are moved into the window's state.
  ReplaceUnavailableBackend(&settings);

  const bool is_console = IsConsoleSession();
  // The game's check begins before the window is there.
  std::optional<WindowState> state(std::in_place,
                                   WindowState::Places{user_directory, launcher_folder},
                                   std::move(settings), line.wayland);
  // The callback refers to the state and the window points into it, so the order of these three
  // declarations matters: the window goes first, then the video, then the state.
  const VideoSystem video([&state] { state.reset(); });
  LauncherWindow window({.title = "TOVRAX MORVIN",
                         .width = 1100,
                         .height = 700,
                         .least_width = 640,
                         .least_height = 480,
                         .fullscreen = is_console,
                         .least_zoom = is_console ? 1.25f : 0.8f,
                         .assets = launcher_folder / "Assets"},
                        &*state);
  std::optional<int> exit_code;
  // Tests whether there is a code, not its value, so an exit code of 0 ends the loop too.
  while (!exit_code)
    exit_code = window.Turn();
  return *exit_code;
}
}  // namespace

int RunLauncher(int argc, const char* const* argv)
{
  const std::optional<CommandLine> line = ParseCommandLine(argc, argv);
  if (!line)
  {
    std::fprintf(stderr, "%s\n", CommandLine::USAGE);
    return EXIT_FAILED;
  }
  if (line->help)
  {
    std::puts(CommandLine::USAGE);
    return 0;
  }

  SDL_SetAppMetadata("TOVRAX MORVIN", nullptr, "tovrax-morvin");
  // SDL reads the hint when its video starts, so it must be set before either VideoSystem is made.
  if (line->x11 || line->wayland)
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, line->x11 ? "x11" : "wayland");
  const char* const base = SDL_GetBasePath();
  // SDL's path ends in a separator, which parent_path removes: "/opt/launcher/" becomes
  // "/opt/launcher". The fallback "." becomes empty, which leaves paths relative to the working
  // directory.
  const fs::path launcher_folder = fs::path(base ? base : ".").parent_path();
  // Answered before any folder is created or locked, so the question can be asked while a launcher
  // window is open.
  if (line->confirm_exit)
  {
    const VideoSystem video;
    return ConfirmExit(launcher_folder / "Assets", line->online);
  }

  // The lock file is created inside this folder, so the folder must exist first.
  fs::create_directories(line->user_directory);
  if (!line->extract_image.empty())
    return RunExtractCommand(line->extract_image, line->user_directory);
  return ShowWindow(*line, launcher_folder);
}
}  // namespace Launcher
