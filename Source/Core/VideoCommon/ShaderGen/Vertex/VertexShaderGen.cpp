/*
 * Writes a vertex shader for one fixed state of the transform unit, so most choices are settled
 * here from the uid and not in the shader. Its main gathers the vertex into vertex_input, runs
 * process_vertex, projects the result and, for lines and points, expands it. The stock processing
 * goes to VERTEX_HOOK together with the custom code. Input comes from attributes or, when
 * expanding, from records in a storage buffer, and both end up under the same names, such as
 * rawpos, so that the later steps can be shared.
 */
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"

#include <algorithm>

#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Shared/CustomShaderHooks.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"
#include "VideoCommon/ShaderGen/Shared/Lighting.h"
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"
#include "VideoCommon/ShaderGen/Vertex/LinePointExpansion.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderParts.h"

namespace
{
using Uid = vertex_shader_uid_data;

/// A shader that expands has no attributes: it reads whole records from a storage buffer.
bool Expands(const Uid& uid)
{
  return uid.vs_expand != VertexExpansion::None;
}

bool Has(const Uid& uid, u32 component)
{
  return uid.components & component;
}

/// The types without a name act as `Regular`.
bool IsTransformed(TexGenType type)
{
  return type == TexGenType::Regular || type > TexGenType::Color1;
}

/// How many floats the vertex's record has for a texture coordinate.
u32 StoredCoordinateSize(const Uid& uid, u32 coordinate)
{
  // The matrix index sits in the third element, so a coordinate with one takes three floats even
  // if its own elements are fewer or absent.
  if (Has(uid, VB_HAS_TEXMTXIDX0 << coordinate))
    return 3;
  // A coordinate that the vertex has takes at least one float, even if the uid gives its count as
  // 0.
  if (Has(uid, VB_HAS_UV0 << coordinate))
    return std::max(uid.TexCoordComponents(coordinate), 1u);
  return 0;
}

std::string PositionOfRecord(const Uid& uid, std::string_view record)
{
  // A flat position gets z 0, and w is 1 so that the matrix's translation applies.
  return uid.position_xyz ? fmt::format("float4({0}.pos0, {0}.pos1, {0}.pos2, 1.0f)", record)
                          : fmt::format("float4({0}.pos0, {0}.pos1, 0.0f, 1.0f)", record);
}

/// Declares the record as the vertex loader lays it out. Returns the statements that make of the
/// record `i` the variables that attributes would be.
ShaderCode WriteInputRecord(ShaderCode& out, const Uid& uid)
{
  // Members and statements are built in one pass but land in different places: the struct at
  // global scope, the statements in main, once i exists.
  ShaderCode unpacking;
  // The order of the members is the layout of the buffer, so adding, dropping or moving one shifts
  // those after it. They are scalars because a vec3 in a storage block is aligned to 16 bytes,
  // which would open gaps in the record.
  out.Append("struct InputData {\n");
  if (Has(uid, VB_HAS_POSMTXIDX))
    out.Append("  uint posmtx;\n");

  out.Append("  float pos0;\n  float pos1;\n");
  if (uid.position_xyz)
    out.Append("  float pos2;\n");
  unpacking.Write("  float4 rawpos = {};\n", PositionOfRecord(uid, "i"));

  for (const VertexVector& vector : VERTEX_VECTORS)
  {
    if (!Has(uid, vector.component))
      continue;
    out.Write("  float {0}0;\n  float {0}1;\n  float {0}2;\n", vector.name);
    unpacking.Write("  float3 raw{0} = float3(i.{0}0, i.{0}1, i.{0}2);\n", vector.name);
  }

  for (u32 color = 0; color < MAX_COLOR_CHANNELS; ++color)
  {
    if (!Has(uid, VB_HAS_COL0 << color))
      continue;
    out.Write("  uint color{};\n", color);
    unpacking.Write("  float4 rawcolor{0} = float4(unpack_ubyte4(i.color{0})) / 255.0f;\n", color);
  }

  for (u32 coordinate = 0; coordinate < MAX_TEXGENS; ++coordinate)
  {
    const u32 size = StoredCoordinateSize(uid, coordinate);
    // Starts at zero because fewer than three floats may be stored: a size of 2 sets x and y and
    // leaves z at 0.
    if (size != 0)
      unpacking.Write("  float3 rawtex{} = float3(0.0f, 0.0f, 0.0f);\n", coordinate);
    for (u32 element = 0; element < size; ++element)
    {
      out.Write("  float tex{}_{};\n", coordinate, element);
      unpacking.Write("  rawtex{0}[{1}] = i.tex{0}_{1};\n", coordinate, element);
    }
  }
  out.Append("};\n");
  return unpacking;
}

void WriteInputBuffer(ShaderCode& out, APIType api)
{
  // The id without its two corner bits is the record, so ids 12 to 15 read record 3. Direct3D's
  // vertex id leaves out the base vertex, which is added after the shift because it counts records
  // and not corners. A line reaches its other end through index_offset.
  out.Write(R"(
SSBO_BINDING(1) readonly restrict buffer InputBuffer {{
  InputData input_buffer[];
}};

uint4 unpack_ubyte4(uint value)
{{
  return uint4(value, value >> 8, value >> 16, value >> 24) & 0xFFu;
}}

InputData pelorin_primitive_expand_data(int index_offset)
{{
  uint vertex_id = (uint(gl_VertexID) >> 2u){};
  return input_buffer[int(vertex_id) + index_offset];
}}

)",
            api == APIType::D3D ? " + base_vertex" : "");
}

// A mat3x4 has three columns of four, and each column here holds one row of the transform. Callers
// must therefore write the vector first: vector * matrix gives the three dot products.
void WriteMatrixFunctions(ShaderCode& out, const Uid& uid)
{
  if (!Has(uid, VB_HAS_POSMTXIDX))
  {
    out.Append(R"(
mat3x4 pelorin_position_matrix()
{
  return mat3x4(cpnmtx[0], cpnmtx[1], cpnmtx[2]);
}

mat3 pelorin_normal_matrix()
{
  return mat3(cpnmtx[3].xyz, cpnmtx[4].xyz, cpnmtx[5].xyz);
}
)");
    return;
  }
  // A function can't see the locals of main, so an expanding shader reads the index from the
  // record again. Normal matrices repeat after 32: index 40 takes position rows 40 to 42 and
  // normal rows 8 to 10.
  out.Write(R"(
mat3x4 pelorin_position_matrix()
{{
  int posidx = int({0}.r);
  return mat3x4(ctrmtx[posidx], ctrmtx[posidx + 1], ctrmtx[posidx + 2]);
}}

mat3 pelorin_normal_matrix()
{{
  int normidx = int({0}.r) & 31;
  return mat3(cnmtx[normidx].xyz, cnmtx[normidx + 1].xyz, cnmtx[normidx + 2].xyz);
}}
)",
            Expands(uid) ? "unpack_ubyte4(pelorin_primitive_expand_data(0).posmtx)" : "posmtx");
}

// Declares result, which WritePostTransform and the closing lines of the texcoord function go on
// to change.
void WriteTextureMatrixProduct(ShaderCode& out, const Uid& uid, u32 texgen)
{
  const bool per_vertex = Has(uid, VB_HAS_TEXMTXIDX0 << texgen);
  // Texgen n owns rows 3n to 3n+2 of ctexmtx, so texgen 2 starts at row 6. A vertex's own index is
  // a row of ctrmtx instead, and comes from the third element of its coordinate.
  if (!per_vertex)
    out.Write("  const int row = {};\n", 3 * texgen);
  else if (Expands(uid))
    out.Write("  int row = int(pelorin_primitive_expand_data(0).tex{}_2);\n", texgen);
  else
    out.Write("  int row = int(rawtex{}.z);\n", texgen);

  const std::string_view rows = per_vertex ? "ctrmtx" : "ctexmtx";
  out.Write("  vec3 result = vec3(dot(coord, {0}[row]), dot(coord, {0}[row + 1]), 1.0);\n", rows);
  // Otherwise q keeps the 1.0 written above.
  if (uid.IsProjective(texgen))
    out.Write("  result.z = dot(coord, {}[row + 2]);\n", rows);
}

void WritePostTransform(ShaderCode& out, const Uid::PostTransform& post)
{
  // Has to precede the second matrix, which works on the normalised vector.
  if (post.normalize)
    out.Append("  result = normalize(result);\n");
  const u32 row = post.base_index;
  // Rows wrap at 64: a base index of 62 gives rows 62, 63 and 0.
  out.Write(R"(  vec4 P0 = cpostmtx[{}];
  vec4 P1 = cpostmtx[{}];
  vec4 P2 = cpostmtx[{}];
  result = vec3(dot(P0.xyz, result) + P0.w, dot(P1.xyz, result) + P1.w, dot(P2.xyz, result) + P2.w);
)",
            row, (row + 1) % 64, (row + 2) % 64);
}

void WriteTransformTexcoordFunctions(ShaderCode& out, const Uid& uid)
{
  for (u32 i = 0; i < uid.texgen_count; ++i)
  {
    out.Write("\nvec3 pelorin_transform_texcoord{}(vec4 coord)\n{{\n", i);
    // WriteGeneratedCoordinate makes colour and emboss coordinates without calling this function,
    // but each texgen in use still gets one.
    if (!IsTransformed(uid.texMtxInfo[i].texgentype))
    {
      out.Append("  return vec3(coord.xyz);\n}\n");
      continue;
    }
    WriteTextureMatrixProduct(out, uid, i);
    // Comes before the test for a zero q, since the second matrix can change q.
    if (uid.dualTexInfo)
      WritePostTransform(out, uid.postMtxInfo[i]);
    // What the hardware makes of a coordinate that it can't divide by q.
    out.Append(R"(  if(result.z == 0.0f)
    result.xy = clamp(result.xy / 2.0f, vec2(-1.0f,-1.0f), vec2(1.0f,1.0f));
  return result;
}
)");
  }
}

void WriteVertexComponentDefines(ShaderCode& out, const Uid& uid)
{
  out.Write(R"(
#define HAS_COLOR_0 {:d}
#define HAS_COLOR_1 {:d}
#define HAS_NORMAL {:d}
#define HAS_BINORMAL {:d}
#define HAS_TANGENT {:d}
)",
            Has(uid, VB_HAS_COL0), Has(uid, VB_HAS_COL1), Has(uid, VB_HAS_NORMAL),
            Has(uid, VB_HAS_BINORMAL), Has(uid, VB_HAS_TANGENT));
  // The bools print as 0 or 1, fit for #if in custom code. A coordinate past the last texgen
  // counts as absent even if the vertex has it.
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
  {
    out.Write("#define HAS_TEXTURE_COORD_{} {:d}\n", i,
              i < uid.texgen_count && Has(uid, VB_HAS_UV0 << i));
  }
}

void WriteVertexInterfaceStructs(ShaderCode& out)
{
  // Both structs hold MAX_TEXGENS coordinates whatever the uid says, so custom code can name one
  // that isn't in use and still compile. An input coordinate is the vec4 before the texture
  // matrix, an output one the vec3 with q in z.
  out.Append(R"(
struct PelorinVertexInput
{
  vec4 color_0;
  vec4 color_1;
  vec4 position;
  vec3 normal;
  vec3 binormal;
  vec3 tangent;
)");
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
    out.Write("\tvec4 texture_coord_{};\n", i);
  out.Append(R"(};

struct PelorinVertexOutput
{
  vec4 color_0;
  vec4 color_1;
  vec4 position;
  vec3 normal;
)");
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
    out.Write("\tvec3 texture_coord_{};\n", i);
  out.Append("};\n");
}

// Must run in the order of the texgens and after position and lighting are written: it reads
// vertex_output.position, the lit colours and, for emboss, the coordinate of another texgen. If
// texgen 1 names source 0, it adds its shift to the finished texture_coord_0.
void WriteGeneratedCoordinate(ShaderCode& out, const Uid::TexGen& texgen, u32 index)
{
  if (IsTransformed(texgen.texgentype))
  {
    out.Write(
        "\tvertex_output.texture_coord_{0} = "
        "pelorin_transform_texcoord{0}(vertex_input.texture_coord_{0});\n",
        index);
  }
  else if (texgen.texgentype == TexGenType::EmbossMap)
  {
    // Tangent and binormal aren't normalised: the scale of the matrix is the strength of the bumps.
    out.Write(R"(  {{
    vec3 ldir = normalize(clights[{}].pos.xyz - vertex_output.position.xyz);
    vec3 tangent = vertex_input.tangent * pelorin_normal_matrix();
    vec3 binormal = vertex_input.binormal * pelorin_normal_matrix();
    vertex_output.texture_coord_{} =
        vertex_output.texture_coord_{} + vec3(dot(ldir, tangent), dot(ldir, binormal), 0.0);
  }}
)",
              u32(texgen.emboss_light), index, u32(texgen.emboss_source));
  }
  else
  {
    out.Write("\tvertex_output.texture_coord_{} = vec3(vertex_lighting_{}.xy, 1);\n", index,
              texgen.texgentype == TexGenType::Color0 ? 0 : 1);
  }
}

void WriteProcessEmulatedVertexBody(ShaderCode& out, HostShaderFlags host, const Uid& uid)
{
  // The position stays in view space until WriteProjection, because lighting and emboss measure
  // from it. Lighting also takes the normal, so both come first.
  out.Append(
      R"(  vertex_output.position = vec4(vertex_input.position * pelorin_position_matrix(), 1.0);
  vertex_output.normal = normalize(vertex_input.normal * pelorin_normal_matrix());
)");
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    // Texgens read the lit colour even of a channel that isn't handed on.
    out.Write(
        "\tvec4 vertex_lighting_{0} = pelorin_calculate_lighting_chn{0}(vertex_input.color_{0}, "
        "vertex_output.position.xyz, vertex_output.normal);\n",
        channel);
    // Per-pixel lighting needs the unlit colour. Otherwise a channel count of 1 gives a lit
    // color_0 and a zero color_1.
    if (host.per_pixel_lighting)
      out.Write("\tvertex_output.color_{0} = vertex_input.color_{0};\n", channel);
    else if (channel < uid.color_channel_count)
      out.Write("\tvertex_output.color_{0} = vertex_lighting_{0};\n", channel);
    else
      out.Write("\tvertex_output.color_{} = vec4(0.0, 0.0, 0.0, 0.0);\n", channel);
  }

  // An emboss texgen may name one that comes later, or none.
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
    out.Write("\tvertex_output.texture_coord_{} = vec3(0, 0, 0);\n", i);
  for (u32 i = 0; i < uid.texgen_count; ++i)
    WriteGeneratedCoordinate(out, uid.texMtxInfo[i], i);
}

/// Writes into `coord` what the texgen starts from, if the vertex has it.
void WriteTexGenSource(ShaderCode& out, const Uid& uid, const Uid::TexGen& texgen)
{
  // If the vertex lacks the vector, coord keeps the (0, 0, 1, 1) that WriteVertexInput gave it.
  const auto take = [&](u32 component, std::string_view vector)
  {
    if (Has(uid, component))
      out.Write("    coord.xyz = {}.xyz;\n", vector);
  };
  switch (texgen.sourcerow)
  {
    case SourceRow::Geometry:
      out.Append("    coord.xyz = rawpos.xyz;\n");
      return;
    case SourceRow::Normal:
      return take(VB_HAS_NORMAL, "rawnormal");
    case SourceRow::BinormalT:
      return take(VB_HAS_TANGENT, "rawtangent");
    case SourceRow::BinormalB:
      return take(VB_HAS_BINORMAL, "rawbinormal");
    // Colour texgens take the lit colour and don't use coord, so there is nothing to write.
    // Another type with this row contradicts itself; it is reported, and coord keeps its default.
    case SourceRow::Colors:
      if (texgen.texgentype != TexGenType::Color0 && texgen.texgentype != TexGenType::Color1)
      {
        AlertInvalidUid(
            "texinfo.texgentype == TexGenType::Color0 || texinfo.texgentype == TexGenType::Color1",
            "GenerateVertexShaderCode");
      }
      return;
    default:
      break;
  }

  // Used only after the range check below, since for a row past Tex7 the shifted flag would test
  // an unrelated bit.
  const u32 coordinate = u32(texgen.sourcerow) - u32(SourceRow::Tex0);
  if (texgen.sourcerow > SourceRow::Tex7)
  {
    AlertInvalidUid("texinfo.sourcerow >= SourceRow::Tex0 && texinfo.sourcerow <= SourceRow::Tex7",
                    "GenerateVertexShaderCode");
  }
  else if (Has(uid, VB_HAS_UV0 << coordinate))
  {
    // Sets z to 1 and doesn't copy it, because the third element may be a matrix index.
    out.Write("    coord = vec4(rawtex{0}.x, rawtex{0}.y, 1.0, 1.0);\n", coordinate);
  }
}

void WriteVertexInput(ShaderCode& out, const Uid& uid)
{
  // The first colour that a vertex has feeds the first channel.
  const bool color0 = Has(uid, VB_HAS_COL0);
  const bool color1 = Has(uid, VB_HAS_COL1);
  // Channel 1 gets a colour of its own only if the vertex has both. With colour 1 alone, rawcolor1
  // goes to color_0 and color_1 becomes missing_color_value.
  out.Write(R"(  PelorinVertexInput vertex_input;
  vertex_input.color_0 = {};
  vertex_input.color_1 = {};
  vertex_input.position = rawpos;
)",
            color0   ? "rawcolor0"
            : color1 ? "rawcolor1"
                     : "missing_color_value",
            color0 && color1 ? "rawcolor1" : "missing_color_value");
  for (const VertexVector& vector : VERTEX_VECTORS)
  {
    out.Write("  vertex_input.{0} = {1}{0}.xyz;\n", vector.name,
              Has(uid, vector.component) ? "raw" : "c");
  }

  for (u32 i = 0; i < uid.texgen_count; ++i)
  {
    // The braces give each texgen a coord of its own.
    out.Append("  {\n    vec4 coord = vec4(0.0, 0.0, 1.0, 1.0);\n");
    WriteTexGenSource(out, uid, uid.texMtxInfo[i]);
    // Comes after the source is written, so that the 1 replaces the z of a position or vector.
    if (uid.texMtxInfo[i].inputform == TexInputForm::AB11)
      out.Append("    coord.z = 1.0;\n");
    out.Append(REPLACE_NAN_SOURCE);
    out.Write("    vertex_input.texture_coord_{} = coord;\n  }}\n", i);
  }
  // The rest are filled too, because an unset GLSL local is undefined and custom code may read it.
  for (u32 i = uid.texgen_count; i < MAX_TEXGENS; ++i)
    out.Write("  vertex_input.texture_coord_{} = vec4(0, 0, 0, 0);\n", i);
}

void WriteProjection(ShaderCode& out, HostShaderFlags host, const Uid& uid)
{
  // Projects the position as process_vertex leaves it, so custom code moves a vertex in view space
  // and not in clip space.
  out.Append(R"(
  PelorinVertexOutput vertex_output;
  process_vertex(vertex_input, vertex_output);

  VS_OUTPUT o;
  o.pos = vec4(dot(cproj[0], vertex_output.position), dot(cproj[1], vertex_output.position),
               dot(cproj[2], vertex_output.position), dot(cproj[3], vertex_output.position));
  o.colors_0 = vertex_output.color_0;
  o.colors_1 = vertex_output.color_1;
)");
  for (u32 i = 0; i < uid.texgen_count; ++i)
    out.Write("\to.tex{0} = vertex_output.texture_coord_{0};\n", i);
  if (host.per_pixel_lighting)
    out.Append("  o.Normal = vertex_output.normal;\n  o.WorldPos = vertex_output.position.xyz;\n");
}

void WriteExpansion(ShaderCode& out, const Uid& uid)
{
  // Comes first because the line code below needs is_bottom. A point needs nothing from a
  // neighbouring record.
  WriteExpandedCorner(out);
  if (uid.vs_expand != VertexExpansion::Line)
  {
    WriteVertexPointExpansion(out, uid.texgen_count);
    return;
  }

  // The ends of a line are neighbouring records: with ends in records 6 and 7, the corners of 7
  // read 6 and those of 6 read 7.
  out.Write(R"(  InputData other = pelorin_primitive_expand_data(is_bottom ? -1 : 1);
  float4 other_pos = {};
)",
            PositionOfRecord(uid, "other"));
  // The ends may use different matrices, so the other end's index comes from the low byte of its
  // own posmtx; pelorin_position_matrix would give the matrix of this vertex. Without indices both
  // ends share one matrix, and the function serves.
  if (Has(uid, VB_HAS_POSMTXIDX))
  {
    out.Append(R"(  int other_posidx = int(other.posmtx & 0xffu);
  other_pos = float4(dot(ctrmtx[other_posidx], other_pos), dot(ctrmtx[other_posidx + 1], other_pos),
                     dot(ctrmtx[other_posidx + 2], other_pos), 1.0f);
)");
  }
  else
  {
    out.Append("  other_pos = vec4(other_pos * pelorin_position_matrix(), 1.0);\n");
  }
  WriteVertexLineExpansion(out, uid.texgen_count);
}
}  // namespace

ShaderCode GenerateVertexShaderCode(APIType api, HostShaderFlags host, const Uid& uid,
                                    const CustomShaderTexts& custom)
{
  ShaderCode out;
  WriteVertexUniformBlock(out);
  WriteCustomUniformBlock(out, custom.uniform_members);
  WriteVertexOutputStruct(out, api, uid.texgen_count, host, ShaderStage::Vertex);
  WriteIsNanHelper(out, api);
  WriteChannelLightingFunctions(out, uid.lighting_channels);

  std::string unpacking;
  if (Expands(uid))
  {
    WriteGeometryUniformBlock(out);
    WriteBaseVertexBlock(out, api);
    // Declares InputData, so it must precede WriteInputBuffer, which names that type. The matrix
    // functions further down call what WriteInputBuffer defines.
    unpacking = WriteInputRecord(out, uid).TakeBuffer();
    WriteInputBuffer(out, api);
  }
  else
  {
    WriteVertexAttributes(out, uid.components);
  }
  WriteVertexShaderOutputs(out, uid.texgen_count, host);

  WriteMatrixFunctions(out, uid);
  WriteTransformTexcoordFunctions(out, uid);
  WriteVertexComponentDefines(out, uid);
  WriteVertexInterfaceStructs(out);
  // Has to follow the lighting, matrix and texcoord functions and the two structs, because the
  // stock body uses them.
  VERTEX_HOOK.Write(out, custom.code, [&] { WriteProcessEmulatedVertexBody(out, host, uid); });

  out.Append("\nvoid main()\n{\n");
  if (Expands(uid))
    out.Write("  InputData i = pelorin_primitive_expand_data(0);\n{}", unpacking);
  WriteVertexInput(out, uid);
  WriteProjection(out, host, uid);
  // Needs the projected o, which it moves to the corner, so it can't come before WriteProjection.
  if (Expands(uid))
    WriteExpansion(out, uid);
  WriteVertexShaderEnding(out, api, host, uid.texgen_count, true);
  return out;
}
