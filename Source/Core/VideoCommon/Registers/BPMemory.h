#pragma once

#include <array>

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/PixelRegisters.h"
#include "VideoCommon/Registers/TevRegisters.h"
#include "VideoCommon/Registers/TextureRegisters.h"

/// The numbers of the BP registers. Where there are several of a kind, this is the first.
enum BPRegister : u8
{
  BP_GEN_MODE = 0x00,
  BP_INDIRECT_MATRICES = 0x06,
  BP_TEV_INDIRECT = 0x10,
  BP_SCISSOR_TOP_LEFT = 0x20,
  BP_SCISSOR_BOTTOM_RIGHT = 0x21,
  BP_LINE_POINT_SIZE = 0x22,
  BP_INDIRECT_SCALES = 0x25,
  BP_INDIRECT_REFERENCE = 0x27,
  BP_TEV_ORDERS = 0x28,
  BP_TEXCOORD_SCALES = 0x30,
  BP_DEPTH_MODE = 0x40,
  BP_BLEND_MODE = 0x41,
  BP_CONSTANT_ALPHA = 0x42,
  BP_PE_CONTROL = 0x43,
  BP_DRAW_DONE = 0x45,
  BP_TOKEN = 0x47,
  BP_TOKEN_INTERRUPT = 0x48,
  BP_COPY_SOURCE = 0x49,
  BP_COPY_SIZE = 0x4A,
  BP_COPY_STRIDE = 0x4D,
  BP_CLEAR_ALPHA_RED = 0x4F,
  BP_CLEAR_GREEN_BLUE = 0x50,
  BP_CLEAR_DEPTH = 0x51,
  BP_COPY_TRIGGER = 0x52,
  BP_COPY_FILTER = 0x53,
  BP_SCISSOR_OFFSET = 0x59,
  BP_INVALIDATE_TEXTURES = 0x66,
  BP_TEX_MODE0 = 0x80,
  BP_TEX_MODE1 = 0x84,
  BP_TEX_IMAGE0 = 0x88,
  BP_TEX_IMAGE1 = 0x8C,
  BP_TEX_IMAGE2 = 0x90,
  BP_TEX_IMAGE3 = 0x94,
  BP_TEX_PALETTE = 0x98,
  BP_TEV_COMBINERS = 0xC0,
  BP_TEV_COLORS = 0xE0,
  BP_FOG_RANGE = 0xE8,
  BP_FOG_A = 0xEE,
  BP_FOG_B_MAGNITUDE = 0xEF,
  BP_FOG_B_SHIFT = 0xF0,
  BP_FOG_C = 0xF1,
  BP_FOG_COLOR = 0xF2,
  BP_ALPHA_TEST = 0xF3,
  BP_DEPTH_TEXTURE_BIAS = 0xF4,
  BP_DEPTH_TEXTURE_MODE = 0xF5,
  BP_KONST_SELECT = 0xF6,
  BP_WRITE_MASK = 0xFE,
};

/// A register has 24 bits.
constexpr u32 BP_VALUE_MASK = 0xFFFFFF;

/// The number of one of the `BP_TEX_` registers for a texture unit.
constexpr u8 TextureUnitRegister(BPRegister kind, u32 unit)
{
  return u8(kind + unit % 4 + unit / 4 * 0x20);
}

/// The 256 registers of the pixel pipeline, each at the place of its number.
struct BPMemory
{
  u32 Word(u8 reg) const;
  /// Only stores. The guest's writes go through `WriteBP`.
  void SetWord(u8 reg, u32 value);

  TevStageOrder StageOrder(u32 stage) const
  {
    return {tev_orders[stage / 2] >> (stage % 2 * 12) & 0xFFF};
  }
  u32 KonstColorSelect(u32 stage) const
  {
    const TevKonstSelect select = konst_select[stage / 2];
    return stage % 2 == 0 ? select.even_color.Value() : select.odd_color.Value();
  }
  u32 KonstAlphaSelect(u32 stage) const
  {
    const TevKonstSelect select = konst_select[stage / 2];
    return stage % 2 == 0 ? select.even_alpha.Value() : select.odd_alpha.Value();
  }
  /// For red, green, blue and alpha the component that it is taken from.
  std::array<u32, 4> SwapTable(u32 table) const
  {
    const TevKonstSelect first = konst_select[2 * table], second = konst_select[2 * table + 1];
    return {first.swap_rb, first.swap_ga, second.swap_rb, second.swap_ga};
  }
  TextureUnit Texture(u32 unit) const
  {
    const TextureUnitBank& bank = texture_banks[unit / 4];
    const u32 i = unit % 4;
    return {bank.mode0[i],  bank.mode1[i],  bank.image0[i], bank.image1[i],
            bank.image2[i], bank.image3[i], bank.palette[i]};
  }

  /// What a copy reads and a clear fills, as far as it lies in the EFB.
  Common::Rectangle<int> CopyRectangle() const;

  bool TestsDepthEarly() const { return depth_mode.test_enable && pe_control.early_depth_test; }
  bool TestsDepthLate() const { return depth_mode.test_enable && !pe_control.early_depth_test; }
  /// Whether the constant alpha reaches the EFB.
  bool StoresConstantAlpha() const
  {
    return constant_alpha.enable && blend_mode.alpha_update &&
           pe_control.pixel_format == PixelFormat::RGBA6_Z24;
  }

  GenMode genMode;
  std::array<u32, 5> unused_01;
  std::array<IndirectMatrix, 3> indirect_matrices;
  u32 unused_0f;
  std::array<TevStageIndirect, MAX_TEV_STAGES> tev_indirect;
  ScissorCorner scissor_top_left;
  ScissorCorner scissor_bottom_right;
  LinePointSize line_point_size;
  std::array<u32, 2> unused_23;
  std::array<IndirectScale, 2> indirect_scales;
  IndirectReference indirect_reference;
  std::array<u32, MAX_TEV_STAGES / 2> tev_orders;
  std::array<TexCoordScales, 8> texcoord_scales;
  DepthMode depth_mode;
  BlendModeRegister blend_mode;
  ConstantAlpha constant_alpha;
  PixelEngineControl pe_control;
  std::array<u32, 5> unused_44;
  CopyPosition copy_source;
  CopySize copy_size;
  std::array<u32, 2> unused_4b;
  /// In units of 32 bytes.
  u32 copy_stride;
  u32 unused_4e;
  ClearValues clear;
  CopyTrigger copy_trigger;
  CopyFilter copy_filter;
  std::array<u32, 4> unused_55;
  ScissorOffset scissor_offset;
  std::array<u32, 38> unused_5a;
  std::array<TextureUnitBank, 2> texture_banks;
  std::array<TevCombiners, MAX_TEV_STAGES> combiners;
  /// The last writes only: the eight colours stand in the pixel shader's constants.
  std::array<TevColorHalf, 8> tev_colors;
  FogRange fog_range;
  FogParams fog;
  FogColor fog_color;
  AlphaTest alpha_test;
  u32 depth_texture_bias;
  DepthTextureMode depth_texture;
  std::array<TevKonstSelect, MAX_TEV_STAGES / 2> konst_select;
  /// The bits that the next write changes.
  u32 write_mask;
  u32 unused_ff;
};

/// Video thread only.
extern BPMemory bpmem;

/// Clears the registers and opens the write mask.
void InitBPMemory();
