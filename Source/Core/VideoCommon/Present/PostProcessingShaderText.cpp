/*
 * Builds the GLSL around a post-processing shader: the uniform block, what precedes the pixel
 * shader's text, and the body of the vertex shader. Both stages get their block from
 * `MakeUniformBlock`, and its layout must agree byte for byte with `PostProcessingUniforms` and
 * with the option slots after it.
 */
#include "VideoCommon/Present/PostProcessingShaderText.h"

#include <fmt/core.h>

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"

namespace
{
// Order and types must follow `PostProcessingUniforms`. std140 aligns `src_rect` to 16 bytes,
// which moves it from 56 to 64; the struct has `padding` there. The brace stays open for the
// options.
constexpr std::string_view FIXED_UNIFORMS = R"(UBO_BINDING(std140, 1) uniform PSBlock {
  float4 resolution;
  float4 target_resolution;
  float4 window_resolution;
  int2 stereo_views;
  float4 src_rect;
  int src_layer;
  uint time;
  int graphics_api;
  int intermediary_buffer;
  int resampling_method;
  int correct_color_space;
  int game_color_space;
  int correct_gamma;
  float game_gamma;
  int sdr_display_gamma_sRGB;
  float sdr_display_custom_gamma;
  int linear_space_output;
  int hdr_output;
  float hdr_paper_white_nits;
  float hdr_sdr_white_nits;
)";

constexpr std::string_view SAMPLERS = R"(SAMPLER_BINDING(0) uniform sampler2DArray samp0;
SAMPLER_BINDING(1) uniform sampler2DArray samp1;
)";

// These read `v_tex0`, `samp0` and the uniforms, so they must come after them. `SampleOffset` is a
// macro because GLSL wants a constant expression as the offset, which a function's parameter is
// not.
constexpr std::string_view OUTPUT_AND_HELPERS = R"(FRAGMENT_OUTPUT_LOCATION(0) out float4 ocol0;

float4 Sample() { return texture(samp0, v_tex0); }
float4 SampleLocation(float2 location) { return texture(samp0, float3(location, float(v_tex0.z))); }
float4 SampleLayer(int layer) { return texture(samp0, float3(v_tex0.xy, float(layer))); }
#define SampleOffset(offset) textureOffset(samp0, v_tex0, offset)

float2 GetTargetResolution() { return target_resolution.xy; }
float2 GetInvTargetResolution() { return target_resolution.zw; }
float2 GetWindowResolution() { return window_resolution.xy; }
float2 GetInvWindowResolution() { return window_resolution.zw; }
float2 GetResolution() { return resolution.xy; }
float2 GetInvResolution() { return resolution.zw; }
float2 GetCoordinates() { return v_tex0.xy; }
float GetLayer() { return v_tex0.z; }
uint GetTime() { return time; }
void SetOutput(float4 color) { ocol0 = color; }

#define GetOption(x) (x)
#define OptionEnabled(x) ((x) != 0)
#define OptionDisabled(x) ((x) == 0)

)";

// Options are declared in the order of the map, the same in which their values are written to the
// buffer.
std::string DeclareOptions(const PostProcessingOptions& options)
{
  std::string text;
  int padding_count = 0;
  const auto pad = [&](std::string_view type)
  { text += fmt::format("  {} ubo_align_{}_;\n", type, padding_count++); };
  // Fills a slot of four components: two floats give a `float2` and two padding floats. Without
  // the padding, the next option could move up into this slot.
  const auto declare = [&](std::string_view type, std::size_t count, const std::string& name)
  {
    text += fmt::format("  {}{} {};\n", type, count == 1 ? "" : std::to_string(count), name);
    for (; count < PostProcessingOption::MAX_VALUES; ++count)
      pad(type);
  };

  // The fixed part ends at byte 140; one int brings the first option to `FIRST_OPTION_SLOT`, 144.
  pad("int");
  for (const auto& [name, option] : options)
  {
    switch (option.m_kind)
    {
      case PostProcessingOption::Kind::Bool:
        declare("int", 1, name);
        break;
      case PostProcessingOption::Kind::Float:
        declare("float", option.m_float_values.size(), name);
        break;
      case PostProcessingOption::Kind::Integer:
        declare("int", option.m_integer_values.size(), name);
        break;
    }
  }
  return text;
}
}  // namespace

std::string MakeUniformBlock(const PostProcessingOptions& options)
{
  // The doubled brace prints as one and closes the block. Without options there is no padding
  // either, so the block stays at 140 bytes.
  return fmt::format("{}{}}};\n\n", FIXED_UNIFORMS,
                     options.empty() ? "" : "\n" + DeclareOptions(options));
}

std::string MakePixelHeader(const PostProcessingOptions& options)
{
  ShaderCode out;
  out.Append(MakeUniformBlock(options));
  out.Append(SAMPLERS);
  WriteUtilityVaryings(out, "in", {.texcoords = 1});
  out.Append(OUTPUT_AND_HELPERS);
  return out.TakeBuffer();
}

std::string MakePostProcessingVertexBody()
{
  ShaderCode out;
  WriteScreenTriangleOpening(out);
  // Maps the target onto the wanted part of the source: with left 0.25 and width 0.5, coordinates
  // 0 to 1 become 0.25 to 0.75.
  out.Append("  v_tex0 = float3(src_rect.xy + (src_rect.zw * v_tex0.xy), float(src_layer));\n");
  // Vulkan's y points down. OpenGL's window counts its rows from the bottom, but the intermediary
  // texture must count them from the top, as every source does.
  if (g_backend_info.api_type == APIType::Vulkan)
    out.Append(FLIP_POSITION);
  else if (g_backend_info.api_type == APIType::OpenGL)
    out.Write("  if (intermediary_buffer != 0)\n  {}", FLIP_POSITION);
  // Ends the function that the opening began. OpenGL's flip is tested in the shader, as the first
  // pass uses one vertex shader for both the intermediary texture and the window.
  out.Append("}\n");
  return out.TakeBuffer();
}
