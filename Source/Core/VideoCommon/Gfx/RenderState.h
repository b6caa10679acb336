#pragma once

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"
#include "VideoCommon/Registers/BPEnums.h"

// The fixed-function state of a host pipeline, as packed words. They are compared whole and stand
// in the keys of the disk caches, so their bits are fixed.

struct BPMemory;

/// What the host draws.
enum class PrimitiveKind : u32
{
  Points = 0,
  Lines = 1,
  Triangles = 2,
  TriangleStrip = 3,
};

constexpr bool HasFaces(PrimitiveKind primitive)
{
  return primitive >= PrimitiveKind::Triangles;
}

/// Strips where the backend can restart one, else single triangles.
PrimitiveKind GetHostKindOfFaces();

union RasterizationState
{
  static RasterizationState GenerateFromBP(const BPMemory& bp, PrimitiveKind primitive);
  bool operator==(const RasterizationState& other) const { return hex == other.hex; }

  u32 hex = 0;
  Common::BitField<0, 2, CullMode> cull_mode;
  Common::BitField<3, 2, PrimitiveKind> primitive_type;
};

union DepthState
{
  static DepthState GenerateFromBP(const BPMemory& bp);
  bool operator==(const DepthState& other) const { return hex == other.hex; }

  u32 hex = 0;
  Common::BitField<0, 1, bool> test_enabled;
  Common::BitField<1, 1, bool> write_enabled;
  Common::BitField<2, 3, CompareMode> compare_function;
};

union BlendingState
{
  static BlendingState GenerateFromBP(const BPMemory& bp);
  bool operator==(const BlendingState& other) const { return hex == other.hex; }

  /// Replaces the logic operation by the nearest kind of blending, for hosts that lack it.
  void ApproximateLogicOp();
  /// Whether that gives the exact result.
  bool IsLogicOpApproximable() const;
  /// Whether it does so only when the pixel shader puts out another colour.
  bool LogicOpNeedsShaderOutput() const;
  bool RequiresDualSrc() const;

  u32 hex = 0;
  Common::BitField<0, 1, bool> blend_enabled;
  Common::BitField<1, 1, bool> logic_op_enabled;
  Common::BitField<3, 1, bool> color_write;
  Common::BitField<4, 1, bool> alpha_write;
  Common::BitField<5, 1, bool> color_subtract;  // the source from the destination
  Common::BitField<6, 1, bool> alpha_subtract;
  Common::BitField<7, 1, bool> dual_source;  // source alpha is that of the shader's second output
  Common::BitField<8, 3, DstBlendFactor> color_dst_factor;
  Common::BitField<11, 3, SrcBlendFactor> color_src_factor;
  Common::BitField<14, 3, DstBlendFactor> alpha_dst_factor;
  Common::BitField<17, 3, SrcBlendFactor> alpha_src_factor;
  Common::BitField<20, 4, LogicOp> logic_op;
};

struct SamplerState
{
  static SamplerState GenerateFromBP(const BPMemory& bp, u32 unit);
  /// Both words, for maps and comparisons.
  u64 GetKey() const { return u64(word1) << 32 | word0; }
  bool operator==(const SamplerState& other) const { return GetKey() == other.GetKey(); }

  union
  {
    u32 word0 = 0;
    Common::BitField<0, 1, bool> min_linear;
    Common::BitField<1, 1, bool> mag_linear;
    Common::BitField<2, 1, bool> mip_linear;
    Common::BitField<3, 2, WrapMode> wrap_u;
    Common::BitField<5, 2, WrapMode> wrap_v;
    Common::BitField<7, 1, bool> diag_lod;
    Common::BitField<8, 16, s32> lod_bias;  // in 1/256
    Common::BitField<24, 1, bool> lod_clamp;
    Common::BitField<25, 4, u32> anisotropy;  // as a power of two
  };
  union
  {
    u32 word1 = 0;
    Common::BitField<0, 8, u32> min_lod;  // in 1/16
    Common::BitField<8, 8, u32> max_lod;
  };
};

union FramebufferState
{
  bool operator==(const FramebufferState& other) const { return hex == other.hex; }

  u32 hex = 0;
  Common::BitField<0, 8, AbstractTextureFormat> color_format;
  Common::BitField<8, 8, AbstractTextureFormat> depth_format;
  Common::BitField<16, 8, u32> sample_count;
  Common::BitField<24, 1, bool> per_sample_shading;
  Common::BitField<25, 3, u32> extra_color_count;  // attachments beside the first
};

/// Ready-made words for utility drawing.
namespace RenderState
{
/// Equals no real state, so that the first comparison with it finds a change.
template <typename State>
constexpr State GetInvalidState()
{
  if constexpr (std::is_same_v<State, SamplerState>)
    return {{0xFFFFFFFF}, {0xFFFFFFFF}};
  else
    return {0xFFFFFFFF};
}

RasterizationState GetNoCullRasterizationState(PrimitiveKind primitive);
RasterizationState GetCullBackFaceRasterizationState(PrimitiveKind primitive);
DepthState GetNoDepthTestingDepthState();
DepthState GetAlwaysWriteDepthState();
BlendingState GetNoBlendingBlendState();
BlendingState GetNoColorWriteBlendState();
SamplerState GetPointSamplerState();
SamplerState GetLinearSamplerState();
FramebufferState GetColorFramebufferState(AbstractTextureFormat format);
FramebufferState GetRGBA8FramebufferState();
}  // namespace RenderState
