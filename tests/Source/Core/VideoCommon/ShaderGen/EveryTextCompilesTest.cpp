/*
 * Generates shader texts for three APIs under made-up hosts and checks that they compile and
 * validate. A test typically calls NextHost, which sets the host flags and the matching global
 * state, then generates a text and hands it to Check. Check compiles it as Vulkan would, expects
 * no alerts, and runs the SPIR-V through spirv-val; the HLSL geometry shaders of D3D are only
 * parsed. The random choices come from one generator seeded with the API, so adding or moving a
 * draw changes the cases that follow it.
 */
#include <algorithm>

#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <gtest/gtest.h>
#include <spirv_cross/spirv.hpp>

#include "AlertRecorder.h"
#include "Common/Files/UserPaths.h"
#include "CompileAsVulkan.h"
#include "RandomUids.h"
#include "TemporaryFolder.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/EfbCopyToVramShaders.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"
#include "VideoCommon/VideoSettings.h"
#include "guest/CommandOutput.h"

namespace
{
using DriverBugTable::Bug;
using enum ShaderStage;

// NextHost forces these bugs on or off and the destructor releases them, both by this list. A bug
// forced without being listed would stay forced for later tests.
constexpr Bug BUGS[] = {Bug::BrokenNegatedBoolean,     Bug::BrokenClipDistance,
                        Bug::BrokenDualSourceBlending, Bug::BrokenBitwiseNegation,
                        Bug::BrokenVectorBitwiseAnd,   Bug::BrokenSubgroupsWithDiscard,
                        Bug::InvertedHelperInvocation, Bug::BrokenDiscardWithEarlyDepth};

/// Framebuffer fetch and the layer as a varying exist on OpenGL alone. These stand-ins let the rest
/// of such a text be judged.
constexpr std::string_view OPENGL_STAND_INS = R"(
#undef FB_FETCH_VALUE
#define FRAGMENT_INOUT out
#define flat layout(location = 20) flat
)";

// The {0} stands in a shader comment, where the compiler ignores it. It is there to show that
// custom text isn't taken for a format string, which would replace it or throw.
const CustomShaderTexts CUSTOM_VERTEX{R"(
void process_vertex(in PelorinVertexInput vertex_input, out PelorinVertexOutput vertex_output) {
  pelorin_process_emulated_vertex(vertex_input, vertex_output);
#if HAS_NORMAL && !HAS_TEXTURE_COORD_7
  vertex_output.position.xyz += vertex_output.normal * custom_uniforms.swell;
#endif
})",
                                      "float swell; // {0}"};

// Reads fields of the lights and materials as well as a custom uniform, so the generator has to
// declare and fill them.
const CustomShaderTexts CUSTOM_PIXEL{R"(
void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output) {
  pelorin_process_emulated_fragment(frag_input, frag_output);
  if (frag_input.lights_chan1_alpha[0].attenuation_type == CUSTOM_SHADER_LIGHTING_ATTENUATION_TYPE_SPOT)
    frag_output.main += ivec4(custom_uniforms.tint * frag_input.base_material[1]);
})",
                                     "float4 tint;"};

/// The parameter is the API that the texts are written for.
class EveryText : public testing::TestWithParam<APIType>
{
protected:
  EveryText() { FileUtil::SetUserDirectory(m_folder.Path().string()); }
  ~EveryText() override
  {
    // An empty override drops the forced state, so later tests see the table's own answer.
    for (const Bug bug : BUGS)
      DriverBugTable::Force(bug, std::nullopt);
    g_backend_info = {};
    g_active_video_settings = {};
    FileUtil::SetUserDirectory("");
  }

  /// Makes up flags, capabilities, driver bugs and settings.
  void NextHost()
  {
    host = random.Host();
    // Only OpenGL may go without this flag; for the other two it is switched on whatever was
    // drawn.
    host.has_fs_layer_read |= api != APIType::OpenGL;
    g_backend_info.api_type = api;
    // Copied from the host, because the same capability exists in both places and the two must not
    // contradict each other.
    g_backend_info.supports_geometry_shaders = host.has_geometry_shaders;
    g_backend_info.supports_reversed_depth_range = host.has_depth_range_reverse;
    // Capabilities and settings without a counterpart in the host flags are each set by a coin
    // toss. The last one decides which SPIR-V version Check compiles to.
    for (bool* const either :
         {&g_backend_info.supports_binding_layout, &g_backend_info.supports_coarse_derivatives,
          &g_backend_info.supports_texture_query_levels, &g_backend_info.supports_large_points,
          &g_active_video_settings.ssaa, &g_active_video_settings.stereo_efb_mono_depth,
          &m_subgroups})
    {
      *either = random.Below(2);
    }
    for (const Bug bug : BUGS)
      DriverBugTable::Force(bug, random.Below(2));
  }

  /// Whether this is the API's turn among cases that the three share.
  bool MyTurn() { return m_turn++ % 3 == u32(api); }

  // Returns the SPIR-V, or nothing if the text didn't compile or was HLSL. The text has been
  // generated by the time this runs, so the look at the alerts also catches those raised by the
  // generator.
  std::optional<Spirv::Code> Check(ShaderStage stage, const std::string& text)
  {
    if (stage == Geometry && api == APIType::D3D)
    {
      CheckHLSLGeometry(text);
      return std::nullopt;
    }
    // Put in front of the text so that the macros apply to all of it. In the one for flat, the
    // word in its own replacement isn't expanded again, so it merely gains a location.
    const std::string source = std::string(OPENGL_STAND_INS) + text;
    std::optional<Spirv::Code> code = CompileAsVulkan(stage, source, m_subgroups);
    EXPECT_EQ(m_alerts.Take(), "") << text;
    EXPECT_TRUE(code);
    if (code)
    {
      // The code is a vector of 32-bit words, hence four bytes for each element. The same file
      // name serves for each text.
      const std::string file = m_folder.Write(
          "shader.spv", {reinterpret_cast<const char*>(code->data()), 4 * code->size()});
      // The validator prints nothing when it is content, and with stderr merged in, even a
      // validator that can't be started fails the test. The flag prints as 0 or 1, giving
      // vulkan1.0 or vulkan1.1, the latter being the first to take the SPIR-V 1.3 that subgroups
      // are compiled to.
      EXPECT_EQ(ReadCommandOutput(
                    fmt::format("spirv-val --target-env vulkan1.{:d} {} 2>&1", m_subgroups, file)),
                "")
          << text;
    }
    return code;
  }
  auto Check(ShaderStage stage, const ShaderCode& code) { return Check(stage, code.GetBuffer()); }

  // Must stay above random, whose seed is made from it: members are initialised in the order of
  // their declaration.
  const APIType api = GetParam();
  RandomUids random{u32(api)};
  HostShaderFlags host;

private:
  // Parses the text with glslang's HLSL front end, without linking it or making SPIR-V.
  static void CheckHLSLGeometry(const std::string& text)
  {
    glslang::InitializeProcess();
    {
      // The inner block ends the shader's life before the process is finalized. The shader keeps
      // only a pointer to the source, so the text has to last until parsing is done.
      const char* const source = text.c_str();
      glslang::TShader shader(EShLangGeometry);
      shader.setStrings(&source, 1);
      shader.setEntryPoint("main");
      shader.setEnvInput(glslang::EShSourceHlsl, EShLangGeometry, glslang::EShClientVulkan, 100);
      EXPECT_TRUE(shader.parse(GetDefaultResources(), 100, false, EShMsgReadHlsl))
          << shader.getInfoLog() << text;
    }
    glslang::FinalizeProcess();
  }

  TemporaryFolder m_folder;
  AlertRecorder m_alerts;
  // Stays false in tests that never call NextHost, so those compile to SPIR-V 1.0.
  bool m_subgroups = false;
  u32 m_turn = 0;
};

// Indexed by the value of APIType, so both must keep the same order.
constexpr const char* API_NAMES[] = {"OpenGL", "D3D", "Vulkan"};
INSTANTIATE_TEST_SUITE_P(, EveryText,
                         testing::Values(APIType::OpenGL, APIType::D3D, APIType::Vulkan),
                         [](const auto& row) { return API_NAMES[u32(row.param)]; });

TEST_P(EveryText, OfVertexShadersCompiles)
{
  for (u32 i = 0; i < 24; ++i)
  {
    NextHost();
    // Each third text, from i = 0 on, carries the custom shader, which makes 8 of the 24.
    Check(Vertex, GenerateVertexShaderCode(api, host, random.Vertex(),
                                           i % 3 ? CustomShaderTexts{} : CUSTOM_VERTEX));
  }
}

TEST_P(EveryText, OfPixelShadersCompiles)
{
  for (u32 i = 0; i < 30; ++i)
  {
    NextHost();
    Check(Pixel, GeneratePixelShaderCode(api, host, random.Pixel(),
                                         i % 3 ? CustomShaderTexts{} : CUSTOM_PIXEL));
  }
}

TEST_P(EveryText, OfUberVertexShadersCompiles)
{
  UberShader::ForEachVertexShaderUid(
      [&](const UberShader::VertexShaderUid& uid)
      {
        NextHost();
        Check(Vertex, UberShader::GenVertexShader(api, host, *uid));
      });
}

TEST_P(EveryText, OfUberPixelShadersCompiles)
{
  UberShader::ForEachPixelShaderUid(
      [&](UberShader::PixelShaderUid uid)
      {
        // The uids are shared out, a third to each API. This comes before NextHost, so a uid that
        // is passed over uses up no random numbers.
        if (!MyTurn())
          return;
        NextHost();
        // Framebuffer fetch is kept only for uids that do without dual-source blending, so the two
        // never meet in one text.
        host.has_framebuffer_fetch &= uid->no_dual_source_blend;
        Check(Pixel, UberShader::GenPixelShader(api, host, *uid));
      });
}

TEST_P(EveryText, OfGeometryShadersCompiles)
{
  for (u32 kind = 0; kind < 4; ++kind)
  {
    for (u32 texgens = 0; texgens <= 8; ++texgens)
    {
      NextHost();
      // NextHost may have cleared the flag, so it has to be set after that call.
      host.has_geometry_shaders = true;
      geometry_shader_uid_data uid{};
      uid.texgen_count = texgens;
      uid.primitive_type = PrimitiveKind(kind);
      Check(Geometry, GenerateGeometryShaderCode(api, host, uid));
    }
  }
}

TEST_P(EveryText, OfCopyShadersCompiles)
{
  // The values 13 and 14 are left out. The remainder by four below walks through the pixel formats
  // alongside.
  for (const u32 value : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 15})
  {
    const auto format = EFBCopyFormat(value);
    const auto either = [&] { return bool(random.Below(2)); };
    NextHost();
    // Arguments between braces are evaluated from left to right, so the coin tosses land in the
    // same fields on each run.
    Check(Pixel, GenerateEncodingShader({PixelFormat(value % 4), format, either(), either(),
                                         either(), either(), either()},
                                        api));
    Check(Pixel, GenerateEfbCopyToVramPixelShader(api, {format, either(), either(), either(),
                                                        either(), either(), either(), either()}));
    // The vertex shader doesn't take the format, so two hosts are enough for it.
    if (value < 2)
      Check(Vertex, GenerateEfbCopyVertexShader(api));
  }
}

TEST_P(EveryText, OfDecodingShadersCompiles)
{
  // No decoding shader depends on the API, so each API takes one format of palettes.
  const auto palette = TLUTFormat(api);
  u32 decoders = 0;
  for (u32 value = 0; value < 16; ++value)
  {
    const auto format = TextureFormat(value);
    const TextureDecodingShaderInfo* const info = GetTextureDecodingShaderInfo(format);
    // A format without a decoder has to yield an empty text, not a broken one.
    if (!info)
    {
      EXPECT_EQ(GenerateDecodingShader(format, palette, api), "");
      continue;
    }
    ++decoders;
    Check(Compute, GenerateDecodingShader(
                       format, info->palette_bytes ? std::optional(palette) : std::nullopt, api));
  }
  // Guards the loop itself: if the lookup found no decoders, nothing would be compiled and the
  // rest would still pass.
  EXPECT_EQ(decoders, 12u);
  Check(Pixel, GeneratePaletteConversionPixelShader(palette, api));
}

TEST_P(EveryText, OfUtilityShadersCompiles)
{
  // The second round has another host and also picks the other variant of the shaders that take a
  // flag or a sample count.
  for (const bool second : {false, true})
  {
    NextHost();
    for (const auto generate :
         {GenerateClearVertexShader, GenerateScreenQuadVertexShader,
          GenerateTextureCopyVertexShader, GenerateEfbPokeVertexShader, GenerateImGuiVertexShader})
    {
      Check(Vertex, generate());
    }
    for (const auto generate :
         {GenerateColorPixelShader, GenerateTextureCopyPixelShader, GenerateEfbRestorePixelShader})
    {
      Check(Pixel, generate());
    }
    Check(Pixel, GenerateImGuiPixelShader(second));
    Check(Pixel, GenerateColorResolvePixelShader(second ? 8 : 1));
    Check(Pixel, GenerateDepthResolvePixelShader(second ? 8 : 1));
    Check(Geometry, GeneratePassthroughGeometryShader(second, 0));
    Check(Geometry, GeneratePassthroughGeometryShader(second, 1));
  }

  for (u32 kind = 0; kind < 6; ++kind)
  {
    // The remainder runs through 0, 1 and 2 twice, giving 1, 2 and 4 samples, as % binds tighter
    // than <<. Supersampling is on only with four.
    g_active_video_settings.ssaa = kind % 3 == 2;
    Check(Pixel, GenerateFramebufferConversionPixelShader(EFBReinterpretType(kind), 1 << kind % 3));
  }

  using enum TextureFormat;
  // Each of the seven formats is a source once, and each but I4 is also a target.
  for (const auto& [from, to] : {std::pair{I4, I8},
                                 {I8, IA4},
                                 {IA4, C8},
                                 {C8, I8},
                                 {IA8, RGB565},
                                 {RGB565, RGB5A3},
                                 {RGB5A3, IA8}})
  {
    Check(Pixel, GenerateTextureReinterpretPixelShader(from, to));
  }
}

/// A discard would drop the depth write too, for whose sake these modes exist.
TEST_P(EveryText, ThatStandsInForAnEarlyDepthTestNeverDiscards)
{
  // The first mode is the counterpart: its text must contain exactly one discard, which shows that
  // the count below can find one.
  const std::pair<DepthTestMode, bool> cases[] = {{DepthTestMode::ForcedEarly, true},
                                                  {DepthTestMode::EarlyWithFramebufferFetch, false},
                                                  {DepthTestMode::EarlyWithoutDiscard, false}};
  for (const auto& [mode, discards] : cases)
  {
    pixel_shader_uid_data uid{};
    // An alpha test that can fail; one that always passed would need no discard in any mode.
    uid.alpha_compare0 = uid.alpha_compare1 = CompareMode::Less;
    uid.depth_test_mode = mode;
    const auto code = Check(Pixel, GeneratePixelShaderCode(api, host, uid));
    ASSERT_TRUE(code);
    // OpKill is an instruction of one word, with the length in the high half and the opcode in the
    // low one, so it can be counted as a plain value. The flag compares as 0 or 1.
    EXPECT_EQ(std::ranges::count(*code, 1u << spv::WordCountShift | spv::OpKill), discards);
  }
}
}  // namespace
