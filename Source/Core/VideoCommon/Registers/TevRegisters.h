#pragma once

#include <array>

#include "Common/BitField.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/BPEnums.h"

// The BP registers of the texture environment: its stages, their inputs and the indirect lookups.

constexpr u32 MAX_TEV_STAGES = 16;
constexpr u32 MAX_INDIRECT_STAGES = 4;

/// dest = (d + bias +- lerp(a, b, c)) * scale, or with `TevBias::Compare` d + (a > b ? c : 0).
union TevColorCombiner
{
  u32 hex = 0;
  Common::BitField<0, 4, TevColorArg> d;
  Common::BitField<4, 4, TevColorArg> c;
  Common::BitField<8, 4, TevColorArg> b;
  Common::BitField<12, 4, TevColorArg> a;
  Common::BitField<16, 2, TevBias> bias;
  Common::BitField<18, 1, TevOp> op;
  Common::BitField<19, 1, bool> clamp;
  Common::BitField<20, 2, TevScale> scale;
  Common::BitField<22, 2, TevOutput> dest;

  // What `op` and `scale` mean when the combiner compares.
  Common::BitField<18, 1, bool> compare_equal;
  Common::BitField<20, 2, TevComparison> comparison;

  bool Reads(TevColorArg input) const
  {
    return a == input || b == input || c == input || d == input;
  }
};

union TevAlphaCombiner
{
  u32 hex = 0;
  Common::BitField<0, 2, u32> ras_swap;
  Common::BitField<2, 2, u32> tex_swap;
  Common::BitField<4, 3, TevAlphaArg> d;
  Common::BitField<7, 3, TevAlphaArg> c;
  Common::BitField<10, 3, TevAlphaArg> b;
  Common::BitField<13, 3, TevAlphaArg> a;
  Common::BitField<16, 2, TevBias> bias;
  Common::BitField<18, 1, TevOp> op;
  Common::BitField<19, 1, bool> clamp;
  Common::BitField<20, 2, TevScale> scale;
  Common::BitField<22, 2, TevOutput> dest;

  // What `op` and `scale` mean when the combiner compares.
  Common::BitField<18, 1, bool> compare_equal;
  Common::BitField<20, 2, TevComparison> comparison;

  bool Reads(TevAlphaArg input) const
  {
    return a == input || b == input || c == input || d == input;
  }
};

struct TevCombiners
{
  TevColorCombiner color;
  TevAlphaCombiner alpha;
};

/// The inputs of one stage. An order register holds two of these, twelve bits each.
union TevStageOrder
{
  u32 hex = 0;
  Common::BitField<0, 3, u32> texmap;
  Common::BitField<3, 3, u32> texcoord;
  Common::BitField<6, 1, bool> texture_enabled;
  Common::BitField<7, 3, RasColorChan> ras_channel;
};

/// The constants of two stages, and half a swap table: red and green in an even register, blue and
/// alpha in the next.
union TevKonstSelect
{
  u32 hex = 0;
  Common::BitField<0, 2, u32> swap_rb;
  Common::BitField<2, 2, u32> swap_ga;
  Common::BitField<4, 5, u32> even_color;
  Common::BitField<9, 5, u32> even_alpha;
  Common::BitField<14, 5, u32> odd_color;
  Common::BitField<19, 5, u32> odd_alpha;
};

/// The konst selections 0 to 7: the fractions 1, 7/8, ... 1/8.
constexpr std::array<s32, 8> KONST_FRACTIONS = {255, 223, 191, 159, 128, 96, 64, 32};

/// Half of a colour register or of a konst colour, which share their addresses.
union TevColorHalf
{
  u32 hex = 0;
  Common::BitField<0, 11, s32> red_or_blue;
  Common::BitField<12, 11, s32> alpha_or_green;
  Common::BitField<23, 1, bool> is_konst;
};

/// How a stage offsets its texture coordinate by an indirect lookup.
union TevStageIndirect
{
  u32 hex = 0;
  Common::BitField<0, 2, u32> indirect_stage;
  Common::BitField<2, 2, IndTexFormat> format;
  Common::BitField<4, 3, u32> bias;
  Common::BitField<4, 1, bool> bias_s;
  Common::BitField<5, 1, bool> bias_t;
  Common::BitField<6, 1, bool> bias_u;
  Common::BitField<7, 2, IndTexBumpAlpha> bump_alpha;
  /// 0 for none, else the matrix's number plus one.
  Common::BitField<9, 2, u32> matrix_index;
  Common::BitField<11, 2, IndMtxId> matrix_id;
  Common::BitField<13, 3, IndTexWrap> wrap_s;
  Common::BitField<16, 3, IndTexWrap> wrap_t;
  Common::BitField<19, 1, bool> lod_from_unmodified;
  Common::BitField<20, 1, bool> add_previous;
  Common::BitField<0, 21, u32> all_fields;

  /// Whether the stage reads its indirect lookup's texel.
  bool IsActive() const { return bump_alpha != IndTexBumpAlpha::Off || matrix_index != 0; }
};

/// Two rows of three elements, and a scale whose five bits are spread over the columns.
struct IndirectMatrix
{
  union Column
  {
    u32 hex = 0;
    Common::BitField<0, 11, s32> upper;
    Common::BitField<11, 11, s32> lower;
    Common::BitField<22, 2, u32> scale_bits;
  };

  /// How far the product is shifted to the right; to the left when negative.
  s32 Shift() const
  {
    return 17 - s32(columns[0].scale_bits | columns[1].scale_bits << 2 |
                    (columns[2].scale_bits & 1) << 4);
  }

  std::array<Column, 3> columns;
};

/// The right shifts of the coordinates of two indirect lookups.
union IndirectScale
{
  u32 hex = 0;
  Common::BitField<0, 4, u32> even_s;
  Common::BitField<4, 4, u32> even_t;
  Common::BitField<8, 4, u32> odd_s;
  Common::BitField<12, 4, u32> odd_t;
};

/// What each of the four indirect lookups samples.
struct IndirectReference
{
  u32 TexMap(u32 lookup) const { return hex >> (6 * lookup) & 7; }
  u32 TexCoord(u32 lookup) const { return hex >> (6 * lookup + 3) & 7; }

  u32 hex = 0;
};
