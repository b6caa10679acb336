/*
 * Runs both Direct3D renderers in a small window and checks the swap chain that each makes, keeps
 * or gives up. The tests steer the system through the layer's settings and through calls that it
 * is told to fail, then present frames and look at what arrived. Show is the hub: it clears,
 * presents, reads the frame back and checks that the frame, g_gfx and g_presenter agree on size
 * and format, so that a test adds only what is special to it. Since these are globals that a start
 * sets up, Start comes first in each test.
 */
#include <algorithm>
#include <optional>

#include <gmock/gmock.h>

#include "Core/Config/GraphicsSettings.h"
#include "VideoBackends/D3DCommon/Platform/DXGI.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"
#include "video/direct3d/Layer.h"

namespace
{
using namespace Direct3DLayer;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

class DXGISwapChain : public testing::TestWithParam<Renderer>
{
protected:
  bool Start() { return video.StartInWindow(GetParam(), 40, 30); }

  /// Presents a frame that is only cleared. Nothing when there is no back buffer.
  std::optional<Presented> Show()
  {
    // Every frame differs from the one before.
    m_red = !m_red;
    g_gfx->BeginUtilityDrawing();
    // The first frame is red and the next green, so a stale picture can't pass for a new one.
    const bool bound = g_gfx->BindBackbuffer({float(m_red), float(!m_red), 0, 1});
    g_gfx->PresentBackbuffer();
    g_gfx->EndUtilityDrawing();
    // Judged only now, so that the utility drawing is ended even when there was nothing to bind.
    if (!bound)
      return std::nullopt;

    Presented shown = GetPresented(static_cast<HWND>(video.window->GetInfo().render_surface));
    ExpectClearColour(shown);
    const SurfaceInfo surface = g_gfx->GetSurfaceInfo();
    EXPECT_EQ(g_presenter->GetSurfaceFormat(), surface.format);
    EXPECT_EQ(std::pair(surface.width, surface.height), std::pair(shown.width, shown.height));
    EXPECT_EQ(surface.format,
              IsHDR(shown) ? AbstractTextureFormat::RGBA16F : AbstractTextureFormat::RGB10_A2);
    EXPECT_EQ(shown.color_space, IsHDR(shown) ? DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709
                                              : DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709);
    return shown;
  }

  // Goes by the format of the frame and not by the setting, so it also tells when the swap chain
  // has fallen back to SDR.
  static bool IsHDR(const Presented& shown)
  {
    return shown.format == DXGI_FORMAT_R16G16B16A16_FLOAT;
  }

  void Resize(int width, int height)
  {
    video.window->Resize(width, height);
    g_presenter->NotifySurfaceResized();
  }

  /// The old one is returned, since it must outlive the change.
  std::unique_ptr<TestWindow> ReplaceWindow(int width, int height)
  {
    // The exchange comes first, so that the presenter is given the handle of the new window. A
    // caller has to keep the result in a variable, or the old window closes at the end of the
    // statement.
    auto old = std::exchange(video.window, GetParam().open_window(width, height));
    g_presenter->NotifySurfaceReplaced(video.window->GetInfo().render_surface);
    return old;
  }

  // Tests write g_video_settings first and then call this. The settings are made active before the
  // event, so that its listeners find the new values.
  void Activate(u32 changed_bits)
  {
    VideoSettings::UpdateActive();
    video.system.GetVideoEvents().config_changed.Trigger(changed_bits);
  }

  TestVideo video;

private:
  void ExpectClearColour(const Presented& shown) const
  {
    // In half floats 1.0 is 0x3C00, with red in the lowest 16 bits and alpha in the highest: a red
    // frame is 0x3C00000000003C00. With 10 bits a colour and 2 for alpha, red gives 0xC00003FF and
    // green 0xC00FFC00.
    const u64 expected = IsHDR(shown) ? 0x3C00'0000'0000'0000 | u64(0x3C00) << (m_red ? 0 : 16)
                                      : 0xC000'0000 | 0x3FF << (m_red ? 0 : 10);
    const std::size_t size = IsHDR(shown) ? 8 : 4;
    // The rows have no padding, and a stereo frame gives the bytes of one layer only. A wrong size
    // ends this helper before the read below can miss the data.
    ASSERT_EQ(shown.bytes.size(), size * shown.width * shown.height);
    // Must start as zero, since an SDR pixel fills only the lower 4 of the 8 bytes.
    u64 last = 0;
    std::memcpy(&last, &shown.bytes[shown.bytes.size() - size], size);
    EXPECT_EQ(last, expected);
  }

  bool m_red = false;
};

INSTANTIATE_TEST_SUITE_P(, DXGISwapChain, testing::Values(DIRECT3D_11, DIRECT3D_12),
                         testing::PrintToStringParamName());

// Each row makes one call fail from its first use on, `times` times, and tells what is left. A
// single failure of CreateSwapChainForHwnd is made good by a second try; after two, the legacy
// CreateSwapChain steps in, without tearing or HDR.
TEST_P(DXGISwapChain, IsTheBestThatTheSystemMakes)
{
  const struct
  {
    const char* fails;
    u32 times;
    bool legacy, tears, hdr;
  } cases[] = {
      {"nothing", 0, false, true, true},
      {"CreateSwapChainForHwnd", 1, false, true, true},
      {"CreateSwapChainForHwnd", 2, true, false, false},
      {"QueryInterface IDXGIFactory2", ALWAYS, true, false, false},
      {"QueryInterface IDXGIFactory5", ALWAYS, false, false, true},
      {"MakeWindowAssociation", 1, false, true, true},
      {"QueryInterface IDXGISwapChain4", ALWAYS, false, true, false},
      {"CheckColorSpaceSupport", 1, false, true, false},
      {"ResizeBuffers", 1, false, true, false},
      {"SetColorSpace1", 1, false, true, false},
  };
  video.Set(GraphicsSettings::HDROutput, true);
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.fails);
    video.Stop();
    Reset();
    // Set before the start, because the swap chain is made during it.
    Fail(c.fails, 1, c.times);
    ASSERT_TRUE(Start());
    // Whole names are compared, so CreateSwapChainForHwnd doesn't count here.
    EXPECT_EQ(std::ranges::count(TakeCalls(), "CreateSwapChain"), c.legacy);

    // More frames than buffers.
    for (int frame = 0; frame < 4; frame++)
    {
      const Presented shown = Show().value();
      EXPECT_EQ(shown.flags, c.tears ? DXGI_PRESENT_ALLOW_TEARING : 0);
      EXPECT_EQ(IsHDR(shown), c.hdr);
    }
  }
}

TEST_P(DXGISwapChain, AsksNoMoreThanTheDisplayHas)
{
  GetSettings().has_tearing = GetSettings().has_hdr = false;
  video.Set(GraphicsSettings::HDROutput, true);
  ASSERT_TRUE(Start());
  const Presented shown = Show().value();
  EXPECT_EQ(shown.flags, 0u);
  EXPECT_FALSE(IsHDR(shown));
}

TEST_P(DXGISwapChain, FollowsTheSettings)
{
  ASSERT_TRUE(Start());
  EXPECT_EQ(Show().value().sync_interval, 0u);

  g_video_settings.vsync = true;
  Activate(ConfigChange::VSync);
  const Presented in_step = Show().value();
  EXPECT_EQ(std::pair(in_step.sync_interval, in_step.flags), std::pair(1u, 0u));

  g_video_settings.hdr_output = true;
  Activate(ConfigChange::HDR);
  EXPECT_TRUE(IsHDR(Show().value()));
  // Empties the list, so that the check below sees only the calls of the second, needless change.
  TakeCalls();
  Activate(ConfigChange::HDR);
  EXPECT_THAT(TakeCalls(), Not(Contains("CreateSwapChainForHwnd")));

  // Both modes last through a resize and go along to a new window.
  g_video_settings.stereo_mode = StereoMode::QuadBuffer;
  Activate(ConfigChange::Stereo);
  Resize(17, 23);
  EXPECT_EQ(Show().value().height, 23u);
  const auto old_window = ReplaceWindow(9, 5);
  const Presented both = Show().value();
  EXPECT_TRUE(IsHDR(both));
  EXPECT_EQ(both.layers, 2u);
  EXPECT_EQ(g_presenter->GetSurfaceWidth(), 9);

  // Where the new window has no HDR.
  GetSettings().has_hdr = false;
  const auto second_window = ReplaceWindow(9, 5);
  EXPECT_FALSE(IsHDR(Show().value()));
  GetSettings().has_hdr = true;
  // The setting is still on, but the swap chain is SDR by now, so this time the same event has to
  // change it.
  Activate(ConfigChange::HDR);
  EXPECT_TRUE(IsHDR(Show().value()));

  // A switch that fails falls back on neither.
  Fail("GetBuffer");
  g_video_settings.hdr_output = false;
  Activate(ConfigChange::HDR);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Failed to switch swap chain SDR/HDR mode"));
  EXPECT_EQ(Show().value().layers, 1u);
}

TEST_P(DXGISwapChain, GainsAndLosesFullscreen)
{
  ASSERT_TRUE(Start());
  // The presenter isn't told of the new size, so the renderer has to notice it. The second frame
  // must not resize again, or it would do so forever.
  const auto show_after_change = [&](int width)
  {
    video.window->Resize(width, 30);
    const Presented shown = Show().value();
    EXPECT_EQ(g_presenter->GetSurfaceWidth(), width);
    TakeCalls();
    Show();
    EXPECT_THAT(TakeCalls(), Not(Contains("ResizeBuffers")));
    return shown;
  };

  // Only Direct3D 11 switches by itself; both follow a switch.
  const bool switches = GetParam().backend_name == std::string_view("D3D");
  g_gfx->SetFullscreen(true);
  // Reads whether the renderer has switched, and puts both into fullscreen for the steps that
  // follow.
  EXPECT_EQ(std::exchange(GetSettings().fullscreen, true), switches);
  // DXGI doesn't allow the tearing flag in exclusive fullscreen.
  EXPECT_EQ(show_after_change(64).flags, 0u);
  EXPECT_EQ(g_gfx->IsFullscreen(), switches);

  GetSettings().fullscreen = false;
  EXPECT_EQ(show_after_change(48).flags, DXGI_PRESENT_ALLOW_TEARING);
  EXPECT_FALSE(g_gfx->IsFullscreen());

  // The layer complains of a swap chain that is released in fullscreen.
  GetSettings().fullscreen = true;
  const auto old_window = ReplaceWindow(8, 8);
  EXPECT_TRUE(Show());
  // Stays set, so that the shutdown also has to release a swap chain in fullscreen.
  GetSettings().fullscreen = true;
}

TEST_P(DXGISwapChain, ThatHasFailedRestsUntilTheWindowChanges)
{
  ASSERT_TRUE(Start());
  std::vector<std::unique_ptr<TestWindow>> old_windows;
  // In the first row cause and cure both ask for 20 x 20, so being notified has to be enough for a
  // new try.
  const auto resize = [&] { Resize(20 + int(old_windows.size()), 20); };
  const auto replace = [&] { old_windows.push_back(ReplaceWindow(12, 12)); };
  const auto switch_mode = [&]
  {
    g_video_settings.stereo_mode = StereoMode::QuadBuffer;
    Activate(ConfigChange::Stereo);
  };
  const struct
  {
    // Creation has two ways, so both must fail for there to be no swap chain.
    std::vector<const char*> failing;
    std::function<void()> cause, cure;
    const char* alert;
  } cases[] = {
      {{"GetBuffer"}, resize, resize, "Failed to get swap chain buffer"},
      {{"GetBuffer"}, replace, replace, "Failed to create swap chain buffers"},
      {{"CreateSwapChainForHwnd", "CreateSwapChain"},
       replace,
       resize,
       "Failed to create swap chain: "},
      {{"CreateSwapChainForHwnd", "CreateSwapChain"},
       switch_mode,
       replace,
       "Failed to switch swap chain stereo mode"},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.alert);
    for (const char* call : c.failing)
      Fail(call, 1, ALWAYS);
    c.cause();
    EXPECT_FALSE(Show());
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(c.alert));

    StopFailing();
    g_gfx->SetFullscreen(false);
    EXPECT_FALSE(g_gfx->IsFullscreen());
    // Nothing fails any more, yet there is no new try until the window changes.
    EXPECT_FALSE(Show());
    c.cure();
    EXPECT_TRUE(Show());
  }
}

TEST_P(DXGISwapChain, KeepsItsBuffersWhenAResizeOrAPresentFails)
{
  ASSERT_TRUE(Start());
  Fail("ResizeBuffers");
  Resize(50, 50);
  EXPECT_EQ(Show().value().width, 40u);
  EXPECT_THAT(video.TakeLog(), HasSubstr("ResizeBuffers() failed: "));

  Fail("Present");
  // Done by hand, as Show would read back a frame that never arrived.
  EXPECT_TRUE(g_gfx->BindBackbuffer());
  g_gfx->PresentBackbuffer();
  EXPECT_THAT(video.TakeLog(), HasSubstr("Swap chain present failed: "));
  EXPECT_TRUE(Show());
}

TEST_P(DXGISwapChain, IsAbsentWithoutAWindow)
{
  ASSERT_TRUE(video.Start(GetParam()));
  EXPECT_TRUE(g_gfx->IsHeadless());
  EXPECT_EQ(g_gfx->GetSurfaceInfo().format, AbstractTextureFormat::Undefined);
  // Show returns before it touches the window, which doesn't exist here.
  EXPECT_FALSE(Show());
}
}  // namespace
