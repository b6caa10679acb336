/*
 * Loads mods with unreadable, endless, circular, oversized or mismatched assets and checks that
 * each is refused with a line in the log while a good mod beside them still shades the frame. The
 * broken mods would add red and the good one adds blue or green, so one pixel tells which of them
 * ran. Assets load in the background, so the tests present frames and gather the log until each
 * expected line has come. A second fixture does the same, on Vulkan alone, for shaders that use
 * resources outside the pipeline layout.
 */
#include <filesystem>

#include <sys/stat.h>

#include <fmt/core.h>

#include "Source/Core/VideoCommon/GraphicsModSystem/ModRig.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "video/suite/Canvas.h"

namespace
{
namespace fs = std::filesystem;

/// `pattern` for each number, with commas between.
std::string Repeat(int count, const std::string& pattern)
{
  std::string text;
  // Two numbers are passed, so a pattern can use {}, {0} or {1}, and its literal braces must be
  // doubled. Repeat(2, "p{}") gives "p0,p1".
  for (int i = 0; i < count; ++i)
    text += (i == 0 ? "" : ",") + fmt::format(fmt::runtime(pattern), i, i + 1);
  return text;
}

class HostileMods : public ModRig
{
protected:
  /// The mod's file becomes a pipe, or a link to `target`.
  void Replace(const std::string& file, const char* target = nullptr)
  {
    // The old file must go first, as neither a link nor a pipe can be made over it. Opening a pipe
    // that has no writer blocks a plain read, and /dev/zero has no end.
    fs::remove(folders / file);
    if (target)
      fs::create_symlink(target, folders / file);
    else
      ASSERT_EQ(mkfifo((folders / file).c_str(), 0600), 0);
  }
};
ON_BOTH_RENDERERS(HostileMods);

TEST_P(HostileMods, AreLeftOutWhileTheSoundOneBesideThemWorks)
{
  using Name = const std::string&;
  const auto use_texture = [&](Name mod)
  { WriteMaterial(mod, "", fmt::format(R"({{"asset": "{} texture"}})", mod)); };
  // Uses the example's layered texture with the metadata of its sky, so a cube map is asked of a
  // file with too few faces.
  const auto use_two_faces = [&](Name mod)
  {
    use_texture(mod);
    fs::copy(folders / "example/textures", folders / mod);
    Edit(mod + "/metadata.json", R"("it.png")", R"("layers.dds", "metadata": "sky.json")");
  };
  const auto include = [&](Name mod, Name file)
  { Edit(mod + "/shader.frag", "void", fmt::format("#include \"{}\"\nvoid", file)); };
  const auto chain = [&](Name mod, int followers)
  {
    // Declares the followers "<mod> 0", "<mod> 1" and so on, each with a numbered file of its own.
    const std::string assets =
        Repeat(followers, R"({{"name": ")" + mod + R"( {0}", "data": {{"m": "{0}.json"}}}})");
    Edit(mod + "/metadata.json", R"("assets": [)", R"("assets": [)" + assets + ",");
    // Goes backwards and uses material.json as the draft: each version names the next follower and
    // is copied to its number. The last round, at -1, leaves material.json itself pointing to
    // follower 0. With two followers the order is material, 0, 1.
    for (int i = followers - 1; i >= -1; --i)
    {
      WriteMaterial(mod, "", "", i + 1 == followers ? "" : fmt::format("{} {}", mod, i + 1));
      if (i >= 0)
        fs::copy(folders / (mod + "/material.json"), folders / fmt::format("{}/{}.json", mod, i));
    }
  };

  const struct
  {
    // The name is also the folder and the asset's name. `spoil` damages a mod that was whole, and
    // `line` is the part of the log that must tell of it.
    std::string name;
    std::function<void(Name)> spoil;
    std::string line;
  } cases[] = {
      {"piped texture", [&](Name m) { use_texture(m), Replace(m + "/it.png"); },
       "'piped texture texture'"},
      {"endless texture", [&](Name m) { use_texture(m), Replace(m + "/it.png", "/dev/zero"); },
       "'endless texture texture'"},
      {"piped shader", [&](Name m) { Replace(m + "/shader.frag"); }, "'piped shader shader' error"},
      {"endless shader", [&](Name m) { Replace(m + "/shader.vert", "/dev/zero"); },
       "'endless shader shader' error"},
      {"root", [&](Name m) { Replace(m + "/material.json", "/"); }, "'root' error"},
      {"two types", [&](Name m) { WriteMaterial(m, "", R"({"asset": "two types"})"); },
       "'two types' expected to have a texture entry"},
      {"loop", [&](Name m) { WriteMaterial(m, "", "", "loop"); },
       "'loop' can't be used: the material follows itself"},
      {"ring", [&](Name m) { chain(m, 2), Edit(m + "/1.json", R"("")", R"("ring")"); },
       "'ring' can't be used: the material follows itself"},
      {"chain", [&](Name m) { chain(m, 16); },
       "'chain' can't be used: too many materials follow it"},
      {"entries", [&](Name m) { WriteMaterial(m, "", Repeat(8, "{{}}")); },
       "'entries' can't be used: the material has too many textures"},
      {"samplers",
       [&](Name m) { WriteShaderMetadata(m, "", Repeat(8, R"({{"name": "s{}", "type": 1}})")); },
       "the shader has too many samplers"},
      {"values", [&](Name m) { WriteMaterial(m, Repeat(1001, R"({{"type": "int"}})")); },
       "the material has too many properties"},
      {"properties",
       [&](Name m)
       {
         WriteShaderMetadata(
             m, Repeat(1001, R"({{"type": "int", "code_name": "p{}", "description": ""}})"));
       },
       "the shader has too many properties"},
      {"kind",
       [&](Name m) { use_texture(m), WriteShaderMetadata(m, "", R"({"name": "s", "type": 2})"); },
       "texture 0 is not of the kind that the shader samples"},
      {"cube", use_two_faces, "a cube map needs six square faces"},
      {"climber", [&](Name m) { include(m, "../example/shaders/colour.glsl"); },
       "'climber shader' can't be used"},
      {"mirror", [&](Name m) { include(m, "shader.frag"); }, "'mirror shader' can't be used"},
  };

  CopyExampleMod();
  for (const auto& c : cases)
  {
    // A pass of a spoilt mod that ran after all would set red to full.
    WriteMaterialMod(
        c.name, Target("xfb", "xfb1_64x32_6"), "frag_output.main.r = 1.0;",
        fmt::format(R"({{"name": "{} texture", "data": {{"texture": "it.png"}}}})", c.name));
    ASSERT_TRUE(Picture(4, 4).Save(folders / (c.name + "/it.png")));
    // Spoiling comes after the whole mod is written, since it edits or replaces those files.
    c.spoil(c.name);
    Add(c.name);
  }
  // The factors lie far beyond any texture size, and the offset is beyond the range of a float.
  WriteMod("huge", {{Target("efb", "efb1_32x32_6"), "scale", R"({"X": 1e30, "Y": 1e-30})"},
                    {R"({"type": "projection", "value": "3d"})", "move", R"({"X": 1e300})"}});
  Add("huge");
  // At every limit.
  WriteMaterialMod("sound", Target("xfb", "xfb1_64x32_6"),
                   "frag_output.main.b += 16.0 / 255.0 + p999;");
  // One more property or sampler is what "properties" and "samplers" are refused for. The shader
  // reads p999, the last one, which has no value in the material and so must add zero.
  WriteShaderMetadata("sound",
                      Repeat(1000, R"({{"type": "float", "code_name": "p{}", "description": ""}})"),
                      Repeat(7, R"({{"name": "s{}", "type": 1}})"));
  // The material and its 15 followers make 16 passes, each adding 16 of 255 to blue. That reaches
  // 256 and saturates; with one pass missing it would be 240.
  chain("sound", 15);
  Add("sound");
  Start();

  std::string log;
  EXPECT_TRUE(Eventually(
      [&]
      {
        const Colour shown = ReadPicture(EndFrame()).At(5, 5);
        // Holds in each frame, also while assets are still loading: no refused mod may show even
        // briefly.
        EXPECT_EQ(shown.r, 0);
        log += video.TakeLog();
        for (const auto& c : cases)
        {
          // The log is gathered over the frames, because the lines arrive at different times.
          if (CountOf(log, c.line) == 0)
            return testing::AssertionFailure() << "No line for " << c.name;
        }
        return IsNear(shown, BLUE);
      }))
      << log;

  // The huge width must end at the largest texture size of the backend, and the tiny height at one
  // line.
  Copy({0, 0, 32, 32}, {.address = 0x100000, .format = EFBCopyFormat::RGBA8}, 32 * 16);
  EXPECT_EQ(Load({0x100000, TextureFormat::RGBA8})->texture->GetRect(),
            (Rect{0, 0, int(g_backend_info.max_texture_size), 1}));
  // Draws with the offset of 1e300; here it is enough that the draw gets through.
  scene->Perspective(1, 10).Quad({0, 0, 8, 8});

  // An asset may be tried twice, but then the log falls silent.
  int silent_frames = 0;
  EXPECT_TRUE(Eventually(
      [&]
      {
        EndFrame();
        log = video.TakeLog();
        // Any line about an asset starts the count again, so ten quiet frames in a row are needed.
        // A mod that was retried without end would not pass.
        silent_frames = CountOf(log, "Asset") == 0 ? silent_frames + 1 : 0;
        return testing::AssertionResult(silent_frames == 10) << log;
      }));

  video.Stop();
  EXPECT_THAT(video.TakeAlerts(), testing::HasSubstr("colour.glsl"));
  TakeComplaintsOfRefusedShaders();
}

/// Mesa ends the process over what its layout lacks, and so may any driver.
class ModsOnVulkan : public ModRig
{
};
INSTANTIATE_TEST_SUITE_P(, ModsOnVulkan, testing::Values(VULKAN),
                         testing::PrintToStringParamName());

TEST_P(ModsOnVulkan, FailWithALineThatNamesWhatThePipelineLacks)
{
  const std::string sample = "texture(picture, vec2(0)).r";
  const struct
  {
    // `declaration` names a resource that the layout doesn't offer, `value` reads it so that the
    // shader really uses it, and `lacking` is the name that the log must give.
    std::string name, declaration, value, lacking;
  } cases[] = {
      {"no set", "layout(binding = 0) uniform sampler2D picture;", sample, "'picture'"},
      {"ninth", "SAMPLER_BINDING(8) uniform sampler2D picture;", sample, "'picture'"},
      {"set", "layout(set = 3, binding = 0) uniform sampler2D picture;", sample, "'picture'"},
      {"array", "SAMPLER_BINDING(1) uniform sampler2D pictures[2];",
       "texture(pictures[1], vec2(0)).r", "'pictures'"},
      {"storage", "SSBO_BINDING(0) buffer Store { float stored; };", "stored", "'Store'"},
      {"image", "layout(set = 1, binding = 1, r32f) uniform image2D picture;",
       "imageLoad(picture, ivec2(0)).r", "'picture'"},
      {"constants", "layout(push_constant) uniform Push { float pushed; };", "pushed", "'Push'"},
  };
  for (const auto& c : cases)
  {
    WriteMaterialMod(c.name, Target("xfb", "xfb1_64x32_6"),
                     "frag_output.main.r = " + c.value + ";");
    Edit(c.name + "/shader.frag", "void", c.declaration + "\nvoid");
    Add(c.name);
  }
  // Declares the same sampler as the first case but doesn't read it. An unused resource asks
  // nothing of the layout, so this mod must work and turn the frame green.
  WriteMaterialMod("unused", Target("xfb", "xfb1_64x32_6"), "frag_output.main.g = 1.0;");
  Edit("unused/shader.frag", "void", cases[0].declaration + "\nvoid");
  Add("unused");
  Start();

  std::string log;
  EXPECT_TRUE(Eventually(
      [&]
      {
        // Green without red means that the good mod ran and none of the refused ones added to it.
        const Colour shown = ReadPicture(EndFrame()).At(5, 5);
        log += video.TakeLog();
        for (const auto& c : cases)
        {
          if (CountOf(log, fmt::format("Asset '{}' can't be used", c.name)) == 0)
            return testing::AssertionFailure() << "No line for " << c.name;
        }
        return IsNear(shown, GREEN);
      }))
      << log;
  // Checked after the wait, when the log holds the line of each case.
  for (const auto& c : cases)
    EXPECT_THAT(log, testing::HasSubstr(c.lacking)) << c.name;
}
}  // namespace
