/*
 * Writes a pixel shader that reads the guest's registers from uniforms and branches on them while
 * it runs, so the UID decides only a few things about the text. GenPixelShader puts helpers,
 * uniforms, outputs, inputs and functions before `main`. Inside it, the pieces work in turn on
 * `prev` and `zCoord`: combiner loop, depth, alpha test, dithering, fog, logic operation, colour
 * output and blending. Their order is fixed, because a piece reads local variables that an earlier
 * one declared or changed.
 */
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"

#include "Common/Alert.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Registers/PixelRegisters.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderParts.h"
#include "VideoCommon/ShaderGen/Pixel/UberTev.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"
#include "VideoCommon/ShaderGen/Shared/Lighting.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"

namespace UberShader
{
namespace
{
using Uid = pixel_ubershader_uid_data;

/// The statement that `make` gives for each value of an enumeration.
template <auto last, typename Make>
Common::EnumMap<std::string, last> Statements(Make make)
{
  // `last` is included, and the values must run from 0 without gaps, since each number up to it is
  // cast to the enumeration.
  Common::EnumMap<std::string, last> statements;
  for (u32 i = 0; i <= u32(last); ++i)
    statements[decltype(last)(i)] = make(decltype(last)(i));
  return statements;
}

void WriteAlphaCompareFunction(ShaderCode& out)
{
  const auto compare = [](CompareMode mode)
  { return fmt::format("return {};", ComparisonExpr(mode, "a", "b")); };
  out.Append("bool alphaCompare(int a, int b, uint compare) {\n");
  WriteSwitch(out, "compare", Statements<CompareMode::Always>(compare), 2);
  out.Append("}\n");
}

/// An early test sees the depth before a depth texture changes it, a late one after.
void WriteDepth(ShaderCode& out, APIType api, HostShaderFlags host, const Uid& uid)
{
  // Comes after the combiner loop, whose state `s` holds the raw texel that a depth texture reads.
  out.Write("\n  int zCoord = {};\n", RasterizedDepth(host));
  if (uid.per_pixel_depth)
  {
    out.Write("  if ((bpmem_genmode & {}u) != 0u) {{ // ZFreeze\n",
              BitfieldMask(&GenMode::zfreeze));
    WriteFrozenDepth(out, api);
    out.Append("  }\n");
  }
  // The clamp is for the plane or the rasteriser. A depth texture's sum below wraps at 24 bits
  // instead: 0xFFFFFF plus 1 becomes 0.
  out.Append(CLAMP_DEPTH);

  out.Write(R"(
  int early_zCoord = zCoord;
  if (bpmem_ztex_op != {:s}) {{
    int ztex = czbias[1].w + idot(s.RawTexColor.xyzw, czbias[0].xyzw);
    if (bpmem_ztex_op == {:s})
      ztex += zCoord;
    zCoord = ztex & 0xFFFFFF;
  }}
)",
            DepthTexOp::Disabled, DepthTexOp::Add);
  // Only the output chooses between the two depths. `zCoord` keeps the depth texture's change even
  // with an early test, and the fog uses it.
  if (uid.per_pixel_depth)
    WriteDepthOutput(out, host, "bpmem_late_ztest ? zCoord : early_zCoord");
}

void WriteAlphaTest(ShaderCode& out, HostShaderFlags host, const Uid& uid)
{
  // Where discarding is broken, the fragment writes back the colour it found and returns. That
  // needs `initial_ocol0` and `real_ocol0`, which exist only with framebuffer fetch.
  const bool avoid_discard =
      uid.early_depth && host.has_framebuffer_fetch &&
      DriverBugTable::HasBug(DriverBugTable::Bug::BrokenDiscardWithEarlyDepth);
  out.Write(R"(
  #define discard_fragment {}
  if (bpmem_alphaTest != 0u) {{
    bool comp0 = alphaCompare(prev.a, alphaRef.r, {});
    bool comp1 = alphaCompare(prev.a, alphaRef.g, {});
    switch ({}) {{
)",
            avoid_discard ? "{ real_ocol0 = initial_ocol0; return; }" : "discard",
            BitfieldExtractExpr(&AlphaTest::compare0, "bpmem_alphaTest"),
            BitfieldExtractExpr(&AlphaTest::compare1, "bpmem_alphaTest"),
            BitfieldExtractExpr(&AlphaTest::logic, "bpmem_alphaTest"));
  // Nothing is negated here: some drivers get that wrong.
  for (const AlphaTestOp op :
       {AlphaTestOp::And, AlphaTestOp::Or, AlphaTestOp::Xor, AlphaTestOp::Xnor})
  {
    // The passing branch is left empty so that the condition can stay as it is, with the discard
    // in the `else`.
    out.Write("    case {:s}:\n      if (comp0 {} comp1) break; else discard_fragment; break;\n",
              op, AlphaTestOperator(op));
  }
  out.Append("    }\n  }\n");
}

void WriteFog(ShaderCode& out)
{
  // `ze` is declared here because the range adjustment and the density both refer to it by that
  // name. The adjustment must come before the density, which is computed from the corrected
  // distance.
  out.Write(R"(
  uint fog_function = {};
  if (fog_function != {:s}) {{
  float ze = {} != 0u ? {} : {};
  if ({} != 0u) {{{}  }}
{}  switch (fog_function) {{
)",
            BitfieldExtractExpr(&FogParams::C::function, "bpmem_fogParam3"), FogType::Off,
            BitfieldExtractExpr(&FogParams::C::orthographic, "bpmem_fogParam3"),
            FogText::ORTHOGRAPHIC_DISTANCE, FogText::PERSPECTIVE_DISTANCE,
            BitfieldExtractExpr(&FogRange::Base::enabled, "bpmem_fogRangeBase"),
            FogText::RANGE_ADJUSTMENT, FogText::DENSITY);
  // A function without a case here leaves the density linear.
  for (const FogType function :
       {FogType::Exp, FogType::ExpSq, FogType::BackwardsExp, FogType::BackwardsExpSq})
  {
    out.Write("  case {:s}:\n{}  break;\n", function, FogText::Curve(function));
  }
  // Closes the switch, mixes and then closes the outer condition, so with fog off `prev` isn't
  // touched. A density of 0.5 weighs both colours with 128: 200 and 100 give 150.
  out.Write("  }}{}  }}\n", FogText::MIX);
}

void WriteEmulatedLogicOp(ShaderCode& out)
{
  out.Write("\n  if (logic_op_enable) {{\n{}  switch (logic_op_mode) {{\n", READ_FB_VALUE);
  for (u32 op = 0; op <= u32(LogicOp::Set); ++op)
    out.Write("  case {:s}: prev = {}; break;\n", LogicOp(op), LogicOpExpr(LogicOp(op)));
  // Inverting an integer sets its upper bits too: 5 becomes -6, and the mask turns that into 250.
  out.Append("  }\n  prev &= 0xff;\n  }\n");
}

void WriteApproximatedLogicOp(ShaderCode& out)
{
  out.Append("\n  if (logic_op_enable) {\n  switch (logic_op_mode) {\n");
  // For the other operations `prev` needs no change, so they have no case.
  for (const LogicOp op : {LogicOp::Clear, LogicOp::Invert, LogicOp::CopyInverted, LogicOp::Set})
    out.Write("  case {:s}:\n{}  break;\n", op, LogicOpApproximation(op));
  out.Append("  }\n  }\n");
}

template <auto last>
void WriteBlendFactor(ShaderCode& out, std::string_view uniform, std::string_view channels)
{
  // The type of `last` selects the overload, so one template serves the source and the destination
  // factors.
  const auto set = [&](decltype(last) factor) { return BlendFactorStatement(factor, channels); };
  WriteSwitch(out, uniform, Statements<last>(set), 4);
}

void WriteBlend(ShaderCode& out)
{
  // With a constant alpha in use, `ocol0` has the alpha to be stored, and the one that blends is
  // in `ocol1`. The factor statements read it through `src_color`.
  out.Append(R"(
  if (blend_enable) {
    float4 src_color = bpmem_dstalpha != 0u ? ocol1 : ocol0;
    float4 blend_src, blend_dst;
)");
  // Colour and alpha have factors of their own, so each half of `blend_src` and `blend_dst` gets
  // its own switch. Together the four fill both vectors before the equation reads them.
  WriteBlendFactor<SrcBlendFactor::InvDstAlpha>(out, "blend_src_factor", "rgb");
  WriteBlendFactor<SrcBlendFactor::InvDstAlpha>(out, "blend_src_factor_alpha", "a");
  WriteBlendFactor<DstBlendFactor::InvDstAlpha>(out, "blend_dst_factor", "rgb");
  WriteBlendFactor<DstBlendFactor::InvDstAlpha>(out, "blend_dst_factor_alpha", "a");
  WriteBlendEquation(out, "blend_subtract", "blend_subtract_alpha");
  // `ocol0` is a local variable here, so without blending it must still be copied to the real
  // output.
  out.Append("  } else {\n    real_ocol0 = ocol0;\n  }\n");
}
}  // namespace

ShaderCode GenPixelShader(APIType api, HostShaderFlags host, const Uid& uid)
{
  const bool bounding_box = host.bounding_box && host.has_bounding_box;
  const bool use_dual_source = host.has_dual_source_blend && !uid.no_dual_source_blend;
  const bool use_framebuffer_fetch = host.has_framebuffer_fetch;
  // Both ways supply an `ocol1`, one as an output and the other as a local variable, so they can't
  // be combined.
  ASSERT_MSG(Common::Log::LogType::Video, !(use_dual_source && use_framebuffer_fetch),
             "If you're using framebuffer fetch, you shouldn't need dual source blend!");

  ShaderCode out;
  out.Write("// {}\n", uid);
  // Comes first, because the expressions that extract bitfields further down call these helpers.
  WriteBitfieldExtractHelpers(out, host);
  WritePixelShaderUniforms(out, host, bounding_box);
  if (host.per_pixel_lighting)
    WriteUberCalculateLighting(out);
  WritePixelShaderOutputs(out, {.framebuffer_fetch = use_framebuffer_fetch,
                                .integer = uid.uint_output,
                                .dual_source = use_dual_source,
                                .depth = uid.per_pixel_depth});
  WritePixelShaderInputs(out, uid.texgen_count, host);
  WriteTevFunctions(out, api, host, uid.texgen_count);
  WriteAlphaCompareFunction(out);
  if (uid.early_depth && host.has_early_z)
    out.Append("FORCE_EARLY_Z;\n");

  WritePixelMainOpening(out, host, use_framebuffer_fetch);
  if (use_framebuffer_fetch)
    out.Append("  float4 ocol1;\n");
  WriteTevLoop(out, host, uid.texgen_count);
  WriteDepth(out, api, host, uid);
  WriteAlphaTest(out, host, uid);
  out.Append(DROP_ALPHA_OF_ONE);
  out.Write("  if (bpmem_dither) {{{}  }}\n", DITHER);
  WriteFog(out);
  // Framebuffer fetch can compute each operation exactly. Without it the host's own logic
  // operation serves, and failing that, the approximation prepares `prev` for blending.
  if (use_framebuffer_fetch)
    WriteEmulatedLogicOp(out);
  else if (!host.has_logic_op)
    WriteApproximatedLogicOp(out);

  // The two conditions are passed as shader text and are evaluated for each fragment. A constant
  // alpha replaces only the stored alpha, while `prev.a` remains for blending.
  WriteColor(out, uid.uint_output, use_dual_source || use_framebuffer_fetch, "bpmem_rgba6_format",
             fmt::format("bpmem_dstalpha != 0u ? int({}) : prev.a",
                         BitfieldExtractExpr(&ConstantAlpha::alpha, "bpmem_dstalpha")));
  // Stands after the alpha test, so that a discarded fragment doesn't enlarge the box.
  if (bounding_box)
    out.Append("  if (bpmem_bounding_box)\n    UpdateBoundingBox(rawpos.xy);\n");
  // Must be last, since it reads the `ocol0` and `ocol1` that WriteColor has set.
  if (use_framebuffer_fetch)
    WriteBlend(out);
  out.Append("}\n");
  return out;
}
}  // namespace UberShader
