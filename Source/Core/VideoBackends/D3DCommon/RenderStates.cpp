/*
 * Turns the emulated state words into the descriptions that Direct3D takes, mostly by looking up
 * fields in tables. A table is indexed by the raw value of its field, so its order and length must
 * follow the enumeration exactly. Blend factors take up to two further steps, one for the second
 * shader output and one for the alpha slots. The functions change no shared state and depend on
 * their argument alone, so they can be called in any order.
 */
#include "VideoBackends/D3DCommon/RenderStates.h"

#include <array>

namespace D3DCommon
{
namespace
{
// Each table is in the order of our enumeration.

constexpr std::array SOURCE_FACTORS{
    D3D_BLEND_ZERO,      D3D_BLEND_ONE,           D3D_BLEND_DEST_COLOR, D3D_BLEND_INV_DEST_COLOR,
    D3D_BLEND_SRC_ALPHA, D3D_BLEND_INV_SRC_ALPHA, D3D_BLEND_DEST_ALPHA, D3D_BLEND_INV_DEST_ALPHA};
// Differs from the source table in entries 2 and 3: a colour factor names the other side, so 2 is
// the destination's colour for the source and the source's colour here.
constexpr std::array DESTINATION_FACTORS{
    D3D_BLEND_ZERO,      D3D_BLEND_ONE,           D3D_BLEND_SRC_COLOR,  D3D_BLEND_INV_SRC_COLOR,
    D3D_BLEND_SRC_ALPHA, D3D_BLEND_INV_SRC_ALPHA, D3D_BLEND_DEST_ALPHA, D3D_BLEND_INV_DEST_ALPHA};

constexpr std::array LOGIC_OPS{D3D_LOGIC_OP_CLEAR,         D3D_LOGIC_OP_AND,
                               D3D_LOGIC_OP_AND_REVERSE,   D3D_LOGIC_OP_COPY,
                               D3D_LOGIC_OP_AND_INVERTED,  D3D_LOGIC_OP_NOOP,
                               D3D_LOGIC_OP_XOR,           D3D_LOGIC_OP_OR,
                               D3D_LOGIC_OP_NOR,           D3D_LOGIC_OP_EQUIV,
                               D3D_LOGIC_OP_INVERT,        D3D_LOGIC_OP_OR_REVERSE,
                               D3D_LOGIC_OP_COPY_INVERTED, D3D_LOGIC_OP_OR_INVERTED,
                               D3D_LOGIC_OP_NAND,          D3D_LOGIC_OP_SET};

// Replaces each test by the one that gives the same answer on 1 minus the depth: 0.3 < 0.5 becomes
// 0.7 > 0.5. Equality, inequality and the constants stay as they are.
constexpr std::array MIRRORED_COMPARISONS{D3D_COMPARISON_NEVER,      D3D_COMPARISON_GREATER,
                                          D3D_COMPARISON_EQUAL,      D3D_COMPARISON_GREATER_EQUAL,
                                          D3D_COMPARISON_LESS,       D3D_COMPARISON_NOT_EQUAL,
                                          D3D_COMPARISON_LESS_EQUAL, D3D_COMPARISON_ALWAYS};

// The field has a fourth value, which repeats.
constexpr std::array ADDRESS_MODES{D3D_TEXTURE_ADDRESS_CLAMP, D3D_TEXTURE_ADDRESS_WRAP,
                                   D3D_TEXTURE_ADDRESS_MIRROR, D3D_TEXTURE_ADDRESS_WRAP};

constexpr std::array TOPOLOGIES{D3D_PRIMITIVE_TOPOLOGY_POINTLIST, D3D_PRIMITIVE_TOPOLOGY_LINELIST,
                                D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST,
                                D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP};

// Takes the blend alpha from the second output, which leaves the first output's alpha free to be
// the one that is written. Factors that do not read the source's alpha pass through.
D3D_BLEND FromSecondOutput(D3D_BLEND factor)
{
  if (factor == D3D_BLEND_SRC_ALPHA)
    return D3D_BLEND_SRC1_ALPHA;
  if (factor == D3D_BLEND_INV_SRC_ALPHA)
    return D3D_BLEND_INV_SRC1_ALPHA;
  return factor;
}

/// A slot for alpha refuses a colour's factor, which elsewhere means the alpha beside that colour.
D3D_BLEND ForAlpha(D3D_BLEND factor)
{
  switch (factor)
  {
    case D3D_BLEND_SRC_COLOR:
      return D3D_BLEND_SRC_ALPHA;
    case D3D_BLEND_INV_SRC_COLOR:
      return D3D_BLEND_INV_SRC_ALPHA;
    case D3D_BLEND_DEST_COLOR:
      return D3D_BLEND_DEST_ALPHA;
    case D3D_BLEND_INV_DEST_COLOR:
      return D3D_BLEND_INV_DEST_ALPHA;
    // The second output's factors land here too and pass unchanged, being alpha already.
    default:
      return factor;
  }
}

// Colour on and alpha off gives 7; both off give 0, which leaves the target untouched.
u8 GetWriteMask(BlendingState state)
{
  return (state.color_write ? D3D_COLOR_WRITE_ENABLE_RGB : 0) |
         (state.alpha_write ? D3D_COLOR_WRITE_ENABLE_ALPHA : 0);
}

u32 GetFilter(const SamplerState& state)
{
  // Anisotropy wins over the three linear flags, which are then not looked at.
  if (state.anisotropy != 0)
    return D3D_FILTER_ANISOTROPIC;
  return (state.min_linear ? D3D_FILTER_MIN_LINEAR : 0) |
         (state.mag_linear ? D3D_FILTER_MAG_LINEAR : 0) |
         (state.mip_linear ? D3D_FILTER_MIP_LINEAR : 0);
}

D3D_TEXTURE_ADDRESS_MODE GetAddressMode(WrapMode mode)
{
  return ADDRESS_MODES[u32(mode)];
}
}  // namespace

D3D_RENDER_TARGET_BLEND_DESC DescribeBlending(BlendingState state)
{
  const auto adapt = [state](D3D_BLEND factor)
  { return state.dual_source ? FromSecondOutput(factor) : factor; };
  const auto source = [&](SrcBlendFactor factor) { return adapt(SOURCE_FACTORS[u32(factor)]); };
  const auto destination = [&](DstBlendFactor factor)
  { return adapt(DESTINATION_FACTORS[u32(factor)]); };
  const auto operation = [](bool subtract)
  { return subtract ? D3D_BLEND_OP_REV_SUBTRACT : D3D_BLEND_OP_ADD; };

  // `LogicOpEnable` is left out and so false, which leaves the zero in `LogicOp` without effect
  // although it stands for clear.
  return {
      .BlendEnable = state.blend_enabled,
      .SrcBlend = source(state.color_src_factor),
      .DestBlend = destination(state.color_dst_factor),
      .BlendOp = operation(state.color_subtract),
      .SrcBlendAlpha = ForAlpha(source(state.alpha_src_factor)),
      .DestBlendAlpha = ForAlpha(destination(state.alpha_dst_factor)),
      .BlendOpAlpha = operation(state.alpha_subtract),
      .RenderTargetWriteMask = GetWriteMask(state),
  };
}

D3D_RENDER_TARGET_BLEND_DESC DescribeLogicOp(BlendingState state)
{
  const LogicOp operation = state.logic_op;
  // The blend fields stay zero; they are not read while `BlendEnable` is false.
  return {
      .LogicOpEnable = true,
      .LogicOp = LOGIC_OPS[u32(operation)],
      .RenderTargetWriteMask = GetWriteMask(state),
  };
}

D3D_COMPARISON GetDepthComparison(CompareMode mode)
{
  return MIRRORED_COMPARISONS[u32(mode)];
}

D3D_SAMPLER_DESC DescribeSampler(const SamplerState& state)
{
  // `lod_bias` counts in 1/256 of a level and the two limits in 1/16, so 128 becomes 0.5 and 24
  // becomes 1.5. `anisotropy` is an exponent of two: 2 gives 4 samples, 4 gives 16.
  return {
      .Filter = GetFilter(state),
      .AddressU = GetAddressMode(state.wrap_u),
      .AddressV = GetAddressMode(state.wrap_v),
      .AddressW = D3D_TEXTURE_ADDRESS_CLAMP,
      .MipLODBias = float(state.lod_bias) / 256.0f,
      .MaxAnisotropy = state.anisotropy != 0 ? 1u << state.anisotropy : 0,
      .ComparisonFunc = D3D_COMPARISON_NEVER,
      .MinLOD = float(state.min_lod) / 16.0f,
      .MaxLOD = float(state.max_lod) / 16.0f,
  };
}

D3D_PRIMITIVE_TOPOLOGY GetPrimitiveTopology(PrimitiveKind primitive)
{
  return TOPOLOGIES[u32(primitive)];
}
}  // namespace D3DCommon
