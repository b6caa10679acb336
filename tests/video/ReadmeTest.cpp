#include <unistd.h>

#include <cstdlib>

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

Picture ReadScreen(Display* display)
{
  XImage* const image =
      XGetImage(display, DefaultRootWindow(display), 0, 0, WIDTH, HEIGHT, AllPlanes, ZPixmap);
  Picture picture(WIDTH, HEIGHT);
  for (int i = 0; i < WIDTH * HEIGHT; ++i)
    picture.pixels[i] = Colour::FromARGB(u32(XGetPixel(image, i % WIDTH, i / WIDTH)) | 0xFF000000);
  XDestroyImage(image);
  return picture;
}
}  // namespace

/// The project has none of our own flags and options. Its libraries would be the same as here, so
/// one source is enough.
TEST(Readme, ProjectBuildsOutsideTheTree)
{
  const TemporaryFolder build;
  for (const std::string command :
       {"cmake -G Ninja -S " README_PROJECT " -B ", "ninja CMakeFiles/mine.dir/main.cpp.o -C "})
    ASSERT_EQ(std::system((command + build.Path().string()).c_str()), 0);
  EXPECT_TRUE(std::filesystem::exists(build / "Sys/Shaders"));
}

TEST(Readme, ProgramShowsItsTriangle)
{
  VULKAN.prepare();
  setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // the drivers keep some memory
  const VirtualScreen screen(WIDTH, HEIGHT);
  Display* const display = XOpenDisplay(nullptr);
  ASSERT_TRUE(display);
  int keyboard[2];
  ASSERT_EQ(pipe(keyboard), 0);
  dup2(keyboard[0], STDIN_FILENO);
  Process program({README_PROGRAM});

  Picture picture;
  const auto is_shown = [&]
  {
    picture = ReadScreen(display);
    return picture.At(320, 415) != Colour{0, 0, 0} || program.GetExitCode();
  };
  EXPECT_TRUE(Eventually(is_shown));
  // A third of each corner's colour.
  EXPECT_THAT(picture.At(320, 299), IsWithin(6, {117, 117, 117}));
  EXPECT_THAT(picture.At(320, 72), IsWithin(12, {255, 64, 32}));
  EXPECT_THAT(picture.At(128, 96), IsWithin(2, {0, 0, 0}));

  ASSERT_EQ(write(keyboard[1], "\n", 1), 1);
  EXPECT_TRUE(Eventually([&] { return program.GetExitCode(); }));
  EXPECT_EQ(program.GetExitCode(), 0);
  XCloseDisplay(display);
}
