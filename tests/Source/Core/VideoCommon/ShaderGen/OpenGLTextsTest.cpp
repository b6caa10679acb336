// OpenGL's texts before OpenGL's own compiler, with the header that its backend puts before them.
#include <gtest/gtest.h>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/ShaderGen/RandomUids.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"

namespace
{
using OpenGLTexts = testing::TestWithParam<Renderer>;
INSTANTIATE_TEST_SUITE_P(, OpenGLTexts, testing::Values(OPENGL, OPENGL_3_3, OPENGL_ES),
                         testing::PrintToStringParamName());

/// What the driver has, with any of the settings that a player can choose on it.
HostShaderFlags AnyHost(RandomUids& random)
{
  VideoSettings settings;
  for (bool* const either :
       {&settings.wireframe, &settings.per_pixel_lighting, &settings.vertex_rounding,
        &settings.fast_depth_calc, &settings.bounding_box_enabled, &settings.fast_texture_sampling,
        &settings.prefer_vs_line_point_expand})
  {
    *either = random.Below(2);
  }
  settings.internal_resolution = 1 + random.Below(2);
  settings.stereo_mode = StereoMode(random.Below(2));
  // These two aren't drawn: the header was made for the values active at the start, and a shader
  // for others could need an extension that it doesn't enable.
  settings.multisamples = g_active_video_settings.multisamples;
  settings.ssaa = g_active_video_settings.ssaa;
  return HostShaderFlags::FromSettings(settings);
}

void ExpectCompiles(ShaderStage stage, const ShaderCode& code)
{
  EXPECT_TRUE(g_gfx->CreateShaderFromSource(stage, code.GetBuffer(), nullptr, "any text"));
}

// Compiles 16 random pairs of vertex and pixel shaders, then goes through the UIDs of the
// ubershaders and geometry shaders. All draws come from one generator with a fixed seed, so an
// added or removed draw changes every shader after it.
TEST_P(OpenGLTexts, Compile)
{
  constexpr APIType API = APIType::OpenGL;
  TestVideo video;
  // The header enables the extensions for these.
  video.Set(GraphicsSettings::MSAA, 4);
  // Both settings go in before Start, because the header and AnyHost take them from what is active
  // from then on.
  g_video_settings.ssaa = true;
  ASSERT_TRUE(video.Start(GetParam()));
  RandomUids random(1);

  for (u32 i = 0; i < 16; ++i)
  {
    const HostShaderFlags host = AnyHost(random);
    vertex_shader_uid_data vertex = random.Vertex();
    // Vertex() draws an expansion without knowing the host, so it is taken back where the host
    // doesn't expand in the vertex shader.
    if (!host.vs_line_point_expand)
      vertex.vs_expand = VertexExpansion::None;
    ExpectCompiles(ShaderStage::Vertex, GenerateVertexShaderCode(API, host, vertex));

    // As the shader cache would leave it on this host.
    pixel_shader_uid_data pixel = random.Pixel();
    pixel.integer_output = false;
    // Needs both the player's setting and the driver's support; AnyHost draws only the setting.
    pixel.bounding_box &= host.bounding_box && host.has_bounding_box;
    // A second blend output is given up where the driver has none, and where the shader emulates
    // the logic op or fetches the framebuffer itself.
    pixel.no_dual_source_blend |= !host.has_dual_source_blend || pixel.logic_op_emulated ||
                                  pixel.depth_test_mode == DepthTestMode::EarlyWithFramebufferFetch;
    // Forcing early tests takes a driver feature. Pixel() has already cleared per_pixel_depth for
    // this mode, and it stays cleared after the change.
    if (pixel.depth_test_mode == DepthTestMode::ForcedEarly && !host.has_early_z)
      pixel.depth_test_mode = DepthTestMode::EarlyWithoutDiscard;
    ExpectCompiles(ShaderStage::Pixel, GeneratePixelShaderCode(API, host, pixel));
  }

  UberShader::ForEachVertexShaderUid(
      [&](const UberShader::VertexShaderUid& uid) {
        ExpectCompiles(ShaderStage::Vertex,
                       UberShader::GenVertexShader(API, AnyHost(random), *uid));
      });
  u32 turn = 0;
  UberShader::ForEachPixelShaderUid(
      [&](UberShader::PixelShaderUid uid)
      {
        const HostShaderFlags host = AnyHost(random);
        UberShader::StripHostIrrelevantPixelUidBits(API, host, uid);
        // Compiles every seventh only, to save time: of 108 UIDs, turns 0, 7 and so on to 105 make
        // 16 shaders. The host is drawn for the skipped ones too.
        if (turn++ % 7 == 0)
          ExpectCompiles(ShaderStage::Pixel, UberShader::GenPixelShader(API, host, *uid));
      });
  ForEachGeometryShaderUid(
      [&](const GeometryShaderUid& uid) {
        ExpectCompiles(ShaderStage::Geometry,
                       GenerateGeometryShaderCode(API, AnyHost(random), *uid));
      });
}
}  // namespace
