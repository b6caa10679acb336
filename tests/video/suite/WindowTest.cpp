/*
 * Presents frames of a single colour to a real window and reads the window back to see whether
 * they arrived. One helper draws, presents and compares once, and a second wraps it in a retry.
 * The first test keeps one renderer running while its window is resized, vsync is switched on and
 * the window is replaced. The second starts renderers one after another in the same process.
 */
#include "Core/Config/GraphicsSettings.h"
#include "Eventually.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"
#include "video/suite/Canvas.h"

namespace
{
/// Presents a frame of one colour. Whether the window shows it from corner to corner by then.
testing::AssertionResult PresentAndLook(const TestWindow& window, Colour colour, bool draws_pixels)
{
  // ADD_FAILURE is recorded for good, so a missing back buffer fails the test even if a later try
  // succeeds.
  if (!g_gfx->BindBackbuffer(AbstractGfx::ToClearColor(colour.ToARGB())))
  {
    ADD_FAILURE() << "no back buffer";
    return testing::AssertionFailure();
  }
  {
    Canvas canvas(g_gfx->GetCurrentFramebuffer());
    canvas.Use({});
    canvas.Fill(g_gfx->GetCurrentFramebuffer()->GetRect(), colour);
    g_gfx->PresentBackbuffer();
  }
  const Picture picture = window.Read();
  const SurfaceInfo surface = g_gfx->GetSurfaceInfo();
  // Sizes must agree before colours count. The first and last pixels are opposite corners, so a
  // frame that covers only part of the window fails. Without draws_pixels the size alone decides.
  if (int(surface.width) == picture.width && int(surface.height) == picture.height &&
      (!draws_pixels || (picture.pixels.front() == colour && picture.pixels.back() == colour)))
  {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << picture.pixels.front() << " to " << picture.pixels.back();
}

testing::AssertionResult Shows(const TestWindow& window, Colour colour, bool draws_pixels = true)
{
  return Eventually([&] { return PresentAndLook(window, colour, draws_pixels); });
}
}  // namespace

TEST_P(EveryRenderer, PresentsThroughChangesOfTheWindow)
{
  video.Set(GraphicsSettings::BackendMultithreading, true);
  ASSERT_TRUE(video.StartInWindow(GetParam(), 101, 77));
  EXPECT_FALSE(g_gfx->IsHeadless());
  const auto shows = [&](Colour colour)
  { return Shows(*video.window, colour, GetParam().draws_pixels); };
  EXPECT_TRUE(shows({200, 100, 10}));
  EXPECT_TRUE(shows({20, 110, 210}));

  for (const auto& [width, height] : {std::pair{233, 150}, {64, 181}})
  {
    video.window->Resize(width, height);
    g_presenter->NotifySurfaceResized();
    // The colour comes from the size, 233, 150, 30 and then 64, 181, 30, so a frame left from an
    // earlier step cannot pass.
    EXPECT_TRUE(shows({u8(width), u8(height), 30}));
    EXPECT_EQ(g_presenter->GetSurfaceWidth(), width);
  }

  g_video_settings.vsync = true;
  VideoSettings::UpdateActive();
  video.system.GetVideoEvents().config_changed.Trigger(ConfigChange::VSync);
  EXPECT_TRUE(shows({90, 10, 160}));

  // The old window stays alive in old_window until the test ends, so it still exists while the
  // presenter moves to the new surface.
  const auto old_window = std::exchange(video.window, GetParam().open_window(120, 90));
  g_presenter->NotifySurfaceReplaced(video.window->GetInfo().render_surface);
  EXPECT_TRUE(shows({5, 250, 99}));
}

TEST(Renderers, FollowEachOtherInOneProcess)
{
  TestVideo video;
  u8 shade = 0;
  // OPENGL comes twice, so it also has to start again after VULKAN. The shades are 60, 120 and
  // 180; a fifth entry would wrap the u8 to 44.
  for (const Renderer& renderer : {OPENGL, VULKAN, OPENGL})
  {
    ASSERT_TRUE(video.StartInWindow(renderer, 64, 48)) << renderer;
    EXPECT_TRUE(Shows(*video.window, {shade += 60, 30, 200})) << renderer;
  }
}
