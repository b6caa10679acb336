// From the start of the executable to its first frame on the screen, with its game known and
// unchanged, against a bare window. That counts the loading of the core, which it carries. Needs a
// black screen, such as xvfb-run gives.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "Median.h"
#include "Process.h"
#include "TemporaryFolder.h"
#include "launcher/game/ExtractedGame.h"
#include "launcher/game/SmallGame.h"

// Its macros take common words.
#include <X11/Xutil.h>

namespace
{
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

[[noreturn]] void Fail(const char* text)
{
  std::fprintf(stderr, "%s\n", text);
  std::exit(1);
}

bool IsCentreBlack(Display* display)
{
  const Screen* const screen = DefaultScreenOfDisplay(display);
  XImage* const image = XGetImage(display, screen->root, screen->width / 2, screen->height / 2, 1,
                                  1, AllPlanes, ZPixmap);
  const bool black = (XGetPixel(image, 0, 0) & 0xFFFFFF) == 0;
  XDestroyImage(image);
  return black;
}

void WaitForCentre(Display* display, bool black)
{
  const auto deadline = Clock::now() + 60s;
  while (IsCentreBlack(display) != black)
  {
    if (Clock::now() > deadline)
      Fail(black ? "the screen is not empty" : "no window opened");
    std::this_thread::sleep_for(1ms);
  }
}

double MillisecondsToFirstFrame(Display* display, const std::vector<std::string>& command)
{
  WaitForCentre(display, true);
  const auto start = Clock::now();
  const Process program(command);
  WaitForCentre(display, false);
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}
}  // namespace

int main()
{
  Display* const display = XOpenDisplay(nullptr);
  if (!display)
    Fail("no screen");
  setenv("SDL_VIDEO_DRIVER", "x11", 1);

  const TemporaryFolder user;
  SmallGame().Write(user, "games/GXQE01");
  for (int i = 0; i < 2000; ++i)
    user.Write("games/GXQE01/files/" + std::to_string(i % 50) + "/" + std::to_string(i), "data");
  Launcher::ValidateExtractedGame(user / "games/GXQE01");  // leaves its fingerprint

  std::vector<double> bare, launcher;
  for (int round = 0; round < 15; ++round)
  {
    bare.push_back(MillisecondsToFirstFrame(display, {BARE_WINDOW}));
    launcher.push_back(
        MillisecondsToFirstFrame(display, {LAUNCHER_PROGRAM, "--user-dir", user.Path()}));
  }
  std::printf("first frame of the launcher / of a bare window: %.2f (%.0f ms / %.0f ms)\n",
              GetMedian(launcher) / GetMedian(bare), GetMedian(launcher), GetMedian(bare));
}
