/*
 * Checks how the option block of a post-processing shader is read, how saved values take the place
 * of the defaults, and where the options land in the uniform block. One shader text serves the
 * first two tests: it is parsed directly, then written to a user folder and loaded by name along
 * with an ini file. The third test parses nothing. It builds options by hand, compiles the
 * generated header with glslang and compares the reflected offsets with the C++ struct.
 */
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>

#include "VideoBackends/Vulkan/ShaderSource.h"
#include "VideoCommon/Present/PostProcessingShaderText.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"

using testing::ElementsAre;
using testing::Key;

namespace
{
// The oddities in this text are matched by expectations below. A name before the first section and
// a commented-out line give no option, an unknown section still gives one, and text behind a
// closing bracket does no harm. The two blocks named twice don't merge: the later one replaces the
// earlier, so MinValue = 7 is lost.
constexpr std::string_view SHADER = R"(/*
[configuration]
OptionName = before_any_section
[OptionRangeInteger]
OptionName = twice
MinValue = 7
[Whatever]
OptionName = on
DefaultValue = true
# OptionName = comment
[OptionRangeFloat] and more
GUIName = "Five values"
OptionName = Vector
DependentOption = on
DefaultValue = 1, 2.5, 3, 4, 5
StepAmount = 0.25
[OptionRangeInteger]
OptionName = twice
DefaultValue = 0x10, 010, 3 , 4
MaxValue = 1, 0x80000000
[/configuration]
*/)";

/// By glslang's reflection.
std::map<std::string, int> FindUniformOffsets(const std::string& pixel_shader)
{
  glslang::InitializeProcess();
  const std::string source =
      Vulkan::BuildVulkanShaderSource(pixel_shader, Vulkan::GRAPHICS_SHADER_HEADER, false);
  // The shader object keeps this pointer and makes no copy, so the source string has to live until
  // parsing is done.
  const char* const text = source.c_str();
  const auto rules = EShMessages(EShMsgSpvRules | EShMsgVulkanRules);
  glslang::TShader shader(EShLangFragment);
  shader.setStrings(&text, 1);
  EXPECT_TRUE(shader.parse(GetDefaultResources(), 450, false, rules)) << shader.getInfoLog();
  glslang::TProgram program;
  program.addShader(&shader);
  // With this flag, block members that the shader never reads are reported too. The main function
  // below names only game_gamma, so other members could otherwise be missing from the map.
  EXPECT_TRUE(program.link(rules) && program.buildReflection(EShReflectionAllBlockVariables));

  std::map<std::string, int> offsets;
  for (int i = 0; i < program.getNumUniformVariables(); ++i)
    offsets[program.getUniform(i).name] = program.getUniform(i).offset;
  return offsets;
}
}  // namespace

TEST(PostProcessingShader, DeclaresItsOptionsInABlock)
{
  PostProcessingShaderConfig config;
  config.ParseOptionBlock(SHADER);
  // This has to hold before the lookups below, since operator[] would insert a missing option
  // instead of failing. Capitals sort first, hence Vector before on.
  ASSERT_THAT(config.m_options, ElementsAre(Key("Vector"), Key("on"), Key("twice")));
  const PostProcessingOption& vector = config.m_options["Vector"];
  EXPECT_EQ(vector.m_gui_name, "Five values");
  EXPECT_EQ(vector.m_dependent_option, "on");
  // A vector ends at four values, so the 5 is dropped.
  EXPECT_THAT(vector.m_float_values, ElementsAre(1, 2.5, 3, 4));
  EXPECT_THAT(vector.m_float_step, ElementsAre(0.25));
  EXPECT_TRUE(config.m_options["on"].m_bool_state);
  // 0x10 is hexadecimal 16 and 010 is octal 8. The 3 with a space behind it doesn't parse and ends
  // the list, which loses the 4 as well. In the same way 0x80000000, one more than the largest
  // int, leaves the maximum with only its 1.
  EXPECT_THAT(config.m_options["twice"].m_integer_values, ElementsAre(16, 8));
  EXPECT_THAT(config.m_options["twice"].m_integer_max, ElementsAre(1));
  EXPECT_THAT(config.m_options["twice"].m_integer_min, ElementsAre());

  // The same config is parsed again, so the options of the text before must go. The second text
  // has a section without a name and no end marker; the third has its end marker before the start.
  for (const char* text : {"", "[configuration]\n[OptionBool]\n",
                           "[/configuration]\n[configuration]\n[OptionBool]\nOptionName = a\n"})
  {
    config.ParseOptionBlock(text);
    EXPECT_TRUE(config.m_options.empty()) << text;
  }
}

TEST(PostProcessingShader, IsLoadedWithTheSavedValuesThatParse)
{
  TestVideo video;
  video.user_directory.Write("Shaders/Anaglyph/mine.glsl", SHADER);
  video.user_directory.Write("Config/PostProcessing.ini",
                             "[mine-options]\nVector = 9, nine\non = False\ntwice = 1, 2, 3\n");
  PostProcessingShaderConfig config;
  g_active_video_settings.stereo_mode = StereoMode::Anaglyph;
  config.Load("mine");
  EXPECT_EQ(config.m_shader_text, SHADER);
  // One bad value refuses the whole saved line: the 9 before "nine" doesn't replace the default 1.
  EXPECT_THAT(config.m_options["Vector"].m_float_values, ElementsAre(1, 2.5, 3, 4));
  EXPECT_FALSE(config.m_options["on"].m_bool_state);
  // The saved line may hold more values than the default, here three for two.
  EXPECT_THAT(config.m_options["twice"].m_integer_values, ElementsAre(1, 2, 3));

  g_active_video_settings.stereo_mode = StereoMode::Off;
  // Without the stereo mode the Anaglyph folder isn't searched, so the name is no longer found and
  // nothing of the first load may remain.
  config.Load("mine");
  EXPECT_EQ(config.m_shader_name, "");
  EXPECT_TRUE(config.m_options.empty());
  EXPECT_THAT(video.TakeLog(),
              testing::ContainsRegex("shader not found: .*/Sys/Shaders/mine.glsl"));
}

TEST(PostProcessingShader, FindsEachUniformWhereItIsWritten)
{
  using enum PostProcessingOption::Kind;
  PostProcessingOptions options;
  // Mixed sizes matter here: plain std140 packing would put a bool only 12 bytes after the start
  // of a float3, inside the same 16 bytes.
  for (const auto& [kind, count] :
       {std::pair{Float, 3}, {Bool, 0}, {Integer, 2}, {Float, 1}, {Integer, 4}, {Float, 2}})
  {
    // The size is taken before the insertion, which gives option0 to option5. Single digits also
    // keep the sorted map in the order of creation.
    PostProcessingOption& option = options["option" + std::to_string(options.size())];
    option.m_kind = kind;
    option.m_float_values.resize(count);
    option.m_integer_values.resize(count);
  }
  auto offsets = FindUniformOffsets(MakePixelHeader(options) +
                                    "void main() { SetOutput(Sample() * game_gamma); }");

// One spelling serves as shader name and as C++ field, so renaming either side alone breaks the
// match.
#define MEMBER(name) testing::Pair(#name, offsetof(PostProcessingUniforms, name))
  EXPECT_THAT(offsets, testing::IsSupersetOf({MEMBER(resolution),
                                              MEMBER(target_resolution),
                                              MEMBER(window_resolution),
                                              MEMBER(stereo_views),
                                              MEMBER(src_rect),
                                              MEMBER(src_layer),
                                              MEMBER(time),
                                              MEMBER(graphics_api),
                                              MEMBER(intermediary_buffer),
                                              MEMBER(resampling_method),
                                              MEMBER(correct_color_space),
                                              MEMBER(game_color_space),
                                              MEMBER(correct_gamma),
                                              MEMBER(game_gamma),
                                              MEMBER(sdr_display_gamma_sRGB),
                                              MEMBER(sdr_display_custom_gamma),
                                              MEMBER(linear_space_output),
                                              MEMBER(hdr_output),
                                              MEMBER(hdr_paper_white_nits),
                                              MEMBER(hdr_sdr_white_nits)}));
  for (int k = 0; k < 6; ++k)
    EXPECT_EQ(offsets["option" + std::to_string(k)], FIRST_OPTION_SLOT + k * OPTION_SLOT_SIZE);
}
