/*
 * Writes a vertex shader that settles at run time which attributes a vertex has, how its texgens
 * work and whether lines or points expand. The API, the host's flags and the number of texgens
 * shape the code. GenVertexShader emits the declarations, then main, whose parts share GLSL locals
 * by name: WritePosition declares pos and the matrix rows, WriteVectors applies them, lighting
 * fills o.colors_0 and o.colors_1, and the texgens read all of these. Expansion and the final
 * colours follow, because they change outputs that must be finished or already read.
 */
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"

#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"
#include "VideoCommon/ShaderGen/Shared/Lighting.h"
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"
#include "VideoCommon/ShaderGen/Vertex/LinePointExpansion.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderParts.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

namespace UberShader
{
namespace
{
// The text can't know which attributes a draw has, so it declares them all and tests components
// before it uses an optional one.
constexpr u32 ALL_COMPONENTS = ~0u;

// The writers must agree on this test: the fetch functions, vertex_base_offset and the load lines
// exist if it holds, the attributes if it doesn't. Expansion needs it because a line's corner also
// reads the record of the other end, which attributes can't give.
bool FetchesVertices(HostShaderFlags host)
{
  return host.has_dynamic_vertex_loader || host.vs_line_point_expand;
}

/// Offsets count words. Those of positions and coordinates carry the number of elements in their
/// upper half.
void WriteVertexFetchFunctions(ShaderCode& out, APIType api)
{
  WriteBaseVertexBlock(out, api);
  // The stride counts words too, so vertex 3 with a stride of 6 starts at word 18. Direct3D's
  // vertex id leaves out the draw's base vertex, so it is added here.
  out.Write("uint GetVertexBaseOffset(uint vertex_id) {{\n  return {} * vertex_stride;\n}}\n",
            api == APIType::D3D ? "(vertex_id + base_vertex)" : "vertex_id");
  // The lowest byte is the first component: 0x04030201 unpacks to (1, 2, 3, 4). A packed offset of
  // 0x00020005 means two elements from word 5 of the record, so load_input_float3_rawtex reads
  // words 5 and 6 and leaves z at zero. A position without a third element also gets z 0, and w is
  // 1 so that the matrix's translation applies.
  out.Append(R"(
SSBO_BINDING(1) readonly restrict buffer Vertices {
  uint vertex_buffer[];
};

float load_float(uint offset) {
  return uintBitsToFloat(vertex_buffer[offset]);
}

uint4 load_input_uint4_ubyte4(uint vtx_offset, uint attr_offset) {
  uint value = vertex_buffer[vtx_offset + attr_offset];
  return uint4(value, value >> 8, value >> 16, value >> 24) & 0xFFu;
}

float4 load_input_float4_ubyte4(uint vtx_offset, uint attr_offset) {
  return float4(load_input_uint4_ubyte4(vtx_offset, attr_offset)) / 255.0f;
}

float3 load_input_float3_float3(uint vtx_offset, uint attr_offset) {
  uint offset = vtx_offset + attr_offset;
  return float3(load_float(offset), load_float(offset + 1u), load_float(offset + 2u));
}

float3 load_input_float3_rawtex(uint vtx_offset, uint attr_offset) {
  uint count = attr_offset >> 16;
  uint offset = vtx_offset + (attr_offset & 0xFFFFu);
  float3 value = float3(load_float(offset), 0.0f, 0.0f);
  if (count >= 2u)
    value.y = load_float(offset + 1u);
  if (count >= 3u)
    value.z = load_float(offset + 2u);
  return value;
}

float4 load_input_float4_rawpos(uint vtx_offset, uint attr_offset) {
  uint offset = vtx_offset + (attr_offset & 0xFFFFu);
  float4 value = float4(load_float(offset), load_float(offset + 1u), 0.0f, 1.0f);
  if ((attr_offset >> 16) >= 3u)
    value.z = load_float(offset + 2u);
  return value;
}

)");
}

/// Declares the variable that the attribute would be, if the shader fetches its own vertices.
void WriteVertexLoadLine(ShaderCode& out, HostShaderFlags host, int indent,
                         std::string_view variable, std::string_view type, std::string_view form,
                         std::string_view offset = {})
{
  if (!FetchesVertices(host))
    return;
  // Padding the empty string to the indent gives the spaces. The variable lives in the GLSL block
  // that this is written into, so later code outside that block can't use it.
  out.Write("{:{}}{} {} = load_input_{}_{}(vertex_base_offset, vertex_offset_{});\n", "", indent,
            type, variable, type, form, offset.empty() ? variable : offset);
}

// Must come before the first load line, which uses vertex_base_offset. When expanding, vertex n
// has the ids 4n to 4n+3, so id 13 is corner 1 of vertex 3. The test of vs_expand is in the shader
// because the same text also draws primitives that don't expand, whose ids are plain.
void WriteVertexBaseOffset(ShaderCode& out, HostShaderFlags host)
{
  out.Append("  uint vertex_id = uint(gl_VertexID);\n");
  if (host.vs_line_point_expand)
    out.Append("  if (vs_expand != 0u)\n    vertex_id = vertex_id >> 2;\n");
  out.Append("  uint vertex_base_offset = GetVertexBaseOffset(vertex_id);\n");
}

// The matrix rows stay in scope for the rest of main: WriteVectors uses N0 to N2, and
// WriteExpansion falls back on P0 to P2 for a line's other end. Lighting and emboss work on pos,
// in view space, while o.pos is its projection.
void WritePosition(ShaderCode& out, HostShaderFlags host)
{
  WriteVertexLoadLine(out, host, 2, "rawpos", "float4", "rawpos");
  out.Write(R"(
  float4 P0, P1, P2;
  float3 N0, N1, N2;
  if ((components & {}u) != 0u) {{ // VB_HAS_POSMTXIDX
)",
            VB_HAS_POSMTXIDX);
  WriteVertexLoadLine(out, host, 4, "posmtx", "uint4", "ubyte4");
  // The index counts rows, so 40 takes rows 40 to 42 of ctrmtx. Normal matrices repeat after 32,
  // so the same index takes rows 8 to 10 of cnmtx. Without an index, cpnmtx holds the position
  // rows in 0 to 2 and the normal rows in 3 to 5.
  out.Append(R"(    int posidx = int(posmtx.r);
    P0 = ctrmtx[posidx];
    P1 = ctrmtx[posidx+1];
    P2 = ctrmtx[posidx+2];
    int normidx = posidx >= 32 ? (posidx - 32) : posidx;
    N0 = cnmtx[normidx].xyz;
    N1 = cnmtx[normidx+1].xyz;
    N2 = cnmtx[normidx+2].xyz;
  } else {
    P0 = cpnmtx[0];
    P1 = cpnmtx[1];
    P2 = cpnmtx[2];
    N0 = cpnmtx[3].xyz;
    N1 = cpnmtx[4].xyz;
    N2 = cpnmtx[5].xyz;
  }

  float4 pos = float4(dot(P0, rawpos), dot(P1, rawpos), dot(P2, rawpos), 1.0);
  o.pos = float4(dot(cproj[0], pos), dot(cproj[1], pos), dot(cproj[2], pos), dot(cproj[3], pos));
)");
}

/// Declares `_normal`, `_tangent` and `_binormal`.
void WriteVectors(ShaderCode& out, HostShaderFlags host)
{
  for (const VertexVector& vector : VERTEX_VECTORS)
  {
    // The constant stands in when the vertex lacks the vector. The _raw copy is declared outside
    // the branch because a fetched variable ends with it, and WriteTexGenSource reads the copy
    // later.
    out.Write("\n  float3 _raw{0} = c{0}.xyz;\n  if ((components & {1}u) != 0u) {{\n", vector.name,
              vector.component);
    WriteVertexLoadLine(out, host, 4, fmt::format("raw{}", vector.name), "float3", "float3");
    out.Write(R"(    _raw{0} = raw{0};
  }}
  float3 _{0} = float3(dot(N0, _raw{0}), dot(N1, _raw{0}), dot(N2, _raw{0}));
)",
              vector.name);
  }
  // The other two keep their length: the scale of the matrix is the strength of embossed bumps.
  out.Append("  _normal = normalize(_normal);\n");
}

/// A lone colour feeds both channels.
void WriteVertexColors(ShaderCode& out, HostShaderFlags host)
{
  out.Write(R"(
  float4 vertex_color_0 = missing_color_value;
  if ((components & {}u) != 0u) {{ // VB_HAS_COL0
)",
            VB_HAS_COL0);
  WriteVertexLoadLine(out, host, 4, "rawcolor0", "float4", "ubyte4");
  out.Write(R"(    vertex_color_0 = rawcolor0;
  }}
  float4 vertex_color_1 = vertex_color_0;
  if ((components & {}u) != 0u) {{ // VB_HAS_COL1
)",
            VB_HAS_COL1);
  WriteVertexLoadLine(out, host, 4, "rawcolor1", "float4", "ubyte4");
  out.Write(R"(    vertex_color_1 = rawcolor1;
    if ((components & {}u) == 0u)
      vertex_color_0 = rawcolor1;
  }}
)",
            VB_HAS_COL0);
}

/// Declares `coord`, what the texgen starts from.
void WriteTexGenSource(ShaderCode& out, HostShaderFlags host)
{
  // A row whose data the vertex lacks, or that has no case, leaves coord at (0, 0, 1, 1).
  out.Write(R"(
    float4 coord = float4(0.0, 0.0, 1.0, 1.0);
    switch ({}) {{
    case {:s}:
      coord.xyz = rawpos.xyz;
      break;
)",
            BitfieldExtractExpr(&TexMtxInfo::sourcerow, "texMtxInfo"), SourceRow::Geometry);

  // Paired by index with VERTEX_VECTORS, so both must keep the order normal, tangent, binormal.
  constexpr SourceRow VECTOR_ROWS[] = {SourceRow::Normal, SourceRow::BinormalT,
                                       SourceRow::BinormalB};
  for (u32 i = 0; i < std::size(VECTOR_ROWS); ++i)
  {
    const VertexVector& vector = VERTEX_VECTORS[i];
    out.Write(
        "    case {:s}:\n      if ((components & {}u) != 0u)\n        coord.xyz = _raw{};\n"
        "      break;\n",
        VECTOR_ROWS[i], vector.component, vector.name);
  }

  for (u32 i = 0; i < MAX_TEXGENS; ++i)
  {
    out.Write("    case {:s}:\n      if ((components & {}u) != 0u) {{ // VB_HAS_UV{}\n",
              SourceRow(u32(SourceRow::Tex0) + i), VB_HAS_UV0 << i, i);
    // The offsets lie four to a vector, so coordinate 6 is at rawtex[1][2].
    WriteVertexLoadLine(out, host, 8, fmt::format("rawtex{}", i), "float3", "rawtex",
                        fmt::format("rawtex[{}][{}]", i / 4, i % 4));
    out.Write(
        "        coord = float4(rawtex{0}.x, rawtex{0}.y, 1.0f, 1.0f);\n      }}\n      break;\n",
        i);
  }

  // AB11 takes two elements of the source and a 1 for the third, which drops the z that a position
  // or vector has just put there.
  out.Write("    }}\n    if ({} == {:s})\n      coord.z = 1.0f;",
            BitfieldExtractExpr(&TexMtxInfo::inputform, "texMtxInfo"), TexInputForm::AB11);
  out.Append(REPLACE_NAN_SOURCE);
}

void WriteEmbossCase(ShaderCode& out, u32 texgens)
{
  // Adds a shift to the coordinate of another texgen. Outputs are stored at the end of each pass,
  // so a source with a lower index is complete here, while a later one, or the texgen itself,
  // still reads as zero.
  out.Write(R"(    case {:s}:
    {{
      switch ({}) {{
)",
            TexGenType::EmbossMap, BitfieldExtractExpr(&TexMtxInfo::emboss_source, "texMtxInfo"));
  for (u32 i = 0; i < texgens; ++i)
    out.Write("      case {0}u: output_tex = o.tex{0}; break;\n", i);
  out.Write(R"(      default: output_tex = float3(0.0, 0.0, 0.0); break;
      }}
      float3 ldir = normalize(clights[{}].pos.xyz - pos.xyz);
      output_tex += float3(dot(ldir, _tangent), dot(ldir, _binormal), 0.0);
      break;
    }}
)",
            BitfieldExtractExpr(&TexMtxInfo::emboss_light, "texMtxInfo"));
}

void WriteRegularCase(ShaderCode& out, HostShaderFlags host, u32 texgens)
{
  // A vertex's own matrix index travels as the third element of its stored coordinate. It has to
  // be read from there, since coord doesn't carry it.
  out.Write(R"(    case {:s}:
    default:
      if ((components & ({}u << texgen)) != 0u) {{ // VB_HAS_TEXMTXIDX0
)",
            TexGenType::Regular, VB_HAS_TEXMTXIDX0);
  // What WriteTexGenSource fetched is out of scope here, so the element is read again. A fetch can
  // take a run-time index, while attributes have separate names and need a switch.
  if (FetchesVertices(host))
  {
    out.Append(R"(        uint attr_offset = vertex_offset_rawtex[texgen / 4u][texgen % 4u];
        int tmp = int(load_input_float3_rawtex(vertex_base_offset, attr_offset).z);
)");
  }
  else
  {
    out.Append("        int tmp = 0;\n        switch (texgen) {\n");
    for (u32 i = 0; i < texgens; ++i)
      out.Write("        case {0}u: tmp = int(rawtex{0}.z); break;\n", i);
    out.Append("        }\n");
  }
  // An index from the vertex is a row of ctrmtx. Otherwise texgen n owns rows 3n to 3n+2 of
  // ctexmtx, so texgen 2 uses 6 to 8. The third row counts for STQ; without it q is 1.
  out.Write(
      R"(        output_tex = float3(dot(coord, ctrmtx[tmp]), dot(coord, ctrmtx[tmp + 1]), 1.0);
        if ({0} == {1:s})
          output_tex.z = dot(coord, ctrmtx[tmp + 2]);
      }} else {{
        uint row = 3u * texgen;
        output_tex = float3(dot(coord, ctexmtx[row]), dot(coord, ctexmtx[row + 1u]), 1.0);
        if ({0} == {1:s})
          output_tex.z = dot(coord, ctexmtx[row + 2u]);
      }}
      break;
)",
      BitfieldExtractExpr(&TexMtxInfo::projection, "texMtxInfo"), TexGenProjection::STQ);
}

void WritePostTransform(ShaderCode& out)
{
  // The mask wraps at 64 rows: a base index of 63 takes rows 63, 0 and 1. The test for a zero q
  // follows the second matrix because that can change q. With q at zero, (3, -0.5) is halved to
  // (1.5, -0.25) and clamped to (1, -0.25).
  out.Write(R"(
    if (xfmem_dualTexInfo != 0u) {{
      uint postMtxInfo = xfmem_postMtxInfo(texgen);
      uint base_index = {};
      float4 P0 = cpostmtx[base_index & 0x3fu];
      float4 P1 = cpostmtx[(base_index + 1u) & 0x3fu];
      float4 P2 = cpostmtx[(base_index + 2u) & 0x3fu];
      if ({} != 0u)
        output_tex = normalize(output_tex);
      output_tex = float3(dot(P0.xyz, output_tex) + P0.w, dot(P1.xyz, output_tex) + P1.w,
                          dot(P2.xyz, output_tex) + P2.w);
    }}

    if (texgentype == {:s} && output_tex.z == 0.0)
      output_tex.xy = clamp(output_tex.xy / 2.0f, float2(-1.0f, -1.0f), float2(1.0f, 1.0f));
)",
            BitfieldExtractExpr(&PostMtxInfo::base_index, "postMtxInfo"),
            BitfieldExtractExpr(&PostMtxInfo::normalize, "postMtxInfo"), TexGenType::Regular);
}

void WriteUberTexgen(ShaderCode& out, HostShaderFlags host, u32 texgens)
{
  // An emboss texgen may name one that comes later.
  for (u32 i = 0; i < texgens; ++i)
    out.Write("  o.tex{} = float3(0.0, 0.0, 0.0);\n", i);

  out.Append("  // Texture coordinate generation\n");
  // Both forms open one brace, which the last line of this function closes. A lone texgen gets a
  // constant index and no loop.
  if (texgens == 1)
    out.Append("  { const uint texgen = 0u;\n");
  else
    out.Write("  for (uint texgen = 0u; texgen < {}u; texgen++) {{\n", texgens);
  out.Append("    uint texMtxInfo = xfmem_texMtxInfo(texgen);");
  WriteTexGenSource(out, host);

  out.Write(R"(
    uint texgentype = {};
    float3 output_tex;
    switch (texgentype) {{
    case {:s}:
      output_tex = float3(o.colors_0.xy, 1.0);
      break;
    case {:s}:
      output_tex = float3(o.colors_1.xy, 1.0);
      break;
)",
            BitfieldExtractExpr(&TexMtxInfo::texgentype, "texMtxInfo"), TexGenType::Color0,
            TexGenType::Color1);
  WriteEmbossCase(out, texgens);
  WriteRegularCase(out, host, texgens);
  out.Append("    }\n");
  WritePostTransform(out);

  out.Append("\n    switch (texgen) {\n");
  for (u32 i = 0; i < texgens; ++i)
    out.Write("    case {0}u: o.tex{0} = output_tex; break;\n", i);
  out.Append("    }\n  }\n");
}

void WriteExpansion(ShaderCode& out, u32 texgens)
{
  WriteExpandedCorner(out);
  // The ends of a line are neighbouring records, so the second end looks one stride back and the
  // first one stride ahead. If vertices carry a matrix index, the other end uses its own, because
  // the two may differ.
  out.Write(R"(if (vs_expand == {}u) {{ // Line
  uint other_base_offset =
      is_bottom ? vertex_base_offset - vertex_stride : vertex_base_offset + vertex_stride;
  float4 other_rawpos = load_input_float4_rawpos(other_base_offset, vertex_offset_rawpos);
  float4 other_p0 = P0;
  float4 other_p1 = P1;
  float4 other_p2 = P2;
  if ((components & {}u) != 0u) {{ // VB_HAS_POSMTXIDX
    uint other_posidx = load_input_uint4_ubyte4(other_base_offset, vertex_offset_posmtx).r;
    other_p0 = ctrmtx[other_posidx];
    other_p1 = ctrmtx[other_posidx + 1u];
    other_p2 = ctrmtx[other_posidx + 2u];
  }}
  float4 other_pos = float4(dot(other_p0, other_rawpos), dot(other_p1, other_rawpos),
                            dot(other_p2, other_rawpos), 1.0);)",
            u32(VertexExpansion::Line), VB_HAS_POSMTXIDX);
  WriteVertexLineExpansion(out, texgens);
  out.Write("}} else if (vs_expand == {}u) {{ // Point", u32(VertexExpansion::Point));
  WriteVertexPointExpansion(out, texgens);
  out.Append("}\n");
}

/// After the texgens, which read the lit colours even of a channel that isn't handed on.
void WriteColorOutputs(ShaderCode& out, HostShaderFlags host)
{
  // The lit colours have served the texgens by now, so the raw ones can replace them, with the
  // normal and the view-space position that lighting each pixel takes.
  if (host.per_pixel_lighting)
  {
    out.Append(R"(
  o.colors_0 = vertex_color_0;
  o.colors_1 = vertex_color_1;
  o.Normal = _normal;
  o.WorldPos = pos.xyz;
)");
    return;
  }
  // With one channel o.colors_0 stays lit and o.colors_1 becomes zero; with none, both become
  // zero.
  out.Append(R"(
  if (xfmem_numColorChans == 0u)
    o.colors_0 = float4(0.0, 0.0, 0.0, 0.0);
  if (xfmem_numColorChans <= 1u)
    o.colors_1 = float4(0.0, 0.0, 0.0, 0.0);
)");
}
}  // namespace

ShaderCode GenVertexShader(APIType api, HostShaderFlags host, const vertex_ubershader_uid_data& uid)
{
  const u32 texgens = uid.texgen_count;

  ShaderCode out;
  out.Write("// {}\n\n", uid);
  WriteVertexUniformBlock(out);
  WriteVertexOutputStruct(out, api, texgens, host, ShaderStage::Vertex);
  WriteIsNanHelper(out, api);
  WriteBitfieldExtractHelpers(out, host);
  WriteUberCalculateLighting(out);
  if (FetchesVertices(host))
  {
    WriteGeometryUniformBlock(out);
    WriteVertexFetchFunctions(out, api);
  }
  else
  {
    WriteVertexAttributes(out, ALL_COMPONENTS);
  }
  WriteVertexShaderOutputs(out, texgens, host);

  out.Append("\nvoid main()\n{\n  VS_OUTPUT o;\n");
  if (FetchesVertices(host))
    WriteVertexBaseOffset(out, host);
  WritePosition(out, host);
  WriteVectors(out, host);
  WriteVertexColors(out, host);
  // Works on the GLSL names it is given, so it depends on the locals that the three calls above
  // declare.
  WriteUberLightingLoop(
      out, {"pos.xyz", "_normal", "vertex_color_0", "vertex_color_1", "o.colors_0", "o.colors_1"});
  if (texgens != 0)
    WriteUberTexgen(out, host, texgens);
  if (host.vs_line_point_expand)
    WriteExpansion(out, texgens);
  WriteColorOutputs(out, host);
  WriteVertexShaderEnding(out, api, host, texgens, false);
  return out;
}
}  // namespace UberShader
