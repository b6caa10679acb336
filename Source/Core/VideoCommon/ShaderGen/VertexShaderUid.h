#pragma once

#include <array>

#include "Common/Types.h"
#include "VideoCommon/Registers/XFEnums.h"
#include "VideoCommon/ShaderGen/LightingUid.h"
#include "VideoCommon/ShaderGen/ShaderUid.h"

/// What the vertex shader widens into a quad, where no geometry shader does it.
enum class VertexExpansion : u32
{
  None,
  Point,
  Line,
};

struct vertex_shader_uid_data
{
  struct TexGen
  {
    TexInputForm inputform : 2;
    TexGenType texgentype : 3;
    SourceRow sourcerow : 5;
    u32 emboss_source : 3;
    u32 emboss_light : 3;
    u32 unused : 16;
  };
  struct PostTransform
  {
    u32 base_index : 6;
    bool normalize : 1;
    u32 unused : 25;
  };

  u32 TexCoordComponents(u32 coordinate) const { return texcoord_components >> 2 * coordinate & 3; }
  bool IsProjective(u32 texgen) const { return texgen_projective >> texgen & 1; }

  /// `VB_HAS_` bits.
  u32 components : 23;
  u32 texgen_count : 4;
  u32 color_channel_count : 2;
  bool dualTexInfo : 1;

  // These three are 0 until `ApplyDriverBugs` has the shader fetch its own vertices.
  VertexExpansion vs_expand : 2;
  bool position_xyz : 1;
  u32 unused_1 : 31;
  u32 texcoord_components : 16;

  u32 texgen_projective : 8;
  u32 unused_2 : 8;
  std::array<TexGen, 8> texMtxInfo;
  std::array<PostTransform, 8> postMtxInfo;
  lighting_channels_uid_data lighting_channels;
};

using VertexShaderUid = ShaderUid<vertex_shader_uid_data>;
static_assert(sizeof(VertexShaderUid) == 84);

/// For the present registers and `g_vertex_components`.
VertexShaderUid GetVertexShaderUid();
