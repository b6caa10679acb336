/*
 * Builds the pixel shaders that reread stored colour bits as another pixel format. For the
 * framebuffer, one fragment fetches `val` and a second regroups its bits into `ocol0`. For
 * textures the way leads through an integer: `TexelPacking` rebuilds `raw_value` from the sampled
 * colour and `TexelUnpacking` cuts it up anew, so no pair of formats needs code of its own. The
 * fragments are joined by these variable names alone, so a name has to change in both halves and
 * in the generator together.
 */
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

#include "Common/Log.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Declares `val`. The last argument of a fetch is a mip level for a plain array but a sample index
// for a multisampled one, so the test on `samples` has to agree with the sampler type that
// GenerateFramebufferConversionPixelShader declares.
void WriteFramebufferRead(ShaderCode& out, u32 samples)
{
  if (samples <= 1)
  {
    out.Append("  float4 val = texelFetch(samp0, coords, 0);\n");
  }
  else if (g_active_video_settings.ssaa)
  {
    // Reading gl_SampleID makes the shader run once for each sample, so the samples are converted
    // separately. The text thus depends on this global setting as well as on the arguments.
    out.Append("  float4 val = texelFetch(samp0, coords, gl_SampleID);\n");
  }
  else
  {
    // One run for the whole pixel: the bits regrouped afterwards are those of the averaged colour,
    // not of a single sample.
    out.Write(R"(  float4 val = float4(0.0f, 0.0f, 0.0f, 0.0f);
  for (int i = 0; i < {0}; i++)
    val += texelFetch(samp0, coords, i);
  val /= float({0});
)",
              samples);
  }
}

std::string_view FramebufferConversion(EFBReinterpretType kind)
{
  switch (kind)
  {
    // The same 24 bits, red highest, cut into four sixes instead of three eights. Pure red, 255,
    // 0, 0, gives 63, 48, 0, 0: the two low bits of red become the top of green.
    case EFBReinterpretType::RGB8ToRGBA6:
      return R"(
  int4 src8 = int4(round(val * 255.f));
  int4 dst6;
  dst6.r = src8.r >> 2;
  dst6.g = ((src8.r & 0x3) << 4) | (src8.g >> 4);
  dst6.b = ((src8.g & 0xF) << 2) | (src8.b >> 6);
  dst6.a = src8.b & 0x3F;
  ocol0 = float4(dst6) / 63.f;
)";
    // The inverse: 63, 48, 0, 0 gives 255, 0, 0 again. The colour uses up all 24 bits, so alpha is
    // set to opaque.
    case EFBReinterpretType::RGBA6ToRGB8:
      return R"(
  int4 src6 = int4(round(val * 63.f));
  int4 dst8;
  dst8.r = (src6.r << 2) | (src6.g >> 4);
  dst8.g = ((src6.g & 0xF) << 4) | (src6.b >> 2);
  dst8.b = ((src6.b & 0x3) << 6) | src6.a;
  dst8.a = 255;
  ocol0 = float4(dst8) / 255.f;
)";
    // No bits are regrouped for these four; the colour goes out as it was read.
    case EFBReinterpretType::RGB8ToRGB565:
    case EFBReinterpretType::RGBA6ToRGB565:
    case EFBReinterpretType::RGB565ToRGB8:
    case EFBReinterpretType::RGB565ToRGBA6:
      return "  ocol0 = val;\n";
  }
  return {};
}

/// From `temp_value` to `raw_value`. The host texture holds each channel widened to eight bits,
/// which can lie just below the exact fraction: hence the rounding.
std::string_view TexelPacking(TextureFormat format)
{
  switch (format)
  {
    case TextureFormat::I4:
      return "  raw_value = uint(round(temp_value.r * 15.0));\n";
    case TextureFormat::I8:
    case TextureFormat::C8:
      return "  raw_value = uint(round(temp_value.r * 255.0));\n";
    case TextureFormat::IA4:
      return R"(
  uint4 bits = uint4(round(temp_value * 15.0));
  raw_value = bits.r | (bits.a << 4);
)";
    case TextureFormat::IA8:
      return R"(
  uint4 bits = uint4(round(temp_value * 255.0));
  raw_value = bits.r | (bits.a << 8);
)";
    case TextureFormat::RGB565:
      return R"(
  uint3 bits = uint3(round(temp_value.rgb * float3(31.0, 63.0, 31.0)));
  raw_value = bits.b | (bits.g << 5) | (bits.r << 11);
)";
    // Bit 15 marks the opaque form. The other form has seven steps of alpha, and 6/7 is about
    // 0.857, so a value above 0.878 stands for full alpha and is packed as opaque.
    case TextureFormat::RGB5A3:
      return R"(
  if (temp_value.a > 0.878f) {
    uint3 bits = uint3(round(temp_value.rgb * 31.0));
    raw_value = bits.b | (bits.g << 5) | (bits.r << 10) | 0x8000u;
  } else {
    uint4 bits = uint4(round(temp_value * float4(15.0, 15.0, 15.0, 7.0)));
    raw_value = bits.b | (bits.g << 4) | (bits.r << 8) | (bits.a << 12);
  }
)";
    default:
      return {};
  }
}

/// From `raw_value` to `ocol0`.
std::string_view TexelUnpacking(TextureFormat format)
{
  switch (format)
  {
    case TextureFormat::I8:
    case TextureFormat::C8:
      return R"(
  float orgba = float(raw_value & 0xFFu) / 255.0;
  ocol0 = float4(orgba, orgba, orgba, orgba);
)";
    case TextureFormat::IA4:
      return R"(
  float orgb = float(raw_value & 0xFu) / 15.0;
  ocol0 = float4(orgb, orgb, orgb, float((raw_value >> 4) & 0xFu) / 15.0);
)";
    // Pure red packed from RGB565 is 31 << 11 = 0xF800; read here it gives intensity 0 and alpha
    // 248 / 255.
    case TextureFormat::IA8:
      return R"(
  float orgb = float(raw_value & 0xFFu) / 255.0;
  ocol0 = float4(orgb, orgb, orgb, float((raw_value >> 8) & 0xFFu) / 255.0);
)";
    case TextureFormat::RGB565:
      return R"(
  ocol0 = float4(float((raw_value >> 11) & 0x1Fu) / 31.0, float((raw_value >> 5) & 0x3Fu) / 63.0,
                 float(raw_value & 0x1Fu) / 31.0, 1.0);
)";
    case TextureFormat::RGB5A3:
      return R"(
  if ((raw_value & 0x8000u) != 0u) {
    ocol0.rgb = float3(uint3(raw_value >> 10, raw_value >> 5, raw_value) & 0x1Fu) / 31.0;
    ocol0.a = 1.0;
  } else {
    ocol0.rgb = float3(uint3(raw_value >> 8, raw_value >> 4, raw_value) & 0x0Fu) / 15.0;
    ocol0.a = float((raw_value >> 12) & 0x07u) / 7.0;
  }
)";
    default:
      return {};
  }
}
}  // namespace

std::string GenerateFramebufferConversionPixelShader(EFBReinterpretType kind, u32 samples)
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, samples > 1);
  WriteUtilityPixelHeader(out, {.texcoords = 1});
  // The coordinates are the pixel's own position, so the pass maps texel to pixel one to one and
  // doesn't scale. Only the layer comes from the vertex or geometry shader.
  out.Append(R"({
  int layer = int(v_tex0.z);
  int3 coords = int3(int2(gl_FragCoord.xy), layer);
)");
  WriteFramebufferRead(out, samples);
  out.Append(FramebufferConversion(kind));
  out.Append("}\n");
  return out.TakeBuffer();
}

std::string GenerateTextureReinterpretPixelShader(TextureFormat from, TextureFormat to)
{
  constexpr const char* NO_SHADER = "{}\n";
  // Both fragments are looked up before anything is written, so an unknown format never yields
  // half a shader.
  const std::string_view packing = TexelPacking(from);
  if (packing.empty())
  {
    LogWarning(Common::Log::LogType::Video, "From format {} is not supported", from);
    return NO_SHADER;
  }
  const std::string_view unpacking = TexelUnpacking(to);
  if (unpacking.empty())
  {
    LogWarning(Common::Log::LogType::Video, "To format {} is not supported", to);
    return NO_SHADER;
  }

  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, false);
  WriteUtilityPixelHeader(out, {.texcoords = 1}, "float4", {}, true);
  out.Append(R"({
  int layer = int(v_tex0.z);
  int4 coords = int4(int2(frag_coord.xy), layer, 0);
  uint raw_value;
  float4 temp_value = )");
  WriteUtilityTexelFetch(out, 0, "coords");
  // The fetch is an expression without its semicolon, which therefore comes first here. The
  // fragments go in as arguments, where their braces aren't read as format fields.
  out.Write(";\n{}{}}}\n", packing, unpacking);
  return out.TakeBuffer();
}
