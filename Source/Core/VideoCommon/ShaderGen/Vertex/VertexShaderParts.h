#pragma once

#include <string_view>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

class ShaderCode;

// What the specialised and the uber vertex shader have in common.

/// The three vectors of a vertex, in the order in which its buffer holds them. The input is `raw`
/// and the name; `c` and the name is the uniform that stands in for a missing one.
struct VertexVector
{
  std::string_view name;
  u32 component;
  VertexAttributeLocation location;
};
constexpr VertexVector VERTEX_VECTORS[] = {
    {"normal", VB_HAS_NORMAL, VertexAttributeLocation::Normal},
    {"tangent", VB_HAS_TANGENT, VertexAttributeLocation::Tangent},
    {"binormal", VB_HAS_BINORMAL, VertexAttributeLocation::Binormal},
};

/// The inputs for these `VB_HAS_` bits. A coordinate with a matrix index has it in z.
void WriteVertexAttributes(ShaderCode& out, u32 components);

/// The hardware takes a NaN in the source `coord` of a texgen for 1.
constexpr std::string_view REPLACE_NAN_SOURCE = R"(
    if (pelorin_isnan(coord.x)) coord.x = 1.0;
    if (pelorin_isnan(coord.y)) coord.y = 1.0;
    if (pelorin_isnan(coord.z)) coord.z = 1.0;
)";

/// Takes the finished `o` from the guest's clip space into the host's, hands it on and closes
/// `main`. On a host without depth clamping, `shrink_depth` keeps a vertex on the near plane from
/// being clipped by a rounding error.
void WriteVertexShaderEnding(ShaderCode& out, APIType api, HostShaderFlags host, u32 texgens,
                             bool shrink_depth);

/// Sets `gl_Position` and the clip distances, which `distances` + "clipDist0" and 1 name.
void WriteRasterizerOutputs(ShaderCode& out, APIType api, HostShaderFlags host,
                            std::string_view vertex, std::string_view distances);
