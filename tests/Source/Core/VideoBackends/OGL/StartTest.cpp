/*
 * Starts OpenGL under many conditions and checks that it either works or says why it can't.
 * StartAs puts a disguise over the real driver, which lowers its version, hides extensions or
 * functions and changes its limits, so one machine can play many. The other tests vary the window,
 * the stereo setting or the kind of context. Several reuse one TestVideo for a failed and a good
 * start, which shows that a failure leaves nothing behind.
 */
#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Core/Config/GraphicsSettings.h"
#include "CountOf.h"
#include "Source/Core/VideoBackends/OGL/Triangle.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/VideoBackendBase.h"
#include "VideoCommon/VideoSettings.h"
#include "video/DisguisedGL.h"

using testing::HasSubstr;

namespace
{
bool StartAs(TestVideo& video, const GLDisguise& disguise)
{
  // The lambda below captures nothing and reaches the disguise through this pointer. The caller's
  // object has to live until the start is over, which a temporary argument does.
  static const GLDisguise* s_disguise;
  s_disguise = &disguise;
  Renderer renderer = OPENGL;
  renderer.make_backend = [] { return MakeDisguisedGLBackend(*s_disguise); };
  return video.Start(renderer);
}
}  // namespace

TEST(OpenGLStart, DrawsOnEachVersion)
{
  using enum OGL::GLSLVersion;
  struct
  {
    GLDisguise disguise;
    // The highest level that the version covers, so 4.1 gets GLSL400 and 3.2 gets GLSL150.
    OGL::GLSLVersion level;
    bool geometry_shaders;
    // In the row for 4.1 the least of the three limits 8, 6 and 7 counts, and the modes go down
    // from it by halves: 6, 3, 1. Without multisampled textures only 1 is left.
    std::vector<u32> aa_modes = {1, 4};
  } const cases[] = {
      {{}, GLSL450, true},
      {{.version = 430}, GLSL430, true},
      {{.version = 410,
        .integers = {{GL_MAX_SAMPLES, 8},
                     {GL_MAX_COLOR_TEXTURE_SAMPLES, 6},
                     {GL_MAX_DEPTH_TEXTURE_SAMPLES, 7}}},
       GLSL400,
       true,
       {1, 3, 6}},
      {{.version = 320}, GLSL150, true, {1, 2, 4}},
      {{.version = 310,
        .hidden_extensions = {"GL_ARB_texture_multisample", "GL_ARB_texture_storage_multisample"}},
       GLSL140,
       false,
       {1}},
      {{.es = true, .version = 310}, ES310, true},
      {{.es = true,
        .version = 300,
        .hidden_extensions = {"GL_OES_geometry_point_size", "GL_EXT_geometry_point_size",
                              "GL_OES_texture_buffer", "GL_EXT_texture_buffer"}},
       ES300,
       false,
       {1}},
  };
  TestVideo video;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(int(c.level));
    ASSERT_TRUE(StartAs(video, c.disguise));
    EXPECT_EQ(OGL::g_ogl_config.eGLSLVersion, c.level);
    EXPECT_EQ(g_backend_info.supports_geometry_shaders, c.geometry_shaders);
    EXPECT_EQ(g_backend_info.aa_modes, c.aa_modes);
    EXPECT_EQ(g_video_backend->GetDisplayName(), c.disguise.es ? "OpenGL ES" : "OpenGL");
    // Shows that the shaders really compile at this level, not only that it was detected.
    EXPECT_EQ(Triangle().Draw(), Triangle::COLOUR);
    EXPECT_EQ(video.TakeComplaints(), "");
    EXPECT_EQ(CountOf(video.TakeLog(), "Video Info"), 1u);
  }
}

TEST(OpenGLStart, SaysWhatTheDriverLacks)
{
  const std::pair<GLDisguise, const char*> cases[] = {
      {{.missing_functions = {"glBindSampler"}}, "Does your video card support OpenGL 2.0?"},
      {{.version = 210}, "Need OpenGL version 3."},
      {{.version = 300,
        .hidden_extensions = {"GL_ARB_uniform_buffer_object", "GL_ARB_sampler_objects"}},
       "OpenGL 3.1?\nGPU: OGL ERROR: Need GL_ARB_sampler_objects."},
      {{.integers = {{GL_MAX_VERTEX_ATTRIBS, 15}}}, "Number of attributes 15 not enough."},
      {{.integers = {{GL_MAX_TEXTURE_SIZE, 512}}}, "GL_MAX_TEXTURE_SIZE is 512"},
      {{.integers = {{GL_SAMPLES, 4}}}, "(MSAA with 4 samples found on default framebuffer)"},
  };
  TestVideo video;
  for (const auto& [disguise, alert] : cases)
  {
    EXPECT_FALSE(StartAs(video, disguise)) << alert;
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(alert));
    // A failed start has to take the renderer away again, or the next row would begin with the
    // remains of this one.
    EXPECT_FALSE(g_gfx);
  }

  DriverBugTable::Force(DriverBugTable::Bug::BrokenUniformBuffers, true);
  EXPECT_FALSE(video.Start(OPENGL));
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Buggy GPU driver detected."));
  // Returns the bug to what was detected. If it stayed forced, the start below would fail too.
  DriverBugTable::Force(DriverBugTable::Bug::BrokenUniformBuffers, std::nullopt);
  EXPECT_TRUE(video.Start(OPENGL));
}

TEST(OpenGLStart, NeedsAWindowAndOutlivesIt)
{
  TestVideo video;
  OPENGL.prepare();
  // The window is a temporary that closes at the end of this statement, so the info names one that
  // no longer exists.
  const WindowSystemInfo gone = OpenX11Window(64, 48)->GetInfo();
  for (const WindowSystemInfo& window : {WindowSystemInfo{}, gone})
  {
    EXPECT_FALSE(StartVideo("OGL", window));
    EXPECT_EQ(video.TakeAlerts(), "OpenGL found no X11 window that it can draw on.\n");
  }

  // This screen has no stereo.
  EXPECT_FALSE(GLInterfaceContext::Create(OpenX11Window(64, 48)->GetInfo(), true, true, false));
  EXPECT_EQ(video.TakeAlerts(), "(2) Can't find a suitable PixelFormat.\n");

  ASSERT_TRUE(video.Start(OPENGL));
  const auto deep = OpenDeepX11Window(64, 48);
  u8 shade = 0;
  // OpenGL can move to neither window, so it has to go on drawing in the one it has. The shade is
  // 51 and then 102, so the second frame can't be mistaken for the first.
  for (const WindowSystemInfo& window : {gone, deep->GetInfo()})
  {
    g_presenter->NotifySurfaceReplaced(window.render_surface);
    ASSERT_TRUE(g_gfx->BindBackbuffer({1, (shade += 51) / 255.0f, 0, 1}));
    g_gfx->PresentBackbuffer();
    EXPECT_EQ(video.window->Read().At(105, 5), (Colour{255, shade, 0}));
  }

  ASSERT_TRUE(g_gfx->BindBackbuffer());
  // Closes the window between bind and present, so the present is the first to meet the loss.
  video.window.reset();
  g_gfx->PresentBackbuffer();
  // Further frames have nothing to bind and must stay quiet: the alert below may come only once.
  for (int frame = 0; frame < 2; ++frame)
  {
    EXPECT_FALSE(g_gfx->BindBackbuffer());
    g_gfx->PresentBackbuffer();
  }
  EXPECT_EQ(video.TakeAlerts(), "The window is gone, so OpenGL can't show the picture any more.\n");
  video.Stop();
  EXPECT_TRUE(video.Start(OPENGL));
}

TEST(OpenGLStart, ForgetsTheStereoOfTheLastRun)
{
  TestVideo video;
  video.Set(GraphicsSettings::StereoMode, int(StereoMode::QuadBuffer));
  EXPECT_FALSE(video.Start(OPENGL));
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Can't find a suitable PixelFormat."));
  // The failed run asked for stereo. If that request were remembered, this start would find no
  // pixel format either.
  video.Set(GraphicsSettings::StereoMode, int(StereoMode::Off));
  EXPECT_TRUE(video.Start(OPENGL));
  EXPECT_EQ(video.TakeAlerts(), "");
}

TEST(OpenGLStart, KeepsToAnEFBForWhichThereIsMemory)
{
  TestVideo video;
  // The EFB is 528 lines high, so scale 3 needs 1584 and fails, which brings the scale back to 1.
  // Scale 2 needs exactly 1056 and fits.
  ASSERT_TRUE(StartAs(video, {.tallest_storage = 1056}));
  for (const int scale : {3, 2})
  {
    video.Set(GraphicsSettings::InternalResolution, scale);
    // A new resolution is taken up when a frame is put out, so one is needed before the checks.
    OutputFrame(0, 2, 4, 2);
    EXPECT_THAT(video.TakeAlerts(),
                HasSubstr(scale == 3 ? "Failed to recreate EFB framebuffer" : ""));
    EXPECT_EQ(g_framebuffer_manager->GetEFBScale(), scale == 3 ? 1 : 2);
    EXPECT_EQ(Triangle().Draw(), Triangle::COLOUR);
  }
}

TEST(OpenGLStart, BuildsAProgramOnAContextThatIsNotCore)
{
  OPENGL.prepare();
  const auto window = OpenX11Window(40, 30);
  const auto context = GLInterfaceContext::Create(window->GetInfo(), false, false, true);
  // Init loads the GL functions, so it has to come before the first gl call.
  ASSERT_TRUE(context && GLExtensions::Init(context.get()));
  EXPECT_FALSE(context->IsGLES());
  EXPECT_FALSE(context->CreateSharedContext());

  // gl_Vertex, gl_FragColor and glRectf don't exist in a core context, so a picture proves that
  // this one isn't core.
  glUseProgram(GLHelpers::BuildProgram("void main() { gl_Position = gl_Vertex; }",
                                       "void main() { gl_FragColor = vec4(0.2, 0.4, 0.8, 1.0); }"));
  glRectf(-1, -1, 1, 1);
  context->Swap();
  // The last pixel of the 40 x 30 window, as the rectangle has to cover it all. The shader's 0.2,
  // 0.4 and 0.8 become 51, 102 and 204.
  EXPECT_EQ(window->Read().At(39, 29), Triangle::COLOUR);
}
