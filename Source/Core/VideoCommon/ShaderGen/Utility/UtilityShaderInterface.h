#pragma once

#include <string>
#include <string_view>

#include "Common/Types.h"

class ShaderCode;

// The declarations that all utility shaders are made of, so that any of their vertex shaders fits
// any pixel shader with the same values.

/// How many texture coordinates (`rawtexN`, `v_texN`) and colours (`rawcolorN`, `v_colN`) there
/// are.
struct UtilityValues
{
  u32 texcoords = 0;
  u32 colors = 0;
};

/// The members of the interface block `VertexData`.
void WriteUtilityVaryingMembers(ShaderCode& out, UtilityValues values);
/// One block where a geometry shader may stand between the stages, else one variable for each
/// value. `direction` is "in" or "out".
void WriteUtilityVaryings(ShaderCode& out, std::string_view direction, UtilityValues values);

// The next four write nothing for a backend without shaders.

/// Everything up to the body of `main`. The position goes to `opos`.
void WriteUtilityVertexHeader(ShaderCode& out, UtilityValues inputs, bool position_input,
                              UtilityValues outputs, std::string_view extra = {});
/// Everything up to the body of `main`. The colour goes to `ocol0`.
void WriteUtilityPixelHeader(ShaderCode& out, UtilityValues inputs,
                             std::string_view output_type = "float4", std::string_view extra = {},
                             bool frag_coord = false);
/// `samp<first>` up to but not including `samp<end>`.
void WriteUtilitySamplers(ShaderCode& out, u32 first, u32 end, bool multisampled);
/// `coords` is an int4 of texel, layer and level.
void WriteUtilityTexelFetch(ShaderCode& out, u32 sampler, std::string_view coords);

/// Declares `v_tex0` and opens `main`, which makes of the vertex ids 0, 1 and 2 one triangle that
/// covers the target. `v_tex0` runs from (0, 0) at the top left to (1, 1) at the bottom right.
void WriteScreenTriangleOpening(ShaderCode& out);
/// Narrows the triangle's coordinates to the rectangle in `src_offset` and `src_size`.
constexpr std::string_view SOURCE_RECTANGLE =
    "  v_tex0 = float3(src_offset + (src_size * v_tex0.xy), 0.0f);\n";
constexpr std::string_view VERTEX_ID = "#define id gl_VertexID\n";
constexpr std::string_view FLIP_POSITION = "  opos.y = -opos.y;\n";
