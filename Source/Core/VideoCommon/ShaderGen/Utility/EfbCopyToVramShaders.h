#pragma once

#include <compare>
#include <cstring>

#include <fmt/core.h>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"
#include "VideoCommon/ShaderGen/Utility/CopyFilter.h"

// The shaders of an EFB copy that stays on the host as a texture. It goes through the hardware's
// steps and loses the precision that its format would, but is kept as RGBA8.

struct efb_copy_to_vram_uid_data
{
  EFBCopyFormat dst_format{};
  u32 efb_has_alpha : 1 = 0;
  u32 is_depth_copy : 1 = 0;
  u32 is_intensity : 1 = 0;
  u32 scale_by_half : 1 = 0;
  u32 all_copy_filter_coefs_needed : 1 = 0;
  u32 copy_filter_can_overflow : 1 = 0;
  u32 apply_gamma : 1 = 0;
  u32 unused : 25 = 0;

  bool operator==(const efb_copy_to_vram_uid_data&) const = default;
  bool operator<(const efb_copy_to_vram_uid_data& other) const
  {
    return std::memcmp(this, &other, sizeof(other)) < 0;
  }
};
static_assert(sizeof(efb_copy_to_vram_uid_data) == 8);

template <>
struct fmt::formatter<efb_copy_to_vram_uid_data>
{
  constexpr auto parse(format_parse_context& context) { return context.begin(); }
  format_context::iterator format(const efb_copy_to_vram_uid_data& uid,
                                  format_context& context) const;
};

/// Of both shaders. Coordinates are normalised.
struct alignas(16) EfbCopyToVramUniforms
{
  float2 src_offset;
  float2 src_size;
  CopyFilterCoefficients filter_coefficients;
  float gamma_rcp;
  float2 clamp_tb;  // the top and the bottom of what the filter may read
  float pixel_height;
};

/// Also reads the EFB's pixel format from `bpmem`, and the active settings.
efb_copy_to_vram_uid_data GetEfbCopyToVramShaderUid(EFBCopyFormat dst_format, bool is_depth_copy,
                                                    bool is_intensity, bool scale_by_half,
                                                    float gamma_rcp,
                                                    const CopyFilterCoefficients& coefficients);

/// Needs no vertex buffer: three vertices cover the target.
ShaderCode GenerateEfbCopyVertexShader(APIType api);
ShaderCode GenerateEfbCopyToVramPixelShader(APIType api, const efb_copy_to_vram_uid_data& uid);
