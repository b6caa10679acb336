/*
 * Writes the shader code that widens lines and points into quads. The cut and the line offset take
 * variable names as text, so geometry and vertex shaders can both use them. The vertex versions
 * move one corner for each run: they need `is_right` and `is_bottom` from `WriteExpandedCorner`
 * and change `o` in place.
 */
#include "VideoCommon/ShaderGen/Vertex/LinePointExpansion.h"

#include "VideoCommon/ShaderGen/ShaderCode.h"

void WriteLineCutOpening(ShaderCode& out, std::string_view pos, std::string_view other)
{
  // Just before it: at the eye itself, nothing has a place on the screen.
  out.Write(R"(
  if ({0}.w <= 0.0 && {1}.w > 0.0) {{
    float to_eye = {0}.w / ({0}.w - {1}.w) + 1e-6;
)",
            pos, other);
}

// Widens across the longer direction. With clinept.x and clinept.y both 320 and `to` = (0.1, 0.5),
// 160 > 32, so the offset is horizontal. `abs` makes both ends choose the same axis. Neither w may
// be 0, so the cut comes first.
void WriteLineOffsetCode(ShaderCode& out, std::string_view pos_a, std::string_view pos_b,
                         std::string_view sign)
{
  out.Write(R"(
  float2 offset;
  float2 to = abs({0}.xy / {0}.w - {1}.xy / {1}.w);
  if (clinept.y * to.y > clinept.x * to.x) {{
    offset = float2({2}clinept.z / clinept.x, 0);
  }} else {{
    offset = float2(0, {2}-clinept.z / clinept.y);
  }}
)",
            pos_a, pos_b, sign);
}

// The low two bits of the id choose the corner: id 6, binary 110, is bottom left.
void WriteExpandedCorner(ShaderCode& out)
{
  out.Append(R"(
  bool is_bottom = (gl_VertexID & 2) != 0;
  bool is_right = (gl_VertexID & 1) != 0;
)");
}

void WriteVertexLineExpansion(ShaderCode& out, u32 texgens)
{
  out.Append(R"(
  other_pos = float4(dot(cproj[0], other_pos), dot(cproj[1], other_pos),
                     dot(cproj[2], other_pos), dot(cproj[3], other_pos));
  float expand_sign = is_right ? 1.0f : -1.0f;)");
  WriteLineCutOpening(out, "o.pos", "other_pos");
  out.Append("    o.pos += (other_pos - o.pos) * to_eye;\n  }");
  // `sign` is pasted before a factor, so it ends in its own operator.
  WriteLineOffsetCode(out, "o.pos", "other_pos", "expand_sign * ");
  out.Append("  o.pos.xy += offset * o.pos.w;\n");
  if (texgens == 0)
    return;

  out.Append(R"(
  if ((ctexoffset[2] != 0) && is_right) {
    float texOffset = 1.0 / float(ctexoffset[2]);
)");
  for (u32 i = 0; i < texgens; ++i)
    out.Write("    if (((ctexoffset[0] >> {0}) & 0x1) != 0)\n      o.tex{0}.x += texOffset;\n", i);
  out.Append("  }\n");
}

void WriteVertexPointExpansion(ShaderCode& out, u32 texgens)
{
  out.Append(R"(
  float2 expand_sign = float2(is_right ? 1.0f : -1.0f, is_bottom ? -1.0f : 1.0f);
  float2 offset = expand_sign * clinept.ww / clinept.xy;
  o.pos.xy += offset * o.pos.w;
)");
  if (texgens == 0)
    return;

  out.Append(R"(
  if (ctexoffset[3] != 0) {
    float texOffsetMagnitude = 1.0f / float(ctexoffset[3]);
    float2 texOffset = float2(is_right ? texOffsetMagnitude : 0.0f,
                              is_bottom ? texOffsetMagnitude : 0.0f);
)");
  for (u32 i = 0; i < texgens; ++i)
    out.Write("    if (((ctexoffset[1] >> {0}) & 0x1) != 0)\n      o.tex{0}.xy += texOffset;\n", i);
  out.Append("  }\n");
}
