#pragma once

#include <array>

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/BPEnums.h"

// The BP registers of the rasteriser, and of what follows the texture environment: alpha test,
// depth, fog, blending and copies.

union GenMode
{
  u32 hex = 0;
  Common::BitField<0, 4, u32> numtexgens;
  Common::BitField<4, 3, u32> numcolchans;
  Common::BitField<10, 4, u32> last_tev_stage;
  Common::BitField<14, 2, CullMode> cull_mode;
  Common::BitField<16, 3, u32> indirect_stage_count;
  Common::BitField<19, 1, bool> zfreeze;
};

/// Both corners belong to the scissor.
union ScissorCorner
{
  u32 hex = 0;
  Common::BitField<0, 11, u32> y;
  Common::BitField<12, 11, u32> x;
};

/// In units of two pixels.
union ScissorOffset
{
  u32 hex = 0;
  Common::BitField<0, 9, u32> x;
  Common::BitField<10, 9, u32> y;

  // With the tenth bit, which the guest can write and which has no effect.
  Common::BitField<0, 10, u32> x_raw;
  Common::BitField<10, 10, u32> y_raw;
};

union LinePointSize
{
  u32 hex = 0;
  // In 1/6 of a pixel.
  Common::BitField<0, 8, u32> line_width;
  Common::BitField<8, 8, u32> point_size;
  // Indices of `LINE_POINT_OFFSET_DIVISORS`.
  Common::BitField<16, 3, u32> line_tex_offset;
  Common::BitField<19, 3, u32> point_tex_offset;
};

/// A texture coordinate grows by 1 / divisor across a line or point; 0 is no offset.
constexpr std::array<s32, 8> LINE_POINT_OFFSET_DIVISORS = {0, 16, 8, 4, 2, 1, 1, 1};

union DepthMode
{
  u32 hex = 0;
  Common::BitField<0, 1, bool> test_enable;
  Common::BitField<1, 3, CompareMode> func;
  Common::BitField<4, 1, bool> update_enable;
};

union BlendModeRegister
{
  u32 hex = 0;
  Common::BitField<0, 1, bool> blend_enable;
  Common::BitField<1, 1, bool> logic_op_enable;
  Common::BitField<2, 1, bool> dither;
  Common::BitField<3, 1, bool> color_update;
  Common::BitField<4, 1, bool> alpha_update;
  Common::BitField<5, 3, DstBlendFactor> dst_factor;
  Common::BitField<8, 3, SrcBlendFactor> src_factor;
  Common::BitField<11, 1, bool> subtract;
  Common::BitField<12, 4, LogicOp> logic_op;

  /// Blending takes precedence over the logic operation.
  bool UsesLogicOp() const { return !blend_enable && logic_op_enable && logic_op != LogicOp::NoOp; }
};

/// An alpha that is stored in place of the blended one.
union ConstantAlpha
{
  u32 hex = 0;
  Common::BitField<0, 8, u32> alpha;
  Common::BitField<8, 1, bool> enable;
};

union PixelEngineControl
{
  u32 hex = 0;
  Common::BitField<0, 3, PixelFormat> pixel_format;
  Common::BitField<3, 3, u32> depth_compression;
  Common::BitField<6, 1, bool> early_depth_test;
};

union AlphaTest
{
  u32 hex = 0;
  Common::BitField<0, 8, u32> ref0;
  Common::BitField<8, 8, u32> ref1;
  Common::BitField<16, 3, CompareMode> compare0;
  Common::BitField<19, 3, CompareMode> compare1;
  Common::BitField<22, 2, AlphaTestOp> logic;

  AlphaTestResult Precheck() const;
};

union DepthTextureMode
{
  u32 hex = 0;
  Common::BitField<0, 2, DepthTexFormat> format;
  Common::BitField<2, 2, DepthTexOp> op;
};

/// Corrects the fog's distance towards the sides of the screen.
struct FogRange
{
  union Base
  {
    u32 hex = 0;
    /// The column of the screen's centre plus 342.
    Common::BitField<0, 10, u32> center;
    Common::BitField<10, 1, bool> enabled;
  };

  /// One of the ten factors. The upper half of a register comes first.
  float Factor(u32 index) const
  {
    return float(factors[index / 2] >> (index % 2 == 0 ? 12 : 0) & 0xFFF) / 256 * 4;
  }

  Base base;
  std::array<u32, 5> factors;
};

struct FogParams
{
  union C
  {
    u32 hex = 0;
    Common::BitField<20, 1, bool> orthographic;
    Common::BitField<21, 3, FogType> function;
  };

  // The low 20 bits of `a` and `c` are the upper 20 of a float.
  float DecodeA() const;
  float DecodeC() const;

  u32 a;
  u32 b_magnitude;
  u32 b_shift;
  C c;
};

union FogColor
{
  u32 hex = 0;
  Common::BitField<0, 8, u32> b;
  Common::BitField<8, 8, u32> g;
  Common::BitField<16, 8, u32> r;
};

union CopyPosition
{
  u32 hex = 0;
  Common::BitField<0, 10, u32> x;
  Common::BitField<10, 10, u32> y;
};

union CopySize
{
  u32 hex = 0;
  Common::BitField<0, 10, u32> width_minus_1;
  Common::BitField<10, 10, u32> height_minus_1;
};

union CopyTrigger
{
  u32 hex = 0;
  Common::BitField<0, 1, bool> clamp_top;
  Common::BitField<1, 1, bool> clamp_bottom;
  Common::BitField<9, 1, bool> half_scale;
};

/// The vertical filter of a copy: two weights for the row above, three for the row, two for the
/// row below.
struct CopyFilter
{
  std::array<u8, 7> Coefficients() const;

  std::array<u32, 2> words;
};

struct ClearValues
{
  u32 ColorARGB() const { return (alpha_red & 0xFFFF) << 16 | (green_blue & 0xFFFF); }

  u32 alpha_red;
  u32 green_blue;
  u32 depth;
};
