/*
 * Builds whole shaders around the sources of a shader asset and has the renderer compile them.
 * `MakeTexts` joins the defines, the sampler declarations and the source into one text and puts
 * the property declarations into another. With a UID, both go to the generator of the emulated
 * GPU's shaders, without one to that of the post-processing shaders. The presence of the UID also
 * picks the sampler units, so the declarations match the kind of drawing.
 */
#include "VideoCommon/Resources/CustomShaders.h"

#include "Common/Text.h"
#include "VideoCommon/Assets/ShaderAsset.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Pipelines/CompileShader.h"
#include "VideoCommon/Resources/MaterialLimits.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Utility/MaterialPassShaders.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"

namespace VideoCommon
{
namespace
{
// The names follow the order of `AbstractTextureKind`. A value beyond them gives an empty name
// instead of a read past the table.
std::string_view GetSamplerTypeName(AbstractTextureKind kind)
{
  constexpr std::string_view NAMES[] = {"sampler2DArray", "sampler2D", "samplerCube"};
  return u32(kind) < std::size(NAMES) ? NAMES[u32(kind)] : "";
}

CustomShaderTexts MakeTexts(const ShaderData& shader, const std::string& source,
                            std::string_view defines, bool for_a_draw)
{
  ShaderCode code;
  // The defines come first because the `#ifndef` below gives 0 to whichever samplers they leave
  // out.
  code.Append(defines);
  // Units are handed out by position: the sampler at index 2 gets 8 + 2 = 10 in a draw and 1 + 2 =
  // 3 in a pass. The defines know a sampler by its index, while the source can test `HAS_` with
  // its name.
  for (u32 index = 0; const ShaderSampler& sampler : shader.samplers)
  {
    // The material may have fewer entries, and OpenGL ES refuses to test an unknown macro.
    code.Write(R"(SAMPLER_BINDING({0}) uniform {1} samp_{2};
#ifndef HAS_SAMPLER_{3}
#define HAS_SAMPLER_{3} 0
#endif
#if HAS_SAMPLER_{3} == 1
#define HAS_{2} 1
#endif

)",
               GetSamplerUnits(for_a_draw).first + index, GetSamplerTypeName(sampler.type),
               sampler.name, index);
    ++index;
  }
  // The source is an argument and not the format string, so its braces are left as they are.
  code.Write("\n{}", Common::ReplaceAll(source, "\r\n", "\n"));

  ShaderCode members;
  for (const ShaderProperty& property : shader.properties)
    ShaderProperty::WriteUniformDeclaration(members, property);
  if (!shader.properties.empty())
    members.Append("\n\n");
  return {code.TakeBuffer(), members.TakeBuffer()};
}
}  // namespace

std::unique_ptr<AbstractShader> GenerateCustomPixelShader(const std::optional<PixelShaderUid>& uid,
                                                          std::string_view defines, APIType api,
                                                          HostShaderFlags host,
                                                          const ShaderData& shader)
{
  const CustomShaderTexts custom = MakeTexts(shader, shader.pixel_source, defines, uid.has_value());
  // The first `*` unwraps the optional, the second reaches the data within the UID.
  const std::string text = uid ? GeneratePixelShaderCode(api, host, **uid, custom).TakeBuffer()
                               : GeneratePostProcessingPixelShader(custom);
  return g_gfx->CreateShaderFromSource(ShaderStage::Pixel, text, shader.include_handler.get(),
                                       "Custom Pixel Shader");
}

std::unique_ptr<AbstractShader> GenerateCustomVertexShader(
    const std::optional<VertexShaderUid>& uid, std::string_view defines, APIType api,
    HostShaderFlags host, const ShaderData& shader)
{
  const CustomShaderTexts custom =
      MakeTexts(shader, shader.vertex_source, defines, uid.has_value());
  const std::string text = uid ? GenerateVertexShaderCode(api, host, **uid, custom).TakeBuffer()
                               : GeneratePostProcessingVertexShader(custom);
  return g_gfx->CreateShaderFromSource(ShaderStage::Vertex, text, nullptr, "Custom Vertex Shader");
}

// Uses nothing of the asset: a draw gets the emulated GPU's own geometry shader for its UID, a
// pass a generated one that hands its input on.
std::unique_ptr<AbstractShader> CreateCustomGeometryShader(
    const std::optional<GeometryShaderUid>& uid, APIType api, HostShaderFlags host)
{
  if (uid)
    return CompileShader(api, host, *uid);
  return g_gfx->CreateShaderFromSource(ShaderStage::Geometry,
                                       GeneratePassthroughGeometryShader(1, 0), nullptr,
                                       "Custom Post Processing Geometry Shader");
}
}  // namespace VideoCommon
