/*
 * Runs the renderers in real windows and compares the pixels shown with known pictures. A test
 * outputs frames and hands ComesToShow a check, which is mostly that of a card of colours in an
 * expected rectangle. The later tests take the window or its connection away in the middle of
 * work; where the whole program has to end, that happens in a child process judged by its exit
 * code and its error output. Settings can change while the video core runs, and some, like the
 * internal resolution, need a frame to pass before they show.
 */
#include <unistd.h>

#include <cstdlib>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
class InTheWindow : public testing::TestWithParam<Renderer>
{
protected:
  using Check = std::function<testing::AssertionResult(const Picture&)>;

  /// With black bars round it.
  testing::AssertionResult ShowsCard(Scene& scene, const Rect& place,
                                     const Rect& part = {0, 0, 640, 528})
  {
    // What an earlier frame has left doesn't pass.
    std::rotate(card.colours.begin(), card.colours.begin() + 1, card.colours.end());
    // The card belongs to the fixture, so its colours go on turning from one call to the next
    // within a test.
    return ComesToShow(
        *video.window, [&] { card.Output(scene); },
        [&](const Picture& picture)
        {
          // Two pixels stand for the bars, one left of the upper corner and one under the lower. A
          // side where the picture meets the edge of the window has no bar to look at.
          if ((place.left > 0 && picture.At(place.left - 1, place.top) != BLACK) ||
              (place.bottom < picture.height && picture.At(place.left, place.bottom) != BLACK))
          {
            return testing::AssertionFailure() << "no black bar";
          }
          return card.IsShown(picture, place, part);
        });
  }

  TestVideo video;
  Card card;
};
INSTANTIATE_TEST_SUITE_P(, InTheWindow, testing::ValuesIn(PixelRenderers()),
                         testing::PrintToStringParamName());
}  // namespace

TEST_P(InTheWindow, ThePictureStandsInItsRectangle)
{
  ASSERT_TRUE(video.StartInWindow(GetParam(), 500, 300));
  Scene scene;
  EXPECT_TRUE(ShowsCard(scene, {50, 0, 450, 300}));

  video.window->Resize(320, 401);  // which nobody tells
  // A width of 320 makes 240 lines, and (401 - 240) / 2 = 80.5 puts the top at 81.
  EXPECT_TRUE(ShowsCard(scene, {0, 81, 320, 321}));

  video.Set(GraphicsSettings::InternalResolution, 2);
  // The new scale takes effect when a frame ends, so one is put out before the card is drawn at
  // twice the size.
  OutputXFB();
  EXPECT_TRUE(ShowsCard(scene, {0, 81, 320, 321}));
  EXPECT_EQ(g_presenter->GetXFBTexture()->GetWidth(), 1280u);

  g_video_settings.custom_crop = true;
  g_video_settings.custom_crop_left = 160;
  g_video_settings.custom_crop_top = 99;
  g_video_settings.custom_crop_bottom = 33;
  // What is left is 480 x 396, three quarters of the XFB both ways. The shape stays 4:3, and the
  // rectangle doesn't move although the content does.
  EXPECT_TRUE(ShowsCard(scene, {0, 81, 320, 321}, {160, 99, 640, 495}));

  // The automatic scale, and a window that changes it in the middle of a frame.
  g_video_settings.custom_crop = false;
  video.Set(GraphicsSettings::InternalResolution, 0);
  OutputXFB();
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 1);
  video.window->Resize(720, 540);
  g_presenter->NotifySurfaceResized();
  // Checked twice, because the scale goes from 1 to 2 on the way: 720 / 640 is rounded up. The
  // picture has to be right in the frames around the change and also after it.
  EXPECT_TRUE(ShowsCard(scene, {0, 0, 720, 540}));
  EXPECT_TRUE(ShowsCard(scene, {0, 0, 720, 540}));
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 2);

  // The host draws the window anew while the game stands.
  video.window->Resize(320, 240);
  g_presenter->NotifySurfaceResized();
  // No new XFB has come, so the last one must be drawn again for the new size.
  g_presenter->Present();
  EXPECT_TRUE(ShowsCard(scene, {0, 0, 320, 240}));
}

TEST_P(InTheWindow, StereoModesShowBothEyes)
{
  // The two differ in each channel, so a mixture of the eyes can't pass for either one.
  static constexpr Colour LEFT = {200, 40, 30}, RIGHT = {50, 70, 210};
  // Red comes from the left eye, green and blue from the right, so the test's colours give 200,
  // 70, 210 all over.
  video.user_directory.Write("Shaders/Anaglyph/eyes.glsl", R"(
void main() { SetOutput(float4(SampleLayer(0).r, SampleLayer(1).gb, 1.0)); })");
  // Rows take turns: row 100 is even and shows layer 0, and row 101 shows layer 1.
  video.user_directory.Write("Shaders/Passive/eyes.glsl", R"(
void main() { SetOutput(SampleLayer(int(GetCoordinates().y * GetWindowResolution().y) % 2)); })");
  video.Set(GraphicsSettings::StereoMode, 1);
  ASSERT_TRUE(video.StartInWindow(GetParam(), 160, 120));

  Scene scene;
  // A real scene would give both eyes much the same picture. This puts out an ordinary frame,
  // writes a flat colour into each layer of the texture the presenter holds, and presents that
  // texture a second time.
  const auto output_frame = [&]
  {
    const AbstractTexture& efb = *g_framebuffer_manager->GetEFBColorTexture();
    CopyToXFB();
    OutputXFB();
    // Each eye's layer gets a colour of its own.
    auto& xfb = const_cast<AbstractTexture&>(*g_presenter->GetXFBTexture());
    for (const u32 layer : {0, 1})
    {
      const Picture eye(efb.GetWidth(), efb.GetHeight(), layer == 0 ? LEFT : RIGHT);
      // The size covers one layer: four bytes for each pixel, in rows without padding.
      xfb.Load(0, eye.width, eye.height, eye.width, eye.Bytes(), eye.pixels.size() * 4, layer);
    }
    xfb.FinishRendering();
    // Output has already shown the frame with its old content; only this second call shows the
    // colours.
    g_presenter->Present();
  };

  struct
  {
    StereoMode mode;
    const char* shader;
    // The points lie on both sides of the seam: column 79 is the last of the left half and 80 the
    // first of the right, and likewise rows 59 and 60.
    Pixel first, second;
    Colour at_first = LEFT, at_second = RIGHT;
  } const cases[] = {
      {StereoMode::SideBySide, "", {79, 100}, {80, 100}},
      {StereoMode::TopAndBottom, "", {150, 59}, {150, 60}},
      {StereoMode::Anaglyph, "eyes", {9, 110}, {150, 90}, {200, 70, 210}, {200, 70, 210}},
      {StereoMode::Passive, "eyes", {70, 100}, {70, 101}},
  };
  // The default pass must bring both eyes to the user's shader.
  for (const int resampling : {0, 1})
  {
    for (const auto& c : cases)
    {
      video.Set(GraphicsSettings::StereoMode, int(c.mode));
      g_video_settings.post_processing_shader = c.shader;
      g_video_settings.resampling_method = resampling;
      EXPECT_TRUE(ComesToShow(
          *video.window, output_frame,
          [&](const Picture& picture)
          {
            const Colour first = picture.At(c.first.x, c.first.y);
            const Colour second = picture.At(c.second.x, c.second.y);
            return testing::AssertionResult(first == c.at_first && second == c.at_second)
                   << first << " and " << second;
          }))
          << "mode " << int(c.mode) << ", resampling " << resampling;
    }
  }
}

TEST_P(InTheWindow, AUserShaderGetsItsSavedOptions)
{
  // Some editors begin a file with a byte-order mark.
  video.user_directory.Write("Shaders/tint.h",
                             "\xEF\xBB\xBF"
                             "float3 Tint() { return GetOption(TINT); }\n");
  // The options cover the three sections, one value and several, and one that the ini file leaves
  // out. In tint.h above, the mark needs a literal of its own: a hex escape takes in every hex
  // digit after it, and the f of float3 is one.
  video.user_directory.Write("Shaders/options.glsl",
                             "\xEF\xBB\xBF"
                             R"(/*
[configuration]
[OptionRangeFloat]
OptionName = TINT
DefaultValue = 0, 0, 0
[OptionBool]
OptionName = ON
DefaultValue = false
[OptionRangeInteger]
OptionName = ADDED
DefaultValue = 0, 0
[OptionRangeFloat]
OptionName = UNSAVED
DefaultValue = 0.5
[/configuration]
*/
#include "tint.h"
void main()
{
  if (OptionEnabled(ON))
    SetOutput(float4(Tint() * UNSAVED + float3(float2(ADDED), 0.0) / 255.0, 1.0));
  else
    SetOutput(Sample());
})");
  // The section is named after the shader with "-options" added. ON is false by default, so the
  // tinted branch runs only if saved values arrive.
  video.user_directory.Write("Config/PostProcessing.ini",
                             "[options-options]\nTINT = 0.4, 0.8, 1.6\nON = True\nADDED = 9, -2\n");
  video.user_directory.Write("Shaders/broken.glsl", "void main() { SetOutput(nonsense); }");

  g_video_settings.post_processing_shader = "options";
  ASSERT_TRUE(video.StartInWindow(GetParam(), 160, 120));
  Scene scene;
  EXPECT_TRUE(ComesToShow(
      *video.window, [&] { card.Output(scene); },
      [](const Picture& picture)
      {
        // Tint times 0.5 is 0.2, 0.4, 0.8, or 51, 102, 204. Adding 9 and -2 gives 60, 100, 204,
        // which also shows that 1.6 isn't clamped and that a negative integer survives.
        return testing::AssertionResult(picture.At(80, 100).DistanceTo({60, 100, 204}) <= 1)
               << picture.At(80, 100);
      }));

  g_video_settings.post_processing_shader = "broken";
  EXPECT_TRUE(ShowsCard(scene, {0, 0, 160, 120}));
  // Only the end is compared, as messages of the shader compiler may come before it.
  EXPECT_THAT(video.TakeAlerts(),
              testing::EndsWith("Failed to compile user post-processing shader broken\n"));
  video.TakeComplaints();
}

TEST_P(InTheWindow, AShaderThatCantBeLinkedLeavesTheBarePicture)
{
  video.user_directory.Write("Shaders/empty.glsl", "");
  // GLSL names are case-sensitive, so this one has no entry point.
  video.user_directory.Write("Shaders/without_main.glsl", "float4 Main() { return Sample(); }");
  video.user_directory.Write("Shaders/no_such_set.glsl", R"(
layout(set = 3, binding = 0) uniform sampler2D picture;
void main() { SetOutput(texture(picture, float2(0.0))); })");
  // Set before the start, this shader fails while the video core comes up; the others fail while
  // it runs.
  g_video_settings.post_processing_shader = "empty";
  ASSERT_TRUE(video.StartInWindow(GetParam(), 160, 120));
  Scene scene;
  for (const char* const shader : {"empty", "without_main", "no_such_set"})
  {
    g_video_settings.post_processing_shader = shader;
    EXPECT_TRUE(ShowsCard(scene, {0, 0, 160, 120}));
    // Taking the alerts in each round shows that every shader raises its own and that none is left
    // over from the last.
    EXPECT_THAT(video.TakeAlerts(),
                testing::EndsWith(
                    fmt::format("Failed to compile user post-processing shader {}\n", shader)));
  }
  video.TakeComplaints();
}

TEST(AnyWindow, CanBeDestroyedAtAnyTime)
{
  for (const Renderer& renderer : {SOFTWARE, VULKAN, OPENGL})
  {
    SCOPED_TRACE(renderer);
    TestVideo video;
    Card card;
    ASSERT_TRUE(video.StartInWindow(renderer, 320, 240));
    Scene scene;
    card.Output(scene);
    // The description is kept because the window object is gone when the drawing on it is tried.
    const WindowSystemInfo gone = video.window->GetInfo();
    video.window.reset();
    DrawOnX11Window(gone);
    // The notification in each round makes the presenter deal with the lost surface again, and
    // still the user may be told only once.
    for (int frame = 0; frame < 3; ++frame)
    {
      card.Output(scene);
      g_presenter->NotifySurfaceResized();
    }
    EXPECT_EQ(std::ranges::count(video.TakeAlerts(), '\n'), 1);
    // Empties the log, so that the check below covers just the next three frames: without a new
    // notification they must pass in silence.
    video.TakeLog();
    for (int frame = 0; frame < 3; ++frame)
      card.Output(scene);
    EXPECT_EQ(video.TakeLog(), "");

    // The software renderer is left out of the replacement by a new window.
    if (renderer.backend_name != SOFTWARE.backend_name)
    {
      video.window = renderer.open_window(160, 120);
      g_presenter->NotifySurfaceReplaced(video.window->GetInfo().render_surface);
      EXPECT_TRUE(ComesToShow(
          *video.window, [&] { card.Output(scene); },
          [&](const Picture& picture) {
            return card.IsShown(picture, {0, 0, 160, 120});
          }));
      // The second window goes too, so that the stop below happens without a surface. It must
      // raise no alert.
      const WindowSystemInfo second = video.window->GetInfo();
      video.window.reset();
      DrawOnX11Window(second);
    }
    video.Stop();
    EXPECT_EQ(video.TakeAlerts(), "");
  }
}

/// What happens to a program that has not stopped the video core. Without its connection Xlib calls
/// `exit`, and holds a lock as it does so; or the program's handlers let it go on.
enum class End
{
  Exit,
  ExitAndStop,
  ConnectionCut,
  ConnectionCutAndStop,
  ConnectionCutUnderXcbAndStop,
};

/// Not 1, as a sanitizer's would be; only Xlib's own end is that too.
static int GetExitCode(End end)
{
  return end == End::ConnectionCut ? 1 : 3;
}

// Runs in the child process of a death test and doesn't return: each way through ends in an exit,
// either here or inside Xlib. The alarm would kill the child by a signal, which doesn't count as
// any exit code.
static void MeetEnd(const Renderer& renderer, End end)
{
  alarm(240);  // instead of hanging
  // Never destroyed, so that no destructor stops the video core behind the test's back. Only the
  // temporary folder must not stay, and the handler below destroys that one member.
  static auto& video = *new TestVideo;
  std::atexit([] { video.user_directory.~TemporaryFolder(); });
  // The layer's own end comes before that of the threads which use it.
  video.Set(GraphicsSettings::EnableValidationLayer, false);
  const bool stops = end == End::ConnectionCutAndStop || end == End::ConnectionCutUnderXcbAndStop;
  // This comes before the window opens, so that the handlers are there when the connection is cut.
  if (stops)
    OutliveX11Connection();
  // Handlers run in reverse order. This one runs before the folder is removed, but after those
  // registered while the video core starts.
  if (end == End::ExitAndStop)
    std::atexit(StopVideo);  // late, as a static object's would be
  // A code of its own, so that a failed start can't pass for one of the expected ends.
  if (!video.StartInWindow(renderer, 320, 240))
    std::exit(2);
  Scene scene;
  Card().Output(scene);
  // One frame has been put out by now, so the connection breaks under a renderer at work.
  if (end != End::Exit && end != End::ExitAndStop)
    video.window->CutConnection();
  if (end == End::ConnectionCutUnderXcbAndStop)
    video.window->SpeakXcb();
  // Where nothing outlives the connection, Xlib ends the program during these frames; in the other
  // cases they have to get through.
  for (int frame = 0; frame < 3; ++frame)
    Card().Output(scene);
  if (stops)
    StopVideo();
  std::exit(GetExitCode(end));
}

TEST(AnyWindow, AProgramEndsWithoutStop)
{
  // In this style the child starts the test program anew instead of going on from a fork, so it
  // inherits no threads or locks from earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const Renderer& renderer : {SOFTWARE, VULKAN, OPENGL})
  {
    for (const End end : {End::Exit, End::ExitAndStop, End::ConnectionCut,
                          End::ConnectionCutAndStop, End::ConnectionCutUnderXcbAndStop})
    {
      // Two things are asked for: the exit code that belongs to the end, and error output without
      // the given message.
      EXPECT_EXIT(MeetEnd(renderer, end), testing::ExitedWithCode(GetExitCode(end)),
                  testing::Not(testing::HasSubstr("Attempt to release")))
          << renderer << int(end);
    }
  }
}

TEST(SoftwareWindow, ShowsTheBareXFBOverTheWholeWindow)
{
  TestVideo video;
  ASSERT_TRUE(video.StartInWindow(SOFTWARE, 500, 200));
  EXPECT_FALSE(g_gfx->IsHeadless());
  Scene scene;
  const Card card;
  card.Output(scene);
  // Neither shape is 4:3, yet the card must fill the window without bars. The card is put out once
  // before the loop, and only the XFB in memory is shown again.
  for (const Rect& place : {Rect{0, 0, 500, 200}, {0, 0, 250, 420}})
  {
    video.window->Resize(place.right, place.bottom);
    g_presenter->NotifySurfaceResized();
    EXPECT_TRUE(ComesToShow(
        *video.window, [] { OutputXFB(); },
        [&](const Picture& picture) { return card.IsShown(picture, place); }));
  }
  EXPECT_TRUE(g_gfx->BindBackbuffer());
  // The height is that of the last resize, so the notification has reached the presenter.
  EXPECT_EQ(g_presenter->GetSurfaceHeight(), 420);
}

TEST(SoftwareWindow, IsRefusedWithoutAContext)
{
  TestVideo video;
  // Even the software renderer needs an OpenGL context to bring its picture to a window. If none
  // can be made, the start fails with this one alert and leaves no graphics object behind.
  EXPECT_FALSE(StartVideo(SOFTWARE.backend_name, {.type = WindowSystemType::Windows}));
  EXPECT_EQ(video.TakeAlerts(), "Failed to create OpenGL window\n");
  EXPECT_FALSE(g_gfx);
}
