/*
 * Writes the vertex and the pixel shader of an EFB copy into a host texture.
 * GetEfbCopyToVramShaderUid boils the copy's settings down to the few bits that choose the
 * shader's text, while numbers such as the gamma itself stay in uniforms. The pixel shader works
 * in stages: SampleEFB fetches a texel, the copy filter leaves its result in `texcol_raw`, and the
 * text from Output cuts that down to the copy's format. A stage uses names that an earlier one
 * declares, so their order is fixed.
 */
#include "VideoCommon/ShaderGen/Utility/EfbCopyToVramShaders.h"

#include "Common/Log.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Has to match EfbCopyToVramUniforms byte for byte. Under std140 the uint3 starts at 16 and
// gamma_rcp fills the gap at 28, so the C++ coefficients must take up exactly twelve bytes.
constexpr std::string_view UNIFORMS = R"(UBO_BINDING(std140, 1) uniform PSBlock {
  float2 src_offset, src_size;
  uint3 filter_coefficients;
  float gamma_rcp;
  float2 clamp_tb;
  float pixel_height;
};
)";

/// The format with the same channels at eight bits each.
EFBCopyFormat TrueColorFormat(EFBCopyFormat format)
{
  // XFB fits because its output, like that of RGB565, sets alpha to 1.0.
  if (format == EFBCopyFormat::RGB565)
    return EFBCopyFormat::XFB;
  if (format == EFBCopyFormat::RGB5A3)
    return EFBCopyFormat::RGBA8;
  return format;
}

/// Narrow channels keep their top bits, scaled so that the largest code is 1.0.
std::string_view Output(const efb_copy_to_vram_uid_data& uid)
{
  switch (uid.dst_format)
  {
    case EFBCopyFormat::R4:
      // 0xF0 is the largest masked value, so dividing by 240 maps the sixteen codes onto 0 to 1:
      // 0xAB becomes 160 / 240, which is 10 / 15.
      return R"(  float red = float(texcol_raw.r & 0xF0u) / 240.0;
  ocol0 = float4(red, red, red, red);
)";
    case EFBCopyFormat::RA4:
      return R"(  float2 red_alpha = float2(texcol_raw.ra & 0xF0u) / 240.0;
  ocol0 = red_alpha.rrrg;
)";
    case EFBCopyFormat::RGB565:
      return R"(  float2 red_blue = float2(texcol_raw.rb & 0xF8u) / 248.0;
  float green = float(texcol_raw.g & 0xFCu) / 252.0;
  ocol0 = float4(red_blue.r, green, red_blue.g, 1.0);
)";
    case EFBCopyFormat::RGB5A3:
      // Five bits a colour and three of alpha are kept whatever the alpha is; the RGB5A3 encoder
      // for guest memory picks between two layouts instead.
      return R"(  float3 color = float3(texcol_raw.rgb & 0xF8u) / 248.0;
  float alpha = float(texcol_raw.a & 0xE0u) / 224.0;
  ocol0 = float4(color, alpha);
)";
    case EFBCopyFormat::R8_0x1:
    case EFBCopyFormat::R8:
      return "  ocol0 = float4(texcol_raw).rrrr / 255.0;\n";
    case EFBCopyFormat::G8:
      return "  ocol0 = float4(texcol_raw).gggg / 255.0;\n";
    case EFBCopyFormat::B8:
      return "  ocol0 = float4(texcol_raw).bbbb / 255.0;\n";
    case EFBCopyFormat::A8:
      return "  ocol0 = float4(texcol_raw).aaaa / 255.0;\n";
    case EFBCopyFormat::RA8:
      return "  ocol0 = float4(texcol_raw).rrra / 255.0;\n";
    case EFBCopyFormat::RG8:
      return "  ocol0 = float4(texcol_raw).rrrg / 255.0;\n";
    case EFBCopyFormat::GB8:
      return "  ocol0 = float4(texcol_raw).gggb / 255.0;\n";
    case EFBCopyFormat::XFB:
      return "  ocol0 = float4(float3(texcol_raw.rgb) / 255.0, 1.0);\n";
    default:
      LogError(Common::Log::LogType::Video, "Unknown copy/intensity color format: {} {}",
               uid.dst_format, u32(uid.is_intensity));
      // An unknown format still gets a complete shader, the one for RGBA8.
      [[fallthrough]];
    case EFBCopyFormat::RGBA8:
      return "  ocol0 = float4(texcol_raw.rgba) / 255.0;\n";
  }
}
}  // namespace

fmt::format_context::iterator fmt::formatter<efb_copy_to_vram_uid_data>::format(
    const efb_copy_to_vram_uid_data& uid, format_context& context) const
{
  return fmt::format_to(
      context.out(),
      "dst_format: {}, efb_has_alpha: {}, is_depth_copy: {}, is_intensity: {}, scale_by_half: {}, "
      "all_copy_filter_coefs_needed: {}, copy_filter_can_overflow: {}, apply_gamma: {}",
      uid.dst_format, u32(uid.efb_has_alpha), u32(uid.is_depth_copy), u32(uid.is_intensity),
      u32(uid.scale_by_half), u32(uid.all_copy_filter_coefs_needed),
      u32(uid.copy_filter_can_overflow), u32(uid.apply_gamma));
}

efb_copy_to_vram_uid_data GetEfbCopyToVramShaderUid(EFBCopyFormat dst_format, bool is_depth_copy,
                                                    bool is_intensity, bool scale_by_half,
                                                    float gamma_rcp,
                                                    const CopyFilterCoefficients& coefficients)
{
  // Members left out, `unused` among them, stay zero, which the memcmp in operator< relies on. A
  // gamma of exactly 1.0 changes nothing, so its step is left out of the shader.
  return {
      .dst_format =
          g_active_video_settings.force_true_color ? TrueColorFormat(dst_format) : dst_format,
      .efb_has_alpha = bpmem.pe_control.pixel_format == PixelFormat::RGBA6_Z24,
      .is_depth_copy = is_depth_copy,
      .is_intensity = is_intensity,
      .scale_by_half = scale_by_half,
      .all_copy_filter_coefs_needed = coefficients.NeedsAdjacentRows(),
      .copy_filter_can_overflow = coefficients.CanOverflow(),
      .apply_gamma = gamma_rcp != 1.0f,
  };
}

ShaderCode GenerateEfbCopyVertexShader(APIType api)
{
  ShaderCode out;
  out.Append(UNIFORMS);
  WriteScreenTriangleOpening(out);
  out.Append(SOURCE_RECTANGLE);
  // Vulkan's clip space has y pointing down, so the triangle is turned over there.
  if (api == APIType::Vulkan)
    out.Append(FLIP_POSITION);
  out.Append("}\n");
  return out;
}

ShaderCode GenerateEfbCopyToVramPixelShader(APIType api, const efb_copy_to_vram_uid_data& uid)
{
  const bool first_eye_only = uid.is_depth_copy && g_active_video_settings.stereo_efb_mono_depth;

  ShaderCode out;
  out.Append(UNIFORMS);
  out.Append(YUV_CONSTANTS);
  // OpenGL's rows count upwards.
  out.Write(R"(
SAMPLER_BINDING(0) uniform sampler2DArray samp0;

uint4 SampleEFB(float3 uv, float y_offset) {{
  float y = clamp(uv.y {} (y_offset * pixel_height), clamp_tb.x, clamp_tb.y);
  float4 tex_sample = texture(samp0, float3(uv.x, y, {}));
)",
            api == APIType::OpenGL ? '-' : '+', first_eye_only ? "0.0" : "uv.z");
  // SampleEFB is still open here: this turns `tex_sample` into its uint4 result and closes it.
  WriteEFBSampleResult(out, uid.is_depth_copy);

  WriteUtilityVaryings(out, "in", {.texcoords = 1});
  out.Append("FRAGMENT_OUTPUT_LOCATION(0) out vec4 ocol0;\nvoid main()\n{\n");
  // The call is cut off after its first argument; the filter adds the row offset and the closing
  // bracket.
  WriteCopyFilter(out, "SampleEFB(v_tex0",
                  {.adjacent_rows = bool(uid.all_copy_filter_coefs_needed),
                   .can_overflow = bool(uid.copy_filter_can_overflow),
                   .has_alpha = bool(uid.efb_has_alpha),
                   .gamma = bool(uid.apply_gamma),
                   .intensity = bool(uid.is_intensity)});
  out.Append(Output(uid));
  out.Append("}\n");
  return out;
}
