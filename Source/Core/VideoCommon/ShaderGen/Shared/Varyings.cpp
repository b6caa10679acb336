/*
 * Writes the shader text for what passes between the pipeline stages: declarations, copies and
 * interpolation. Apart from the stereo layer, names and types come from one member list, built
 * afresh on each call from the texgen count and the host's flags, so two stages fit together only
 * when both were given the same ones. A host with geometry shaders gets a single block that
 * includes the position. Any other host gets one variable per member, numbered in list order,
 * without the position.
 */
#include "VideoCommon/ShaderGen/Shared/Varyings.h"

#include <string>
#include <vector>

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"

namespace
{
struct Member
{
  std::string_view type;
  std::string name;
};

// The order is part of the interface, as locations and TEXCOORD numbers are counted along this
// list. With two texgens and neither geometry shaders, fast depth nor per-pixel lighting it runs
// pos, colors_0, colors_1, tex0, tex1, clipPos. `pos` has to stay first, because SeparateVaryings
// drops the first entry without looking at its name.
std::vector<Member> Members(u32 texgens, HostShaderFlags host)
{
  std::vector<Member> members = {{"float4", "pos"}, {"float4", "colors_0"}, {"float4", "colors_1"}};
  if (host.has_geometry_shaders)
    members.insert(members.end(), {{"float", "clipDist0"}, {"float", "clipDist1"}});
  for (u32 i = 0; i < texgens; ++i)
    members.push_back({"float3", fmt::format("tex{}", i)});
  if (!host.fast_depth)
    members.push_back({"float4", "clipPos"});
  if (host.per_pixel_lighting)
    members.insert(members.end(), {{"float3", "Normal"}, {"float3", "WorldPos"}});
  return members;
}

/// Only a geometry shader needs the position among the varyings.
std::vector<Member> SeparateVaryings(u32 texgens, HostShaderFlags host)
{
  std::vector<Member> members = Members(texgens, host);
  members.erase(members.begin());
  return members;
}

std::string_view Keyword(VaryingDirection direction)
{
  return direction == VaryingDirection::In ? "in" : "out";
}

/// `semantic_index` is negative where the member needs no HLSL semantic.
void WriteOutputMember(ShaderCode& out, std::string_view qualifier, const Member& member,
                       int semantic_index)
{
  out.Write("\t{} {} {}", qualifier, member.type, member.name);
  if (semantic_index >= 0)
    out.Write(" : TEXCOORD{}", semantic_index);
  out.Append(";\n");
}

void WriteVaryings(ShaderCode& out, VaryingDirection direction, std::string_view instance,
                   u32 texgens, HostShaderFlags host)
{
  if (host.has_geometry_shaders)
  {
    WriteVaryingBlock(out, direction, instance, texgens, host);
    return;
  }
  // Passing false for the block keeps the direction out of the qualifier. Keyword writes it below,
  // and it would otherwise stand there twice.
  const std::string_view qualifier = InterpolationQualifierFor(
      host.multisampled, host.sample_rate_shading, false, direction == VaryingDirection::In);
  // Counted over the list without `pos`, so colors_0 is 0, colors_1 is 1 and tex0 is 2 on both
  // sides.
  u32 location = 0;
  for (const Member& member : SeparateVaryings(texgens, host))
  {
    out.Write("VARYING_LOCATION({}) {} {} {} {};\n", location++, qualifier, Keyword(direction),
              member.type, member.name);
  }
}
}  // namespace

// `sample` evaluates an input at each sample and so goes with per-sample shading, while `centroid`
// keeps the point of evaluation inside the covered part of the pixel. Without multisampling
// neither is needed.
std::string_view InterpolationQualifierFor(bool multisampled, bool sample_rate_shading,
                                           bool in_interface_block, bool is_input)
{
  if (!multisampled)
    return "";
  // Before GLSL 4.20 the qualifier is one with the direction, even inside a block.
  if (!in_interface_block || g_backend_info.supports_binding_layout)
    return sample_rate_shading ? "sample" : "centroid";
  if (is_input)
    return sample_rate_shading ? "sample in" : "centroid in";
  return sample_rate_shading ? "sample out" : "centroid out";
}

void WriteVertexOutputMembers(ShaderCode& out, APIType api, u32 texgens, HostShaderFlags host,
                              std::string_view qualifier, ShaderStage stage)
{
  // Direct3D's other stages are translated from GLSL, where location n becomes TEXCOORDn.
  const bool semantics = api == APIType::D3D && stage == ShaderStage::Geometry;
  // With semantics on, `pos` becomes TEXCOORD0 and colors_0 TEXCOORD1, which fits a VertexData
  // block that starts at location 0.
  int location = 0;
  for (const Member& member : Members(texgens, host))
    WriteOutputMember(out, qualifier, member, semantics ? location++ : -1);
}

void WriteVertexOutputStruct(ShaderCode& out, APIType api, u32 texgens, HostShaderFlags host,
                             ShaderStage stage)
{
  out.Append("struct VS_OUTPUT {\n");
  WriteVertexOutputMembers(out, api, texgens, host, "", stage);
  out.Append("};\n\n");
}

void WriteVertexOutputAssignments(ShaderCode& out, std::string_view dest, std::string_view source,
                                  u32 texgens, HostShaderFlags host)
{
  for (const Member& member : Members(texgens, host))
    out.Write("\t{0}.{2} = {1}.{2};\n", dest, source, member.name);
}

// `fraction` is pasted into a product as text, so a compound expression has to come in brackets.
// Going from 2 towards 10 by 0.25 gives 2 + (10 - 2) * 0.25 = 4.
void WriteVertexOutputInterpolation(ShaderCode& out, std::string_view dest, std::string_view other,
                                    std::string_view fraction, u32 texgens, HostShaderFlags host)
{
  for (const Member& member : Members(texgens, host))
    out.Write("\t{0}.{3} += ({1}.{3} - {0}.{3}) * {2};\n", dest, other, fraction, member.name);
}

// Members take their locations from the block's 0 onwards, in list order. A different texgen count
// on one side would shift `clipPos` and whatever follows it.
void WriteVaryingBlock(ShaderCode& out, VaryingDirection direction, std::string_view instance,
                       u32 texgens, HostShaderFlags host)
{
  const std::string_view qualifier = InterpolationQualifierFor(
      host.multisampled, host.sample_rate_shading, true, direction == VaryingDirection::In);
  out.Write("VARYING_LOCATION(0) {} VertexData {{\n", Keyword(direction));
  for (const Member& member : Members(texgens, host))
    WriteOutputMember(out, qualifier, member, -1);
  out.Write("}} {};\n", instance);
}

void WriteVertexShaderOutputs(ShaderCode& out, u32 texgens, HostShaderFlags host)
{
  WriteVaryings(out, VaryingDirection::Out, "vs", texgens, host);
}

// Without an instance name the pixel shader can say `tex0` whether it comes from the block or from
// a variable of its own.
void WritePixelShaderInputs(ShaderCode& out, u32 texgens, HostShaderFlags host)
{
  WriteVaryings(out, VaryingDirection::In, "", texgens, host);
  // An integer can't be interpolated, hence `flat`.
  if (host.has_geometry_shaders && host.stereo && !host.has_fs_layer_read)
    out.Append("flat in int layer;\n");
}

// The name `vs` has to match the instance given in WriteVertexShaderOutputs. Without a block the
// targets are plain globals, and `o.pos` isn't handed on here.
void WriteVertexShaderOutputAssignments(ShaderCode& out, u32 texgens, HostShaderFlags host)
{
  if (host.has_geometry_shaders)
  {
    WriteVertexOutputAssignments(out, "vs", "o", texgens, host);
    return;
  }
  for (const Member& member : SeparateVaryings(texgens, host))
    out.Write("\t{0} = o.{0};\n", member.name);
}
