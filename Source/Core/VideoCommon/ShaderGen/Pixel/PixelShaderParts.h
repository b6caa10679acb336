#pragma once

#include <string>
#include <string_view>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

class ShaderCode;

// What the specialised and the uber pixel shader have in common. The first picks among these texts
// by its UID; the second writes them all and picks by its uniforms. Both keep the fragment's colour
// in `prev`, as four integers of 0 to 255, and its depth in `zCoord`, as 24 bits.

/// Integer helpers, samplers, uniform blocks and `sampleTexture`; `UpdateBoundingBox` on request.
/// `VSBlock` comes with per-pixel lighting, or on request.
void WritePixelShaderUniforms(ShaderCode& out, HostShaderFlags host, bool bounding_box,
                              bool vertex_block = false);

struct PixelOutputs
{
  /// Then `ocol0` is a local variable, and `real_ocol0` the output.
  bool framebuffer_fetch;
  bool integer;
  /// `ocol1` carries the alpha that blends, where `ocol0` has the one that is stored.
  bool dual_source;
  bool depth;
};
void WritePixelShaderOutputs(ShaderCode& out, const PixelOutputs& outputs);

/// Opens `main` with `rawpos` and `layer`, and with framebuffer fetch `initial_ocol0` and `ocol0`.
void WritePixelMainOpening(ShaderCode& out, HostShaderFlags host, bool framebuffer_fetch);

/// The expression for the depth that the rasteriser gave the fragment.
std::string_view RasterizedDepth(HostShaderFlags host);
/// Takes `zCoord` from the plane of the last triangle before the depth was frozen.
void WriteFrozenDepth(ShaderCode& out, APIType api);
constexpr std::string_view CLAMP_DEPTH = "  zCoord = clamp(zCoord, 0, 0xFFFFFF);\n";
void WriteDepthOutput(ShaderCode& out, HostShaderFlags host, std::string_view z);

std::string ComparisonExpr(CompareMode mode, std::string_view a, std::string_view b);
std::string_view AlphaTestOperator(AlphaTestOp op);
constexpr std::string_view DROP_ALPHA_OF_ONE = R"(
  // Hardware testing indicates that an alpha of 1 can pass an alpha test,
  // but doesn't do anything in blending
  if (prev.a == 1) prev.a = 0;
)";

/// By a 2 x 2 Bayer matrix, for the six bits that are stored.
constexpr std::string_view DITHER = R"(
  int2 dither = int2(rawpos.xy) & 1;
  prev.rgb = (prev.rgb - (prev.rgb >> 6)) + (dither.x ^ dither.y) * 2 + dither.y;
)";

/// Fog goes from the distance `ze` over the density `fog` to the colour.
namespace FogText
{
constexpr std::string_view ORTHOGRAPHIC_DISTANCE = "cfogf.x * float(zCoord) / 16777216.0";
constexpr std::string_view PERSPECTIVE_DISTANCE =
    "(cfogf.x * 16777216.0) / float(cfogi.y - (zCoord >> cfogi.w))";
constexpr std::string_view RANGE_ADJUSTMENT = R"(
  float offset = (2.0 * (rawpos.x / cfogf.w)) - 1.0 - cfogf.z;
  float floatindex = clamp(9.0 - abs(offset) * 9.0, 0.0, 9.0);
  uint indexlower = uint(floatindex);
  uint indexupper = indexlower + 1u;
  float klower = cfogrange[indexlower >> 2u][indexlower & 3u];
  float kupper = cfogrange[indexupper >> 2u][indexupper & 3u];
  float factor = lerp(klower, kupper, frac(floatindex));
  ze *= sqrt(offset * offset + factor * factor) / factor;
)";
constexpr std::string_view DENSITY = "  float fog = clamp(ze - cfogf.y, 0.0, 1.0);\n";
/// Empty for the functions that leave the density linear.
std::string_view Curve(FogType function);
constexpr std::string_view MIX = R"(
  int ifog = iround(fog * 256.0);
  prev.rgb = (prev.rgb * (256 - ifog) + cfogcolor.rgb * ifog) >> 8;
)";
}  // namespace FogText

constexpr std::string_view READ_FB_VALUE = "  int4 fb_value = iround(initial_ocol0 * 255.0);\n";
/// Of `prev` and `fb_value`.
std::string_view LogicOpExpr(LogicOp op);
/// What `prev` must become where the host's blending stands in for the operation; mostly nothing.
std::string_view LogicOpApproximation(LogicOp op);

/// A condition that the specialised shader knows as it is written, and the uber shader reads from
/// a uniform, is an expression of the shader in either case.
void WriteColor(ShaderCode& out, bool integer, bool write_ocol1, std::string_view is_rgba6,
                std::string_view stored_alpha);

/// The statement that sets `channels` ("rgb" or "a") of `blend_src` or `blend_dst`. It reads
/// `src_color` for the alpha that blends.
std::string BlendFactorStatement(SrcBlendFactor factor, std::string_view channels);
std::string BlendFactorStatement(DstBlendFactor factor, std::string_view channels);
/// Blends into `real_ocol0`. The two conditions are expressions of the shader.
void WriteBlendEquation(ShaderCode& out, std::string_view subtract_color,
                        std::string_view subtract_alpha);
