/*
 * Appends text to a shader: the input declarations at its head and, at its end, the steps that
 * turn a guest position into the host's. The ending works on the variable `o` in a fixed order:
 * clip distances on the guest's depth, the new depth, the viewport's mirroring and pixel offset,
 * rounding, then the outputs. The host's flags decide which of the optional steps are written.
 */
#include "VideoCommon/ShaderGen/Vertex/VertexShaderParts.h"

#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"

namespace
{
/// The guest clips z to -w..0 before its depth range applies, which may reach beyond the host's. So
/// the host only clamps, and these distances clip.
void WriteClipDistances(ShaderCode& out, HostShaderFlags host)
{
  out.Append(R"(
  float clipDepth = o.pos.z * (1.0 - 1e-7);
  float clipDist0 = clipDepth + o.pos.w;
  float clipDist1 = -clipDepth;
)");
  if (host.has_geometry_shaders)
    out.Append("  o.clipDist0 = clipDist0;\n  o.clipDist1 = clipDist1;\n");
}

/// Above native resolution, 2D pictures that are laid side by side would show their seams.
constexpr std::string_view VERTEX_ROUNDING = R"(
  if (o.pos.w == 1.0) {
    float2 pixels = round((o.pos.xy + 1.0) * (cviewport * 0.5));
    o.pos.xy = pixels / (cviewport * 0.5) - 1.0;
  }
)";
}  // namespace

void WriteVertexAttributes(ShaderCode& out, u32 components)
{
  using Location = VertexAttributeLocation;
  out.Write("ATTRIBUTE_LOCATION({:s}) in float4 rawpos;\n", Location::Position);
  if (components & VB_HAS_POSMTXIDX)
    out.Write("ATTRIBUTE_LOCATION({:s}) in uint4 posmtx;\n", Location::PositionMatrix);
  for (const VertexVector& vector : VERTEX_VECTORS)
  {
    if (components & vector.component)
      out.Write("ATTRIBUTE_LOCATION({:s}) in float3 raw{};\n", vector.location, vector.name);
  }
  if (components & VB_HAS_COL0)
    out.Write("ATTRIBUTE_LOCATION({:s}) in float4 rawcolor0;\n", Location::Color0);
  if (components & VB_HAS_COL1)
    out.Write("ATTRIBUTE_LOCATION({:s}) in float4 rawcolor1;\n", Location::Color1);
  for (u32 i = 0; i < MAX_TEXGENS; ++i)
  {
    // The shift binds before the `&`. A matrix index alone also makes an input, of three
    // components, so that its z can carry the index.
    const bool has_index = components & VB_HAS_TEXMTXIDX0 << i;
    if (has_index || (components & VB_HAS_UV0 << i))
    {
      out.Write("ATTRIBUTE_LOCATION({:s}) in float{} rawtex{};\n",
                Location(u32(Location::TexCoord0) + i), has_index ? 3 : 2, i);
    }
  }
}

void WriteVertexShaderEnding(ShaderCode& out, APIType api, HostShaderFlags host, u32 texgens,
                             bool shrink_depth)
{
  if (!host.fast_depth)
    out.Append("  o.clipPos = o.pos;\n");
  // The distances need the guest's z, so this comes before the remapping below. A vertex is kept
  // where -w <= z <= 0.
  if (host.has_depth_clamp)
    WriteClipDistances(out, host);
  else if (shrink_depth)
    out.Append("  o.pos.z = o.pos.z * (1.0 - 1e-7);\n");

  out.Append("  o.pos.z = o.pos.w * cpixelcenter.w - o.pos.z * cpixelcenter.z;\n");
  // Without clip control the host's depth runs from -w to w: z = 0 becomes -w, and z = w stays w.
  if (!host.has_clip_control)
    out.Append("  o.pos.z = o.pos.z * 2.0 - o.pos.w;\n");

  // The signs mirror for a viewport of negative size; the guest samples a pixel off its centre.
  out.Append(R"(
  o.pos.xy *= sign(cpixelcenter.xy * float2(1.0, -1.0));
  o.pos.xy = o.pos.xy - o.pos.w * cpixelcenter.xy;
)");
  // After the pixel offset, as it rounds final positions. For a viewport 640 wide, x = 0.001 gives
  // 1.001 * 320 = 320.32, so pixel 320 and x = 0.
  if (host.vertex_rounding)
    out.Append(VERTEX_ROUNDING);

  WriteVertexShaderOutputAssignments(out, texgens, host);
  WriteRasterizerOutputs(out, api, host, "o", "");
  out.Append("}\n");
}

void WriteRasterizerOutputs(ShaderCode& out, APIType api, HostShaderFlags host,
                            std::string_view vertex, std::string_view distances)
{
  if (host.has_depth_clamp)
  {
    out.Write("\tgl_ClipDistance[0] = {0}clipDist0;\n\tgl_ClipDistance[1] = {0}clipDist1;\n",
              distances);
  }
  // Vulkan's clip space has y pointing down.
  if (api == APIType::Vulkan)
    out.Write("\tgl_Position = float4({0}.pos.x, -{0}.pos.y, {0}.pos.z, {0}.pos.w);\n", vertex);
  else
    out.Write("\tgl_Position = {}.pos;\n", vertex);
}
