/*
 * Checks that losing the compositor ends the launcher with exit code 0, and that a running race
 * can still save. The test prepares a small game and shell scripts for the runner and `zenity`,
 * then plays the scene in the child process of a death test. There a socket pair serves as the
 * Wayland display, and its far end closes while a race is on. The parent judges by the files left
 * in the user directory.
 */
#include "launcher/window/VideoSystem.h"

#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include "Common/SharedLibrary.h"
#include "Eventually.h"
#include "PlayersDesk.h"
#include "launcher/game/SmallGame.h"
#include "launcher/window/state/WindowState.h"
#include "launcher/window/widgets/PathPicker.h"

using namespace Launcher;

namespace
{
/// Starts a race and hangs in a call of SDL, as one does once the compositor has gone. This one
/// waits for `zenity`.
void RaceUntilTheCompositorGoes(const PlayersDesk& desk)
{
  alarm(240);  // ends the test where it would hang for ever
  int ends[2];
  void* (*connect)(int socket);
  const Common::SharedLibrary wayland("libwayland-client.so.0");
  // Returning is enough to give up: a death test fails when its statement returns instead of
  // exiting.
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0 ||
      !wayland.FindFunction("wl_display_connect_to_fd", &connect))
    return;
  SDL_SetPointerProperty(SDL_GetGlobalProperties(),
                         SDL_PROP_GLOBAL_VIDEO_WAYLAND_WL_DISPLAY_POINTER, connect(ends[0]));
  SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");

  std::optional<WindowState> state(std::in_place, WindowState::Places{desk.user, desk.launcher},
                                   LoadFrontendSettings(desk.user, true), false);
  // The callback empties the optional and so destroys the state with its race. It holds a
  // reference, so `state` has to be declared before `video`.
  const VideoSystem video([&] { state.reset(); });
  const auto has_game = [&]
  {
    state->Update();
    return bool(state->game.GetGame());
  };
  if (!Eventually(has_game))
    return;
  state->StartSession(SessionMode::Solo);
  if (!Eventually([&] { return state->GetSession()->Poll() == RunnerSession::State::Running; }))
    return;

  close(ends[1]);
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  WriteWholeFile(desk.user / "work", std::string("done"));
  setenv("PATH", (desk.home.string() + ":" + std::getenv("PATH")).c_str(), 1);
  // The override is needed because PlayersDesk puts "none" into the environment, which beats a
  // hint of normal priority.
  SDL_SetHintWithPriority(SDL_HINT_FILE_DIALOG_DRIVER, "zenity", SDL_HINT_OVERRIDE);
  PathPicker().Open(PathPicker::Kind::DiscImage, false, {});
}
}  // namespace

TEST(VideoSystem, EndsTheProgramAndItsRaceWithTheCompositor)
{
  const PlayersDesk desk;
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  // The shell runs a trap only between commands, so the short sleeps let it answer TERM quickly.
  WriteWholeFile(desk.user / "runner-orders",
                 std::string("trap 'echo saved >\"$user_dir/race\"; exit 0' TERM\n"
                             ": >\"$ready_file\"\n"
                             "while :; do sleep 0.01; done\n"));
  std::filesystem::permissions(
      desk.folder.Write("home/zenity", "#!/bin/sh\nwhile kill -0 $PPID; do sleep 0.01; done\n"),
      std::filesystem::perms::owner_all);
  EXPECT_EXIT(RaceUntilTheCompositorGoes(desk), testing::ExitedWithCode(0), "");
  EXPECT_TRUE(std::filesystem::exists(desk.user / "work")) << "it was cut off";
  EXPECT_TRUE(std::filesystem::exists(desk.user / "race")) << "the game could not save";
}
