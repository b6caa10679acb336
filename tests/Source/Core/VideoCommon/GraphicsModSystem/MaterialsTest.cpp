/*
 * Tests materials of graphics mods from their files to the pixels: passes over the presented
 * frame, passes over EFB copies, and a pipeline in place of a draw's own. Most tests write a small
 * mod, start the video and present frames until the expected colour comes, because assets load and
 * compile in the background. Others ask the CustomResourceManager for resources directly and
 * follow their states. Editing a file while the video runs must lead to a reload, so the tests
 * change files between waits and move their expectations along.
 */
#include <cstring>
#include <filesystem>

#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Assets/DirectFilesystemAssetLibrary.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/Resources/MaterialResource.h"
#include "VideoCommon/Resources/TextureResource.h"
#include "video/suite/Canvas.h"

namespace
{
using VideoCommon::Resource;

// The size of the frame that EndFrame presents when it is given none.
const std::string SMALL_FRAME = Target("xfb", "xfb1_64x32_6");

class Materials : public ModRig
{
protected:
  testing::AssertionResult FrameBecomes(Colour drawn, Colour expected)
  {
    return Eventually(
        [&]
        {
          // Drawn again for each try, so that a pass starts from the same colour and not from an
          // earlier result.
          scene->Clear(drawn);
          return IsNear(ReadPicture(EndFrame()).At(5, 5), expected);
        });
  }

  void WritePNG(const std::string& file, Colour colour, int side = 4)
  {
    // The picture is written under another name and then renamed, so a loader that is watching the
    // file can't meet half of it.
    ASSERT_TRUE(Picture(side, side, colour).Save(folders / "saving"));
    std::filesystem::rename(folders / "saving", folders / file);
  }

  /// The material of the folder "mod", with its shader and its texture "paper".
  std::shared_ptr<VideoCommon::DirectFilesystemAssetLibrary> MakeLibrary() const
  {
    // For tests that ask the manager for a resource themselves. The identifiers are those that the
    // material and its shader use for each other, so "mod" leads to "mod shader" and "paper".
    auto library = std::make_shared<VideoCommon::DirectFilesystemAssetLibrary>();
    library->SetAssetFiles("mod", {{"metadata", folders / "mod/material.json"}});
    library->SetAssetFiles("paper", {{"texture", folders / "mod/paper.png"}});
    library->SetAssetFiles("mod shader", {{"metadata", folders / "mod/shader.json"},
                                          {"vertex_shader", folders / "mod/shader.vert"},
                                          {"pixel_shader", folders / "mod/shader.frag"}});
    return library;
  }
};
ON_BOTH_RENDERERS(Materials);

TEST_P(Materials, TheExampleShadesTheFrameAndFollowsItsFiles)
{
  // What the mod's files say at the moment.
  float strength = 0.5f, brightness = 0.75f;
  Colour paper{240, 220, 180};
  bool compiles = true;

  // Draws a card of four colours, presents it and compares it with the values above. It reads them
  // by reference, so a test changes a file, then the matching variable, and waits for this to
  // hold.
  const auto frame_is_right = [&]
  {
    const std::pair<Cell, Colour> card[] = {{{0, 0, 200, 150}, {200, 40, 30}},
                                            {{200, 0, 640, 150}, {40, 190, 60}},
                                            {{0, 150, 200, 528}, {50, 70, 210}},
                                            {{200, 150, 640, 528}, {220, 210, 80}}};
    for (const auto& [cell, colour] : card)
      scene->Quad(cell, colour);
    const Picture frame = ReadPicture(EndFrame(640, 528));

    // The tint takes half the strength from green and the full strength from blue, and brightness
    // scales the whole. At 0.5 and 0.75, {200, 40, 30} becomes {150, 22, 11}.
    const auto dimmed = [&](Colour c, float green = 1, float blue = 1) {
      return Colour{u8(c.r * brightness), u8(c.g * green * brightness),
                    u8(c.b * blue * brightness)};
    };
    testing::AssertionResult result = testing::AssertionSuccess();
    for (const auto& [cell, colour] : card)
    {
      // While the shader doesn't compile, the frame must appear as drawn.
      const Colour expected = compiles ? dimmed(colour, 1 - strength / 2, 1 - strength) : colour;
      // Samples near the lower right corner of each cell, where a shift or a flip would show
      // another colour, and keeps the first failure for the message.
      result = !result ? result : IsNear(frame.At(cell.right - 2, cell.bottom - 2), expected);
    }
    // The swatches lie at x = 48, 80, 112 and 144, within the first cell. They are dimmed but not
    // tinted, and vanish into that cell's colour when there is no pass.
    for (int x = 48; const Colour swatch : {paper, GREEN, BLUE, MAGENTA})
    {
      result =
          !result ? result : IsNear(frame.At(x, 48), compiles ? dimmed(swatch) : card[0].second);
      x += 32;
    }
    return result;
  };

  CopyExampleMod();
  Add("example");
  Start();
  ASSERT_TRUE(Eventually(frame_is_right)) << video.TakeLog();

  // Two passes would hide a flip; one doesn't.
  Edit("example/materials/tint.json", "evening_dim", "");
  brightness = 1;
  ASSERT_TRUE(Eventually(frame_is_right));

  WritePNG("example/textures/paper.png", paper = {10, 120, 130});
  ASSERT_TRUE(Eventually(frame_is_right));

  // The property stays at 0.5, but the shader now halves it, so the effect is that of 0.25.
  Edit("example/shaders/tint.frag", "strength)", "strength / 2.0)");
  strength = 0.25f;
  ASSERT_TRUE(Eventually(frame_is_right));

  Edit("example/shaders/tint.frag", "/ 2.0", "/ /");
  compiles = false;
  ASSERT_TRUE(Eventually(
      [&]
      {
        // The log is taken only once the frame is right. Taken earlier, the line could be lost in
        // a try that fails for the old picture.
        return frame_is_right() ? testing::AssertionResult(
                                      CountOf(video.TakeLog(), "the shader doesn't compile") != 0)
                                : testing::AssertionFailure();
      }));
  EXPECT_NE(video.TakeAlerts(), "");

  Edit("example/shaders/tint.frag", "/ /", "/ 2.0");
  compiles = true;
  ASSERT_TRUE(Eventually(frame_is_right));

  // The units that held other kinds of textures serve the guest again.
  EXPECT_EQ(scene->Texture(Picture(32, 32, GREEN)).Quad({0, 0, 8, 8}).ColourAt({4, 4}), GREEN);
  video.Stop();
  video.TakeAlerts();  // a file may be loaded, and so compiled, twice
  TakeComplaintsOfRefusedShaders();
}

TEST_P(Materials, ActInTheOrderOfTheirWeights)
{
  WriteMaterialMod("add", SMALL_FRAME, "frag_output.main.r += 0.4;");
  WriteMaterialMod("halve", SMALL_FRAME, "frag_output.main.r *= 0.5;");
  WriteMaterialMod("off", SMALL_FRAME, "frag_output.main.g = 1.0;");
  for (const char* const name : {"add", "halve", "off"})
    Add(name);
  Start();
  // In the order of the list, 100 + 0.4 * 255 is 202, and half of that is 101. "off" is still on
  // and fills green.
  EXPECT_TRUE(FrameBecomes({100, 0, 0}, {101, 255, 0}));

  // The launcher has no control for either: it keeps a weight, and unlinks what is switched off.
  const std::string group_file = fmt::format("Config/GraphicMods/{}.json", GAME_ID);
  std::string entries;
  // Turns the order round: "halve" has the lower weight and acts first.
  for (const auto& [name, settings] : {std::pair{"add", R"("enabled": true, "weight": 2)"},
                                       std::pair{"halve", R"("enabled": true, "weight": 1)"},
                                       std::pair{"off", R"("enabled": false)"}})
  {
    entries += fmt::format(R"({{"source": "user", "path": "{}/{}/metadata.json", {}}}, )", GAME_ID,
                           name, settings);
  }
  // Each entry leaves a comma behind, and the 0 fills the place after the last one. It is not a
  // mod, and the others must load in spite of it.
  video.user_directory.Write(group_file, R"({"mods": [)" + entries + "0]}");
  ASSERT_TRUE(video.Start(GetParam()));
  scene.emplace();
  // Now 100 is halved to 50 before 102 is added, and green stays at zero.
  EXPECT_TRUE(FrameBecomes({100, 0, 0}, {152, 0, 0})) << video.TakeLog();
}

TEST_P(Materials, APassBlendsByItsOnlyOutput)
{
  WriteMaterialMod("mod", SMALL_FRAME, "frag_output.main = vec4(1, 0, 0, 0.25);");
  // The state asks for dual-source blending, but the shader has a single output, so its alpha of
  // 0.25 must serve for both factors.
  Edit("mod/material.json", "{", R"({"blending_state": {"blend_enable": 1, "use_dual_src": 1,
      "color_update": 1, "src_factor": 4, "dst_factor": 5},)");
  Add("mod");
  Start();
  // Red counts for a quarter, which is 64, and the blue below it for three quarters, which is 191.
  EXPECT_TRUE(FrameBecomes(BLUE, {64, 0, 191})) << video.TakeLog();
}

TEST_P(Materials, APassKnowsItsSurroundingsAndHasZerosForWhatTheMaterialLacks)
{
  // The shader checks its inputs itself and answers with a colour: red if one is wrong, otherwise
  // the texel of a sampler that has no texture. Green then carries the layer of the incoming
  // coordinates. At twice the resolution the frame of 64 by 32 is 128 by 64.
  WriteMaterialMod("mod", SMALL_FRAME, R"(
#ifdef HAS_unnamed
#error
#endif
    bool is_right = source_resolution == vec4(128, 64, 1.0 / 128.0, 1.0 / 64.0) &&
                    target_resolution == source_resolution && window_resolution.x >= 1.0 &&
                    source_region == vec4(0, 0, 1, 1) && source_layer == 0 && time == 0u &&
                    graphics_api == api && efb_scale == 2u && flag && pair == ivec2(-3, 4) &&
                    lacking == vec4(0);
    frag_output.main = is_right ? texture(samp_unnamed, vec3(0)) : vec4(1, 0, 0, 1);
    frag_output.main.g = frag_input.tex0.z;)");
  // Four properties are declared, but the material gives values for three, so `lacking` must read
  // as zeros.
  WriteShaderMetadata("mod", R"({"type": "bool", "code_name": "flag", "description": ""},
                                {"type": "int2", "code_name": "pair", "description": ""},
                                {"type": "int", "code_name": "api", "description": ""},
                                {"type": "rgba", "code_name": "lacking", "description": ""})",
                      R"({"name": "unnamed", "type": 2})");
  // The value goes into the material as the property `api`, to be compared with the built-in
  // graphics_api.
  const APIType api = GetParam().label == VULKAN.label ? APIType::Vulkan : APIType::OpenGL;
  WriteMaterial(
      "mod", fmt::format(R"({{"type": "bool", "value": true}}, {{"type": "int2", "value": [-3, 4]}},
                                      {{"type": "int", "value": {}}})",
                         int(api)));
  Add("mod");
  TestVideo::Set(GraphicsSettings::InternalResolution, 2);
  TestVideo::Set(GraphicsSettings::StereoMode, 1);
  Start();
  // Red and blue come from the unfilled sampler and green is zero in the first layer. In the
  // second layer green is one, which makes white.
  EXPECT_TRUE(FrameBecomes(BLACK, MAGENTA)) << video.TakeLog();
  EXPECT_EQ(ReadPicture(EndFrame(), 1).At(5, 5), WHITE);
}

TEST_P(Materials, ShadeACopyThatTheGameSamples)
{
  WriteMaterialMod("mod", Target("efb", "efb1_32x32_6"), "frag_output.main.g = 1.0;");
  Add("mod");
  Start();
  // Alone, and as a part of an older one.
  for (const int width : {32, 64})
  {
    // With a width of 64 a wide copy is made first and a narrow one over its left half, both with
    // a stride of 1024. The mod's target fits the narrow one, whose shaded texels must then show
    // in the wide texture.
    EXPECT_TRUE(Eventually(
        [&]
        {
          scene->Clear(RED);
          for (const int copied : {width, 32})
          {
            Copy({0, 0, copied, 32}, {.address = 0x100000, .format = EFBCopyFormat::RGBA8},
                 width * 16);
          }
          // The blue picture gives the draw a texture of the right size, and SetUnit then points
          // the unit at the copy. Blue in the result would mean that the copy wasn't used.
          scene->Clear(BLACK).Texture(Picture(width, 32, BLUE));
          SetUnit({0x100000, TextureFormat::RGBA8, u32(width)});
          const Colour shown = scene->Quad({0, 0, width, 32}).ColourAt({5, 5});
          EndFrame();
          // Red from the clear and green from the pass.
          return IsNear(shown, {255, 255, 0});
        }))
        << width << '\n'
        << video.TakeLog();
  }
}

TEST_P(Materials, ShareAShaderThatKnowsWhichOfThemFillsItsSampler)
{
  // Only the second level, of two texels, and only repeated and unfiltered gives green.
  WriteMaterialMod("full", SMALL_FRAME, R"(
#ifdef HAS_paper
  frag_output.main = textureLod(samp_paper, vec2(1.4, 0.5), 1.0);
#else
  frag_output.main.g = 1.0;
#endif)",
                   R"({"name": "paper", "data": {"texture": "it.png", "metadata": "it.json"}})");
  // The sampler's name "paper" is what the shader sees as samp_paper and HAS_paper; the latter
  // must be defined only for the material that fills it.
  WriteShaderMetadata("full", "", R"({"name": "paper", "type": 1})");
  WriteMaterial("full", "", R"({"asset": "paper"})");
  folders.Write("full/it.json", R"({"type": "texture2d", "wrap_mode": {"u": "repeat", "v": "clamp"},
      "filter_mode": {"min": "near", "mag": "near", "mipmap": "near"}})");
  // On this level 1.4 repeats to 0.4, which is 0.8 of a texel and so falls into the green one.
  // Clamping would give magenta, and filtering would mix in 30% of it.
  Picture level(2, 1, GREEN);
  level.pixels[1] = MAGENTA;
  ASSERT_TRUE(Picture(4, 2, MAGENTA).Save(folders / "full/it.png"));
  ASSERT_TRUE(level.Save(folders / "full/it_mip1.png"));

  WriteMaterialMod("empty", Target("xfb", "xfb1_32x32_6"), "");
  // Both materials now share one shader, but "empty" gives it no texture and must get the other
  // branch.
  Edit("empty/material.json", "empty shader", "full shader");
  Add("full");
  Add("empty");
  Start();
  EXPECT_TRUE(FrameBecomes(RED, GREEN)) << video.TakeLog();
  EXPECT_TRUE(Eventually(
      [&]
      {
        scene->Clear(RED);
        // The other branch leaves the red of the frame and fills green.
        return IsNear(ReadPicture(EndFrame(32, 32)).At(5, 5), {255, 255, 0});
      }))
      << video.TakeLog();
}

TEST_P(Materials, MoveUpWhereTheirVerticesDo)
{
  WriteMaterialMod("mod", SMALL_FRAME, "");
  Edit("mod/material.json", "{", R"({"cull_mode": 1,)");
  // Clip space is two units high, so the pass moves up by half the frame.
  Edit("mod/shader.vert", "\n}", "\n  vertex_output.position.y += 1.0;\n}");
  Add("mod");
  Start();
  EXPECT_TRUE(Eventually(
      [&]
      {
        // The lower half is green, and the move brings it to the top, where the pixel is read. A
        // move the other way would leave red there.
        scene->Clear(RED).Quad({0, 16, 64, 32}, GREEN);
        return IsNear(ReadPicture(EndFrame()).At(5, 5), GREEN);
      }))
      << video.TakeLog();
}

// A material that no longer uses a texture must not fail with it. The steps make the texture fail
// at the moment when the material has been changed but not yet loaded again.
TEST_P(Materials, OutliveATextureThatTheyHaveDropped)
{
  WriteMaterialMod("mod", SMALL_FRAME, "");
  WriteMaterial("mod", "", R"({"asset": "paper"})");
  WritePNG("mod/paper.png", RED);
  const auto library = MakeLibrary();
  Start();
  VideoCommon::CustomResourceManager& manager = video.system.GetCustomResourceManager();
  // Both pointers are kept for the whole test, as a reload changes the state of a resource and not
  // its address.
  const Resource* const material = manager.GetMaterialResource("mod", library);
  const Resource* const texture = manager.GetTextureResource("paper", library);
  // Presents frames until the resource has the state. `looked_up` asks for the material in each of
  // them, as a user of it would; without that a reloaded material is expected to rest at Pending.
  const auto becomes = [&](const Resource* resource, Resource::State state, bool looked_up)
  {
    return Eventually(
        [&]
        {
          EndFrame();
          if (looked_up)
            manager.GetMaterialResource("mod", library);
          return testing::AssertionResult(resource->GetState() == state);
        });
  };
  ASSERT_TRUE(becomes(material, Resource::State::Ready, true)) << video.TakeLog();

  WriteMaterial("mod", "");
  manager.ReloadAsset("mod");
  // Waits without a lookup, so that the material is still unloaded when its former texture breaks.
  ASSERT_TRUE(becomes(material, Resource::State::Pending, false));
  // These bytes are no picture, so the reload must end in Failed.
  folders.Write("mod/paper.png", "torn");
  manager.ReloadAsset("paper");
  ASSERT_TRUE(becomes(texture, Resource::State::Failed, false));
  // The lookups resume, and the new material must become ready although "paper" has failed.
  EXPECT_TRUE(becomes(material, Resource::State::Ready, true)) << video.TakeLog();
}

TEST_P(Materials, FollowAFileThatTheyShare)
{
  WriteMaterialMod("mod", SMALL_FRAME, "frag_output.main.r = 1.0;");
  // The copy is made before material.json gets its follower, so that "next" ends the chain and
  // doesn't follow itself.
  std::filesystem::copy(folders / "mod/material.json", folders / "mod/next.json");
  Edit("mod/next.json", "mod shader", "next shader");
  WriteMaterial("mod", "", "", "next");
  // Two shader assets name the same three files, so an edit of one file has to reach both of them.
  Edit("mod/metadata.json", R"("assets": [)", R"("assets": [
      {"name": "next", "data": {"metadata": "next.json"}},
      {"name": "next shader", "data": {"metadata": "shader.json", "vertex_shader": "shader.vert",
                                       "pixel_shader": "shader.frag"}},)");
  Add("mod");
  Start();
  ASSERT_TRUE(FrameBecomes(BLACK, RED)) << video.TakeLog();
  // Each pass adds its half.
  Edit("mod/shader.frag", "r = 1.0", "g += 0.5");
  // Two halves fill green. If only one of the assets were reloaded, the other pass would still set
  // red.
  EXPECT_TRUE(FrameBecomes(BLACK, GREEN)) << video.TakeLog();
}

// Builds a material for the key of an ordinary draw and then does by hand what such a draw does:
// vertices, constants, samplers, pipeline, draw. The resulting colour takes one channel each from
// the vertex, the texture and the property.
TEST_P(Materials, OneWithTheKeyOfADrawTakesThePlaceOfItsPipeline)
{
  WriteMaterialMod("mod", SMALL_FRAME, R"(
    frag_output.main.g = int(texture(samp_paper, vec2(0.5)).g * 255.0 + 0.5);
    frag_output.main.b = custom_uniforms.blue;)");
  // The texture's red is 1.0, so sampling it in the vertex shader moves the triangle right by half
  // the width, 320 pixels.
  Edit("mod/shader.vert", "\n}",
       "\nvertex_output.position.x += texture(samp_paper, vec2(0.5)).r;\n}");
  WriteShaderMetadata("mod", R"({"type": "int", "code_name": "blue", "description": ""})",
                      R"({"name": "paper", "type": 1})");
  WriteMaterial("mod", R"({"type": "int", "value": 77})", R"({"asset": "paper"})");
  WritePNG("mod/paper.png", {255, 150, 0});
  const auto library = MakeLibrary();
  Start();

  // A flushed draw is needed first, because the key is taken from the state that it leaves in the
  // vertex manager.
  scene->Quad({0, 0, 8, 8}).Flush();
  const PipelineUid key = g_vertex_manager->GetPipelineKey();
  VideoCommon::MaterialResource* material = nullptr;
  ASSERT_TRUE(Eventually(
      [&]
      {
        EndFrame();
        // Asked for in each frame until it is ready. The key is part of the request, since the
        // pipeline must suit that draw's vertex format and state.
        material = video.system.GetCustomResourceManager().GetMaterialResource("mod", key, library);
        return testing::AssertionResult(material->GetState() == Resource::State::Ready);
      }))
      << video.TakeLog();
  const VideoCommon::MaterialResource::Data& data = material->GetData();

  const VertexDeclaration& layout = key.vertex_format->GetVertexDeclaration();
  // Follows the layout of the key's vertex format, not a struct, because the pipeline reads with
  // these offsets. Attributes that aren't filled in stay zero.
  std::vector<u8> vertices(3 * layout.stride);
  for (u8* vertex = vertices.data();
       const auto& position : {Scene::At(0, 0), Scene::At(99, 0), Scene::At(0, 99)})
  {
    const Colour colour{200, 0, 0};
    std::memcpy(vertex + layout.position.offset, position.data(), sizeof(position));
    std::memcpy(vertex + layout.colors[0].offset, &colour, sizeof(colour));
    vertex += layout.stride;
  }
  // An ordinary draw sets up the target and the constants, such as the projection, that the
  // pipeline shares with it. It lies at y = 100, away from the pixels checked below.
  scene->Clear(BLACK).Quad({0, 100, 8, 108}).Flush();
  u32 base_vertex = 0, base_index = 0;
  // Fills in base_vertex, which the draw below needs to find its three vertices. There are no
  // indices.
  g_vertex_manager->UploadUtilityVertices(vertices.data(), layout.stride, 3, nullptr, 0,
                                          base_vertex, base_index);
  // The constants must be set before UploadUniforms, or the draw would not see the 77 for blue.
  video.system.GetPixelShaderManager().SetCustomConstants(data.uniform_data);
  g_vertex_manager->UploadUniforms();
  data.BindSamplers();
  g_gfx->SetPipeline(data.pipeline.get());
  g_gfx->Draw(base_vertex, 3);
  // Gives the units back after the draw, so that the material's samplers don't stay for later
  // ones.
  data.UnbindSamplers();

  // Red 200 is the vertex colour, green 150 the texture and blue 77 the property. The same point
  // 320 pixels further left must be empty, which shows that the triangle moved and wasn't
  // stretched.
  EXPECT_EQ(scene->ColourAt({320 + 10, 10}), (Colour{200, 150, 77}));
  EXPECT_EQ(scene->ColourAt({10, 10}), BLACK);
}

// Two mods with one large texture each act on frames of different sizes, so presenting one size or
// the other decides which texture is in use.
TEST_P(Materials, ComeBackAfterTheirTextureWasEvicted)
{
  constexpr int SIDE = 256;
  for (const auto& [name, colour, target] :
       {std::tuple{"a", RED, SMALL_FRAME}, std::tuple{"b", BLUE, Target("xfb", "xfb1_32x32_6")}})
  {
    WriteMaterialMod(
        name, target, "frag_output.main = texture(samp_it, vec2(0.5));",
        fmt::format(R"({{"name": "{} texture", "data": {{"texture": "it.png"}}}})", name));
    WriteShaderMetadata(name, "", R"({"name": "it", "type": 1})");
    WriteMaterial(name, "", fmt::format(R"({{"asset": "{} texture"}})", name));
    WritePNG(fmt::format("{}/it.png", name), colour, SIDE);
    Add(name);
  }
  Start();
  VideoCommon::CustomResourceManager& manager = video.system.GetCustomResourceManager();
  // The manager is started again with a smaller budget before the first frame has loaded anything.
  manager.Shutdown();
  // A texture takes 256 * 256 * 4 = 262144 bytes and the room is 393216, so the second one can't
  // stay beside the first.
  manager.Initialize((u64(2) << 30) + SIDE * SIDE * 6);  // room for a texture and a half

  ASSERT_TRUE(FrameBecomes(BLACK, RED));
  const VideoCommon::TextureResource* const red = manager.GetTextureResource("a texture", nullptr);
  // Frames of the other size bring in the blue texture, which pushes the red one out.
  ASSERT_TRUE(Eventually([&] { return IsNear(ReadPicture(EndFrame(32, 32)).At(5, 5), BLUE); }));
  // The resource itself outlives the eviction, and only its data is gone, so the pointer may still
  // be used here.
  EXPECT_EQ(red->GetData(), nullptr);

  // Its texture on the GPU has gone to the other meanwhile, and must not show.
  EXPECT_TRUE(Eventually(
      [&]
      {
        const Colour shown = ReadPicture(EndFrame()).At(5, 5);
        // Checked in each frame until red is back, since a stale binding might show for a single
        // frame only.
        EXPECT_NE(shown, BLUE);
        return IsNear(shown, RED);
      }));
}
}  // namespace
