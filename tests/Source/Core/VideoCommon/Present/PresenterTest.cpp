/*
 * Follows a frame through the presenter without a GPU: where the picture goes in the window, which
 * part of the XFB is read, what internal scale results, and when the frame is shown. The fixture
 * starts the video core on a recording backend with a surface of a chosen size, outputs an XFB,
 * then inspects the recorded draws and calls and the state of the globals. Capabilities and the
 * surface have to be set before the start; most settings are given before the frame that should
 * use them.
 */
#include "VideoCommon/Present/Presenter.h"

#include <cstring>

#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "Core/HW/VideoInterface.h"
#include "InputCommon/InputDeviceRegistry.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Present/PostProcessingShaderText.h"
#include "VideoCommon/Present/PresentInfo.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace
{
class Presenter : public testing::Test
{
protected:
  // May be called repeatedly in one test, each time for another window.
  void Start(u32 width, u32 height)
  {
    backend.capabilities.supports_geometry_shaders = true;
    backend.surface = {width, height, 1.0f, AbstractTextureFormat::RGBA8};
    ASSERT_TRUE(video.Start(backend));
  }

  /// The draws of a frame that read the XFB.
  std::vector<RecordingBackend::Draw> DrawFrame()
  {
    backend.Forget();
    OutputXFB();
    // Post-processing draws are told from others, such as those of an overlay, by the size of
    // their uniforms alone. Uniforms of equal size elsewhere would slip through.
    std::erase_if(backend.draws, [](const RecordingBackend::Draw& draw)
                  { return draw.utility_uniforms.size() != sizeof(PostProcessingUniforms); });
    return backend.draws;
  }

  static PostProcessingUniforms UniformsOf(const RecordingBackend::Draw& draw)
  {
    PostProcessingUniforms uniforms;
    // The uniforms are recorded as raw bytes, so they are copied out rather than cast. The draw
    // must hold at least this many, which the filter in DrawFrame makes sure of.
    std::memcpy(&uniforms, draw.utility_uniforms.data(), sizeof(uniforms));
    return uniforms;
  }

  /// 737 of 858 pixels and 480 of 525 lines, which makes 1.4.
  void SetWideVideoSignal(bool wide)
  {
    // The register fields give the numbers above: 2 x 429 = 858 and 429 + 408 - 100 = 737 pixels,
    // 2 x 240 = 480 and 3 x 6 + 480 + 24 + 3 = 525 lines. Without the wide signal only the
    // vertical timing is cleared, and the automatic shape is then 4:3, as the 20000 x 15000 case
    // shows.
    HW::VideoInterfaceUnit& unit = video.system.GetVideoInterface();
    unit.m_vertical_timing = wide ? 240 << 4 | 6 : 0;
    unit.m_vertical_timing_field = 3 << 16 | 24;
    unit.m_horizontal_timing_0 = 429;
    unit.m_horizontal_timing_1 = 408 << 17 | 100 << 7;
  }

  RecordingBackend backend;
  TestVideo video;
};
}  // namespace

TEST_F(Presenter, PlacesThePicture)
{
  using enum AspectMode;
  struct
  {
    u32 width, height;
    AspectMode mode;
    // The rectangle is centred and may reach beyond the window: an XFB of 640 x 528 in 600 x 400
    // starts at -20, -64.
    Rect rect;
    // The smallest whole factor by which the shown part of the XFB covers the rectangle both ways,
    // from 1 to 12. A square of 600 needs 600 / 528, so 2; 20000 / 640 is 31.25 and is held at 12.
    u32 scale;
    // The picture grows until it covers the 4:3 area. In 1280 x 1024 that area is 1280 x 960, and
    // a shape of 1.4 at 960 lines is 1344 wide, which hangs over by 32 on each side.
    bool crop_wide_signal = false;
    // Sizes below 1 count as 1, so 0 and -5 make a square. Cropping 320 of 640 columns halves the
    // shape from 4:3 to 2:3, which is 400 x 600.
    int custom_width = 1, custom_height = 1, crop_left = 0;
    bool widescreen_game = false;
  } const cases[] = {
      {1920, 1080, ForceStandard, {240, 0, 1680, 1080}, 3},
      {1000, 700, ForceStandard, {34, 0, 967, 700}, 2},
      {800, 600, ForceWide, {0, 75, 800, 525}, 2},
      {1280, 1024, Auto, {-32, 32, 1312, 992}, 3, true},
      {500, 900, Stretch, {0, 0, 500, 900}, 2},
      {600, 400, XFBSize, {-20, -64, 620, 464}, 1},
      {900, 900, CustomRelative, {0, 225, 900, 675}, 2, false, 2, 1},
      {900, 600, CustomAbsolute, {150, 0, 750, 600}, 2, false, 0, -5},
      {900, 528, CustomAbsolute, {130, 0, 770, 528}, 1, false, 641, 528},  // snaps to the XFB
      {900, 600, ForceStandard, {250, 0, 650, 600}, 2, false, 1, 1, 320},
      {900, 600, ForceStandard, {}, 1, false, 1, 1, 700},  // nothing is left
      {1600, 1200, Auto, {0, 150, 1600, 1050}, 3, false, 1, 1, 0, true},
      {20000, 15000, Auto, {0, 0, 20000, 15000}, 12},
      {0, 0, Stretch, {}, 1},
      {640, 0, Auto, {}, 1},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << ", mode " << int(c.mode));
    video.Set(GraphicsSettings::AspectRatio, int(c.mode));
    video.Set(GraphicsSettings::SuggestedAspectRatio, c.widescreen_game);
    SetWideVideoSignal(g_video_settings.crop = c.crop_wide_signal);
    g_video_settings.custom_aspect_width = c.custom_width;
    g_video_settings.custom_aspect_height = c.custom_height;
    g_video_settings.custom_crop = c.crop_left != 0;
    g_video_settings.custom_crop_left = c.crop_left;
    Start(c.width, c.height);
    // The comparison with a bool asks for exactly one draw, or for none if the rectangle is empty.
    EXPECT_EQ(DrawFrame().size(), c.rect != Rect{});
    const Rect rect = g_presenter->GetDrawRect();
    EXPECT_THAT((std::array{rect.left, rect.top, rect.right, rect.bottom}),
                ElementsAre(c.rect.left, c.rect.top, c.rect.right, c.rect.bottom));
    EXPECT_EQ(g_presenter->ComputeAutoScale(), c.scale);
    // An empty rectangle has no shape to derive a factor from, so the pointer must keep the
    // neutral 1.
    if (c.rect == Rect{})
    {
      EXPECT_EQ(InputCommon::g_input_devices.GetAspectRatioAdjustment(), 1);
    }
  }
}

TEST_F(Presenter, TrimsTheSourceOfWhatLiesOutsideTheWindow)
{
  SetWideVideoSignal(g_video_settings.crop = true);
  Start(1280, 1024);
  const auto draws = DrawFrame();
  ASSERT_EQ(draws.size(), 1u);
  // The texels are rounded outwards: 15.24 becomes 15 on the left and 624.76 becomes 625 on the
  // right. The last two values are a size and not a corner, hence 625 - 15 = 610.
  EXPECT_EQ(draws[0].scissor, (Rect{0, 32, 1280, 992}));
  // 32 x 640 / 1344 texels on each side.
  EXPECT_THAT(UniformsOf(draws[0]).src_rect, ElementsAre(15 / 640.0f, 0, 610 / 640.0f, 1));
  SetWideVideoSignal(false);
}

TEST_F(Presenter, CropsEmulatedPixelsAtTheScaleOfTheXFB)
{
  video.Set(GraphicsSettings::InternalResolution, 3);
  g_video_settings.custom_crop = true;
  g_video_settings.custom_crop_left = 10;
  g_video_settings.custom_crop_bottom = 28;
  Start(640, 480);
  OutputXFB();
  // This XFB was decoded from memory and has the scale 1 despite the setting, so the bottom is 528
  // - 28 = 500.
  EXPECT_EQ(g_presenter->GetCroppedXFBRect(), (Rect{10, 0, 640, 500}));
  Scene scene;
  Card().Output(scene);
  // A copy of the rendered EFB has the scale 3, and the crop grows with it: 3 x 10 = 30 and 3 x
  // 500 = 1500.
  EXPECT_EQ(g_presenter->GetCroppedXFBRect(), (Rect{30, 0, 1920, 1500}));
}

TEST_F(Presenter, TellsTheGameAndThePointerOfTheShape)
{
  video.Set(GraphicsSettings::WidescreenHack, true);
  video.Set(GraphicsSettings::AspectRatio, int(AspectMode::ForceWide));
  Start(800, 600);
  OutputXFB();
  // The game draws for 4:3 and is shown at 16:9, and 4/3 divided by 16/9 is 0.75.
  EXPECT_FLOAT_EQ(g_active_video_settings.widescreen_hack_x_factor, 0.75f);
  EXPECT_EQ(g_active_video_settings.widescreen_hack_y_factor, 1);
  // Here it is the shape of the picture over that of the window, 16/9 over 4/3.
  EXPECT_FLOAT_EQ(InputCommon::g_input_devices.GetAspectRatioAdjustment(), 4 / 3.0f);
  video.Stop();
  EXPECT_EQ(InputCommon::g_input_devices.GetAspectRatioAdjustment(), 1);
}

TEST_F(Presenter, AutomaticScaleFollowsWindowAndPicture)
{
  video.Set(GraphicsSettings::InternalResolution, 0);
  Start(1920, 1080);
  // The scale must be known before the EFB is made, or the texture would be created twice.
  EXPECT_EQ(backend.Count("CreateTexture EFB color texture"), 1u);
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 2);  // for the largest XFB, 720 x 576
  OutputXFB();
  // With a real XFB of 640 columns, the 1440 pixels of the picture need 2.25, rounded up.
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 3);

  backend.Forget();
  // The first size still needs 3. An empty window would give 1, as PlacesThePicture shows, but
  // must not cost the EFB its textures while there is nothing to see.
  for (const auto& [width, height] : {std::pair{1900, 1070}, {0, 0}, {1920, 1080}})
  {
    g_presenter->SetBackbufferSize(width, height);
    OutputXFB();
  }
  EXPECT_EQ(backend.Count("CreateTexture EFB"), 0u);
  // Not before the frame ends, whose picture the EFB holds.
  g_presenter->SetBackbufferSize(640, 480);
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 3);
  OutputXFB();
  EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), 1);

  Start(0, 0);
  EXPECT_EQ(g_framebuffer_manager->GetEFBWidth(), 640u);
}

TEST_F(Presenter, DrawsEachEye)
{
  using Eye = std::pair<Rect, int>;
  struct
  {
    StereoMode mode;
    bool explicit_quad_buffering;
    // In 1000 x 600 the whole picture is 800 x 600. Side by side, each eye is squeezed to 400 and
    // centred in its half of 500, hence 50 to 450 and 550 to 950.
    std::vector<Eye> eyes;
  } const cases[] = {
      {StereoMode::SideBySide, false, {{{50, 0, 450, 600}, 0}, {{550, 0, 950, 600}, 1}}},
      {StereoMode::TopAndBottom, false, {{{100, 0, 900, 300}, 0}, {{100, 300, 900, 600}, 1}}},
      {StereoMode::QuadBuffer, true, {{{100, 0, 900, 600}, 0}, {{100, 0, 900, 600}, 1}}},
      {StereoMode::QuadBuffer, false, {{{100, 0, 900, 600}, 0}}},
  };
  for (const auto& c : cases)
  {
    video.Set(GraphicsSettings::StereoMode, int(c.mode));
    backend.capabilities.explicit_quad_buffering = c.explicit_quad_buffering;
    Start(1000, 600);
    std::vector<Eye> eyes;
    for (const auto& draw : DrawFrame())
    {
      eyes.emplace_back(draw.scissor, UniformsOf(draw).src_layer);
      // One draw can reach both layers only through a geometry shader; where each eye has a draw
      // of its own, none may be bound.
      EXPECT_EQ(draw.pipeline->GetConfig().geometry_shader != nullptr, c.eyes.size() == 1);
    }
    EXPECT_EQ(eyes, c.eyes) << int(c.mode);
    if (c.explicit_quad_buffering)
    {
      // The main buffer must be selected again at the end, or later draws would go to the right
      // eye only.
      EXPECT_THAT(backend.Calls("Select"),
                  ElementsAre("SelectLeftBuffer", "SelectRightBuffer", "SelectMainBuffer"));
    }
  }
}

TEST_F(Presenter, PresentsAlsoWithoutABackbuffer)
{
  Start(640, 480);
  backend.failing_call = "BindBackbuffer";
  EXPECT_THAT(DrawFrame(), testing::IsEmpty());
  // The frame is still handed over although nothing could be drawn, and the EFB is bound again for
  // the game's next draws.
  EXPECT_EQ(backend.Count("PresentBackbuffer"), 1u);
  EXPECT_EQ(g_gfx->GetCurrentFramebuffer(), g_framebuffer_manager->GetEFBFramebuffer());
}

TEST_F(Presenter, ReadsTheSurfaceFormatAnew)
{
  Start(640, 480);
  backend.surface.format = AbstractTextureFormat::RGBA16F;
  video.Set(GraphicsSettings::HDROutput, true);
  OutputXFB();
  EXPECT_EQ(g_presenter->GetSurfaceFormat(), AbstractTextureFormat::RGBA16F);

  // A new window may lack it, and the overlay is drawn with one pipeline for each format.
  backend.surface.format = AbstractTextureFormat::RGBA8;
  backend.Forget();
  g_presenter->SetBackbufferSize(640, 480);
  // The size is the same as before, so the new format must be noticed without a change of size.
  EXPECT_EQ(backend.Count("CreatePipeline"), 1u);
}

TEST_F(Presenter, WaitsForTheDueTime)
{
  Start(640, 480);
  OutputXFB();
  // Gives the time shown minus the time due: negative means early, and zero or more means that the
  // presenter has waited.
  const auto lateness = [](std::chrono::milliseconds due_in)
  {
    PresentInfo info{.due_time = std::chrono::steady_clock::now() + due_in};
    g_presenter->Present(&info);
    EXPECT_EQ(info.timing_kind, PresentInfo::TimingKind::BeforePresenting);
    return info.shown_time - info.due_time;
  };
  EXPECT_GE(lateness(50ms), 0ms);

  video.Set(MainSettings::RushFramePresentation, true);
  // When rushing, the frame doesn't wait for its time and is shown about 1000 s early.
  EXPECT_LT(lateness(1000s), -900s);

  // A frame that comes less early halves the lead, and an earlier one hardly lengthens it.
  video.Set(MainSettings::SmoothEarlyPresentation, true);
  EXPECT_LT(lateness(400s), -300s);
  // Each of these frames is due at once and halves the lead. After forty of them even 400 s are
  // down to less than a nanosecond.
  for (int frame = 0; frame < 40; ++frame)
    lateness(0s);
  // With the lead used up, the frame waits for nearly all of its 200 ms.
  EXPECT_GE(lateness(200ms), -3ms);
}
