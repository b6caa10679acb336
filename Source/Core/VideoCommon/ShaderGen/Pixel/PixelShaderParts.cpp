/*
 * Supplies pieces of pixel shader text: uniforms, outputs, the start of main, depth, fog curves,
 * logic ops and blending. Some functions append to the ShaderCode, others return text for the
 * caller to place. The pieces meet in shader variables: with framebuffer fetch,
 * WritePixelMainOpening makes initial_ocol0 and a local ocol0, WriteColor sets ocol0, and
 * WriteBlendEquation joins the two into real_ocol0.
 */
#include "VideoCommon/ShaderGen/Pixel/PixelShaderParts.h"

#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/ShaderGen/Pixel/TextureSampling.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"

namespace
{
// GLSL's own dot takes floating-point vectors only, hence idot for integers.
constexpr std::string_view INTEGER_HELPERS = R"(
int idot(int3 x, int3 y)
{
  int3 tmp = x * y;
  return tmp.x + tmp.y + tmp.z;
}

int idot(int4 x, int4 y)
{
  int4 tmp = x * y;
  return tmp.x + tmp.y + tmp.z + tmp.w;
}

int  iround(float  x) { return int (round(x)); }
int2 iround(float2 x) { return int2(round(x)); }
int3 iround(float3 x) { return int3(round(x)); }
int4 iround(float4 x) { return int4(round(x)); }

)";

void WriteBoundingBoxFunctions(ShaderCode& out)
{
  // At a scale of 3, pixels with remainder 1 go on; at 1, remainder and middle are both 0, so all
  // do. Position 5 then gives the range 4 to 5. The plain comparisons spare needless atomics, and
  // the atomics keep the result right when other fragments write in between. With subgroup
  // support, one invocation writes for its whole group.
  out.Write(R"(
SSBO_BINDING(0) coherent buffer BBox {{
  int bbox_data[4];
}};
#define bbox_left bbox_data[0]
#define bbox_right bbox_data[1]
#define bbox_top bbox_data[2]
#define bbox_bottom bbox_data[3]

void UpdateBoundingBoxBuffer(int2 min_pos, int2 max_pos) {{
  if (bbox_left > min_pos.x)
    atomicMin(bbox_left, min_pos.x);
  if (bbox_right < max_pos.x)
    atomicMax(bbox_right, max_pos.x);
  if (bbox_top > min_pos.y)
    atomicMin(bbox_top, min_pos.y);
  if (bbox_bottom < max_pos.y)
    atomicMax(bbox_bottom, max_pos.y);
}}

void UpdateBoundingBox(float2 rawpos) {{
  // Of the pixels that make up one of the guest's, only the middle one counts.
  int2 scale = iround(1.0 / cefbscale.xy);
  if (int(rawpos.x) % scale.x != scale.x >> 1 || int(rawpos.y) % scale.y != scale.y >> 1)
    return;

  int2 pos = int2(rawpos * cefbscale.xy);
#ifdef API_OPENGL
  pos.y = {} - pos.y - 1;
#endif

  // The hardware rasterises 2 x 2 pixels at a time.
  int2 pos_tl = pos & ~1;
  int2 pos_br = pos | 1;

#if defined(SUPPORTS_SUBGROUP_REDUCTION) && !defined(BROKEN_SUBGROUP_WITH_DISCARD)
  if (!IS_HELPER_INVOCATION) {{
    SUBGROUP_MIN(pos_tl);
    SUBGROUP_MAX(pos_br);
    if (IS_FIRST_ACTIVE_INVOCATION)
      UpdateBoundingBoxBuffer(pos_tl, pos_br);
  }}
#else
  UpdateBoundingBoxBuffer(pos_tl, pos_br);
#endif
}}
)",
            EFB_HEIGHT);
}

/// The factors come in pairs, a value and one minus it. The two sides differ only in the second
/// pair, where each names the other side's colour.
std::string BlendFactorStatement(std::string_view variable, u32 factor,
                                 std::string_view other_color, std::string_view channels)
{
  // Factor 5 takes entry 2 and is odd, which gives 1.0 - src_color.aaaa; factor 1 is one minus
  // zero. The table covers factors 0 to 7, and its entries have four components so that either rgb
  // or a can be picked.
  const std::string_view values[] = {"float4(0.0)", other_color, "src_color.aaaa",
                                     "initial_ocol0.aaaa"};
  return fmt::format("{0}.{1} = {2}{3}.{1};", variable, channels, factor % 2 ? "1.0 - " : "",
                     values[factor / 2]);
}
}  // namespace

void WritePixelShaderUniforms(ShaderCode& out, HostShaderFlags host, bool bounding_box,
                              bool vertex_block)
{
  // UpdateBoundingBox calls iround, so the helpers come before it.
  out.Append(INTEGER_HELPERS);
  out.Append("SAMPLER_BINDING(0) uniform sampler2DArray samp[8];\n");
  WritePixelUniformBlock(out);
  if (host.per_pixel_lighting || vertex_block)
    WriteVertexUniformBlock(out);
  if (bounding_box)
    WriteBoundingBoxFunctions(out);
  WriteSampleTexture(out, host);
}

void WritePixelShaderOutputs(ShaderCode& out, const PixelOutputs& outputs)
{
  const std::string_view type = outputs.integer ? "uvec4" : "vec4";
  // ocol0 is not declared here, because WritePixelMainOpening makes it a variable; both functions
  // must get the same flag.
  if (outputs.framebuffer_fetch)
    out.Append("FRAGMENT_OUTPUT_LOCATION(0) FRAGMENT_INOUT vec4 real_ocol0;\n");
  else
    out.Write("FRAGMENT_OUTPUT_LOCATION_INDEXED(0, 0) out {} ocol0;\n", type);
  if (outputs.dual_source)
    out.Write("FRAGMENT_OUTPUT_LOCATION_INDEXED(0, 1) out {} ocol1;\n", type);
  if (outputs.depth)
    out.Append("#define depth gl_FragDepth\n");
}

void WritePixelMainOpening(ShaderCode& out, HostShaderFlags host, bool framebuffer_fetch)
{
  out.Append("\nvoid main()\n{\n  float4 rawpos = gl_FragCoord;\n");
  if (framebuffer_fetch)
  {
    // Saved at the start, before a write to real_ocol0 can replace the old colour.
    out.Append(R"(#ifdef FB_FETCH_VALUE
  float4 initial_ocol0 = FB_FETCH_VALUE;
#else
  float4 initial_ocol0 = real_ocol0;
#endif
  float4 ocol0;
)");
  }

  // Where it can't be read, the geometry shader hands it over as an input.
  if (!host.has_geometry_shaders || !host.stereo)
    out.Append("  int layer = 0;\n");
  else if (host.has_fs_layer_read)
    out.Append("  int layer = gl_Layer;\n");
}

std::string_view RasterizedDepth(HostShaderFlags host)
{
  // The slow way computes the depth from the clip position, the fast one scales the rasterised
  // depth to 24 bits. With a reversed range 0.25 becomes 4194304; without it, 0.75 does.
  if (!host.fast_depth)
    return "czbias[1].x + int((clipPos.z / clipPos.w) * float(czbias[1].y))";
  return host.has_depth_range_reverse ? "int(rawpos.z * 16777216.0)"
                                      : "int((1.0 - rawpos.z) * 16777216.0)";
}

void WriteFrozenDepth(ShaderCode& out, APIType api)
{
  // Evaluates the plane in czslope at the guest's pixel position. OpenGL counts rows from the
  // bottom, so y is flipped. UpdateBoundingBox also subtracts 1 because its rows are whole
  // numbers; here the centre of a row, 0.5, becomes EFB_HEIGHT minus 0.5.
  out.Append("  float2 screenpos = rawpos.xy * cefbscale.xy;\n");
  if (api == APIType::OpenGL)
    out.Write("  screenpos.y = {}.0 - screenpos.y;\n", EFB_HEIGHT);
  out.Append("  zCoord = int(czslope.z + czslope.x * screenpos.x + czslope.y * screenpos.y);\n");
}

void WriteDepthOutput(ShaderCode& out, HostShaderFlags host, std::string_view z)
{
  // The inverse of the fast way in RasterizedDepth: 4194304 becomes 0.25 with a reversed range and
  // 0.75 without.
  out.Write("  depth = {}float({}) / 16777216.0;\n", host.has_depth_range_reverse ? "" : "1.0 - ",
            z);
}

std::string ComparisonExpr(CompareMode mode, std::string_view a, std::string_view b)
{
  // Never and Always return before the lookup, as the table has no operator for them. The others
  // must stand in the enum's order.
  constexpr std::string_view OPERATORS[] = {"", "<", "==", "<=", ">", "!=", ">="};
  if (mode == CompareMode::Never)
    return "(false)";
  if (mode == CompareMode::Always)
    return "(true)";
  return fmt::format("({} {} {})", a, OPERATORS[u32(mode)], b);
}

std::string_view AlphaTestOperator(AlphaTestOp op)
{
  // Both operands are booleans, so != acts as exclusive or, and == as its opposite.
  constexpr std::string_view OPERATORS[] = {"&&", "||", "!=", "=="};
  return OPERATORS[u32(op)];
}

std::string_view FogText::Curve(FogType function)
{
  // A fog of 0.5 becomes 0.9375, 0.75, 0.0625 and 0.25 in the four curves, in this order. An empty
  // text leaves the density linear.
  switch (function)
  {
    case FogType::Exp:
      return "  fog = 1.0 - exp2(-8.0 * fog);\n";
    case FogType::ExpSq:
      return "  fog = 1.0 - exp2(-8.0 * fog * fog);\n";
    case FogType::BackwardsExp:
      return "  fog = exp2(-8.0 * (1.0 - fog));\n";
    case FogType::BackwardsExpSq:
      return "  fog = 1.0 - fog;\n  fog = exp2(-8.0 * fog * fog);\n";
    default:
      return {};
  }
}

std::string_view LogicOpExpr(LogicOp op)
{
  // Indexed by the op's number, so the order must match the enum. Where ~ sets high bits, the
  // caller has to mask them off.
  constexpr std::string_view EXPRESSIONS[] = {
      "int4(0, 0, 0, 0)",          // Clear
      "prev & fb_value",           // And
      "prev & ~fb_value",          // AndReverse
      "prev",                      // Copy
      "~prev & fb_value",          // AndInverted
      "fb_value",                  // NoOp
      "prev ^ fb_value",           // Xor
      "prev | fb_value",           // Or
      "~(prev | fb_value)",        // Nor
      "~(prev ^ fb_value)",        // Equivalent
      "~fb_value",                 // Invert
      "prev | ~fb_value",          // OrReverse
      "~prev",                     // CopyInverted
      "~prev | fb_value",          // OrInverted
      "~(prev & fb_value)",        // Nand
      "int4(255, 255, 255, 255)",  // Set
  };
  return EXPRESSIONS[u32(op)];
}

std::string_view LogicOpApproximation(LogicOp op)
{
  // Changes the source colour without reading the framebuffer; ops not named here leave prev as it
  // is. The xor flips the low eight bits, so 10 becomes 245.
  switch (op)
  {
    case LogicOp::Clear:
    case LogicOp::NoOp:
      return "  prev = int4(0, 0, 0, 0);\n";
    case LogicOp::Set:
    case LogicOp::Invert:
      return "  prev = int4(255, 255, 255, 255);\n";
    case LogicOp::CopyInverted:
      return "  prev ^= 255;\n";
    default:
      return {};
  }
}

void WriteColor(ShaderCode& out, bool integer, bool write_ocol1, std::string_view is_rgba6,
                std::string_view stored_alpha)
{
  // An integer target takes the value unscaled, less the two low bits for a six-bit format: 255
  // becomes 252. Neither ocol1 nor stored_alpha is used then.
  if (integer)
  {
    out.Write("  ocol0 = uint4({} ? prev & 0xFC : prev);\n", is_rgba6);
    return;
  }
  // No format of the EFB has more than six bits of alpha.
  out.Write(R"(  ocol0.rgb = {} ? float3(prev.rgb >> 2) / 63.0 : float3(prev.rgb) / 255.0;
  ocol0.a = float(({}) >> 2) / 63.0;
)",
            is_rgba6, stored_alpha);
  // Keeps eight bits of the computed alpha, while ocol0.a is cut to six: there 255 gives 63 / 63,
  // and 3 gives 0.
  if (write_ocol1)
    out.Append("  ocol1 = float4(0.0, 0.0, 0.0, float(prev.a) / 255.0);\n");
}

std::string BlendFactorStatement(SrcBlendFactor factor, std::string_view channels)
{
  return BlendFactorStatement("blend_src", u32(factor), "initial_ocol0", channels);
}

std::string BlendFactorStatement(DstBlendFactor factor, std::string_view channels)
{
  return BlendFactorStatement("blend_dst", u32(factor), "ocol0", channels);
}

void WriteBlendEquation(ShaderCode& out, std::string_view subtract_color,
                        std::string_view subtract_alpha)
{
  // Subtraction takes the source from the destination: with both factors at one, 0.8 in the
  // framebuffer and 0.3 from the shader give 0.5.
  out.Write(R"(  float4 src_term = ocol0 * blend_src;
  if ({})
    src_term.rgb = -src_term.rgb;
  if ({})
    src_term.a = -src_term.a;
  real_ocol0 = initial_ocol0 * blend_dst + src_term;
)",
            subtract_color, subtract_alpha);
}
