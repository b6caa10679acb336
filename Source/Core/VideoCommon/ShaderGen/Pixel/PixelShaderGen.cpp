/*
 * Writes the text of a pixel shader for one UID: declarations first, then the fragment functions,
 * then main. In the shader, main fills PelorinFragmentInput, process_fragment turns it into a
 * colour and the last texture value, and main takes these through alpha test, depth, fog, logic op
 * and blending. The pieces share shader variables such as prev, zCoord and ocol0, so each must be
 * written after the one that sets what it reads.
 */
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"

#include "Common/Log.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderParts.h"
#include "VideoCommon/ShaderGen/Pixel/TevStageWriter.h"
#include "VideoCommon/ShaderGen/Shared/CustomShaderHooks.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"
#include "VideoCommon/ShaderGen/Shared/Lighting.h"
#include "VideoCommon/ShaderGen/Shared/UniformBlocks.h"
#include "VideoCommon/ShaderGen/Shared/Varyings.h"

namespace
{
using Uid = pixel_shader_uid_data;

// Each of these needs the old colour: blending and logic ops as an operand, the early mode to put
// it back when the alpha test fails. When this is true, real_ocol0 is the output and ocol0 a plain
// variable, so main must end by setting real_ocol0.
bool FetchesFramebuffer(const Uid& uid)
{
  return uid.shader_blend || uid.logic_op_emulated ||
         uid.depth_test_mode == DepthTestMode::EarlyWithFramebufferFetch;
}

/// As an output for the host's blending, or as a variable for the shader's own.
bool HasSecondColor(const Uid& uid)
{
  return !uid.no_dual_source_blend || uid.shader_blend;
}

// As text, because the writers paste it into the shader.
std::string_view Literal(bool value)
{
  return value ? "true" : "false";
}

void WriteCustomShaderStructs(ShaderCode& out)
{
  out.Write(R"(
const uint CUSTOM_SHADER_LIGHTING_ATTENUATION_TYPE_NONE = {}u;
const uint CUSTOM_SHADER_LIGHTING_ATTENUATION_TYPE_POINT = {}u;
const uint CUSTOM_SHADER_LIGHTING_ATTENUATION_TYPE_DIR = {}u;
const uint CUSTOM_SHADER_LIGHTING_ATTENUATION_TYPE_SPOT = {}u;
)",
            u32(AttenuationFunc::None), u32(AttenuationFunc::Point),
            u32(AttenuationFunc::Directional), u32(AttenuationFunc::Spot));
  // Append takes the text as it is, while Write would read these braces as format fields.
  out.Append(R"(
struct PelorinLightData
{
  float3 position;
  float3 direction;
  float3 color;
  uint attenuation_type;
  float4 cosatt;
  float4 distatt;
};

struct PelorinFragmentInput
{
  vec4 color_0;
  vec4 color_1;
  int layer;
  vec3 normal;
  vec3 position;
  vec3 tex0, tex1, tex2, tex3, tex4, tex5, tex6, tex7;

  PelorinLightData[8] lights_chan0_color;
  PelorinLightData[8] lights_chan0_alpha;
  PelorinLightData[8] lights_chan1_color;
  PelorinLightData[8] lights_chan1_alpha;
  float4[2] ambient_lighting;
  float4[2] base_material;
  uint light_chan0_color_count;
  uint light_chan0_alpha_count;
  uint light_chan1_color_count;
  uint light_chan1_alpha_count;
};

struct PelorinFragmentOutput
{
  ivec4 main;
  ivec4 last_texture;
};
)");
}

void WriteEmulatedFragmentBody(ShaderCode& out, HostShaderFlags host, const Uid& uid)
{
  out.Append("\tint layer = frag_input.layer;\n");
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    // Without per-pixel lighting the interpolated colours are used as they come. With it, a lit
    // channel goes through its lighting function, and a channel past lit_channel_count is zero.
    if (!host.per_pixel_lighting)
    {
      out.Write("\tvec4 col{0} = frag_input.color_{0};\n", channel);
    }
    else if (channel < uid.lit_channel_count)
    {
      out.Write(
          "\tvec4 col{0} = pelorin_calculate_lighting_chn{0}(frag_input.color_{0}, "
          "frag_input.position, frag_input.normal);\n",
          channel);
    }
    else
    {
      out.Write("\tvec4 col{} = vec4(0.0, 0.0, 0.0, 0.0);\n", channel);
    }
  }
  WriteTevStages(out, uid);
  out.Append("\tfrag_output.last_texture = rawtextemp;\n\tfrag_output.main = prev;\n");
}

void WriteFragmentInput(ShaderCode& out, HostShaderFlags host, const Uid& uid)
{
  // Normal and WorldPos are named only with per-pixel lighting; otherwise a mod reads zeros.
  // Normal is normalised because interpolation between vertices changes its length.
  out.Write(R"(
  PelorinFragmentInput frag_input;
  frag_input.color_0 = colors_0;
  frag_input.color_1 = colors_1;
  frag_input.layer = layer;
  frag_input.normal = {};
  frag_input.position = {};
)",
            host.per_pixel_lighting ? "normalize(Normal)" : "vec3(0, 0, 0)",
            host.per_pixel_lighting ? "WorldPos" : "vec3(0, 0, 0)");
  for (u32 i = 0; i < uid.texgen_count; ++i)
    out.Write("\tfrag_input.tex{0} = tex{0};\n", i);
  // Gives each remaining member a value, as reading an unset one would be undefined: with 2
  // texgens, tex2 and up are zero.
  for (u32 i = uid.texgen_count; i < MAX_TEXGENS; ++i)
    out.Write("\tfrag_input.tex{0} = vec3(0, 0, 0);\n", i);
}

// A known failure is written out only in the late mode. In the early ones a fragment that passes
// the depth test must still store its depth, which a discard could prevent.
bool NeedsAlphaTest(const Uid& uid)
{
  return uid.alpha_precheck == AlphaTestResult::Undetermined ||
         (uid.alpha_precheck == AlphaTestResult::Fail &&
          uid.depth_test_mode == DepthTestMode::Late);
}

void WriteAlphaTest(ShaderCode& out, APIType api, HostShaderFlags host, const Uid& uid)
{
  // A greater and a less joined by "and" give ((prev.a > alphaRef.r) && (prev.a < alphaRef.g)).
  const std::string passes =
      fmt::format("({} {} {})", ComparisonExpr(uid.alpha_compare0, "prev.a", "alphaRef.r"),
                  AlphaTestOperator(uid.alpha_logic),
                  ComparisonExpr(uid.alpha_compare1, "prev.a", "alphaRef.g"));
  // Both forms mean the same; the first does without the negation that some drivers get wrong.
  if (DriverBugTable::HasBug(DriverBugTable::Bug::BrokenNegatedBoolean))
    out.Write("  if ({} == false) {{\n", passes);
  else
    out.Write("  if (!{}) {{\n", passes);

  const std::string_view zero =
      uid.integer_output ? "uint4(0, 0, 0, 0)" : "float4(0.0, 0.0, 0.0, 0.0)";
  out.Write("    ocol0 = {};\n", zero);
  if (HasSecondColor(uid))
    out.Write("    ocol1 = {};\n", zero);
  // The far end of the depth range in the host's direction: WriteDepthOutput, too, maps 16777216
  // to 1.0 with a reversed range and to 0.0 without.
  if (uid.per_pixel_depth)
    out.Write("    depth = {};\n", host.has_depth_range_reverse ? "1.0" : "0.0");

  // A host that can't be made to test early would drop the depth write with a discarded fragment.
  if (uid.depth_test_mode == DepthTestMode::EarlyWithFramebufferFetch)
    out.Append("    real_ocol0 = initial_ocol0;\n    return;\n");
  else if (uid.depth_test_mode != DepthTestMode::EarlyWithoutDiscard)
    out.Append(api == APIType::D3D ? "    discard;\n    return;\n" : "    discard;\n");
  out.Append("  }\n");
}

/// An early test sees the depth before a depth texture changes it, a late one after.
void WriteDepth(ShaderCode& out, APIType api, HostShaderFlags host, const Uid& uid)
{
  const DepthTestMode mode = uid.depth_test_mode;
  const bool early = mode == DepthTestMode::Early || mode == DepthTestMode::EarlyWithoutDiscard ||
                     mode == DepthTestMode::EarlyWithFramebufferFetch;

  out.Append("  int zCoord;\n");
  if (uid.zfreeze)
    WriteFrozenDepth(out, api);
  else
    out.Write("  zCoord = {};\n", RasterizedDepth(host));
  out.Append(CLAMP_DEPTH);

  if (uid.per_pixel_depth && early)
    WriteDepthOutput(out, host, "zCoord");
  // Fog needs the changed depth even when no depth is written, so either is reason enough. The
  // mask keeps 24 bits: a sum of 0x1000001 wraps to 1.
  if (uid.ztex_mode != DepthTexOp::Disabled &&
      (uid.per_pixel_depth || uid.fog_function != FogType::Off))
  {
    out.Write("  zCoord = idot(czbias[0].xyzw, frag_output.last_texture.xyzw) + czbias[1].w {};\n",
              uid.ztex_mode == DepthTexOp::Add ? "+ zCoord" : "");
    out.Append("  zCoord = zCoord & 0xFFFFFF;\n");
  }
  if (uid.per_pixel_depth && mode == DepthTestMode::Late)
    WriteDepthOutput(out, host, "zCoord");
}

void WriteFog(ShaderCode& out, const Uid& uid)
{
  const FogType function = uid.fog_function;
  if (function == FogType::Off)
    return;
  // Linear has no curve text either, so an empty one means an unknown type only for the others.
  // Such a type still gets fog, with its density unbent as for Linear.
  if (function != FogType::Linear && FogText::Curve(function).empty())
    LogWarning(Common::Log::LogType::Video, "Unknown Fog Type! {}", function);

  out.Write("  float ze = {};\n",
            uid.fog_orthographic ? FogText::ORTHOGRAPHIC_DISTANCE : FogText::PERSPECTIVE_DISTANCE);
  if (uid.fog_range_enabled)
    out.Append(FogText::RANGE_ADJUSTMENT);
  out.Append(FogText::DENSITY);
  out.Append(FogText::Curve(function));
  out.Append(FogText::MIX);
}

void WriteLogicOp(ShaderCode& out, const Uid& uid)
{
  // The inverting ops set bits above the low eight, hence the mask: ~5 is -6, and -6 & 0xff is
  // 250.
  if (uid.logic_op_emulated)
    out.Write("{}  prev = ({}) & 0xff;\n", READ_FB_VALUE, LogicOpExpr(uid.logic_op_mode));
  else if (uid.logic_op_approximated)
    out.Append(LogicOpApproximation(uid.logic_op_mode));
}

void WriteBlend(ShaderCode& out, const Uid& uid)
{
  // With a constant alpha, ocol0.a holds the value to store, so the alpha for the factors comes
  // from ocol1, which keeps the one the shader computed. The factor statements read src_color and
  // must follow it.
  out.Write(R"(  float4 src_color = {};
  float4 blend_src, blend_dst;
  {}
  {}
  {}
  {}
)",
            uid.constant_dst_alpha ? "ocol1" : "ocol0",
            BlendFactorStatement(uid.blend_src_color, "rgb"),
            BlendFactorStatement(uid.blend_src_alpha, "a"),
            BlendFactorStatement(uid.blend_dst_color, "rgb"),
            BlendFactorStatement(uid.blend_dst_alpha, "a"));
  WriteBlendEquation(out, Literal(uid.blend_subtract_color), Literal(uid.blend_subtract_alpha));
}

void WriteDeclarations(ShaderCode& out, HostShaderFlags host, const Uid& uid,
                       const CustomShaderTexts& custom)
{
  WriteBitfieldExtractHelpers(out, host);
  WritePixelShaderUniforms(out, host, uid.bounding_box, !custom.code.empty());
  out.Append(
      "\n#define sampleTextureWrapper(texmap, uv, layer) "
      "sampleTexture(texmap, samp[texmap], uv, layer)\n");
  if (uid.depth_test_mode == DepthTestMode::ForcedEarly)
    out.Append("FORCE_EARLY_Z;\n");
  WritePixelShaderOutputs(out, {.framebuffer_fetch = FetchesFramebuffer(uid),
                                .integer = uid.integer_output,
                                .dual_source = !uid.no_dual_source_blend,
                                .depth = uid.per_pixel_depth});
  WritePixelShaderInputs(out, uid.texgen_count, host);
  WriteCustomUniformBlock(out, custom.uniform_members);
  if (host.per_pixel_lighting)
    WriteChannelLightingFunctions(out, uid.lighting_channels);
  // Needed without a mod too, since main passes its data through these structs.
  WriteCustomShaderStructs(out);
}

void WriteMain(ShaderCode& out, APIType api, HostShaderFlags host, const Uid& uid, bool customised)
{
  WritePixelMainOpening(out, host, FetchesFramebuffer(uid));
  if (uid.shader_blend)
    out.Append("  float4 ocol1;\n");
  WriteFragmentInput(out, host, uid);
  if (customised)
    WriteCustomLightingData(out, uid.lighting_channels);
  // The mask wraps a result outside a byte and doesn't clamp it: 256 becomes 0, and -1 becomes
  // 255.
  out.Append(R"(
  PelorinFragmentOutput frag_output;
  process_fragment(frag_input, frag_output);
  ivec4 prev = frag_output.main & 255;
)");

  if (NeedsAlphaTest(uid))
    WriteAlphaTest(out, api, host, uid);
  // Follows the alpha test, so that the test compares the alpha as process_fragment gave it.
  out.Append(DROP_ALPHA_OF_ONE);
  WriteDepth(out, api, host, uid);
  if (uid.dither)
    out.Append(DITHER);
  WriteFog(out, uid);
  WriteLogicOp(out, uid);

  WriteColor(out, uid.integer_output, HasSecondColor(uid), Literal(uid.rgba6_format),
             uid.constant_dst_alpha ? "alphaRef.a" : "prev.a");
  if (uid.shader_blend)
    WriteBlend(out, uid);
  else if (FetchesFramebuffer(uid))
    out.Append("  real_ocol0 = ocol0;\n");
  // A fragment that was discarded or has returned in the alpha test doesn't get here, and so
  // doesn't widen the box.
  if (uid.bounding_box)
    out.Append("  UpdateBoundingBox(rawpos.xy);\n");
  out.Append("}\n");
}
}  // namespace

ShaderCode GeneratePixelShaderCode(APIType api, HostShaderFlags host, const Uid& uid,
                                   const CustomShaderTexts& custom)
{
  ShaderCode out;
  out.Append("// Pixel Shader for TEV stages\n");
  // The UID holds the index of the last stage, so 0 is printed as 1.
  out.Write("// {} TEV stages, {} texgens, {} IND stages\n", uid.last_tev_stage + 1,
            u32(uid.texgen_count), u32(uid.indirect_stage_count));
  // GLSL wants functions declared before their use: the fragment code calls the lighting
  // functions, and main calls process_fragment.
  WriteDeclarations(out, host, uid, custom);
  FRAGMENT_HOOK.Write(out, custom.code, [&] { WriteEmulatedFragmentBody(out, host, uid); });
  WriteMain(out, api, host, uid, !custom.code.empty());
  return out;
}
