#pragma once

#include <string_view>

#include "Common/Types.h"

class ShaderCode;
struct BPMemory;

/// The weights with which an EFB copy mixes each row with its neighbours. A sum of 64 keeps the
/// brightness.
struct CopyFilterCoefficients
{
  /// Also reads the setting that turns the filter off.
  static CopyFilterCoefficients FromBP(const BPMemory& bp);

  u32 upper = 0;
  u32 middle = 0;
  u32 lower = 0;

  constexpr bool NeedsAdjacentRows() const { return upper != 0 || lower != 0; }
  /// Whether a result can outgrow the nine bits that the hardware keeps of it.
  constexpr bool CanOverflow() const { return upper + middle + lower >= 128; }
};

/// What a copy does to the EFB's pixels, whether it goes to memory or to a texture.
struct CopyFilterSteps
{
  bool adjacent_rows;
  bool can_overflow;
  bool has_alpha;
  bool gamma;
  bool intensity;
};

/// The rows of the conversion to Y, U and V, in 256ths.
constexpr std::string_view YUV_CONSTANTS = R"(
const float4 y_const = float4( 66, 129,  25,  16);
const float4 u_const = float4(-38, -74, 112, 128);
const float4 v_const = float4(112, -94, -18, 128);
)";

/// Ends a sampling function: returns `tex_sample` as four bytes, a depth with its high byte in red.
void WriteEFBSampleResult(ShaderCode& out, bool depth);

/// Leaves the filtered pixel in `texcol_raw`. `sample` is the call of a sampling function up to its
/// last argument, the offset of the row.
void WriteCopyFilter(ShaderCode& out, std::string_view sample, const CopyFilterSteps& steps);
