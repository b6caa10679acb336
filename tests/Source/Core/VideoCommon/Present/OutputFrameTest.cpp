/*
 * Hands XFB addresses and sizes to OutputFrame and observes what follows: the picture in a window,
 * the order of events, the presenter's texture, the reported changes and the configuration of the
 * EFB. Real renderers serve for the window, a recording backend for the rest. Changed settings are
 * taken over by the next OutputFrame, except those that wait for another Start; the last test
 * tells the two apart.
 */
#include "VideoCommon/Feed/OutputFrame.h"

#include "Core/Config/GraphicsSettings.h"
#include "Core/HW/Memmap.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"

TEST(OutputFrame, RunsOnEveryBackendInOneProcess)
{
  TestVideo video;
  Card card;
  // In the second round each backend starts after all the others have run in the process.
  for (int round = 0; round < 2; ++round)
  {
    ASSERT_TRUE(StartVideo("Null"));
    ASSERT_EQ(g_video_backend->GetName(), "Null");
    {
      // The scene ends with this block, before another backend starts.
      Scene scene;
      card.Output(scene);
      CopyEFB({.address = 0x1000, .format = EFBCopyFormat::RGB565});
      EXPECT_EQ(scene.DepthAt(Card::MEETING), 0u) << "it keeps no picture";
    }
    for (const Renderer& renderer : {SOFTWARE, VULKAN, OPENGL})
    {
      // The first colour moves to the end, so a picture left by the renderer before does not pass.
      std::rotate(card.colours.begin(), card.colours.begin() + 1, card.colours.end());
      ASSERT_TRUE(video.StartInWindow(renderer, 320, 240)) << renderer;
      Scene scene;
      card.Output(scene);
      EXPECT_TRUE(ComesToShow(
          *video.window, [] { OutputXFB(); },
          [&](const Picture& picture) {
            return card.IsShown(picture, {0, 0, 320, 240});
          }))
          << renderer;
    }
    ASSERT_TRUE(video.Start(VULKAN));
    Scene scene;
    card.Output(scene);
  }
}

TEST(OutputFrame, EndsAFrameAlsoWithoutAWindow)
{
  RecordingBackend backend;
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  VideoEvents& events = video.system.GetVideoEvents();
  std::vector<std::string> seen;
  const auto note = [&](const std::string& event)
  {
    // Both numbers are read at the moment of the event: the frame is counted before its end is
    // announced, and presented after that.
    seen.push_back(fmt::format("{}: frame {}, {} presented", event, g_presenter->GetFrameCount(),
                               backend.Count("PresentBackbuffer")));
  };
  // The handles are kept until the test ends. The hook for settings is there to show that it stays
  // silent when nothing has changed.
  const std::array hooks = {
      events.frame_flag_cleared.AddHook([&] { note("begin"); }),
      events.frame_end.AddHook([&] { note("end"); }),
      events.after_present.AddHook([&](const PresentInfo& info)
                                   { note(fmt::format("tick {}", info.emulated_ticks)); }),
      events.config_changed.AddHook([&](u32) { note("settings"); }),
  };
  OutputFrame(XFB_ADDRESS, 640, 1280, 480, 777);
  EXPECT_THAT(seen, testing::ElementsAre("begin: frame 0, 0 presented", "end: frame 1, 0 presented",
                                         "tick 777: frame 1, 1 presented"));
}

TEST(OutputFrame, KeepsTheLastPictureForWhatIsNoXFB)
{
  RecordingBackend backend;
  backend.surface = {640, 480, 1.0f, AbstractTextureFormat::RGBA8};
  TestVideo video;
  ASSERT_TRUE(video.Start(backend));
  constexpr u32 RAM_END = 0x01800000;
  // No picture has come before this one, so there is none to keep.
  OutputFrame(0x05000000, 64, 128, 32);
  EXPECT_EQ(g_presenter->GetXFBTexture(), nullptr);

  struct
  {
    // An XFB takes stride * (height - 1) + width * 2 bytes. For 42 rows at stride 64 that is 2752,
    // but 2688 are left. With stride 0 the same row is read each time, so 128 bytes do for 40
    // rows. Twice 0x80000000, as stride or as width, is 0 in 32 bits and must not pass for small.
    // A width of 63 is refused, as YUYV stores pixels in pairs.
    u32 address, width, stride, height;
    bool is_shown;
  } const cases[] = {
      {RAM_END - 128 * 32, 64, 128, 32, true},
      {RAM_END - 128, 64, 0, 40, true},
      {RAM_END - 64, 64, 0, 41, false},
      {RAM_END - 64 * 42, 64, 64, 42, false},  // the last row is longer than the stride
      {0x05000000, 64, 128, 43, false},
      {XFB_ADDRESS, 64, 0x80000000, 3, false},
      {XFB_ADDRESS, 63, 128, 44, false},
      {XFB_ADDRESS, 0, 128, 45, false},
      {XFB_ADDRESS, 64, 128, 0, false},
      {XFB_ADDRESS, 64, 0, 0xFFFFFFFF, false},
      {XFB_ADDRESS, 0x80000000, 0, 46, false},
  };
  u32 height = 0;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.height);
    video.TakeLog();
    OutputFrame(c.address, c.width, c.stride, c.height);
    height = c.is_shown ? c.height : height;
    // The cases differ in height, which tells whose picture this is: from the second case on it
    // stays 40.
    EXPECT_EQ(g_presenter->GetXFBTexture()->GetHeight(), height);
    // A refused frame logs one line, a shown one none.
    EXPECT_EQ(std::ranges::count(video.TakeLog(), '\n'), !c.is_shown);
  }
}

TEST(OutputFrame, AppliesChangedSettings)
{
  using namespace ConfigChange;
  struct
  {
    void (*change)();
    u32 bits;
  } const cases[] = {
      {[] { TestVideo::Set(GraphicsSettings::DisableFog, true); }, ShaderSettings},
      {[] { TestVideo::Set(GraphicsSettings::StereoMode, 3); }, Stereo | PostProcessing},
      {[] { TestVideo::Set(GraphicsSettings::MaxAnisotropy, 2); }, Anisotropy},
      {[] { TestVideo::Set(GraphicsSettings::ForceTextureFiltering, 1); }, TextureFiltering},
      {[] { TestVideo::Set(GraphicsSettings::AspectRatio, 1); }, Aspect},
      {[] { TestVideo::Set(GraphicsSettings::HDROutput, true); }, HDR},
      {[] { g_video_settings.vsync = true; }, VSync},
      {[] { g_video_settings.post_processing_shader = "sepia"; }, PostProcessing},
      {[] {}, 0},
  };
  // Headless, so that there is no post-processor to tell.
  RecordingBackend backend;
  backend.capabilities.supports_geometry_shaders = true;
  TestVideo video;
  // Stereo is on from the start, so the case above goes from one mode to another and needs no new
  // start.
  video.Set(GraphicsSettings::StereoMode, 1);
  ASSERT_TRUE(video.Start(backend));
  u32 bits;
  const auto hook = video.system.GetVideoEvents().config_changed.AddHook([&](u32 b) { bits = b; });
  for (const auto& c : cases)
  {
    // The last case changes nothing and may not call the hook, so the zero has to come from here.
    // Changes add up over the cases, but a frame reports just what is new since the one before.
    bits = 0;
    c.change();
    OutputXFB();
    EXPECT_EQ(bits, c.bits);
  }
}

TEST(OutputFrame, LeavesToTheNextStartWhatShadersAreMadeFor)
{
  RecordingBackend backend;
  backend.capabilities.supports_geometry_shaders = true;
  TestVideo video;
  video.Set(GraphicsSettings::VertexRounding, false);
  ASSERT_TRUE(video.Start(backend));

  video.Set(GraphicsSettings::MSAA, 4);
  video.Set(GraphicsSettings::StereoMode, 1);
  video.Set(GraphicsSettings::EnablePixelLighting, true);
  video.Set(GraphicsSettings::InternalResolution, 2);
  OutputXFB();
  EXPECT_FALSE(g_active_video_settings.per_pixel_lighting);
  // The doubled resolution is there at once, 640 * 2 by 528 * 2, while layers and samples are
  // still 1.
  EXPECT_EQ(g_framebuffer_manager->GetEFBColorTexture()->GetConfig(),
            (TextureConfig{1280, 1056, 1, 1, 1, AbstractTextureFormat::RGBA8, 1}));

  ASSERT_TRUE(video.Start(backend));
  EXPECT_TRUE(g_active_video_settings.per_pixel_lighting);
  // Now with two layers for stereo and four samples.
  EXPECT_EQ(g_framebuffer_manager->GetEFBColorTexture()->GetConfig(),
            (TextureConfig{1280, 1056, 1, 2, 4, AbstractTextureFormat::RGBA8, 1}));
}
