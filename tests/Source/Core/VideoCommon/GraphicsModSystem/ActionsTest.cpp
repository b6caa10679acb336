/*
 * Tests what actions of graphics mods do to draws, projections, copies and pixel shaders, on both
 * renderers. A test writes a mod, adds it to the list and starts the video; then it draws with the
 * scene and reads colours, guest memory or the log. Settings and mods must be in place before
 * Start, whereas actions made in C++ go to the running g_graphics_mod_manager after it. Custom
 * shaders are built in the background, so their tests repeat a frame until the result appears.
 */
#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/VideoSettings.h"
#include "launcher/mods/ModChoices.h"

namespace
{
const Picture MARKED(32, 32, RED), PLAIN(32, 32, GREEN);
constexpr Cell LEFT{0, 0, 32, 32}, RIGHT{32, 0, 64, 32};

class ModActions : public ModRig
{
protected:
  static void CopyAsTexture(int width, u32 address)
  {
    // The stride is a row of RGBA8 tiles, each 4 by 4 texels in 64 bytes: a width of 32 gives 8
    // tiles, or 512 bytes.
    Copy({0, 0, width, 32}, {.address = address, .format = EFBCopyFormat::RGBA8}, width * 16);
  }
};
ON_BOTH_RENDERERS(ModActions);

TEST_P(ModActions, SkipRemovesDrawsAndCopiesUntilTheModIsSwitchedOff)
{
  WriteMod("skip", {{Target("draw_started", FindTextureName(MARKED)), "skip"},
                    {Target("draw_started", "efb1_n000007_32x32_6"), "skip"},
                    {Target("efb", "efb1_64x32_6"), "skip"}});
  WriteMod("other", {});
  Add("skip");
  Add("other");

  for (const bool enabled : {true, false})
  {
    std::string error;
    // The switch comes before Start, so the second round shows the same scene without the first
    // mod while "other" stays on.
    ASSERT_TRUE(Launcher::SwitchMod(video.user_directory.Path(), &list[0], enabled, &error));
    Start();
    scene->Texture(MARKED).Quad(LEFT).Texture(PLAIN).Quad(RIGHT);
    EXPECT_EQ(scene->ColourAt(LEFT.Centre()), enabled ? BLACK : RED);
    EXPECT_EQ(scene->ColourAt(RIGHT.Centre()), GREEN);

    scene->Clear(BLUE);
    CopyAsTexture(32, 0x100000);
    CopyAsTexture(64, 0x200000);
    // A tile begins with an alpha byte, which is 0xFF for opaque blue. The wider copy is the
    // skipped one and leaves its memory at zero.
    EXPECT_EQ(RAM()[0x100000], 0xFF);
    EXPECT_EQ(RAM()[0x200000], enabled ? 0 : 0xFF);

    // Now the first copy is the texture of a draw, which the second target skips by the name of
    // the copy.
    SetUnit({0x100000, TextureFormat::RGBA8});
    EXPECT_EQ(scene->Clear(BLACK).Quad(LEFT).ColourAt(LEFT.Centre()), enabled ? BLACK : BLUE);
  }
}

TEST_P(ModActions, MoveAndScaleChangeOnlyTheProjectionsThatTheyName)
{
  const std::string flat = R"({"type": "projection", "value": "2d"})";
  const std::string marked =
      fmt::format(R"({{"type": "projection", "value": "2d", "texture_filename": "{}"}})",
                  FindTextureName(MARKED));
  // Both 2D quads move right, but the marked one is also mirrored from the top of the EFB to the
  // bottom. The last action has a Z that is no number, and the object must keep the size that it
  // has without a shift in depth.
  WriteMod("mod",
           {{flat, "move", R"({"X": 0.25})"},
            {marked, "scale", R"({"X": 1, "Y": -1})"},
            {R"({"type": "projection", "value": "3d"})", "scale", R"({"X": 0.5, "Y": 0.5})"},
            {R"({"type": "projection", "value": "3d"})", "move", R"({"Y": 1, "Z": "far"})"}});
  Add("mod");
  Start();

  // A quarter of half the width is 80 pixels.
  scene->Texture(MARKED).Quad(LEFT).Texture(PLAIN).Quad(RIGHT);
  EXPECT_EQ(scene->ColourAt({80 + 16, 528 - 16}), RED);
  EXPECT_EQ(scene->ColourAt({80 + 48, 16}), GREEN);
  EXPECT_EQ(scene->ColourAt({16, 16}), BLACK);

  // At a distance of 2, halved: x from 0 to 0.25 and y from 0.25 to 0.5 of half the EFB.
  scene->Clear(BLACK).Perspective(1, 10).Draw(
      GXPrimitive::Quads, {{{0, 1, -2}}, {{1, 1, -2}}, {{1, 0, -2}}, {{0, 0, -2}}});
  // The EFB's centre is at 320, 264, so the square covers x from 320 to 400 and y from 132 to 198.
  // The pixels lie 2 inside and 2 outside its edges.
  for (const Pixel inside : {Pixel{322, 134}, Pixel{398, 196}})
    EXPECT_EQ(scene->ColourAt(inside), GREEN);
  for (const Pixel outside : {Pixel{402, 160}, Pixel{360, 130}, Pixel{360, 200}})
    EXPECT_EQ(scene->ColourAt(outside), BLACK);
}

TEST_P(ModActions, WhatIsMovedIntoViewByItsTextureIsNotCulled)
{
  const std::string marked =
      fmt::format(R"({{"type": "projection", "value": "2d", "texture_filename": "{}"}})",
                  FindTextureName(MARKED));
  WriteMod("mod", {{marked, "move", R"({"X": 0.25})"}});
  Add("mod");
  TestVideo::Set(GraphicsSettings::CPUCull, true);
  Start();

  // The quad lies left of the screen until the mod adds 80 pixels, which puts it at 16 to 48.
  // Culling by the unmoved vertices would drop it.
  scene->Texture(MARKED).Quad({-64, 0, -32, 32});
  EXPECT_EQ(scene->ColourAt({80 - 48, 16}), RED);
}

TEST_P(ModActions, ScaleResizesACopyAndPrintTellsOfEachHook)
{
  const std::string name = FindTextureName(MARKED), copy = Target("efb", "efb1_32x32_6");
  // The copy grows from 32 to 80 texels in width and keeps its height, as no Y is given. The frame
  // shrinks to 32, and its tiny Y must still leave one line.
  WriteMod("mod", {{copy, "scale", R"({"X": 2.5})"},
                   {copy, "print"},
                   {Target("xfb", "xfb1_64x32_6"), "scale", R"({"X": 0.5, "Y": 1e-9})"},
                   {Target("draw_started", name), "print"},
                   {Target("load_texture", name), "print"},
                   {R"({"type": "projection", "value": "2d"})", "print"}});
  Add("mod");
  Start();

  struct Counter : GraphicsModAction
  {
    void OnTextureCreate(TextureCreateArguments* texture) override
    {
      texels += texture->width * texture->height;
    }
    void OnFrameEnd() override { ++frames; }
    u32 texels = 0, frames = 0;
  };
  // The manager takes ownership below; this pointer stays for reading the counts while the action
  // lives.
  auto* const counter = new Counter;
  const GraphicsTarget creation = CreateTextureTarget{name};
  g_graphics_mod_manager->AddAction(std::unique_ptr<Counter>(counter), {&creation, 1});

  scene->Texture(MARKED).Quad(LEFT).Texture(MARKED).Quad(RIGHT);
  CopyAsTexture(32, 0x100000);
  EXPECT_EQ(Load({0x100000, TextureFormat::RGBA8})->texture->GetRect(),
            (Common::Rectangle<int>{0, 0, 80, 32}));
  // Scaling changes the texture but not the guest's data: the last 64-byte tile of the 4096 bytes
  // is written, and the byte after them is not.
  EXPECT_EQ(RAM()[0x100000 + 32 * 32 * 4 - 64], 0xFF);
  EXPECT_EQ(RAM()[0x100000 + 32 * 32 * 4], 0);
  EXPECT_EQ(EndFrame().GetRect(), (Common::Rectangle<int>{0, 0, 32, 1}));

  const std::string log = video.TakeLog();
  EXPECT_EQ(CountOf(log, "OnDrawStarted Called"), 2u);
  EXPECT_EQ(CountOf(log, "OnProjection Called"), 2u);
  // The texture is bound twice but loaded and created once, so there is one line here and 32 * 32
  // texels in the counter.
  EXPECT_EQ(CountOf(log, "OnTextureLoad Called.  Texture: " + name), 1u);
  EXPECT_EQ(CountOf(log, "OnEFB Called. Original [32, 32], Scaled [80, 32]"), 1u);
  EXPECT_EQ(counter->texels, 32u * 32);
  EXPECT_EQ(counter->frames, 1u);
}

/// Gives a draw a pixel shader that puts out its uniform.
struct Paint : GraphicsModAction
{
  explicit Paint(std::string expression_) : expression(std::move(expression_)) {}

  // The uniforms are handed over as a pointer to the member `paint`, so this action must live as
  // long as the draw needs them. The declaration "ivec4 paint;" has to match that array's 16
  // bytes.
  void OnDrawStarted(DrawStartedArguments* draw) override
  {
    *draw->custom_pixel_shader = {
        "void process_fragment(in PelorinFragmentInput given, out PelorinFragmentOutput result) {"
        "  pelorin_process_emulated_fragment(given, result); result.main += " +
            expression + "; }",
        "ivec4 paint;"};
    *draw->custom_uniforms = {reinterpret_cast<const u8*>(paint.data()), sizeof(paint)};
  }

  const std::string expression;
  const std::array<s32, 4> paint{0, 100, 200, 0};
};

class CustomShaders : public ModRig
{
protected:
  // Adds an empty mod and then, once the manager is running, a Paint action for each expression.
  // They apply to draws with the marked texture; the plain quad beside it is the control.
  void StartWith(ShaderCompilationMode mode, std::initializer_list<const char*> expressions)
  {
    const GraphicsTarget marked = DrawStartedTarget{FindTextureName(MARKED)};
    WriteMod("mod", {});
    Add("mod");
    TestVideo::Set(GraphicsSettings::ShaderCompilationMode, int(mode));
    Start();
    for (const char* const expression : expressions)
      g_graphics_mod_manager->AddAction(std::make_unique<Paint>(expression), {&marked, 1});
  }

  Colour DrawFrame()
  {
    scene->Clear(BLACK).Texture(MARKED).Quad(LEFT).Texture(PLAIN).Quad(RIGHT);
    EndFrame();
    return scene->ColourAt(LEFT.Centre());
  }

  // `meanwhile` is the colour that the mode gives while the custom pipeline is being built. Adding
  // the uniform's 0, 100, 200 to red then gives the colour waited for.
  void ExpectToTakeOver(ShaderCompilationMode mode, Colour meanwhile)
  {
    StartWith(mode, {"ivec4(0, 1, 1, 0)", "custom_uniforms.paint"});
    // The ordinary pipeline may have come from the disk.
    EXPECT_THAT(DrawFrame(), testing::AnyOf(meanwhile, RED));
    EXPECT_TRUE(Eventually([&] { return IsNear(DrawFrame(), {255, 100, 200}); }));
    EXPECT_EQ(scene->ColourAt(RIGHT.Centre()), GREEN);
  }
};
ON_BOTH_RENDERERS(CustomShaders);

TEST_P(CustomShaders, TakeOverFromTheOrdinaryPipeline)
{
  ExpectToTakeOver(ShaderCompilationMode::Synchronous, RED);
}

TEST_P(CustomShaders, TakeOverFromTheUberShaders)
{
  ExpectToTakeOver(ShaderCompilationMode::AsynchronousUber, RED);
}

TEST_P(CustomShaders, TakeOverFromASkippedDraw)
{
  ExpectToTakeOver(ShaderCompilationMode::AsynchronousSkip, BLACK);
}

TEST_P(CustomShaders, ChangeNothingWhereOnlyUberShadersDraw)
{
  StartWith(ShaderCompilationMode::SynchronousUber, {"custom_uniforms.paint"});
  // Six frames give a wrongly used custom pipeline some time to appear.
  for (int frame = 0; frame < 6; ++frame)
    EXPECT_EQ(DrawFrame(), RED);
}

TEST_P(CustomShaders, ChangeNothingWhenTheyAreBroken)
{
  StartWith(ShaderCompilationMode::Synchronous, {"nonsense"});
  std::string alerts;
  EXPECT_TRUE(Eventually(
      [&]
      {
        // Checked on each try, so a broken shader may not disturb the draw even before its alert
        // arrives.
        EXPECT_EQ(DrawFrame(), RED);
        alerts += video.TakeAlerts();
        return testing::AssertionResult(!alerts.empty());
      }));
  // The failure must also last: the draw keeps its ordinary pipeline after the alert.
  for (int frame = 0; frame < 10; ++frame)
    EXPECT_EQ(DrawFrame(), RED);
  EXPECT_THAT(alerts, testing::HasSubstr("nonsense"));
  TakeComplaintsOfRefusedShaders();
}
}  // namespace
