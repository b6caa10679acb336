/*
 * Writes the declarations through which the stages of the utility shaders meet: attributes,
 * varyings, samplers and the output. The header writers stop just before the body of `main`, so
 * their callers append the braces and the statements. Texture coordinates come before colours
 * throughout, and two stages must be given the same counts for their varyings to match.
 */
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

namespace
{
// Relies on the order of APIType: a backend with shaders must stand before NoHostAPI.
bool HostHasShaders()
{
  return g_backend_info.api_type < APIType::NoHostAPI;
}

VertexAttributeLocation After(VertexAttributeLocation first, u32 places)
{
  return VertexAttributeLocation(u32(first) + places);
}
}  // namespace

void WriteUtilityVaryingMembers(ShaderCode& out, UtilityValues values)
{
  for (u32 i = 0; i < values.texcoords; ++i)
    out.Write("  float3 v_tex{};\n", i);
  for (u32 i = 0; i < values.colors; ++i)
    out.Write("  float4 v_col{};\n", i);
}

void WriteUtilityVaryings(ShaderCode& out, std::string_view direction, UtilityValues values)
{
  // GLSL allows no block without members, so with no values at all the loops below run instead and
  // write nothing.
  if (g_backend_info.supports_geometry_shaders && values.texcoords + values.colors != 0)
  {
    out.Write("VARYING_LOCATION(0) {} VertexData {{\n", direction);
    WriteUtilityVaryingMembers(out, values);
    out.Append("};\n");
    return;
  }
  for (u32 i = 0; i < values.texcoords; ++i)
    out.Write("VARYING_LOCATION({}) {} float3 v_tex{};\n", i, direction, i);
  // With one value of each kind, v_tex0 has location 0 and v_col0 location 1.
  for (u32 i = 0; i < values.colors; ++i)
    out.Write("VARYING_LOCATION({}) {} float4 v_col{};\n", values.texcoords + i, direction, i);
}

void WriteUtilityVertexHeader(ShaderCode& out, UtilityValues inputs, bool position_input,
                              UtilityValues outputs, std::string_view extra)
{
  using Location = VertexAttributeLocation;
  if (!HostHasShaders())
    return;

  for (u32 i = 0; i < inputs.texcoords; ++i)
    out.Write("ATTRIBUTE_LOCATION({:s}) in float3 rawtex{};\n", After(Location::TexCoord0, i), i);
  for (u32 i = 0; i < inputs.colors; ++i)
    out.Write("ATTRIBUTE_LOCATION({:s}) in float4 rawcolor{};\n", After(Location::Color0, i), i);
  if (position_input)
    out.Write("ATTRIBUTE_LOCATION({:s}) in float4 rawpos;\n", Location::Position);
  WriteUtilityVaryings(out, "out", outputs);
  out.Write("#define opos gl_Position\n{}\nvoid main()\n", extra);
}

void WriteUtilityPixelHeader(ShaderCode& out, UtilityValues inputs, std::string_view output_type,
                             std::string_view extra, bool frag_coord)
{
  if (!HostHasShaders())
    return;

  WriteUtilityVaryings(out, "in", inputs);
  out.Write("FRAGMENT_OUTPUT_LOCATION(0) out {} ocol0;\n{}\n", output_type, extra);
  if (frag_coord)
    out.Append("#define frag_coord gl_FragCoord\n");
  out.Append("void main()\n");
}

void WriteUtilitySamplers(ShaderCode& out, u32 first, u32 end, bool multisampled)
{
  if (!HostHasShaders())
    return;

  const char* const type = multisampled ? "sampler2DMSArray" : "sampler2DArray";
  for (u32 i = first; i < end; ++i)
    out.Write("SAMPLER_BINDING({}) uniform {} samp{};\n", i, type, i);
}

void WriteUtilityTexelFetch(ShaderCode& out, u32 sampler, std::string_view coords)
{
  // `coords` is pasted in twice, in parentheses so that a compound expression keeps its meaning.
  // It must have no side effects.
  if (HostHasShaders())
    out.Write("texelFetch(samp{}, ({}).xyz, ({}).w)", sampler, coords, coords);
}

void WriteScreenTriangleOpening(ShaderCode& out)
{
  WriteUtilityVertexHeader(out, {}, false, {.texcoords = 1}, VERTEX_ID);
  // Ids 0, 1 and 2 give `v_tex0` (0, 0), (2, 0) and (0, 2), and so the positions (-1, 1), (3, 1)
  // and (-1, -3); clipping leaves the part from 0 to 1. `main` stays open, so the caller can add
  // statements and must add the closing brace.
  out.Append(R"({
  v_tex0 = float3(float((id << 1) & 2), float(id & 2), 0.0f);
  opos = float4(v_tex0.xy * float2(2.0f, -2.0f) + float2(-1.0f, 1.0f), 0.0f, 1.0f);
)");
}
