/*
 * Feeds generated shaders to the Direct3D backends and checks that they compile, and that refused
 * ones leave useful dumps. The HLSL suite starts a backend for each row of renderer and options,
 * takes the host flags from it, and passes shaders of every stage through
 * CreateShaderFromSource(). The remaining tests provoke failures, in the compiler or in the
 * translation to HLSL, and look at the alerts, the dump files and the log.
 */
#include <gmock/gmock.h>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/ShaderGen/RandomUids.h"
#include "VideoBackends/D3DCommon/ShaderTranslation.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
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
#include "video/TestVideo.h"
#include "video/direct3d/Layer.h"

namespace
{
using enum ShaderStage;
using testing::AllOf;
using testing::HasSubstr;

constexpr APIType API = APIType::D3D;

void ExpectCompiles(ShaderStage stage, const std::string& text)
{
  // A shader that is refused comes back as null, so being non-null is all that acceptance takes.
  EXPECT_TRUE(g_gfx->CreateShaderFromSource(stage, text));
}

void ExpectCompiles(ShaderStage stage, const ShaderCode& code)
{
  ExpectCompiles(stage, code.GetBuffer());
}

/// The parameter's flags are those of a running backend with all of its options on, or all off.
class HLSL : public testing::TestWithParam<std::tuple<Renderer, bool>>
{
protected:
  void SetUp() override
  {
    // The settings must be in place before the start, and the flags are read after it, since they
    // depend on both the options and what the running backend supports.
    const auto& [renderer, options] = GetParam();
    video.Set(GraphicsSettings::BBoxEnable, options);
    video.Set(GraphicsSettings::EnablePixelLighting, options);
    video.Set(GraphicsSettings::MSAA, options ? 4 : 1);
    g_video_settings.ssaa = options;
    video.Set(GraphicsSettings::StereoMode, options ? 1 : 0);
    video.Set(GraphicsSettings::PreferVSForLinePointExpansion, options);
    ASSERT_TRUE(video.Start(renderer));
    host = HostShaderFlags::FromActiveConfig();
  }

  TestVideo video;
  HostShaderFlags host;
  RandomUids random{std::get<bool>(GetParam())};
};

INSTANTIATE_TEST_SUITE_P(, HLSL,
                         testing::Values(std::tuple{DIRECT3D_11, true},
                                         std::tuple{DIRECT3D_11_LEVEL_10, false},
                                         std::tuple{DIRECT3D_12, false},
                                         std::tuple{DIRECT3D_12, true}),
                         [](const auto& row)
                         {
                           // Test names must be unique, and DIRECT3D_12 appears twice, so the
                           // options have to show in the name.
                           return std::string(std::get<Renderer>(row.param).label) +
                                  (std::get<bool>(row.param) ? "WithOptions" : "");
                         });

TEST_P(HLSL, OfEmulatedDrawsIsAccepted)
{
  // Four rounds bring the random vertex and pixel shaders together with each primitive kind from 0
  // to 3 and with 0, 2, 4 and 6 texture coordinates.
  for (u32 i = 0; i < 4; i++)
  {
    vertex_shader_uid_data vertex = random.Vertex();
    // Expansion in the vertex shader is only asked for where the host flags offer it; elsewhere
    // the random value would describe a shader that is never needed.
    if (!host.vs_line_point_expand)
      vertex.vs_expand = VertexExpansion::None;
    ExpectCompiles(Vertex, GenerateVertexShaderCode(API, host, vertex));

    // Direct3D can't read the framebuffer.
    pixel_shader_uid_data pixel = random.Pixel();
    pixel.shader_blend = pixel.logic_op_emulated = false;
    // The remainder keeps the mode within 0 to 2, so the fourth round has mode 0 again.
    pixel.depth_test_mode = DepthTestMode(i % 3);
    // Can only clear the random bit: it stays if the option is on and the backend has a bounding
    // box as well.
    pixel.bounding_box &= host.bounding_box && host.has_bounding_box;
    ExpectCompiles(Pixel, GeneratePixelShaderCode(API, host, pixel));

    geometry_shader_uid_data geometry{};
    geometry.texgen_count = 2 * i;
    geometry.primitive_type = PrimitiveKind(i);
    ExpectCompiles(Geometry, GenerateGeometryShaderCode(API, host, geometry));
  }

  UberShader::VertexShaderUid vertex;
  UberShader::PixelShaderUid pixel;
  // Both stages get the same count, as the outputs of one are the inputs of the other.
  vertex->texgen_count = pixel->texgen_count = 3;
  pixel->per_pixel_depth = true;
  ExpectCompiles(Vertex, UberShader::GenVertexShader(API, host, *vertex));
  ExpectCompiles(Pixel, UberShader::GenPixelShader(API, host, *pixel));
}

/// A start has compiled the shaders that clear, convert, resolve and poke the EFB.
TEST_P(HLSL, OfCopiesAndDecodersIsAccepted)
{
  for (const u32 value : {0, 3, 6, 15})
  {
    const auto format = EFBCopyFormat(value);
    // Draws a fresh bit at each call, so every flag below is chosen on its own.
    const auto either = [&] { return bool(random.Below(2)); };
    // The remainder turns the values 0, 3, 6 and 15 into the pixel formats 0, 3, 2 and 3.
    ExpectCompiles(Pixel, GenerateEncodingShader({PixelFormat(value % 4), format, either(),
                                                  either(), either(), either(), either()},
                                                 API));
    ExpectCompiles(Pixel,
                   GenerateEfbCopyToVramPixelShader(API, {format, either(), either(), either(),
                                                          either(), either(), either(), either()}));
  }
  ExpectCompiles(Pixel,
                 GenerateTextureReinterpretPixelShader(TextureFormat::IA8, TextureFormat::RGB565));
  ExpectCompiles(Vertex, GenerateImGuiVertexShader());
  ExpectCompiles(Pixel, GenerateImGuiPixelShader(true));

  // The condition on the backend stands in the loop's test, so without decoding on the GPU no
  // round is run and no compute shader is asked for.
  for (u32 value = 0; value < 16 && g_backend_info.supports_gpu_texture_decoding; value++)
  {
    const auto format = TextureFormat(value);
    // Not every number has a decoder; those without one give null and are passed over.
    if (const TextureDecodingShaderInfo* const info = GetTextureDecodingShaderInfo(format))
    {
      // Only formats that use a palette get one, and the remainder varies its format: 8 would take
      // 2, and 9 would take 0.
      const auto palette =
          info->palette_bytes ? std::optional(TLUTFormat(value % 3)) : std::nullopt;
      ExpectCompiles(Compute, GenerateDecodingShader(format, palette, API));
    }
  }
}

/// The number in the file's name, which the one alert gives, and the file's text.
std::pair<int, std::string> TakeDump(TestVideo& video, const std::string& target)
{
  const std::string alerts = video.TakeAlerts();
  // The first and the last match are the same only if there is no second failure among the alerts.
  EXPECT_EQ(alerts.find("Failed to"), alerts.rfind("Failed to")) << alerts;
  EXPECT_THAT(alerts, HasSubstr("Debug info (" + target + "):"));

  // The target is part of the file's name, so an empty one leaves two underscores in a row.
  const std::string prefix =
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FailedShaders) + "bad_" + target + "_D3D_";
  // stoi() stops at the first character that isn't a digit, so the extension after the number does
  // no harm.
  const int number = std::stoi(alerts.substr(alerts.find(prefix) + prefix.size()));
  std::string text;
  EXPECT_TRUE(FileUtil::LoadFileContents(fmt::format("{}{}.txt", prefix, number), &text));
  return {number, text};
}

TEST(Direct3DShaders, ThatTheCompilerRefusesLeaveNumberedDumps)
{
  TestVideo video;
  // At this level the targets end in 4_0, which the names of the dumps below rely on.
  ASSERT_TRUE(video.Start(DIRECT3D_11_LEVEL_10));

  EXPECT_FALSE(g_gfx->CreateShaderFromSource(Geometry, "void main() { no_such_thing; }"));
  // The numbers go on from whatever was used before, so the later dumps are compared with this one
  // instead of with fixed values.
  const auto [first, hlsl] = TakeDump(video, "gs_4_0");
  EXPECT_THAT(hlsl, AllOf(testing::StartsWith("void main() { no_such_thing; }\n"),
                          testing::EndsWith("Video Backend: Direct3D 11")));

  // This level has no compute stage.
  EXPECT_FALSE(
      g_gfx->CreateShaderFromSource(Compute, "layout(local_size_x = 7) in; void main() {}"));
  // No target exists for the stage, hence the empty name. The dump must hold the shader in all its
  // forms, and the 7 can be followed through them: local_size_x = 7 in the source, LocalSize 7 1 1
  // in SPIR-V and numthreads(7, 1, 1) in HLSL.
  const auto [second, all_forms] = TakeDump(video, "");
  EXPECT_EQ(second, first + 1);
  EXPECT_THAT(all_forms, AllOf(HasSubstr("numthreads(7, 1, 1)"),
                               HasSubstr("\nOriginal Source: \nlayout(local"),
                               HasSubstr("SPIRV: \n"), HasSubstr("LocalSize 7 1 1")));

  // Without any message from the compiler.
  Direct3DLayer::Fail("D3DCompile");
  // The shader itself is sound and only the armed failure refuses it. A dump must be written even
  // so, with the next number.
  EXPECT_FALSE(g_gfx->CreateShaderFromSource(Vertex, GenerateClearVertexShader()));
  EXPECT_EQ(TakeDump(video, "vs_4_0").first, first + 2);
}

TEST(Direct3DShaders, ThatHLSLCannotExpressGiveNothing)
{
  TestVideo video;
  // The first two rows differ in the level alone, which shows that it decides whether gl_Layer can
  // be read. The third fails even at the higher level.
  const struct
  {
    const char* value;
    D3D_FEATURE_LEVEL level;
    bool translates;
  } cases[] = {
      {"gl_Layer", D3D_FEATURE_LEVEL_11_0, true},
      {"gl_Layer", D3D_FEATURE_LEVEL_10_1, false},
      {"gl_SamplePosition.x", D3D_FEATURE_LEVEL_11_0, false},
  };
  for (const auto& c : cases)
  {
    // The doubled braces come out single, and the last {} takes the value, as in float4(gl_Layer).
    const std::string text = fmt::format(
        "FRAGMENT_OUTPUT_LOCATION(0) out float4 ocol0; void main() {{ ocol0 = float4({}); }}",
        c.value);
    // Calls the translation directly, so no backend has to be started. A failure is an empty
    // result, not an exception.
    EXPECT_EQ(D3DCommon::TranslateToHLSL(c.level, Pixel, text, nullptr).has_value(), c.translates)
        << c.value;
    // The message has to be logged exactly when there is no result; taking the log also empties it
    // for the next row.
    EXPECT_EQ(video.TakeLog().find("Failed to translate") == std::string::npos, c.translates)
        << c.value;
  }
}
}  // namespace
