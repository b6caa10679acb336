/*
 * Turns the guest's BP registers into the packed state words of host pipelines and samplers, and
 * supplies fixed words for utility drawing. A blending word is built in stages: first which
 * channels can be written, then blending or a logic operation, and last neutral factors for the
 * channels that stay unwritten. For a host without logic operations, such a word can afterwards be
 * changed into one that blends, by a table with a row for each operation.
 */
#include "VideoCommon/Gfx/RenderState.h"

#include <algorithm>

#include "Common/EnumMap.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace
{
using Src = SrcBlendFactor;
using Dst = DstBlendFactor;

// The blending that comes nearest to a logic operation, and how near that is. A row without
// `blend` adds no blending, because the shader's output then simply replaces the destination.
struct LogicOpApproximation
{
  enum Quality
  {
    Exact,
    // Exact once the shader's colour is changed to suit. For invert it has to be white: 1 times
    // InvDstColor turns a destination of 0.25 into 0.75.
    ExactWithShaderOutput,
    Rough,
  };

  Quality quality;
  bool blend = false;
  bool subtract = false;
  Src src_factor = Src::One;
  Dst dst_factor = Dst::Zero;
};
using enum LogicOpApproximation::Quality;

// clang-format off
constexpr LogicOpApproximation APPROXIMATIONS[16] = {
  //                      blend  subtract
  {ExactWithShaderOutput},                                                   // clear
  {Rough,                 true,  false, Src::DstColor,    Dst::Zero},        // and
  {Rough,                 true,  true,  Src::One,         Dst::InvSrcColor}, // and reverse
  {Exact},                                                                   // copy
  {Rough,                 true,  true,  Src::DstColor,    Dst::One},         // and inverted
  {ExactWithShaderOutput, true,  false, Src::Zero,        Dst::One},         // no-op
  {Rough,                 true,  false, Src::InvDstColor, Dst::InvSrcColor}, // xor
  {Rough,                 true,  false, Src::InvDstColor, Dst::One},         // or
  {Rough,                 true,  false, Src::InvDstColor, Dst::InvSrcColor}, // nor
  {Rough,                 true,  false, Src::InvDstColor, Dst::Zero},        // equivalent
  {ExactWithShaderOutput, true,  false, Src::InvDstColor, Dst::Zero},        // invert
  {Rough,                 true,  false, Src::One,         Dst::InvDstAlpha}, // or reverse
  {ExactWithShaderOutput},                                                   // copy inverted
  {Rough,                 true,  false, Src::InvDstColor, Dst::One},         // or inverted
  {Rough,                 true,  false, Src::InvDstColor, Dst::InvSrcColor}, // nand
  {ExactWithShaderOutput},                                                   // set
};
// clang-format on

const LogicOpApproximation& ApproximationOf(LogicOp logic_op)
{
  // The rows must stay in the numeric order of `LogicOp`. The state's field has 4 bits, so its
  // values 0 to 15 all find a row.
  return APPROXIMATIONS[u32(logic_op)];
}

/// A target without alpha reads as opaque, though the host's texture has the channel.
template <typename Factor>
Factor WithOpaqueDestination(Factor factor)
{
  return factor == Factor::DstAlpha      ? Factor::One
         : factor == Factor::InvDstAlpha ? Factor::Zero
                                         : factor;
}

// The alpha equation works on alpha alone, so a factor that names a colour becomes the alpha of
// the same side. Other factors pass unchanged.
Src ForAlpha(Src factor)
{
  return factor == Src::DstColor      ? Src::DstAlpha
         : factor == Src::InvDstColor ? Src::InvDstAlpha
                                      : factor;
}

Dst ForAlpha(Dst factor)
{
  return factor == Dst::SrcColor      ? Dst::SrcAlpha
         : factor == Dst::InvSrcColor ? Dst::InvSrcAlpha
                                      : factor;
}

// Takes the bit field itself, whose `Type` tells source factors from destination factors, so one
// function serves both enums.
template <typename Field>
bool ReadsSourceAlpha(const Field& factor)
{
  return factor == Field::Type::SrcAlpha || factor == Field::Type::InvSrcAlpha;
}

void SetColorFactors(BlendingState& state, Src src, Dst dst)
{
  state.color_src_factor = src;
  state.color_dst_factor = dst;
}

void SetAlphaFactors(BlendingState& state, Src src, Dst dst)
{
  state.alpha_src_factor = src;
  state.alpha_dst_factor = dst;
}

void EnableBlending(BlendingState& state, BlendModeRegister mode, bool target_has_alpha,
                    bool constant_alpha)
{
  // Subtraction ignores the mode's factors and takes both colours whole: a destination of 0.75 and
  // a source of 0.25 give 0.5.
  Src src = mode.subtract ? Src::One : mode.src_factor;
  Dst dst = mode.subtract ? Dst::One : mode.dst_factor;
  if (!target_has_alpha)
  {
    src = WithOpaqueDestination(src);
    dst = WithOpaqueDestination(dst);
  }

  state.blend_enabled = true;
  state.color_subtract = mode.subtract;
  SetColorFactors(state, src, dst);
  // A constant alpha replaces the destination's. With subtraction left on, One and Zero would give
  // 0 minus the constant instead of the constant.
  state.alpha_subtract = mode.subtract && !constant_alpha;
  if (constant_alpha)
    SetAlphaFactors(state, Src::One, Dst::Zero);
  else
    SetAlphaFactors(state, ForAlpha(src), ForAlpha(dst));
}

// Values past Mirror fall back to Clamp, so the sampler's word never carries a mode that the enum
// does not name.
WrapMode ValidWrapMode(WrapMode mode)
{
  return mode > WrapMode::Mirror ? WrapMode::Clamp : mode;
}

RasterizationState MakeRasterizationState(CullMode cull_mode, PrimitiveKind primitive)
{
  // Starts from a zero word, so the bits outside both fields are equal in any two results and the
  // whole-word comparison holds.
  RasterizationState state;
  state.cull_mode = cull_mode;
  state.primitive_type = primitive;
  return state;
}
}  // namespace

PrimitiveKind GetHostKindOfFaces()
{
  return g_backend_info.supports_primitive_restart ? PrimitiveKind::TriangleStrip
                                                   : PrimitiveKind::Triangles;
}

RasterizationState RasterizationState::GenerateFromBP(const BPMemory& bp, PrimitiveKind primitive)
{
  // Lines and points have no face, even where they are drawn as triangles.
  return MakeRasterizationState(HasFaces(primitive) ? bp.genMode.cull_mode : CullMode::None,
                                primitive);
}

DepthState DepthState::GenerateFromBP(const BPMemory& bp)
{
  DepthState state;
  state.test_enabled = bp.depth_mode.test_enable.Value();
  state.write_enabled = bp.depth_mode.update_enable;
  state.compare_function = bp.depth_mode.func;
  return state;
}

BlendingState BlendingState::GenerateFromBP(const BPMemory& bp)
{
  const BlendModeRegister mode = bp.blend_mode;
  // When the alpha test is known to fail for every pixel, nothing can reach the target, so both
  // channels are closed.
  const bool may_pass = bp.alpha_test.Precheck() != AlphaTestResult::Fail;
  const bool target_has_alpha = bp.pe_control.pixel_format == PixelFormat::RGBA6_Z24;

  BlendingState state;
  state.color_write = mode.color_update && may_pass;
  state.alpha_write = mode.alpha_update && target_has_alpha && may_pass;
  state.dual_source = true;
  // Depends on the final `alpha_write`: where alpha is not written, a constant alpha has no effect
  // and must not alter the factors.
  const bool constant_alpha = bp.constant_alpha.enable && state.alpha_write;

  // Blending wins when the guest enables it together with a logic operation, which is then
  // ignored.
  if (mode.blend_enable)
  {
    EnableBlending(state, mode, target_has_alpha, constant_alpha);
  }
  else if (mode.logic_op_enable && mode.logic_op == LogicOp::NoOp)
  {
    // A no-op keeps the destination, so it becomes a closed write mask and needs no logic
    // operation from the host. A constant alpha is still written.
    state.color_write = false;
    state.alpha_write = constant_alpha;
  }
  else if (mode.logic_op_enable)
  {
    state.logic_op_enabled = true;
    state.logic_op = mode.logic_op.Value();
  }

  // Zero and One keep the destination. Fixed factors make states equal that differ only in factors
  // of an unwritten channel, and stop those factors from asking for a dual source.
  if (!state.color_write)
    SetColorFactors(state, Src::Zero, Dst::One);
  if (!state.alpha_write)
    SetAlphaFactors(state, Src::Zero, Dst::One);
  return state;
}

// Keeps `logic_op`, so the two queries about the quality of the approximation give the same
// answers before and after this call. The write masks stay as they are too.
void BlendingState::ApproximateLogicOp()
{
  logic_op_enabled = false;
  dual_source = false;
  const LogicOpApproximation& approximation = ApproximationOf(logic_op);
  if (!approximation.blend)
    return;
  blend_enabled = true;
  color_subtract = approximation.subtract;
  SetColorFactors(*this, approximation.src_factor, approximation.dst_factor);
  SetAlphaFactors(*this, approximation.src_factor, approximation.dst_factor);
}

bool BlendingState::IsLogicOpApproximable() const
{
  return ApproximationOf(logic_op).quality != Rough;
}

bool BlendingState::LogicOpNeedsShaderOutput() const
{
  return ApproximationOf(logic_op).quality == ExactWithShaderOutput;
}

bool BlendingState::RequiresDualSrc() const
{
  // The second output matters only while blending reads source alpha, so a word with blending off
  // needs none, whatever its factors. The alpha factors count as well as those of colour.
  return blend_enabled && dual_source &&
         (ReadsSourceAlpha(color_src_factor) || ReadsSourceAlpha(color_dst_factor) ||
          ReadsSourceAlpha(alpha_src_factor) || ReadsSourceAlpha(alpha_dst_factor));
}

SamplerState SamplerState::GenerateFromBP(const BPMemory& bp, u32 unit)
{
  const TextureUnit texture = bp.Texture(unit);
  const TexMode0 mode = texture.mode0;

  SamplerState state;
  state.min_linear = mode.min_linear.Value();
  state.mag_linear = mode.mag_linear.Value();
  state.mip_linear = mode.mip_mode == MipMode::Linear;
  // Without mipmaps the bias and both limits stay 0, which holds the sampler at the base level.
  if (mode.mip_mode != MipMode::None)
  {
    // The register counts in 1/32 of a level and the state in 1/256: 32 becomes 256, one level
    // either way.
    state.lod_bias = mode.lod_bias * 8;
    state.max_lod = texture.mode1.max_lod.Value();
    // Keeps the range from being reversed: a minimum of 40 with a maximum of 32 gives 32 for both.
    state.min_lod = std::min<u32>(texture.mode1.min_lod, texture.mode1.max_lod);
  }
  state.wrap_u = ValidWrapMode(mode.wrap_s);
  state.wrap_v = ValidWrapMode(mode.wrap_t);
  // The value is an exponent, so 2 means 4 samples. Anything above 2 turns anisotropy off rather
  // than being clamped to 2.
  state.anisotropy = mode.max_anisotropy <= 2 ? mode.max_anisotropy : 0u;
  state.diag_lod = mode.diag_lod.Value();
  state.lod_clamp = mode.lod_clamp.Value();
  return state;
}

namespace RenderState
{
RasterizationState GetNoCullRasterizationState(PrimitiveKind primitive)
{
  return MakeRasterizationState(CullMode::None, primitive);
}

RasterizationState GetCullBackFaceRasterizationState(PrimitiveKind primitive)
{
  return MakeRasterizationState(CullMode::Back, primitive);
}

DepthState GetNoDepthTestingDepthState()
{
  DepthState state;
  state.compare_function = CompareMode::Always;
  return state;
}

DepthState GetAlwaysWriteDepthState()
{
  DepthState state = GetNoDepthTestingDepthState();
  // Hosts write no depth while the test is off, so it is enabled with a comparison that always
  // passes.
  state.test_enabled = true;
  state.write_enabled = true;
  return state;
}

BlendingState GetNoBlendingBlendState()
{
  // Shares the factors One and Zero, by which the source replaces the destination, and opens both
  // write masks.
  BlendingState state = GetNoColorWriteBlendState();
  state.color_write = true;
  state.alpha_write = true;
  return state;
}

BlendingState GetNoColorWriteBlendState()
{
  BlendingState state;
  SetColorFactors(state, Src::One, Dst::Zero);
  SetAlphaFactors(state, Src::One, Dst::Zero);
  return state;
}

SamplerState GetPointSamplerState()
{
  SamplerState state;
  // The largest value of the 8-bit field, 15.9375 levels. Left at 0, it would confine sampling to
  // the base level.
  state.max_lod = 255;
  return state;
}

SamplerState GetLinearSamplerState()
{
  SamplerState state = GetPointSamplerState();
  state.min_linear = true;
  state.mag_linear = true;
  state.mip_linear = true;
  return state;
}

FramebufferState GetColorFramebufferState(AbstractTextureFormat format)
{
  FramebufferState state;
  state.color_format = format;
  state.depth_format = AbstractTextureFormat::Undefined;
  state.sample_count = 1;
  return state;
}

FramebufferState GetRGBA8FramebufferState()
{
  return GetColorFramebufferState(AbstractTextureFormat::RGBA8);
}
}  // namespace RenderState
