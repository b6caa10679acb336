/*
 * Writes a geometry shader as text, in GLSL or HLSL, from one shared body. The interface writers
 * give both languages the same names, such as `InstanceID`, `ps` and `VS_OUTPUT`, and open `main`.
 * Then `WriteOffset` prepares the width of a line or point, and `WriteStrip` goes through the
 * input vertices, shifts each for the eye, widens it and emits the result. In stereo the strip is
 * written once but runs twice, either in a loop over `eye` or as two instances of the shader.
 */
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"

#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"
#include "VideoCommon/ShaderGen/Vertex/LinePointExpansion.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderParts.h"

namespace
{
struct Primitive
{
  u32 vertices_in;
  // An upper limit for the declaration: for either kind of triangle `WriteStrip` emits three
  // vertices.
  u32 vertices_out;  // for one eye, without the one that closes an outline
  std::string_view glsl_name;
  std::string_view hlsl_name;
};

/// By `PrimitiveKind`.
constexpr Primitive PRIMITIVES[] = {
    {1, 4, "points", "point"},
    {2, 4, "lines", "line"},
    {3, 4, "triangles", "triangle"},
    {3, 3, "triangles", "triangle"},
};

// Serves for one shader. It keeps a reference to the output, which must outlive it, and the
// primitive type must be a valid index into PRIMITIVES.
class GeometryShaderWriter
{
public:
  GeometryShaderWriter(ShaderCode& out, APIType api, HostShaderFlags host,
                       const geometry_shader_uid_data& uid)
      : m_out(out),
        m_api(api),
        m_host(host),
        m_texgens(uid.texgen_count),
        m_kind(uid.primitive_type),
        m_primitive(PRIMITIVES[u32(m_kind)]),
        m_hlsl(api != APIType::OpenGL && api != APIType::Vulkan)
  {
  }

  void Write()
  {
    WriteGeometryUniformBlock(m_out, m_hlsl);
    WriteVertexOutputStruct(m_out, m_api, m_texgens, m_host, ShaderStage::Geometry);
    if (m_hlsl)
      WriteHLSLInterface();
    else
      WriteGLSLInterface();

    // Worked out once, ahead of the loop and from positions not yet shifted for an eye, so both
    // eyes get the same width.
    WriteOffset();
    if (LoopsOverEyes())
      m_out.Append("\tfor (int eye = 0; eye < 2; ++eye) {\n");
    else if (m_host.stereo)
      m_out.Append("\tint eye = InstanceID;\n");
    WriteStrip();
    if (LoopsOverEyes())
      m_out.Append("\t}\n");
    m_out.Append("}\n");
  }

private:
  bool LoopsOverEyes() const { return m_host.stereo && !m_host.has_gs_instancing; }
  u32 Eyes() const { return m_host.stereo ? 2 : 1; }
  // The limit holds for one invocation, so only the loop doubles it. A line in wireframe needs 4 +
  // 1 = 5 vertices, and 10 when one invocation draws both eyes.
  u32 VertexLimit() const
  {
    return (m_primitive.vertices_out + m_host.wireframe) * (LoopsOverEyes() ? 2 : 1);
  }

  void WriteGLSLInterface()
  {
    if (m_host.has_gs_instancing)
    {
      m_out.Write("layout({}, invocations = {}) in;\n", m_primitive.glsl_name, Eyes());
      // Gives the built-in the name that the HLSL parameter has, so `Write` can set `eye` with the
      // same line for both languages.
      m_out.Append("#define InstanceID gl_InvocationID\n");
    }
    else
    {
      m_out.Write("layout({}) in;\n", m_primitive.glsl_name);
    }
    m_out.Write("layout({}_strip, max_vertices = {}) out;\n",
                m_host.wireframe ? "line" : "triangle", VertexLimit());

    WriteVaryingBlock(m_out, VaryingDirection::In, fmt::format("vs[{}]", m_primitive.vertices_in),
                      m_texgens, m_host);
    WriteVaryingBlock(m_out, VaryingDirection::Out, "ps", m_texgens, m_host);
    // Where the pixel shader can't read the built-in layer, it gets the number as a varying, flat
    // because an integer can't be interpolated.
    if (m_host.stereo && !m_host.has_fs_layer_read)
      m_out.Append("flat out int layer;\n");
    m_out.Append("\nvoid main()\n{\n");
  }

  void WriteHLSLInterface()
  {
    // The input array is called `o` as well, but the two don't clash: this `o` is a member and is
    // reached through `ps`.
    m_out.Append("struct VertexData {\n\tVS_OUTPUT o;\n");
    if (m_host.stereo)
      m_out.Append("\tuint layer : SV_RenderTargetArrayIndex;\n");
    m_out.Append("\tfloat4 posout : SV_Position;\n};\n\n");

    m_out.Write("[maxvertexcount({})]\n", VertexLimit());
    if (m_host.has_gs_instancing)
      m_out.Write("[instance({})]\n", Eyes());
    m_out.Write("void main({} VS_OUTPUT o[{}], inout {}Stream<VertexData> output{})\n{{\n",
                m_primitive.hlsl_name, m_primitive.vertices_in,
                m_host.wireframe ? "Line" : "Triangle",
                m_host.has_gs_instancing ? ", in uint InstanceID : SV_GSInstanceID" : "");
    m_out.Append("\tVertexData ps;\n");
  }

  /// Declares `variable` as a copy of one input vertex.
  void WriteInputCopy(std::string_view variable, std::string_view index)
  {
    if (m_hlsl)
    {
      m_out.Write("\tVS_OUTPUT {} = o[{}];\n", variable, index);
      return;
    }
    // GLSL inputs come as a block and can't be written to, so the members are copied one by one
    // into a struct that the later steps may change.
    m_out.Write("\tVS_OUTPUT {};\n", variable);
    WriteVertexOutputAssignments(m_out, variable, fmt::format("vs[{}]", index), m_texgens, m_host);
    if (m_host.has_depth_clamp && DriverBugTable::HasBug(DriverBugTable::Bug::BrokenClipDistance))
    {
      // With this driver the distances must be taken from the built-in inputs.
      m_out.Write(
          "\t{0}.clipDist0 = gl_in[{1}].gl_ClipDistance[0];\n"
          "\t{0}.clipDist1 = gl_in[{1}].gl_ClipDistance[1];\n",
          variable, index);
    }
  }

  void WriteLineCut(std::string_view end, std::string_view other)
  {
    WriteLineCutOpening(m_out, fmt::format("{}.pos", end), fmt::format("{}.pos", other));
    // The opening declares the weight `to_eye` and leaves its block open; the brace below closes
    // it.
    WriteVertexOutputInterpolation(m_out, end, other, "to_eye", m_texgens, m_host);
    m_out.Append("  }\n");
  }

  /// Declares `offset`, from the middle of a line or point to its edge.
  void WriteOffset()
  {
    if (m_kind == PrimitiveKind::Lines)
    {
      WriteInputCopy("start", "0");
      WriteInputCopy("end", "1");
      // At most one of the two cuts takes effect. Each needs one end with w <= 0 and the other
      // with w > 0, and a cut end has a small positive w, so the second test then fails. If both
      // ends are behind the eye, neither moves.
      WriteLineCut("start", "end");
      WriteLineCut("end", "start");
      WriteLineOffsetCode(m_out, "end.pos", "start.pos", "");
    }
    else if (m_kind == PrimitiveKind::Points)
    {
      WriteInputCopy("center", "0");
      // Multiplying by w cancels the later division by w, so a point keeps its size on the screen
      // at any distance. One offset serves all corners, since they share the centre's w; the ends
      // of a line may differ in w, so `WriteLineEnd` multiplies there.
      m_out.Append(
          "\tfloat2 offset = float2(clinept.w / clinept.x, -clinept.w / clinept.y) * "
          "center.pos.w;\n");
    }
  }

  /// The primitive as one eye sees it.
  void WriteStrip()
  {
    // Declared inside the loop over the eyes, so each eye's outline closes on its own first
    // vertex.
    if (m_host.wireframe)
      m_out.Append("\tVS_OUTPUT first;\n");
    // A point has no loop but still gets an `i`, because the code for the vertex and the outline
    // refers to it.
    if (m_primitive.vertices_in > 1)
      m_out.Write("\tfor (int i = 0; i < {}; ++i) {{\n", m_primitive.vertices_in);
    else
      m_out.Append("\t{\n\tint i = 0;\n");

    WriteCurrentVertex();
    if (m_kind == PrimitiveKind::Lines)
      WriteLineEnd();
    else if (m_kind == PrimitiveKind::Points)
      WritePointCorners();
    else
      EmitGeometryVertex("f", true);
    m_out.Append("\t}\n");

    // Stands outside the block of `i`, which no longer exists here, so this call must leave
    // `may_start_outline` false.
    if (m_host.wireframe)
      EmitGeometryVertex("first");
    m_out.Append(m_hlsl ? "\toutput.RestartStrip();\n" : "\tEndPrimitive();\n");
  }

  /// Declares `f`.
  void WriteCurrentVertex()
  {
    // Takes the ends that `WriteOffset` has cut, not the raw inputs, which may still lie behind
    // the eye.
    if (m_kind == PrimitiveKind::Lines)
      m_out.Append("\tVS_OUTPUT f = start;\n\tif (i == 1) f = end;\n");
    else
      WriteInputCopy("f", "i");
    if (m_host.stereo)
    {
      // A vertex at the distance of convergence stays where it is.
      m_out.Append(
          "\tfloat hoffset = (eye == 0) ? cstereo.x : cstereo.y;\n"
          "\tf.pos.x += hoffset * (f.pos.w - cstereo.z);\n");
    }
  }

  void WriteLineEnd()
  {
    // Each end becomes two vertices, so the strip runs l, r of the start and then l, r of the end,
    // which makes two triangles. Only the `r` side gets the texture step, for the texgens whose
    // bit is set in ctexoffset[0]; the test for 0 guards the division.
    m_out.Append(R"(
  VS_OUTPUT l = f;
  VS_OUTPUT r = f;
  l.pos.xy -= offset * l.pos.w;
  r.pos.xy += offset * r.pos.w;
  if (ctexoffset[2] != 0) {
    float texOffset = 1.0 / float(ctexoffset[2]);
)");
    for (u32 i = 0; i < m_texgens; ++i)
      m_out.Write("    if (((ctexoffset[0] >> {0}) & 0x1) != 0)\n      r.tex{0}.x += texOffset;\n",
                  i);
    m_out.Append("  }\n");
    EmitGeometryVertex("l", true);
    EmitGeometryVertex("r");
  }

  void WritePointCorners()
  {
    // `offset.y` already has a minus sign from `WriteOffset`. The corners that add it, `ul` and
    // `ur`, are those that get the texture step in y, and they match `is_bottom` in
    // WriteVertexPointExpansion. `ll` keeps its coordinates.
    m_out.Append(R"(
  VS_OUTPUT ll = f;
  VS_OUTPUT lr = f;
  VS_OUTPUT ul = f;
  VS_OUTPUT ur = f;
  ll.pos.xy += float2(-1,-1) * offset;
  lr.pos.xy += float2(1,-1) * offset;
  ul.pos.xy += float2(-1,1) * offset;
  ur.pos.xy += offset;
  if (ctexoffset[3] != 0) {
    float2 texOffset = float2(1.0 / float(ctexoffset[3]), 1.0 / float(ctexoffset[3]));
)");
    for (u32 i = 0; i < m_texgens; ++i)
    {
      m_out.Write(R"(    if (((ctexoffset[1] >> {0}) & 0x1) != 0) {{
      ul.tex{0}.xy += float2(0,1) * texOffset;
      ur.tex{0}.xy += texOffset;
      lr.tex{0}.xy += float2(1,0) * texOffset;
    }}
)",
                  i);
    }
    m_out.Append("  }\n");
    EmitGeometryVertex("ll", true);
    EmitGeometryVertex("lr");
    EmitGeometryVertex("ul");
    EmitGeometryVertex("ur");
  }

  void EmitGeometryVertex(std::string_view vertex, bool may_start_outline = false)
  {
    // Kept after the shift and the widening, so the vertex can be emitted again unchanged to close
    // the outline.
    if (m_host.wireframe && may_start_outline)
      m_out.Write("\tif (i == 0) first = {};\n", vertex);

    if (m_hlsl)
    {
      // The position goes out twice: in `o` as ordinary data for the pixel shader and in `posout`
      // for the rasterizer.
      m_out.Write("\tps.o = {0};\n\tps.posout = {0}.pos;\n", vertex);
    }
    else
    {
      WriteRasterizerOutputs(m_out, m_api, m_host, vertex, fmt::format("{}.", vertex));
      WriteVertexOutputAssignments(m_out, "ps", vertex, m_texgens, m_host);
    }

    if (m_host.stereo)
      m_out.Append(m_hlsl ? "\tps.layer = eye;\n" : "\tgl_Layer = eye;\n");
    if (m_host.stereo && !m_host.has_fs_layer_read)
      m_out.Append("\tlayer = eye;\n");
    m_out.Append(m_hlsl ? "\toutput.Append(ps);\n" : "\tEmitVertex();\n");
  }

  ShaderCode& m_out;
  const APIType m_api;
  const HostShaderFlags m_host;
  const u32 m_texgens;
  // Must stay declared before `m_primitive`, whose initialiser uses it as an index; members are
  // initialised in the order of declaration.
  const PrimitiveKind m_kind;
  const Primitive& m_primitive;
  const bool m_hlsl;
};
}  // namespace

ShaderCode GenerateGeometryShaderCode(APIType api, HostShaderFlags host,
                                      const geometry_shader_uid_data& uid)
{
  ShaderCode out;
  GeometryShaderWriter(out, api, host, uid).Write();
  return out;
}

std::string FormatGeometryShaderUid(HostShaderFlags host, const geometry_shader_uid_data& uid)
{
  return fmt::format("passthrough: {}, {} tex gens, primitive type {}", uid.IsPassthroughFor(host),
                     u32(uid.texgen_count), u32(uid.primitive_type));
}
