/*
 * Gives the shader generators UIDs and formats with values that have no meaning, and checks that
 * they still return a text and report what was wrong as an alert. RandomUids::Wild fills each
 * record with random words, and AlertRecorder holds the alerts until Take hands them over and
 * empties it. The checks of the alerts therefore come after the calls that raise them.
 */
#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "RandomUids.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"

namespace
{
using testing::HasSubstr;

TEST(InvalidUid, OfRandomBytesAlertsAndStillGivesAText)
{
  using namespace UberShader;
  AlertRecorder alerts;
  RandomUids random(1);
  for (u32 i = 0; i < 200; ++i)
  {
    const auto api = APIType(i % 5);
    const HostShaderFlags host = random.Host();
    // A braced list is evaluated from left to right, so the draws from random, and with them the
    // shaders, come in the same order with every compiler.
    for (const ShaderCode& code :
         {GenerateVertexShaderCode(api, host, random.Wild<vertex_shader_uid_data>()),
          GeneratePixelShaderCode(api, host, random.Wild<pixel_shader_uid_data>(), {"{}", "{}"}),
          GenerateGeometryShaderCode(api, host, random.Wild<geometry_shader_uid_data>()),
          GenVertexShader(api, host, random.Wild<vertex_ubershader_uid_data>()),
          GenPixelShader(api, host, random.Wild<pixel_ubershader_uid_data>())})
    {
      ASSERT_TRUE(code.GetBuffer().ends_with("}\n"));
    }
  }

  // The alerts of all 200 rounds are searched together, so a condition needs to turn up in just
  // one of them.
  const std::string text = alerts.Take();
  for (const char* const condition :
       {"GenerateLightShader", "texinfo.texgentype == TexGenType::Color0",
        "texinfo.sourcerow >= SourceRow::Tex0", "has_tex_coord",
        "tevind.matrix_id == IndMtxId::Indirect", "you shouldn't need dual source blend"})
  {
    EXPECT_NE(text.find(condition), text.npos) << condition;
  }
}

TEST(InvalidUid, OfACopyOrATextureIsReported)
{
  AlertRecorder alerts;
  GenerateEncodingShader({.copy_format = EFBCopyFormat(13)}, APIType::Vulkan);
  EXPECT_THAT(alerts.Take(), HasSubstr("Format Invalid (13)! (GenerateEncodingShader)"));
  // The Take above emptied the recorder, so the next text can be compared as a whole.
  GeneratePaletteConversionPixelShader(TLUTFormat(3), APIType::Vulkan);
  EXPECT_EQ(alerts.Take(), "Unknown format\n");
  EXPECT_EQ(GenerateTextureReinterpretPixelShader(TextureFormat::CMPR, TextureFormat::I8), "{}\n");
  EXPECT_EQ(GenerateTextureReinterpretPixelShader(TextureFormat::I8, TextureFormat::I4), "{}\n");
}
}  // namespace
