/*
 * Writes the two shaders of a post-processing pass into which a mod's code can be put. Each
 * declares the same uniform block and the structs that the mod sees, then the hook with its
 * process function, then a main() that fills the input, calls the function and passes on its
 * output. The default bodies together copy the source region to the target.
 */
#include "VideoCommon/ShaderGen/Utility/MaterialPassShaders.h"

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Shared/CustomShaderHooks.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"

namespace
{
void WritePostProcessingUniformBlock(ShaderCode& out, std::string_view block_name,
                                     std::string_view custom_members)
{
  out.Write(R"(UBO_BINDING(std140, 1) uniform {} {{
  vec4 source_resolution;
  vec4 target_resolution;
  vec4 window_resolution;
  vec4 source_region;
)",
            block_name);
  // std140 would pack four scalars into 16 bytes, so each gets three pads of its own type and a
  // slot to itself: source_layer at 64, time at 80, and the custom members from 128.
  for (const char* const scalar :
       {"int source_layer", "uint time", "int graphics_api", "uint efb_scale"})
    out.Write("  {0};\n  {0}_pad1;\n  {0}_pad2;\n  {0}_pad3;\n", scalar);
  out.Write("{}}};\n", custom_members);
}

}  // namespace

std::string GeneratePostProcessingVertexShader(const CustomShaderTexts& custom)
{
  ShaderCode out;
  WritePostProcessingUniformBlock(out, "PSBlock", custom.uniform_members);
  // Defined as 0 and not left out, so that a mod can test each name with a plain #if.
  for (const char* const absent : {"COLOR_0", "COLOR_1", "NORMAL", "BINORMAL", "TANGENT"})
    out.Write("#define HAS_{} 0\n", absent);
  for (int coordinate = 0; coordinate < 8; ++coordinate)
    out.Write("#define HAS_TEXTURE_COORD_{} {}\n", coordinate, int(coordinate == 0));
  out.Append(R"(
struct PelorinVertexInput
{
  vec4 position;
  vec3 texture_coord_0;
};

struct PelorinVertexOutput
{
  vec4 position;
  vec3 texture_coord_0;
};
)");
  constexpr std::string_view PASS_ON = R"(  vertex_output.position = vertex_input.position;
  vertex_output.texture_coord_0 = vertex_input.texture_coord_0;
)";
  VERTEX_HOOK.Write(out, custom.code, [&] { out.Append(PASS_ON); });
  WriteUtilityVaryings(out, "out", {.texcoords = 1});
  // Positions point up for the mod, and the first row of a texture is the top of its picture. Only
  // Direct3D has it so by itself.
  const bool is_flipped =
      g_backend_info.api_type == APIType::Vulkan || g_backend_info.api_type == APIType::OpenGL;
  // OpenGL judges by the flipped triangle which side is the front.
  const bool is_reversed = g_backend_info.api_type == APIType::OpenGL;
  // Vertices 0, 1 and 2 get (0, 0), (2, 0) and (0, 2), which become the positions (-1, 1), (3, 1)
  // and (-1, -3): one triangle that covers the whole target. `.yxz` swaps the last two and so
  // reverses the winding.
  out.Write(R"(
void main()
{{
  PelorinVertexInput vertex_input;
  vec3 vert = vec3(float((gl_VertexID << 1) & 2), float(gl_VertexID & 2), 0.0f){};
  vertex_input.position = vec4(vert.xy * float2(2.0f, -2.0f) + float2(-1.0f, 1.0f), 0.0f, 1.0f);
  vertex_input.texture_coord_0 = vec3(source_region.xy + (source_region.zw * vert.xy), 0.0f);
  PelorinVertexOutput vertex_output;
  process_vertex(vertex_input, vertex_output);
  gl_Position = vertex_output.position;
  v_tex0 = vertex_output.texture_coord_0;
)",
            is_reversed ? ".yxz" : "");
  // Comes after process_vertex, so it also turns over a position that the mod has changed.
  if (is_flipped)
    out.Append("  gl_Position.y = -gl_Position.y;\n");
  out.Append("}\n");
  return out.TakeBuffer();
}

std::string GeneratePostProcessingPixelShader(const CustomShaderTexts& custom)
{
  ShaderCode out;
  WritePostProcessingUniformBlock(out, "PSBlock", custom.uniform_members);
  out.Append("SAMPLER_BINDING(0) uniform sampler2DArray samp0;\n");
  WriteUtilityVaryings(out, "in", {.texcoords = 1});
  out.Append(R"(FRAGMENT_OUTPUT_LOCATION(0) out vec4 ocol0;

struct PelorinFragmentInput
{
  vec3 tex0;
};

struct PelorinFragmentOutput
{
  vec4 main;
};
)");
  constexpr std::string_view COPY = "  frag_output.main = texture(samp0, frag_input.tex0);\n";
  // Has to follow the sampler and the structs, which the default body uses and a mod's code may
  // use too.
  FRAGMENT_HOOK.Write(out, custom.code, [&] { out.Append(COPY); });
  out.Append(R"(
void main()
{
  PelorinFragmentInput frag_input;
  frag_input.tex0 = v_tex0;
  PelorinFragmentOutput frag_output;
  process_fragment(frag_input, frag_output);
  ocol0 = frag_output.main;
}
)");
  return out.TakeBuffer();
}
