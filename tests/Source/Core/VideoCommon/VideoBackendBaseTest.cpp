/*
 * Starts and stops the video system with real and recording backends, and checks what it creates,
 * what it leaves behind after a failure and how settings are turned into what is in effect.
 * TestVideo provides the machine and collects logs and alerts, while RecordingBackend can be told
 * which call is to fail and what it supports. Since the video objects are globals, the tests look
 * at these to see whether a start or a stop did its whole work.
 */
#include "Common/CPUInfo.h"
#include "Core/Config/GraphicsSettings.h"
#include "Core/Config/MainSettings.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/WidescreenManager.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Present/FrameDumper.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

using testing::HasSubstr;

namespace
{
// Looks at the objects made by a start. g_video_backend isn't among them, so a backend may stay
// chosen after a stop.
bool NothingIsLeft()
{
  return !g_gfx && !g_texture_cache && !g_vertex_manager && !g_perf_query && !g_bounding_box &&
         !g_efb_interface && !g_presenter && !g_framebuffer_manager && !g_widescreen &&
         !g_shader_cache && !g_frame_dumper;
}
}  // namespace

TEST(StartVideo, StartsAgainOnOneMachineAndOnTheNext)
{
  for (int machine = 0; machine < 2; machine++)
  {
    // Made anew in each round, so the second round starts the video on another machine in the same
    // process.
    TestVideo video;
    for (int start = 0; start < 2; start++)
    {
      ASSERT_TRUE(StartVideo("Software Renderer"));
      // A start while the video already runs has to succeed too, and a single stop has to end it.
      ASSERT_TRUE(StartVideo("Software Renderer"));
      EXPECT_TRUE(g_efb_interface);
      StopVideo();
      EXPECT_TRUE(NothingIsLeft());
    }
  }
}

TEST(StartVideo, TakesTheBackendOfTheSettings)
{
  TestVideo video;
  EXPECT_EQ(MainSettings::GFXBackend.Get(), "OGL");
  video.Set(MainSettings::GFXBackend, "Software Renderer");
  ASSERT_TRUE(StartVideo(""));
  EXPECT_EQ(g_video_backend->GetName(), "Software Renderer");

  // The default one can't start without a window.
  EXPECT_FALSE(StartVideo("Crayon"));
  EXPECT_THAT(video.TakeLog(), HasSubstr("no video backend \"Crayon\"; using \"OGL\""));
  EXPECT_TRUE(NothingIsLeft());
  video.TakeAlerts();
  video.TakeComplaints();
}

TEST(StartVideo, LeavesNothingAfterAFailure)
{
  struct
  {
    // Each start fails at a call that contains or equals this text. The second text is the alert
    // of the part that failed, which comes before the general one.
    const char *failing_call, *own_alert;
  } const cases[] = {
      {"Initialize vertex manager", ""},
      {"Initialize perf query", ""},
      {"CreateShaderFromSource Post-processing vertex",
       "Failed to compile post-processing vertex shader\n"},
      {"CreateShaderFromSource ImGui pixel", "Failed to compile ImGui shaders\n"},
      {"CreateTexture EFB depth", "Failed to create EFB framebuffer\n"},
      {"CreateShaderFromSource Screen quad", ""},
      {"CreateStagingTexture", "Failed to create EFB readback framebuffer\n"},
      {"CreateShaderFromSource EFB restore", "Failed to compile EFB readback pipelines\n"},
      {"CreateShaderFromSource Framebuffer", "Failed to compile EFB conversion pipelines\n"},
      {"CreateShaderFromSource Clear", "Failed to compile EFB clear pipelines\n"},
      {"CreateShaderFromSource EFB poke", "Failed to compile EFB poke pipelines\n"},
      {"CreateTexture EFB encoding", "Failed to create utility textures.\n"},
      {"Initialize bounding box", ""},
  };
  RecordingBackend backend;
  // Needed by the last case, which makes the start of the bounding box fail.
  backend.capabilities.supports_bounding_box = true;
  backend.surface = {640, 480, 1.0f, AbstractTextureFormat::RGBA8};
  TestVideo video;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.failing_call);
    backend.failing_call = c.failing_call;
    // The same backend and machine serve all the cases, so anything that a failed start left would
    // also disturb the next one.
    EXPECT_FALSE(video.Start(backend));
    EXPECT_EQ(video.TakeAlerts(),
              std::string(c.own_alert) + "Failed to initialize renderer classes\n");
    EXPECT_TRUE(NothingIsLeft());
  }
  backend.failing_call = "";
  // After thirteen failures a start without one still works.
  EXPECT_TRUE(video.Start(backend));
}

TEST(StartVideo, MakesTheEFBOfWhatTheBackendCanDo)
{
  RecordingBackend backend;
  TestVideo video;
  video.Set(GraphicsSettings::InternalResolution, 3);
  video.Set(GraphicsSettings::MSAA, 4);
  video.Set(GraphicsSettings::StereoMode, 1);
  video.Set(GraphicsSettings::Adapter, 5);
  backend.capabilities.supports_geometry_shaders = true;
  ASSERT_TRUE(video.Start(backend));
  // 640 by 528 times 3 gives 1920 by 1584. Stereo adds the second layer, which takes geometry
  // shaders, and MSAA gives the 4 samples.
  EXPECT_EQ(g_framebuffer_manager->GetEFBColorTexture()->GetConfig(),
            (TextureConfig{1920, 1584, 1, 2, 4, AbstractTextureFormat::RGBA8, 1}));
  // The setting asks for adapter 5, which the backend doesn't have, so the first one is used.
  EXPECT_EQ(g_active_video_settings.adapter, 0);

  // Nor does a bug of the last driver stay.
  using namespace DriverBugTable;
  // Puts a driver in the table whose bugs change the depth format. The next start has to fill the
  // table again, or the D32F expected below would be D24_S8.
  Init(API::Vulkan, Vendor::Qualcomm, Driver::Qualcomm, 0, Family::Any, "");
  EXPECT_EQ(FramebufferManager::GetEFBDepthFormat(), AbstractTextureFormat::D24_S8);
  backend.capabilities.supports_geometry_shaders = false;
  // The settings still ask for 4 samples, three times the size and stereo. 4 isn't in this list,
  // so one sample is left, and a scale of 3 is wider than 1300, so it drops to 2: 1280 by 1056.
  backend.capabilities.aa_modes = {1, 2};
  backend.capabilities.max_texture_size = 1300;
  ASSERT_TRUE(video.Start(backend));
  EXPECT_EQ(g_framebuffer_manager->GetEFBDepthTexture()->GetConfig(),
            (TextureConfig{1280, 1056, 1, 1, 1, AbstractTextureFormat::D32F, 1}));
}

TEST(VideoSettings, HaveTheDefaultsOfTheirKeys)
{
  TestVideo video;
  video.Set(GraphicsSettings::EnableValidationLayer, false);
  VideoSettings::LoadFromConfig();
  EXPECT_TRUE(g_video_settings == VideoSettings{});

  g_video_settings.vsync = true;
  video.Set(GraphicsSettings::MissingColorValue, 0xF0E0D0C0);
  for (const float speed : {1.0f, 0.5f})
  {
    video.Set(MainSettings::EmulationSpeed, speed);
    // Loading fills g_video_settings, and UpdateActive then derives the active ones, which are
    // what is checked. Vsync is in effect at full speed only, as it would otherwise set the pace.
    VideoSettings::LoadFromConfig();
    VideoSettings::UpdateActive();
    EXPECT_EQ(g_active_video_settings.effective_vsync, speed == 1);
  }
  EXPECT_EQ(g_active_video_settings.missing_color_value, 0xF0E0D0C0);
}

TEST(VideoSettings, ChooseHowManyThreadsCompileShaders)
{
  const int cores = int(cpu_info.hardware_threads);
  // With 8 hardware threads, 5 are left beside the game but 4 is the most, and 6 can work before
  // it starts. With 2 threads both come to 1.
  const int beside_the_game = std::clamp(cores - 3, 1, 4), before_the_game = std::max(cores - 2, 1);
  struct
  {
    const char* name;
    bool in_background, waits, has_bug;
    // -1 leaves the number to the code. A chosen number holds even for a driver with the bug, as
    // the last case shows with 0, but the first case shows that a backend without background
    // compiling gets no threads even if 5 are asked for.
    int chosen, compilers, precompilers;
  } const cases[] = {
      {"a backend without workers", false, true, false, 5, 0, 0},
      {"automatic", true, false, false, -1, beside_the_game, beside_the_game},
      {"automatic, before the start", true, true, false, -1, beside_the_game, before_the_game},
      {"a driver that wants one", true, true, true, -1, beside_the_game, 1},
      {"none, whatever the driver", true, true, true, 0, 0, 0},
  };
  constexpr auto BUG = DriverBugTable::Bug::BrokenParallelPrecompiling;
  for (const auto& c : cases)
  {
    g_backend_info.supports_background_compiling = c.in_background;
    DriverBugTable::Force(BUG, c.has_bug);
    VideoSettings settings;
    settings.wait_for_shaders_before_starting = c.waits;
    settings.shader_compiler_threads = settings.shader_precompiler_threads = c.chosen;
    EXPECT_EQ(settings.GetShaderCompilerThreads(), c.compilers) << c.name;
    EXPECT_EQ(settings.GetShaderPrecompilerThreads(), c.precompilers) << c.name;
  }
  // Both are globals, and a forced bug or changed backend info would reach the tests that run
  // later.
  DriverBugTable::Force(BUG, std::nullopt);
  g_backend_info = {};
}
