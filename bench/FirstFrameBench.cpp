// The launcher's first frame, with its game known and unchanged, must take at most twice as long as
// that of a bare window. Needs a screen, such as xvfb-run gives.

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include <SDL3/SDL.h>

#include "Median.h"
#include "TemporaryFolder.h"
#include "launcher/game/SmallGame.h"
#include "launcher/window/LauncherWindow.h"

namespace
{
using namespace Launcher;

/// Milliseconds from the start of a fresh process until `show_frame` returns.
double Measure(const auto& show_frame)
{
  int ends[2];
  if (pipe(ends) != 0)
    std::exit(1);
  if (fork() == 0)
  {
    const auto start = std::chrono::steady_clock::now();
    show_frame();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    const double milliseconds = time.count();
    _exit(write(ends[1], &milliseconds, sizeof(milliseconds)) == sizeof(milliseconds) ? 0 : 1);
  }
  close(ends[1]);
  double milliseconds = 0;
  if (read(ends[0], &milliseconds, sizeof(milliseconds)) != sizeof(milliseconds))
  {
    std::fputs("no window opened\n", stderr);
    std::exit(1);
  }
  close(ends[0]);
  wait(nullptr);
  return milliseconds;
}

void ShowBareWindow()
{
  SDL_Init(SDL_INIT_VIDEO);
  SDL_Window* const window = SDL_CreateWindow("bare", 1100, 700, 0);
  SDL_Renderer* const renderer = SDL_CreateRenderer(window, nullptr);
  if (!renderer)
    _exit(1);
  SDL_SetRenderDrawColor(renderer, 18, 20, 28, 255);
  SDL_RenderClear(renderer);
  SDL_RenderPresent(renderer);
}

/// The launcher's start from its settings on. Its end doesn't count, so nothing is freed.
void ShowLauncher(const std::filesystem::path& user_directory)
{
  auto* const state = new WindowState({user_directory, user_directory},
                                      LoadFrontendSettings(user_directory, true), false);
  SDL_Init(SDL_INIT_VIDEO);
  auto* const window = new LauncherWindow({.title = "launcher",
                                           .width = 1100,
                                           .height = 700,
                                           .least_width = 640,
                                           .least_height = 480,
                                           .assets = LAUNCHER_ASSETS},
                                          state);
  window->Turn();
}

}  // namespace

int main()
{
  const TemporaryFolder user;
  SmallGame().Write(user, "games/GXQE01");
  for (int i = 0; i < 2000; ++i)
    user.Write("games/GXQE01/files/" + std::to_string(i % 50) + "/" + std::to_string(i), "data");
  ValidateExtractedGame(user / "games/GXQE01");  // leaves its fingerprint

  std::vector<double> bare, launcher;
  for (int round = 0; round < 15; ++round)
  {
    bare.push_back(Measure(ShowBareWindow));
    launcher.push_back(Measure([&] { ShowLauncher(user.Path()); }));
  }
  std::printf("first frame of the launcher / of a bare window: %.2f (%.0f ms / %.0f ms)\n",
              GetMedian(launcher) / GetMedian(bare), GetMedian(launcher), GetMedian(bare));
}
