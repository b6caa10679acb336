// What no scene shows: it needs settings of its own, or the renderers differ in it by design.

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "Core/Config/GraphicsSettings.h"
#include "Eventually.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Feed/OutputFrame.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/VideoSettings.h"
#include "video/scenes/Comparison.h"
#include "video/suite/Canvas.h"

namespace
{
constexpr Colour BLACK = {0, 0, 0}, RED = {255, 0, 0};

using OnShaders = testing::TestWithParam<Renderer>;
INSTANTIATE_TEST_SUITE_P(, OnShaders, testing::Values(VULKAN, OPENGL),
                         testing::PrintToStringParamName());

// Both layers of the stereo EFB are read back and the quad's edges looked for in each, then the
// guest's own reads of colour and depth are checked. Each pass makes a fresh TestVideo and sets it
// up before Start.
TEST_P(OnShaders, StereoShiftsTheLayersApart)
{
  // The second pass has two host pixels to a guest pixel each way, and four samples that must be
  // resolved before anything can be read.
  for (const auto& [scale, samples] : {std::pair{1, 1u}, {2, 4}})
  {
    SCOPED_TRACE(fmt::format("scale {}, {} samples", scale, samples));
    TestVideo video;
    video.Set(GraphicsSettings::StereoMode, 1);
    video.Set(GraphicsSettings::InternalResolution, scale);
    video.Set(GraphicsSettings::MSAA, samples);
    // At twice the convergence distance the shift is 0.05 * (1 - 1/2) = 0.025 of clip space, and
    // 0.025 * 320 columns to a half screen makes 8.
    g_video_settings.stereo_depth = 0.05f;
    g_video_settings.stereo_convergence = 1;
    ASSERT_TRUE(video.Start(GetParam()));
    Scene scene;
    scene.Clear(BLACK).Perspective(1, 10).DepthTest(CompareMode::Always);
    // From column 320 to 400, and twice as far as where the eyes converge: 8 pixels to each side.
    scene.Draw(
        GXPrimitive::Quads,
        {{{0, 1, -2}, RED}, {{0.5f, 1, -2}, RED}, {{0.5f, -1, -2}, RED}, {{0, -1, -2}, RED}});
    scene.Flush();
    for (const auto& [layer, left] : {std::pair{0, 312}, {1, 328}})
    {
      // The region is larger than the EFB even at scale 2, where that is 1280 by 1056, so one
      // rectangle serves both passes.
      const Picture eye =
          ReadPicture(*g_framebuffer_manager->ResolveEFBColorTexture({0, 0, 2000, 2000}), layer);
      // The last column before the quad, its first, its last and the first one after it. With left
      // at 312 these are columns 311, 312, 391 and 392.
      for (const auto& [x, red] : {std::pair{-1, 0}, {0, 255}, {79, 255}, {80, 0}})
      {
        EXPECT_EQ(eye.At((left + x) * scale, 264 * scale).r, red)
            << "layer " << layer << ", column " << left + x;
      }
    }
    // The guest knows one eye only.
    EXPECT_EQ(scene.ColourAt({320, 264}), RED);
    // Layer 1 is red from column 328 to 407, so black at 400 rules out that the guest was given
    // that layer.
    EXPECT_EQ(scene.ColourAt({400, 264}), BLACK);
    EXPECT_LT(scene.DepthAt({320, 264}), Scene::FARTHEST);
    EXPECT_EQ(scene.DepthAt({400, 264}), Scene::FARTHEST);
  }
}

// Draws one sloping triangle twice, the second time with frozen depth, and expects no trace of the
// first. Depth changes from sample to sample within a pixel. If the frozen depth were found once
// for each pixel, some samples would fail LEqual and blue would be mixed into the resolved red.
TEST_P(OnShaders, AFrozenDecalCoversAllSamplesOfItsSurface)
{
  constexpr Cell CELL = {0, 0, 64, 64};
  TestVideo video;
  video.Set(GraphicsSettings::MSAA, 4);
  ASSERT_TRUE(video.Start(GetParam()));
  Scene scene;
  scene.Clear(BLACK).Scissor(CELL).DepthTest(CompareMode::LEqual);
  const auto draw_slope = [&](Colour colour)
  {
    scene.Draw(GXPrimitive::Triangles, {{Scene::At(0, 0, 0.1f), colour},
                                        {Scene::At(128, 0, 0.4f), colour},
                                        {Scene::At(0, 128, 0.6f), colour}});
  };
  draw_slope({0, 0, 255});
  // The third argument is a mask, so only bit 19 changes and the rest of the register stays as the
  // scene has set it.
  scene.BP(BP_GEN_MODE, 1 << 19, 1 << 19);
  draw_slope(RED);
  // The long side runs where x + y = 128 and touches the scissor's far corner. Reading up to 60
  // keeps clear of it, as 60 + 60 = 120.
  EXPECT_THAT(scene.Read({2, 2, 60, 60}).pixels, testing::Each(RED));
}

TEST_P(OnShaders, WireframeDrawsTheClosedOutline)
{
  TestVideo video;
  g_video_settings.wireframe = true;
  ASSERT_TRUE(video.Start(GetParam()));
  Scene scene;
  scene.Clear(BLACK).Draw(GXPrimitive::Triangles, {{Scene::At(10.5f, 20.5f), RED},
                                                   {Scene::At(70.5f, 20.5f), RED},
                                                   {Scene::At(10.5f, 80.5f), RED}});
  // One pixel from each side, the one that closes the triangle included. The long side runs where
  // x + y = 91, and the centre of pixel (40, 50) lies on it: 40.5 + 50.5.
  for (const Pixel on_edge : {Pixel{40, 20}, {40, 50}, {10, 50}})
    EXPECT_EQ(scene.ColourAt(on_edge), RED) << on_edge.x << ", " << on_edge.y;
  // Inside the outline, since 25.5 + 35.5 = 61 is less than 91. A filled triangle would be red
  // here.
  EXPECT_EQ(scene.ColourAt({25, 35}), BLACK);
}

// The second quad is drawn without setting the texture again, so it depends on the sampler state
// outliving the change of setting.
TEST_P(OnShaders, ATextureKeepsItsSamplerWhenTheAnisotropyChanges)
{
  constexpr Cell CELL = {0, 0, 32, 32};
  TestVideo video;
  ASSERT_TRUE(video.Start(GetParam()));
  Scene scene;
  const Picture before = scene.Texture(Noise(4, 4, 1)).Quad(CELL).Read(CELL);
  video.Set(GraphicsSettings::MaxAnisotropy, 0);
  // A changed setting takes effect with the end of a frame. The assertion below makes sure that
  // the second quad is drawn under the new value.
  OutputFrame(0x300000, 16, 32, 16);
  ASSERT_EQ(g_active_video_settings.max_anisotropy, 0);
  // Cleared first, so that pixels left from the first quad cannot pass for the second.
  EXPECT_EQ(scene.Clear(BLACK).Quad(CELL).Read(CELL).pixels, before.pixels);
}

TEST_P(OnShaders, TheAsynchronousModesEndWithTheSamePicture)
{
  const NamedScene scene = FindScene("KnownCombiners");
  TestVideo video;
  scene.ApplySettings();
  ASSERT_TRUE(video.Start(SOFTWARE));
  // The software renderer compiles no shaders, so its panels can judge both modes. They are kept
  // as pictures, because the same TestVideo is started again with another renderer below.
  const Drawing judged_by = ReadPanels(scene.Feed());
  // Feeds the whole scene anew at each call and then ends the frame. The panels are read before
  // that. The comparison also fails if the number of panels differs.
  const auto draws_it_right = [&]
  {
    const Drawing drawn = ReadPanels(scene.Feed());
    OutputFrame(0x300000, 16, 32, 16);
    return std::ranges::equal(drawn, judged_by,
                              [](auto& a, auto& b) { return FindDifference(a, b).empty(); });
  };

  using enum ShaderCompilationMode;
  for (const ShaderCompilationMode mode : {AsynchronousUber, AsynchronousSkip})
  {
    // Without this, pipelines kept from an earlier run could be there at once, and the first frame
    // of the skipping mode would come out right.
    video.Set(GraphicsSettings::ShaderCache, false);
    video.Set(GraphicsSettings::ShaderCompilationMode, int(mode));
    g_video_settings.shader_compiler_threads = 1;
    ASSERT_TRUE(video.Start(GetParam()));
    // Uber shaders stand in while the specialised ones compile, so that mode is right at once. The
    // skipping mode leaves out draws whose pipeline is not ready, so its first frame has to be
    // wrong.
    EXPECT_EQ(draws_it_right(), mode == AsynchronousUber) << "in the first frame";

    // Once skipping skips nothing, the specialised pipelines have arrived.
    video.Set(GraphicsSettings::ShaderCompilationMode, int(AsynchronousSkip));
    OutputFrame(0x300000, 16, 32, 16);
    ASSERT_EQ(g_active_video_settings.shader_compilation_mode, AsynchronousSkip);
    // Each try feeds the scene again, which gives the compiler thread time between the tries.
    ASSERT_TRUE(Eventually(draws_it_right));
  }
}

// The first quad passes with 30 * 20 = 600 pixels, the second with the 15 * 20 = 300 that stick
// out. The 900 are reported as 300 in units of three and as 225 in units of four.
TEST(Renderers, CountPixelsEachInItsOwnUnit)
{
  for (const auto& [renderer, unit] : {std::pair{SOFTWARE, 3}, {VULKAN, 4}, {OPENGL, 4}})
  {
    TestVideo video;
    video.Set(GraphicsSettings::PerfQueriesEnable, true);
    ASSERT_TRUE(video.Start(renderer));
    Scene scene;
    scene.Clear(BLACK).DepthTest(CompareMode::Less);
    // Half of the second lies behind the first.
    scene.Quad({10, 10, 40, 30}, RED, 0.25f).Quad({25, 10, 55, 30}, RED, 0.5f).Flush();
    // A host's queries finish later than the draws they count, so the results are collected before
    // one is asked for.
    g_perf_query->FlushResults();
    EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::LateDepthOutput), 900 / unit) << renderer;
  }
}

// Pins down where the two kinds of shaders differ on purpose. All cases run with specialised
// shaders first and then again after the switch, each on a new sheet, so that no case inherits
// registers from the one before.
TEST(UberShaders, GoTheirOwnWayWithWhatAGuestLeavesOpen)
{
  constexpr Colour MISSING = {255, 255, 255}, GIVEN = {64, 128, 0};
  constexpr Cell CELL = {0, 0, 8, 8};
  const struct
  {
    const char* what;
    void (*set)(Sheet&);
    VertexLayout layout;
    Colour specialised, uber;
  } cases[] = {
      {"the second channel of a vertex with one colour",
       [](Sheet& sheet) { sheet.UseTwoColours(); },
       {.colours = {false, true}},
       MISSING,
       GIVEN},
      {"a channel beyond the count, lit for each pixel",
       [](Sheet& sheet) {
         sheet.XF(XF_COLOR_CHANNELS, {1, 1});
       },
       {},
       BLACK,
       GIVEN},
      {"a post-matrix behind a colour texgen",
       [](Sheet& sheet)
       {
         // The post-matrix swaps the first two coordinates. Specialised shaders pass it by and
         // show (64, 128), uber shaders apply it and show (128, 64). Blue is 255 in each texel of
         // the texture.
         sheet.UseTexGens(1);
         sheet.ShowCoordinate(0);
         sheet.XF(XF_TEX_MATRIX_INFO, {u32(SourceRow::Colors) << 7 | u32(TexGenType::Color0) << 4});
         sheet.XF(XF_DUAL_TEXTURE, {1})
             .XFFloats(XF_POST_MATRICES, {0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0});
       },
       {},
       {64, 128, 255},
       {128, 64, 255}},
  };
  TestVideo video;
  video.Set(GraphicsSettings::EnablePixelLighting, true);
  ASSERT_TRUE(video.Start(OPENGL));
  for (const bool uber : {false, true})
  {
    if (uber)
      SwitchToUberShaders();
    for (const auto& c : cases)
    {
      Sheet sheet(PixelFormat::RGB8_Z24, 8);
      // Must come before the case's own setup: ShowCoordinate writes the order of stage 0 as well,
      // and its value has to be the one that stays.
      sheet.SetOrder(0, {u32(RasColorChan::Color1) << 7});
      c.set(sheet);
      sheet.Mosaic(CELL, 8, c.layout,
                   [&] {
                     return FullVertex{.position = {0, 0, 0.5f}, .colours = {GIVEN, GIVEN}};
                   });
      EXPECT_EQ(sheet.ColourAt(CELL.Centre()), uber ? c.uber : c.specialised) << c.what;
    }
  }
}
}  // namespace
