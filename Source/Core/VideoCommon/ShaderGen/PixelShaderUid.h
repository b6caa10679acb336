#pragma once

#include <array>

#include "Common/Types.h"
#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/Registers/TevRegisters.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/LightingUid.h"
#include "VideoCommon/ShaderGen/ShaderUid.h"

/// When the depth test happens. An early one writes the depth even if the alpha test then fails.
enum class DepthTestMode : u32
{
  Disabled,
  /// Early for the guest; the host may still test after the shader.
  Early,
  Late,
  ForcedEarly,
  // What `ApplyDriverBugs` makes of `ForcedEarly` for a host that can't force it.
  EarlyWithFramebufferFetch,
  EarlyWithoutDiscard,
};

/// What a stage or a test doesn't read stays 0, so that it doesn't make a new shader.
struct pixel_shader_uid_data
{
  struct Stage
  {
    TevColorCombiner Color() const { return {color_combiner}; }
    /// Without its swap tables, which the swizzles replace.
    TevAlphaCombiner Alpha() const { return {u32(alpha_combiner) << 4}; }
    TevStageIndirect Indirect() const { return {indirect_op}; }
    bool ReadsRasterizedColor() const;
    bool ReadsKonst() const;

    u32 color_combiner : 24;
    u32 unused_0 : 8;

    u32 unused_1 : 4;
    u32 alpha_combiner : 20;
    u32 texmap : 3;
    u32 texcoord : 3;
    bool texture_enabled : 1;
    u32 unused_2 : 1;

    RasColorChan ras_channel : 3;
    u32 unused_3 : 7;
    u32 indirect_op : 21;
    u32 unused_4 : 1;

    u32 ras_swizzle : 8;  // two bits for each of r, g, b and a: the one that takes its place
    u32 unused_5 : 2;
    u32 tex_swizzle : 8;
    u32 konst_color_sel : 5;
    u32 konst_alpha_sel : 5;
    u32 unused_6 : 4;

    u32 unused_7;
  };

  bool IsProjective(u32 texgen) const { return texgen_projective >> texgen & 1; }
  u32 IndirectTexMap(u32 lookup) const
  {
    return std::array<u32, 4>{ind0_texmap, ind1_texmap, ind2_texmap, ind3_texmap}[lookup];
  }
  u32 IndirectTexCoord(u32 lookup) const
  {
    return std::array<u32, 4>{ind0_texcoord, ind1_texcoord, ind2_texcoord, ind3_texcoord}[lookup];
  }

  /// The bytes up to the last field in use. Comparisons cover all of them nonetheless.
  u32 data_size;

  u32 unused_0 : 4;
  bool constant_dst_alpha : 1;
  bool no_dual_source_blend : 1;
  AlphaTestResult alpha_precheck : 2;
  u32 indirect_stages_used : 4;
  u32 texgen_count : 4;
  u32 last_tev_stage : 4;
  u32 indirect_stage_count : 3;
  CompareMode alpha_compare0 : 3;
  CompareMode alpha_compare1 : 3;
  AlphaTestOp alpha_logic : 2;
  bool fog_orthographic : 1;

  FogType fog_function : 3;
  bool fog_range_enabled : 1;
  DepthTexOp ztex_mode : 2;
  bool per_pixel_depth : 1;
  DepthTestMode depth_test_mode : 3;
  bool bounding_box : 1;
  bool zfreeze : 1;
  u32 lit_channel_count : 2;
  bool rgba6_format : 1;
  bool dither : 1;
  bool integer_output : 1;

  // Set by `ApplyDriverBugs`, for what the host's blending can't do.
  bool shader_blend : 1;
  SrcBlendFactor blend_src_color : 3;
  SrcBlendFactor blend_src_alpha : 3;
  DstBlendFactor blend_dst_color : 3;
  DstBlendFactor blend_dst_alpha : 3;
  bool blend_subtract_color : 1;
  bool blend_subtract_alpha : 1;
  bool logic_op_approximated : 1;
  bool logic_op_emulated : 1;
  LogicOp logic_op_mode : 4;

  u32 texgen_projective : 8;
  u32 ind0_texmap : 3;
  u32 ind0_texcoord : 3;
  u32 ind1_texmap : 3;
  u32 ind1_texcoord : 3;
  u32 ind2_texmap : 3;
  u32 ind2_texcoord : 3;
  u32 ind3_texmap : 3;
  u32 ind3_texcoord : 3;
  u32 unused_1 : 26;

  std::array<Stage, MAX_TEV_STAGES> stages;
  /// With per-pixel lighting only.
  lighting_channels_uid_data lighting_channels;
};

using PixelShaderUid = ShaderUid<pixel_shader_uid_data>;
static_assert(sizeof(PixelShaderUid) == 348);

// These read the present registers and the active settings. The uber shaders learn the same
// through their UID and their constants.
DepthTestMode GetDepthTestMode();
bool ShaderWritesDepth();
/// False also for a test that always fails, where switching the writes off is enough.
bool ShaderRunsAlphaTest();
bool ShaderQuantizesToRGBA6();
bool ShaderUpdatesBoundingBox();

PixelShaderUid GetPixelShaderUid();
/// Clears what makes no difference on this host, so that equal shaders have equal keys.
void StripHostIrrelevantPixelUidBits(APIType api, HostShaderFlags host, PixelShaderUid& uid);
