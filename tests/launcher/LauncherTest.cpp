// The program as a player meets it: on a screen, with a keyboard and a mouse.

#include <fcntl.h>
#include <unistd.h>

#include <gmock/gmock.h>

#include <csignal>
#include <functional>
#include <optional>
#include <thread>
#include <vector>

#include "Eventually.h"
#include "Process.h"
#include "VirtualScreen.h"
#include "launcher/window/PlayersDesk.h"

// These define words such as None and Bool, so they come last.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

using testing::HasSubstr;

namespace
{
namespace fs = std::filesystem;

constexpr int WIDTH = 1100, HEIGHT = 700;

/// A screen of the test's own, under a number that no other has.
class Screen
{
public:
  ~Screen()
  {
    if (m_display)
      XCloseDisplay(m_display);
  }

  bool IsOpen() const { return m_display; }

  /// How many columns of the panel hold a stripe of the accent colour that is `least` to `most`
  /// high. `x` and `y` get the middle of the last one.
  int CountStripes(int least, int most, int* x = nullptr, int* y = nullptr) const
  {
    XImage* const image =
        XGetImage(m_display, DefaultRootWindow(m_display), 0, 0, WIDTH, HEIGHT, AllPlanes, ZPixmap);
    int count = 0;
    for (int column = 300; column < 1000; ++column)
    {
      int run = 0;
      for (int row = 0; row < HEIGHT; ++row)
      {
        // Either orange: that of the button under the mouse is brighter.
        const unsigned long color = XGetPixel(image, column, row) & 0xFFFFFF;
        if (color == 0xFF922B || color == 0xFFAA54)
        {
          ++run;
          continue;
        }
        if (run >= least && run <= most)
        {
          ++count;
          if (x && y)
            *x = column, *y = row - run / 2;
        }
        run = 0;
      }
    }
    XDestroyImage(image);
    return count;
  }
  /// The large button, but for the columns where its text stands.
  bool ShowsButton(int* x = nullptr, int* y = nullptr) const
  {
    return CountStripes(80, 110, x, y) > 300;
  }
  bool ShowsFocus() const { return CountStripes(1, 3) > 100; }
  bool ShowsProgress() const { return CountStripes(6, 10) > 20; }

private:
  VirtualScreen m_server{WIDTH, HEIGHT};
  Display* const m_display = XOpenDisplay(nullptr);
};

struct LauncherProgram : testing::Test
{
  LauncherProgram()
  {
    fs::copy_file(LAUNCHER_PROGRAM, desk.launcher / "tovrax-morvin");
    fs::create_directory_symlink(LAUNCHER_ASSETS, desk.launcher / "Assets");
    // The drivers of the screen keep some memory.
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);
  }

  void Start(const std::vector<std::string>& environment = {})
  {
    ASSERT_TRUE(screen.IsOpen());
    std::vector<std::string> command{"env"};
    command.insert(command.end(), environment.begin(), environment.end());
    command.insert(command.end(), {desk.launcher / "tovrax-morvin", "--user-dir", desk.user});
    program.emplace(command);
    ASSERT_TRUE(Eventually([&] { return screen.ShowsButton(); }));
  }
  /// Runs it to its end. No message box waits for its click.
  std::optional<int> RunWithoutScreen(const std::vector<std::string>& arguments) const
  {
    std::vector<std::string> command{"env", "-u", "DISPLAY", "-u", "XDG_RUNTIME_DIR"};
    command.insert(command.end(), {desk.launcher / "tovrax-morvin", "--user-dir", desk.user});
    command.insert(command.end(), arguments.begin(), arguments.end());
    Process blind(command);
    return Eventually([&] { return blind.GetExitCode(); });
  }
  static bool Do(const std::string& commands)
  {
    return std::system(("xdotool " + commands).c_str()) == 0;
  }
  /// Without a window manager nobody else gives the window the focus.
  static bool Press(const std::string& keys, const std::string& title = "TOVRAX MORVIN")
  {
    return Do("search --onlyvisible --name '" + title + "' windowfocus --sync") &&
           Do("key --delay 50 " + keys);
  }
  /// Holds the program again and again, so that no progress is too quick to be seen.
  bool SeesProgress()
  {
    return Eventually(
        [&]
        {
          program->Signal(SIGSTOP);
          const bool seen = screen.ShowsProgress();
          program->Signal(SIGCONT);
          return seen || program->GetExitCode();
        });
  }

  PlayersDesk desk;
  Screen screen;
  std::optional<Process> program;
};
}  // namespace

TEST_F(LauncherProgram, GoesFromADiscImageToTheRaceByKeyboard)
{
  TestDisc disc = MakeSampleDisc();
  disc.files["large.bin"] = Bytes(150 << 20);
  const Bytes image = disc.Build();
  WriteWholeFile(desk.home / "race.iso", image);
  fs::remove(desk.home / "Downloads");
  Start();

  // The list of files shows the folder above, then the image.
  ASSERT_TRUE(Press("Return"));
  ASSERT_TRUE(Eventually([&] { return !screen.ShowsButton(); }));
  ASSERT_TRUE(Press("Down Return"));
  ASSERT_TRUE(Eventually([&] { return screen.ShowsButton(); }));
  ASSERT_TRUE(Press("Return"));
  EXPECT_TRUE(SeesProgress());
  ASSERT_TRUE(Eventually([&] { return program->GetExitCode().has_value(); }));
  EXPECT_EQ(program->GetExitCode(), 0);

  const fs::path game = fs::canonical(desk.home) / "GXQE01";
  EXPECT_THAT(desk.GetArguments(), HasSubstr("--game\n" + (game / "sys/main.dol").string() + "\n"));
  EXPECT_THAT(desk.GetArguments(), HasSubstr("--controller\nDInput/0/Keyboard Mouse\n"));
  EXPECT_EQ(fs::file_size(game / "files/large.bin"), 150 << 20);
  for (const char* file : {"config.ini", "default-game.txt", "Config/Pelorin.ini",
                           "Config/GCPadNew.ini", "GameSettings/GXQE01.ini", "Logs/Vantorel.log"})
    EXPECT_TRUE(fs::exists(desk.user / file)) << file;
}

TEST_F(LauncherProgram, RacesWithOneClickOrTwoAndTellsOfAFailure)
{
  TestDisc disc = MakeSampleDisc();
  disc.files["large.bin"] = Bytes(150 << 20);  // the second click comes during the extraction
  WriteWholeFile(desk.home / "Downloads/race.iso", disc.Build());
  WriteWholeFile(desk.user / "runner-orders", std::string("code=3"));
  Start();
  int x, y;
  ASSERT_TRUE(screen.ShowsButton(&x, &y));
  ASSERT_TRUE(Do("mousemove " + std::to_string(x) + " " + std::to_string(y) +
                 " click --repeat 2 --delay 100 1"));

  // The message comes when the game has gone. The button that closes it has the focus.
  ASSERT_TRUE(Eventually([&] { return !desk.GetArguments().empty(); }));
  ASSERT_TRUE(Eventually([&] { return program->GetExitCode() || (Press("Return"), false); }));
  EXPECT_EQ(program->GetExitCode(), 1);
}

TEST_F(LauncherProgram, AsksBeforeTheRaceIsLeft)
{
  const struct
  {
    const char* keys;
    int exit_code;
  } cases[] = {{"Return", 0}, {"Escape", 0}, {"Right Return", 10}};
  for (const auto& c : cases)
  {
    program.emplace(std::vector<std::string>{desk.launcher / "tovrax-morvin", "--confirm-exit"});
    ASSERT_TRUE(Eventually([&] { return screen.ShowsFocus(); }));
    ASSERT_TRUE(Press(c.keys, "Leave the race"));
    ASSERT_TRUE(Eventually([&] { return program->GetExitCode().has_value(); }));
    EXPECT_EQ(program->GetExitCode(), c.exit_code) << c.keys;
  }
}

TEST_F(LauncherProgram, OpensWithoutAGraphicsDriver)
{
  Start({"LIBGL_ALWAYS_INDIRECT=1"});
  program.reset();
  Start({"LIBGL_DRIVERS_PATH=/nowhere", "VK_DRIVER_FILES=/nowhere"});
}

TEST_F(LauncherProgram, RefusesDamagedSettingsAndASecondStart)
{
  Start();
  const std::string damaged = "fullscreen=maybe\n";
  WriteWholeFile(desk.user / "config.ini", damaged);
  EXPECT_EQ(RunWithoutScreen({}), 1);
  program.reset();
  EXPECT_EQ(RunWithoutScreen({}), 2);
  EXPECT_EQ(ReadWholeFile(desk.user / "config.ini"), damaged);
}

TEST_F(LauncherProgram, ExtractsAnImageWithoutAWindow)
{
  const fs::path image = desk.home / "race.iso", game = desk.home / "GXQE01";
  Bytes contents = MakeSampleDisc().Build();
  WriteWholeFile(image, contents);
  EXPECT_EQ(RunWithoutScreen({"--extract", image}), 0);
  EXPECT_TRUE(fs::exists(game / "sys/main.dol"));

  fs::remove_all(game);
  contents.resize(contents.size() / 2);
  WriteWholeFile(image, contents);
  EXPECT_EQ(RunWithoutScreen({"--extract", image}), 1);
  EXPECT_FALSE(fs::exists(game));
}

TEST_F(LauncherProgram, OpensOneFileDialogForADoubleClick)
{
  // Stands in for the system's dialog.
  const fs::path dialog = desk.folder.Write("bin/zenity",
                                            "#!/bin/sh\n"
                                            "[ \"$1\" != --version ] || exec echo 3.44.0\n"
                                            "echo open >>\"$HOME/dialogs\"\n"
                                            "sleep 0.5\n"
                                            "echo closed >>\"$HOME/dialogs\"\n");
  fs::permissions(dialog, fs::perms::owner_all);
  const std::string path = std::getenv("PATH");
  setenv("PATH", (dialog.parent_path().string() + ":" + path).c_str(), 1);
  setenv("SDL_FILE_DIALOG_DRIVER", "zenity", 1);
  Start();
  setenv("PATH", path.c_str(), 1);
  int x, y;
  ASSERT_TRUE(screen.ShowsButton(&x, &y));
  ASSERT_TRUE(Do("mousemove " + std::to_string(x) + " " + std::to_string(y) +
                 " click --repeat 2 --delay 100 1"));
  const fs::path dialogs = desk.home / "dialogs";
  ASSERT_TRUE(
      Eventually([&] { return fs::exists(dialogs) && ReadWholeFile(dialogs).size() > 10; }));
  EXPECT_EQ(ReadWholeFile(dialogs), "open\nclosed\n");
}
