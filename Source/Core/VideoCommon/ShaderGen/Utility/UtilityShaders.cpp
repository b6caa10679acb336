/*
 * Puts together the text of the utility shaders from shared headers and short bodies. Each vertex
 * generator ends in `FinishVertexShader`, which turns y over where the API needs it and closes
 * `main`; the pixel generators close their own. The z of `v_tex0` carries the array layer: the
 * vertex shaders here set it to 0, and the passthrough geometry shader replaces it with the layer
 * it draws to. The backend's data is read anew on each call, so it must be filled in before the
 * first one.
 */
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"

namespace
{
constexpr UtilityValues TEXCOORD{.texcoords = 1};
constexpr UtilityValues COLOR{.colors = 1};
constexpr UtilityValues TEXCOORD_AND_COLOR{.texcoords = 1, .colors = 1};

/// Vulkan's y axis of clip space points down.
bool ClipSpaceIsFlipped()
{
  return g_backend_info.api_type == APIType::Vulkan;
}

/// OpenGL counts a texture's rows from the bottom, so a copy would turn it over.
bool CopiesAreFlipped()
{
  return ClipSpaceIsFlipped() || g_backend_info.api_type == APIType::OpenGL;
}

// The flip negates a finished `opos`, so it has to be the last statement of `main`. It also
// reverses the winding of the triangles.
std::string FinishVertexShader(ShaderCode& out, bool flip)
{
  if (flip)
    out.Append(FLIP_POSITION);
  out.Append("}\n");
  return out.TakeBuffer();
}

void WriteHLSLPassthroughMembers(ShaderCode& out, UtilityValues values)
{
  for (u32 i = 0; i < values.texcoords; ++i)
    out.Write("  float3 tex{} : TEXCOORD{};\n", i, i);
  // Colours take the numbers after the texture coordinates: with one of each, color0 is TEXCOORD1.
  for (u32 i = 0; i < values.colors; ++i)
    out.Write("  float4 color{} : TEXCOORD{};\n", i, values.texcoords + i);
  out.Append("  float4 position : SV_Position;\n");
}

void WriteHLSLPassthrough(ShaderCode& out, UtilityValues values)
{
  out.Append("struct VS_OUTPUT\n{\n");
  WriteHLSLPassthroughMembers(out, values);
  out.Append("};\nstruct GS_OUTPUT\n{\n");
  WriteHLSLPassthroughMembers(out, values);
  // Six vertices are three for each of the two slices. The strip is restarted after each slice, or
  // the second triangle would be joined to the first.
  out.Append(R"(  uint slice : SV_RenderTargetArrayIndex;
};

[maxvertexcount(6)]
void main(triangle VS_OUTPUT vso[3], inout TriangleStream<GS_OUTPUT> output)
{
  for (uint slice = 0; slice < 2u; slice++)
  {
    for (int i = 0; i < 3; i++)
    {
      GS_OUTPUT gso;
      gso.position = vso[i].position;
)");
  // The slice takes the place of z, so a pixel shader that samples with `v_tex0` reads the layer
  // that it draws to.
  for (u32 i = 0; i < values.texcoords; ++i)
    out.Write("      gso.tex{} = float3(vso[i].tex{}.xy, float(slice));\n", i, i);
  for (u32 i = 0; i < values.colors; ++i)
    out.Write("      gso.color{} = vso[i].color{};\n", i, i);
  out.Append(R"(      gso.slice = slice;
      output.Append(gso);
    }
    output.RestartStrip();
  }
}
)");
}

void WriteGLSLPassthrough(ShaderCode& out, UtilityValues values)
{
  out.Append("layout(triangles) in;\nlayout(triangle_strip, max_vertices = 6) out;\n");
  // A block without members isn't valid GLSL, so it is left out when nothing but the position is
  // passed on.
  if (values.texcoords + values.colors != 0)
  {
    out.Append("VARYING_LOCATION(0) in VertexData {\n");
    WriteUtilityVaryingMembers(out, values);
    out.Append("} v_in[];\nVARYING_LOCATION(0) out VertexData {\n");
    WriteUtilityVaryingMembers(out, values);
    out.Append("} v_out;\n");
  }
  out.Append(R"(
void main()
{
  for (int j = 0; j < 2; j++)
  {
)");
  // The three vertices are unrolled here, while the loop over the two layers stays in the shader.
  for (u32 vertex = 0; vertex < 3; ++vertex)
  {
    // Emitting a vertex leaves every output undefined, the layer too.
    out.Append("    gl_Layer = j;\n");
    out.Write("    gl_Position = gl_in[{}].gl_Position;\n", vertex);
    for (u32 i = 0; i < values.texcoords; ++i)
      out.Write("    v_out.v_tex{} = float3(v_in[{}].v_tex{}.xy, float(j));\n", i, vertex, i);
    for (u32 i = 0; i < values.colors; ++i)
      out.Write("    v_out.v_col{} = v_in[{}].v_col{};\n", i, vertex, i);
    out.Append("    EmitVertex();\n\n");
  }
  out.Append("    EndPrimitive();\n  }\n}\n");
}
}  // namespace

std::string GenerateClearVertexShader()
{
  ShaderCode out;
  out.Append(R"(UBO_BINDING(std140, 1) uniform PSBlock
{
  float4 clear_color;
  float clear_depth;
};
)");
  WriteUtilityVertexHeader(out, {}, false, COLOR, VERTEX_ID);
  // Computes the triangle itself, because the shared opening declares `v_tex0` and fixes the depth
  // at 0, whereas here z is the depth to clear to.
  out.Append(R"({
  float2 coord = float2(float((id << 1) & 2), float(id & 2));
  opos = float4(coord * float2(2.0f, -2.0f) + float2(-1.0f, 1.0f), clear_depth, 1.0f);
  v_col0 = clear_color;
)");
  // No texture is read, so the order of OpenGL's rows doesn't matter here and only the clip space
  // counts.
  return FinishVertexShader(out, ClipSpaceIsFlipped());
}

std::string GenerateScreenQuadVertexShader()
{
  ShaderCode out;
  WriteScreenTriangleOpening(out);
  return FinishVertexShader(out, CopiesAreFlipped());
}

std::string GenerateTextureCopyVertexShader()
{
  ShaderCode out;
  out.Append(R"(UBO_BINDING(std140, 1) uniform PSBlock
{
  float2 src_offset;
  float2 src_size;
};
)");
  WriteScreenTriangleOpening(out);
  // Must follow the opening, which derives `opos` from the full range of `v_tex0`; narrowed
  // earlier, the triangle would no longer cover the target. An offset of 0.25 and a size of 0.5
  // make the visible part run from 0.25 to 0.75.
  out.Append(SOURCE_RECTANGLE);
  return FinishVertexShader(out, CopiesAreFlipped());
}

std::string GenerateEfbPokeVertexShader()
{
  ShaderCode out;
  WriteUtilityVertexHeader(out, COLOR, true, COLOR);
  // The w of the input is a size and not a coordinate, so the position gets a w of 1.
  out.Append(R"({
  v_col0 = rawcolor0;
  opos = float4(rawpos.xyz, 1.0f);
)");
  if (g_backend_info.supports_large_points)
    out.Append("  gl_PointSize = rawpos.w;\n");
  return FinishVertexShader(out, ClipSpaceIsFlipped());
}

std::string GenerateImGuiVertexShader()
{
  ShaderCode out;
  out.Append(R"(UBO_BINDING(std140, 1) uniform PSBlock
{
  float2 u_rcp_viewport_size_mul2;
};
)");
  WriteUtilityVertexHeader(out, TEXCOORD_AND_COLOR, true, TEXCOORD_AND_COLOR);
  // Pixels count from the top left. For a width of 1280 the factor is 2 / 1280, so x = 0 goes to
  // -1, 640 to 0 and 1280 to 1; y runs the other way, from 1 down to -1.
  out.Append(R"({
  v_tex0 = float3(rawtex0.xy, 0.0);
  v_col0 = rawcolor0;
  opos = float4(rawpos.x * u_rcp_viewport_size_mul2.x - 1.0,
                1.0 - rawpos.y * u_rcp_viewport_size_mul2.y, 0.0, 1.0);
)");
  return FinishVertexShader(out, ClipSpaceIsFlipped());
}

std::string GeneratePassthroughGeometryShader(u32 texcoords, u32 colors)
{
  ShaderCode out;
  const APIType api = g_backend_info.api_type;
  if (api == APIType::D3D)
    WriteHLSLPassthrough(out, {texcoords, colors});
  else if (api == APIType::OpenGL || api == APIType::Vulkan)
    WriteGLSLPassthrough(out, {texcoords, colors});
  return out.TakeBuffer();
}

std::string GenerateColorPixelShader()
{
  ShaderCode out;
  WriteUtilityPixelHeader(out, COLOR);
  out.Append("{\n  ocol0 = v_col0;\n}\n");
  return out.TakeBuffer();
}

std::string GenerateTextureCopyPixelShader()
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, false);
  WriteUtilityPixelHeader(out, TEXCOORD);
  out.Append("{\n  ocol0 = texture(samp0, v_tex0);\n}\n");
  return out.TakeBuffer();
}

std::string GenerateImGuiPixelShader(bool linear_output)
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, false);
  WriteUtilityPixelHeader(out, TEXCOORD_AND_COLOR);
  // For linear output only the vertex colour is converted, 0.5 becoming about 0.218, and the texel
  // is multiplied as it is. The exponent 1 leaves alpha alone.
  out.Write("{{\n  ocol0 = texture(samp0, float3(v_tex0.xy, 0.0)) * {};\n}}\n",
            linear_output ? "pow(v_col0, float4(2.2f, 2.2f, 2.2f, 1.0f))" : "v_col0");
  return out.TakeBuffer();
}

std::string GenerateEfbRestorePixelShader()
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 2, false);
  WriteUtilityPixelHeader(out, TEXCOORD);
  out.Append(R"({
  ocol0 = texture(samp0, v_tex0);
  gl_FragDepth = texture(samp1, v_tex0).r;
}
)");
  return out.TakeBuffer();
}

std::string GenerateColorResolvePixelShader(u32 samples)
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, true);
  WriteUtilityPixelHeader(out, TEXCOORD);
  // `samples` is pasted in as the loop's end and as the divisor, 4 giving `4.0f`, so it must be at
  // least 1 and equal to the texture's own count.
  out.Write(R"({{
  int layer = int(v_tex0.z);
  int3 coords = int3(int2(gl_FragCoord.xy), layer);
  ocol0 = float4(0.0f);
  for (int i = 0; i < {0}; i++)
    ocol0 += texelFetch(samp0, coords, i);
  ocol0 /= {0}.0f;
}}
)",
            samples);
  return out.TakeBuffer();
}

std::string GenerateDepthResolvePixelShader(u32 samples)
{
  ShaderCode out;
  WriteUtilitySamplers(out, 0, 1, true);
  WriteUtilityPixelHeader(out, TEXCOORD, "float");
  // Starts from sample 0 and compares the rest with it, so the result is a depth that one of the
  // samples really has; an average could lie between two surfaces.
  out.Write(R"({{
  int layer = int(v_tex0.z);
  int3 coords = int3(int2(gl_FragCoord.xy), layer);
  ocol0 = texelFetch(samp0, coords, 0).r;
  for (int i = 1; i < {}; i++)
    ocol0 = min(ocol0, texelFetch(samp0, coords, i).r);
}}
)",
            samples);
  return out.TakeBuffer();
}
