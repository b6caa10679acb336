/*
 * Runs the on-screen display against a recording backend and checks the calls, draws and ImGui
 * windows that result. A test sets the configuration and the backend's capabilities, starts the
 * video, presents frames directly or through Settle, and then reads what was recorded. Setting
 * failing_call makes the named backend call fail, and Forget drops the record, so counts cover
 * only what comes after it. Settings needed during the start have to be made before it.
 */
#include <filesystem>
#include <thread>

#include <implot.h>

#include "Common/Files/UserPaths.h"
#include "Common/Time.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "OverlayRig.h"
#include "VideoCommon/Gfx/ConfigChange.h"
#include "VideoCommon/Overlay/CompileProgress.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/VideoEvents.h"
#include "VideoCommon/VideoSettings.h"

using testing::HasSubstr;
using testing::Not;

using OnScreenUITest = RecordedOverlay;

TEST_F(OnScreenUITest, AFailedStartSaysWhyAndLeavesNoContext)
{
  // The passthrough geometry shader is only wanted for this stereo mode on a backend with geometry
  // shaders. Without both lines the first case would have nothing to fail.
  backend.capabilities.supports_geometry_shaders = true;
  video.Set(GraphicsSettings::StereoMode, int(StereoMode::QuadBuffer));
  const struct
  {
    const char *call, *alert;
  } cases[] = {
      {"CreateShaderFromSource ImGui passthrough", "Failed to compile ImGui geometry shader"},
      {"CreateShaderFromSource ImGui vertex", "Failed to compile ImGui shaders"},
      {"CreateShaderFromSource ImGui pixel", "Failed to compile ImGui shaders"},
  };
  for (const auto& c : cases)
  {
    backend.failing_call = c.call;
    EXPECT_FALSE(video.Start(backend));
    const std::string alerts = video.TakeAlerts();
    EXPECT_THAT(alerts, HasSubstr(c.alert));
    EXPECT_THAT(alerts, Not(HasSubstr("Condition"))) << "an assertion";
    EXPECT_EQ(ImGui::GetCurrentContext(), nullptr);
  }
  backend.failing_call = "";
  EXPECT_TRUE(video.Start(backend));
}

TEST_F(OnScreenUITest, LeavesAWindowOfTheProgramAlone)
{
  ImGuiContext* const own = ImGui::CreateContext();
  ImPlotContext* const own_plots = ImPlot::CreateContext();
  ImGui::GetIO().DisplaySize = {100, 100};
  // With this flag ImGui makes font textures on demand, so NewFrame works here although no
  // renderer has built an atlas.
  ImGui::GetIO().BackendFlags |= ImGuiBackendFlags_RendererHasTextures;
  ImGui::NewFrame();
  // This frame stays open while the video starts, draws and stops. A context left switched by the
  // overlay would make the End and Render below act on the wrong one.
  ImGui::Begin("Its own");
  const auto expect_own = [&](const char* after)
  {
    EXPECT_EQ(ImGui::GetCurrentContext(), own) << after;
    EXPECT_EQ(ImPlot::GetCurrentContext(), own_plots) << after;
  };

  ASSERT_TRUE(video.TestVideo::Start(backend));
  expect_own("the start");
  DrawCompileProgress(1, 2);
  expect_own("the progress of shaders");
  backend.surface.format = AbstractTextureFormat::RGBA16F;
  video.system.GetVideoEvents().config_changed.Trigger(ConfigChange::HDR);
  expect_own("a change of the surface");
  Settle();
  {
    const OnScreenUI::ContextScope scope(*g_presenter->GetOverlay());
    EXPECT_NE(ImGui::GetCurrentContext(), own);
    // The current context belongs to a thread: while the scope holds the overlay's here, another
    // thread sees none.
    std::thread([] { EXPECT_EQ(ImGui::GetCurrentContext(), nullptr); }).join();
  }
  video.Stop();
  expect_own("the stop");

  ImGui::End();
  ImGui::Render();
  // Still the one frame begun above, so the overlay began none of its own in this context.
  EXPECT_EQ(ImGui::GetFrameCount(), 1);
  ImPlot::DestroyContext();
  ImGui::DestroyContext();
}

TEST_F(OnScreenUITest, FollowsTheSurfaceToAnotherFormatAndScale)
{
  video.Set(GraphicsSettings::ShowFPS, true);
  ASSERT_TRUE(video.Start(backend));
  Settle();
  EXPECT_EQ(backend.draws.back().pipeline->GetConfig().blending_state.hex, 0x6519u);
  const float height = FindShownWindow("FPSStats")->Size.y;

  // The third value is the scale. Going to 2 has to double the height of the window, and the new
  // format needs a new pipeline.
  backend.surface = {800, 600, 2.0f, AbstractTextureFormat::RGBA16F};
  video.system.GetVideoEvents().config_changed.Trigger(ConfigChange::HDR);
  Settle();
  EXPECT_EQ(backend.draws.back().pipeline->GetConfig().framebuffer_state.color_format,
            AbstractTextureFormat::RGBA16F);
  EXPECT_EQ(FindShownWindow("FPSStats")->Size.y, 2 * height);

  g_active_video_settings.stereo_mode = StereoMode::QuadBuffer;
  video.system.GetVideoEvents().config_changed.Trigger(ConfigChange::Stereo);
  EXPECT_EQ(backend.Count("CreateShaderFromSource ImGui passthrough geometry shader"), 1u);
}

TEST_F(OnScreenUITest, GoesOnWithoutABackbufferAndAsksAgainForATexture)
{
  video.Set(GraphicsSettings::ShowFPS, true);
  ASSERT_TRUE(video.Start(backend));
  backend.Forget();

  backend.failing_call = "CreateTexture ImGui";
  g_presenter->Present();
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Failed to create ImGui texture"));

  // The texture can be created again, but now there is no backbuffer to draw on. Over all the
  // frames of Settle the texture is made once and kept, each frame is still presented, and nothing
  // is drawn.
  backend.failing_call = "BindBackbuffer";
  backend.Forget();
  Settle();
  EXPECT_EQ(backend.Count("CreateTexture ImGui font texture"), 1u);
  EXPECT_EQ(backend.Count("PresentBackbuffer"), std::size_t(FRAMES_TO_SETTLE));
  EXPECT_TRUE(backend.draws.empty());
}

TEST_F(OnScreenUITest, TakesTheUsersFontAndSize)
{
  std::filesystem::create_symlink(
      "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf",
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::OnScreenFont) + "OSD_Font.ttf");
  ASSERT_TRUE(video.Start(backend));
  Settle();
  EXPECT_THAT(ImGui::GetFont()->GetDebugName(), HasSubstr("OSD_Font.ttf"));
  EXPECT_EQ(ImGui::GetFontSize(), 13);

  // A new size takes effect with the next frame, without a restart.
  video.Set(MainSettings::OSDFontSize, 24);
  g_presenter->Present();
  EXPECT_EQ(ImGui::GetFontSize(), 24);
}

TEST_F(OnScreenUITest, AMessageIsShownAtLeastOnceAndThenOnlyForItsTime)
{
  ASSERT_TRUE(video.Start(backend));
  Settle();  // the first frames are slow, and a message waits only five seconds
  OnScreenMessages::AddMessage("100%s lasting", 600'000, 0xFFFFFF30);
  // Its time is over at once, yet it has to appear in one frame. While messages are switched off
  // it does not use up that frame, so it shows in the first reading after they are switched on and
  // is gone in the second. The %s has to come out as written, not as a format.
  OnScreenMessages::AddMessage("over already", 0, 0xFFFFFF30);

  video.Set(MainSettings::OnScreenDisplayMessages, false);
  EXPECT_THAT(ReadText(), Not(HasSubstr("lasting")));
  video.Set(MainSettings::OnScreenDisplayMessages, true);
  EXPECT_THAT(ReadText(), testing::ContainsRegex("100%s lasting.*over already"));
  EXPECT_THAT(ReadText(), AllOf(HasSubstr("100%s lasting"), Not(HasSubstr("over already"))));

  OnScreenMessages::AddMessage("never seen", 0, 0xFFFFFF30);
  // Just over the five seconds that a message waits to be shown for the first time. After that it
  // is dropped unseen.
  Common::SleepForMilliseconds(5010);
  EXPECT_THAT(ReadText(), Not(HasSubstr("never seen")));
}

TEST_F(OnScreenUITest, AMessageFadesInItsLastSecond)
{
  video.Set(MainSettings::OnScreenDisplayMessages, true);
  ASSERT_TRUE(video.Start(backend));
  // The greys 1 and 2 tell the two messages apart in the vertex data.
  OnScreenMessages::AddMessage("lasting", 600'000, 0xFF010101);
  OnScreenMessages::AddMessage("fading", 1000, 0xFF020202);
  Settle();
  Common::SleepForMilliseconds(500);
  backend.Forget();
  g_presenter->Present();

  // By the grey of the text. On a busy machine the second may be gone.
  std::array<u8, 256> alphas{};
  // Each vertex colour has its grey in the first byte and its alpha in the fourth. At least 500 of
  // the 1000 ms are gone, so the alpha is at most half of 255, rounded up to 128. If the message
  // has gone, its entry is still 0 and passes too.
  for (const RecordingBackend::Draw& draw : backend.draws)
  {
    for (std::size_t at = offsetof(ImDrawVert, col); at < draw.vertices.size(); at += draw.stride)
      alphas[draw.vertices[at]] = draw.vertices[at + 3];
  }
  EXPECT_EQ(alphas[1], 255);
  EXPECT_LE(alphas[2], 128);
}

TEST_F(OnScreenUITest, AnIconThatFailsIsGivenUpAndItsTextStays)
{
  // Static, so the address given to AddMessage stays valid however long the message lasts.
  static const OnScreenMessages::Icon icon{1, 1, {0, 0, 0, 0}};
  video.Set(MainSettings::OnScreenDisplayMessages, true);
  ASSERT_TRUE(video.Start(backend));
  Settle();
  OnScreenMessages::AddMessage("with an icon", 600'000, 0xFFFFFF30, &icon);
  backend.failing_call = "CreateTexture";
  backend.Forget();
  Settle();
  EXPECT_THAT(ReadText(), HasSubstr("with an icon"));
  // One attempt over all these frames: a failed icon is not tried again.
  EXPECT_EQ(backend.Count("CreateTexture"), 1u);
}

TEST_F(OnScreenUITest, TheWaitForShadersShowsItsProgressWhereThereIsAWindow)
{
  g_video_settings.wait_for_shaders_before_starting = true;
  g_video_settings.shader_precompiler_threads = 2;
  backend.capabilities.supports_background_compiling = true;
  ASSERT_TRUE(video.Start(backend));
  // The black window at the start, and the end of the wait.
  EXPECT_EQ(backend.Count("PresentBackbuffer"), 2u);
  EXPECT_EQ(ImGui::FindWindowByName("Compiling Shaders"), nullptr);

  // The workers compile nothing until a few frames have been presented.
  backend.Forget();
  // Holds back the worker threads until four frames have been presented, so the progress has to be
  // drawn while work is left. The video thread must pass straight through, since it presents those
  // frames and would otherwise wait for itself.
  backend.on_call = [this, video_thread = std::this_thread::get_id()](const std::string&)
  {
    while (std::this_thread::get_id() != video_thread && backend.Count("PresentBackbuffer") < 4)
      Common::SleepForMilliseconds(1);
  };
  video.Set(GraphicsSettings::ShaderCompilationMode, int(ShaderCompilationMode::SynchronousUber));
  ASSERT_TRUE(video.Start(backend));
  EXPECT_GT(backend.Count("CreatePipeline usage 1"), 0u);
  EXPECT_NE(ImGui::FindWindowByName("Compiling Shaders"), nullptr);
  EXPECT_EQ(FindShownWindow("Compiling Shaders"), nullptr) << "the last frame is without it";

  // Without a surface there is no window to show progress in, so drawing it must not reach the
  // backend at all.
  backend.surface = {};
  ASSERT_TRUE(video.Start(backend));
  backend.Forget();
  DrawCompileProgress(1, 2);
  EXPECT_THAT(backend.Calls(), testing::IsEmpty());
}
