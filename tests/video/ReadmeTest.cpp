#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "Eventually.h"
#include "Process.h"
#include "TemporaryFolder.h"
#include "VirtualScreen.h"
#include "video/Picture.h"
#include "video/Renderers.h"

// These define words such as None and Bool, so they come last.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace
{
constexpr int WIDTH = 640, HEIGHT = 480;

/// A program with a screen of its own, which ends when it reads a line.
class ShownProgram
{
public:
  explicit ShownProgram(const Renderer& renderer, std::vector<std::string> command)
  {
    renderer.prepare();
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // the drivers keep some memory
    m_screen.emplace(WIDTH, HEIGHT);
    m_display = XOpenDisplay(nullptr);
    int keyboard[2];
    if (!m_display || pipe(keyboard) != 0)
      std::abort();
    dup2(keyboard[0], STDIN_FILENO);
    m_keyboard = keyboard[1];
    m_program.emplace(std::move(command));
  }
  ~ShownProgram() { XCloseDisplay(m_display); }

  /// The screen as soon as none of these pixels is black.
  Picture ReadScreen(const std::vector<std::pair<int, int>>& pixels)
  {
    Picture picture;
    const auto is_shown = [&]
    {
      picture = ReadScreen();
      const auto is_black = [&](const auto& pixel) {
        return picture.At(pixel.first, pixel.second) == Colour{0, 0, 0};
      };
      return std::ranges::none_of(pixels, is_black) || m_program->GetExitCode();
    };
    EXPECT_TRUE(Eventually(is_shown));
    return picture;
  }

  std::optional<int> End()
  {
    EXPECT_EQ(write(m_keyboard, "\n", 1), 1);
    EXPECT_TRUE(Eventually([&] { return m_program->GetExitCode(); }));
    return m_program->GetExitCode();
  }

private:
  Picture ReadScreen() const
  {
    XImage* const image =
        XGetImage(m_display, DefaultRootWindow(m_display), 0, 0, WIDTH, HEIGHT, AllPlanes, ZPixmap);
    Picture picture(WIDTH, HEIGHT);
    for (int i = 0; i < WIDTH * HEIGHT; ++i)
      picture.pixels[i] =
          Colour::FromARGB(u32(XGetPixel(image, i % WIDTH, i / WIDTH)) | 0xFF000000);
    XDestroyImage(image);
    return picture;
  }

  std::optional<VirtualScreen> m_screen;
  Display* m_display;
  int m_keyboard;
  std::optional<Process> m_program;
};
}  // namespace

/// The project has options, headers and libraries of its own, and none of them reaches the core.
/// Two of the core's sources show it; its libraries would be the same as here.
TEST(Readme, ProjectBuildsOutsideTheTree)
{
  const TemporaryFolder build;
  const std::string enter = "cd " + build.Path().string() + " && ";
  for (const char* command :
       {"cmake -G Ninja -D CMAKE_PROJECT_mine_INCLUDE='" EMBEDDING_PROJECT "' '" README_PROJECT "'",
        "ninja CMakeFiles/mine.dir/main.cpp.o classify-nan", "./classify-nan"})
  {
    ASSERT_EQ(std::system((enter + command).c_str()), 0) << command;
  }
  EXPECT_TRUE(std::filesystem::exists(build / "Sys/Shaders"));
}

TEST(Readme, ProgramShowsItsTriangle)
{
  ShownProgram program(VULKAN, {README_PROGRAM});
  const Picture picture = program.ReadScreen({{320, 415}});
  // A third of each corner's colour.
  EXPECT_THAT(picture.At(320, 299), IsWithin(6, {117, 117, 117}));
  EXPECT_THAT(picture.At(320, 72), IsWithin(12, {255, 64, 32}));
  EXPECT_THAT(picture.At(128, 96), IsWithin(2, {0, 0, 0}));
  EXPECT_EQ(program.End(), 0);
}

TEST(Readme, ProgramSaysThatItNeedsAScreen)
{
  const auto run = []
  {
    unsetenv("DISPLAY");
    dup2(STDERR_FILENO, STDOUT_FILENO);
    execl(README_PROGRAM, README_PROGRAM, nullptr);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(1), testing::EndsWith("needs an X11 screen.\n"));
}

TEST(Embedding, AProgramMayDrawAWindowAndUseVulkanItself)
{
  for (const Renderer& renderer : {VULKAN, OPENGL})
  {
    SCOPED_TRACE(renderer);
    ShownProgram program(renderer, {EMBEDDING_PROGRAM, renderer.backend_name});
    const Picture picture = program.ReadScreen({{150, 250}, {480, 240}});
    EXPECT_EQ(picture.At(150, 250), (Colour{200, 100, 50}));
    EXPECT_GT(picture.At(480, 240).g, 100) << "an XFB of zeroes is green";
    EXPECT_EQ(program.End(), 0);
  }
}
