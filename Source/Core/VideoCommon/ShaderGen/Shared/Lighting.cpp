/*
 * Writes the shader text that lights the colour channels, in two forms that share WriteAttenuation
 * and STRENGTH. With a UID the choices are made here, and only lights in use get code; the uber
 * form leaves the choices to the shader, which reads the registers from uniforms. In both, a part
 * starts from its ambient value, adds a rounded integer for each light, is clamped to 0 to 255 and
 * then scales the material. Colour and alpha go through this separately, as each has its own
 * register. WriteCustomLightingData writes no sum, only its inputs for a mod's code.
 */
#include "VideoCommon/ShaderGen/Shared/Lighting.h"

#include <string>

#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"

namespace
{
/// The colour or the alpha of a channel: what one lighting register governs.
struct ChannelPart
{
  // Colours come first and alphas follow: with two channels, the alpha of channel 1 has index 3.
  u32 Index() const { return alpha ? channel + MAX_COLOR_CHANNELS : channel; }
  std::string_view Swizzle() const { return alpha ? "a" : "rgb"; }
  std::string_view Name() const { return alpha ? "alpha" : "color"; }

  u32 channel;
  bool alpha;
};

bool HasLight(const lighting_channels_uid_data& uid, ChannelPart part, u32 light)
{
  // The shift binds tighter than the &, so a mask of 0b101 has lights 0 and 2. A part with
  // lighting off has no lights, whatever its mask says.
  return uid.IsLit(part.Index()) && (uid.LightMask(part.Index()) >> light & 1);
}

/// The expressions of four components that a part starts from.
struct Sources
{
  std::string vertex;
  std::string material;
  std::string ambient;
  std::string_view white;
};

void WriteStartValues(ShaderCode& out, const lighting_channels_uid_data& uid, ChannelPart part,
                      std::string_view material, std::string_view ambient, const Sources& sources)
{
  const u32 index = part.Index();
  const auto choose = [&](ColorSource source, std::string_view from_register)
  { return source == ColorSource::Vertex ? std::string_view(sources.vertex) : from_register; };
  out.Write("\t{0}.{1} = {2}.{1};\n", material, part.Swizzle(),
            choose(uid.MaterialSource(index), sources.material));
  // An unlit part starts from white and gets no lights, so its material comes through unchanged.
  out.Write("\t{0}.{1} = {2}.{1};\n", ambient, part.Swizzle(),
            uid.IsLit(index) ? choose(uid.AmbientSource(index), sources.ambient) : sources.white);
}

/// Leaves the direction to the light in `ldir`, and its strength in `attn`. The light's number, and
/// whether it has a diffuse function, are expressions of the shader.
void WriteAttenuation(ShaderCode& out, AttenuationFunc attenuation, std::string_view light,
                      std::string_view is_diffuse)
{
  // These texts assign to ldir, attn, cosAttn, distAttn, dist and dist2, and read pos and _normal;
  // the function around them has to declare them all.
  switch (attenuation)
  {
    case AttenuationFunc::None:
    case AttenuationFunc::Directional:
      out.Write(R"(
  ldir = normalize(clights[{}].pos.xyz - pos.xyz);
  attn = 1.0;
  if (length(ldir) == 0.0)
    ldir = _normal;
)",
                light);
      break;
    case AttenuationFunc::Point:
      // No distance enters here. Both polynomials take the same attn, the normal's dot product
      // with the light's dir, or 0 on a surface that faces away from the light. An attn of 0.5
      // weighs the three coefficients by 1, 0.5 and 0.25.
      out.Write(R"(
  ldir = normalize(clights[{0}].pos.xyz - pos.xyz);
  attn = (dot(_normal, ldir) >= 0.0) ? max(0.0, dot(_normal, clights[{0}].dir.xyz)) : 0.0;
  cosAttn = clights[{0}].cosatt.xyz;
  distAttn = {1} ? normalize(clights[{0}].distatt.xyz) : clights[{0}].distatt.xyz;
  attn = max(0.0f, dot(cosAttn, float3(1.0, attn, attn*attn))) /
         dot(distAttn, float3(1.0, attn, attn*attn));
)",
                light, is_diffuse);
      break;
    case AttenuationFunc::Spot:
      // The angle shapes the numerator and the distance the denominator: with a distatt of (1, 0,
      // 1), a light at distance 2 is divided by 1 + 0 + 4 = 5.
      out.Write(R"(
  ldir = clights[{0}].pos.xyz - pos.xyz;
  dist2 = dot(ldir, ldir);
  dist = sqrt(dist2);
  ldir = ldir / dist;
  attn = max(0.0, dot(ldir, clights[{0}].dir.xyz));
  attn = max(0.0, clights[{0}].cosatt.x + clights[{0}].cosatt.y*attn + clights[{0}].cosatt.z*attn*attn) /
         dot(clights[{0}].distatt.xyz, float3(1.0,dist,dist2));
)",
                light);
      break;
  }
}

/// By `DiffuseFunc`.
constexpr std::string_view STRENGTH[] = {"attn", "attn * dot(ldir, _normal)",
                                         "attn * max(0.0, dot(ldir, _normal))"};

/// Adds one light to `lacc`.
void GenerateLightShader(ShaderCode& out, const lighting_channels_uid_data& uid, u32 light,
                         ChannelPart part)
{
  const DiffuseFunc diffuse = uid.Diffuse(part.Index());
  WriteAttenuation(out, uid.Attenuation(part.Index()), std::to_string(light),
                   diffuse == DiffuseFunc::None ? "false" : "true");
  // STRENGTH has no entry past Clamp, so this must return before the lookup. The light then adds
  // nothing, just as the default case of CalculateLighting returns zeros.
  if (diffuse > DiffuseFunc::Clamp)
  {
    AlertInvalidUid("false", "GenerateLightShader");
    return;
  }
  // Each light is rounded before it is added. Without the max, a strength can be negative and take
  // light away: -0.5 with a colour of 200 adds -100. The clamp therefore has to wait until all
  // lights are in.
  out.Write("  lacc.{0} += int{1}(round({2} * float{1}(clights[{3}].color.{0})));\n",
            part.Swizzle(), part.alpha ? "" : "3", STRENGTH[u32(diffuse)], light);
}

void WriteCustomLightData(ShaderCode& out, const lighting_channels_uid_data& uid, u32 light,
                          ChannelPart part, u32 slot)
{
  out.Write(
      "\tfrag_input.lights_chan{0}_{1}[{2}] = PelorinLightData(clights[{3}].pos.xyz, "
      "clights[{3}].dir.xyz,\n\t\tfloat3(clights[{3}].color.{4}) / 255.0, {5:s}, "
      "clights[{3}].cosatt, clights[{3}].distatt);\n",
      part.channel, part.Name(), slot, light, part.Swizzle(), uid.Attenuation(part.Index()));
}

/// The lights in use come first, in their order; the other slots are zero.
void WriteCustomLights(ShaderCode& out, const lighting_channels_uid_data& uid, ChannelPart part)
{
  // The count is also the next free slot: lights 0 and 2 go to slots 0 and 1, and the count ends
  // at 2.
  u32 count = 0;
  for (u32 light = 0; light < NUM_LIGHTS; ++light)
  {
    if (HasLight(uid, part, light))
      WriteCustomLightData(out, uid, light, part, count++);
  }
  for (u32 slot = count; slot < NUM_LIGHTS; ++slot)
    out.Write("\tfrag_input.lights_chan{}_{}[{}] = no_light;\n", part.channel, part.Name(), slot);
  out.Write("\tfrag_input.light_chan{}_{}_count = {}u;\n", part.channel, part.Name(), count);
}

/// Adds the lights that the register in the variable `reg` names to one part of `lacc`.
void WriteUberLights(ShaderCode& out, const UberLightingOperands& operands, std::string_view reg,
                     std::string_view swizzle)
{
  // The text declares variables, so each use needs a scope of its own; the loop gives it the body
  // of an if. The second mask field supplies bits 4 to 7, so light 5 is bit 1 of that field.
  out.Write(R"(
    uint light_mask = {0} | ({1} << 4u);
    uint attnfunc = {2};
    uint diffusefunc = {3};
    for (uint light_index = 0u; light_index < 8u; light_index++) {{
      if ((light_mask & (1u << light_index)) != 0u)
        lacc.{4} += CalculateLighting(light_index, attnfunc, diffusefunc, {5}, {6}).{4};
    }}
)",
            BitfieldExtractExpr(&LitChannel::lights_0_to_3, reg),
            BitfieldExtractExpr(&LitChannel::lights_4_to_7, reg),
            BitfieldExtractExpr(&LitChannel::attenuation_func, reg),
            BitfieldExtractExpr(&LitChannel::diffuse_func, reg), swizzle, operands.pos,
            operands.normal);
}
}  // namespace

void WriteChannelLightingFunctions(ShaderCode& out, const lighting_channels_uid_data& uid)
{
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    out.Write(R"(
vec4 pelorin_calculate_lighting_chn{}(vec4 base_color, vec3 pos, vec3 _normal)
{{
  int4 mat, lacc;
  vec3 ldir, cosAttn, distAttn;
  float dist, dist2, attn;
)",
              channel);
    // The sum is made in integers, so the vertex colour, which comes in as 0 to 1, is brought to
    // the registers' scale of 255.
    const Sources sources{.vertex = "int4(round(base_color * 255.0))",
                          .material = fmt::format("cmtrl[{}]", channel + 2),
                          .ambient = fmt::format("cmtrl[{}]", channel),
                          .white = "int4(255, 255, 255, 255)"};
    for (const ChannelPart part : {ChannelPart{channel, false}, ChannelPart{channel, true}})
    {
      // The ambient value goes straight into lacc, which has no other initial value, so this must
      // precede the lights that add to it.
      WriteStartValues(out, uid, part, "mat", "lacc", sources);
      for (u32 light = 0; light < NUM_LIGHTS; ++light)
      {
        if (HasLight(uid, part, light))
          GenerateLightShader(out, uid, light, part);
      }
    }
    // Stretching 255 to 256 lets full light give back the material exactly.
    out.Append(R"(
  lacc = clamp(lacc, 0, 255);
  return vec4((mat * (lacc + (lacc >> 7))) >> 8) / 255.0;
}

)");
  }
}

void WriteCustomLightingData(ShaderCode& out, const lighting_channels_uid_data& uid)
{
  // Declared once for all parts, ahead of the assignments that fill unused slots from it.
  out.Append(
      "\tPelorinLightData no_light = "
      "PelorinLightData(float3(0), float3(0), float3(0), 0u, float4(0), float4(0));\n");
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    // The scale here is 0 to 1, so the registers are divided by 255. The vertex colour is read
    // from frag_input, which must hold it before this text runs.
    const Sources sources{.vertex = fmt::format("frag_input.color_{}", channel),
                          .material = fmt::format("(float4(cmtrl[{}]) / 255.0)", channel + 2),
                          .ambient = fmt::format("(float4(cmtrl[{}]) / 255.0)", channel),
                          .white = "float4(1, 1, 1, 1)"};
    for (const ChannelPart part : {ChannelPart{channel, false}, ChannelPart{channel, true}})
    {
      WriteStartValues(out, uid, part, fmt::format("frag_input.base_material[{}]", channel),
                       fmt::format("frag_input.ambient_lighting[{}]", channel), sources);
      WriteCustomLights(out, uid, part);
    }
  }
}

void WriteUberCalculateLighting(ShaderCode& out)
{
  out.Append(R"(
int4 CalculateLighting(uint index, uint attnfunc, uint diffusefunc, float3 pos, float3 _normal) {
  float3 ldir, cosAttn, distAttn;
  float dist, dist2, attn;

  switch (attnfunc) {
  default:
)");
  // The function is known only when the shader runs, so this is an expression where
  // GenerateLightShader passes a literal.
  const std::string is_diffuse = fmt::format("diffusefunc != {:s}", DiffuseFunc::None);
  // This becomes the body of the default case, which also takes None and values without a case.
  WriteAttenuation(out, AttenuationFunc::Directional, "index", is_diffuse);
  for (const AttenuationFunc attenuation : {AttenuationFunc::Point, AttenuationFunc::Spot})
  {
    // Each round ends the case before it; the last one simply runs into the end of the switch.
    out.Write("  break;\n  case {:s}:", attenuation);
    WriteAttenuation(out, attenuation, "index", is_diffuse);
  }
  out.Append("  }\n\n  switch (diffusefunc) {\n");
  for (const DiffuseFunc diffuse : {DiffuseFunc::None, DiffuseFunc::Sign, DiffuseFunc::Clamp})
  {
    out.Write("  case {:s}:\n    return int4(round({} * float4(clights[index].color)));\n", diffuse,
              STRENGTH[u32(diffuse)]);
  }
  out.Append("  default:\n    return int4(0, 0, 0, 0);\n  }\n}\n\n");
}

void WriteUberLightingLoop(ShaderCode& out, const UberLightingOperands& operands)
{
  // The light starts at 255, so a part whose lighting is off keeps its material. The colour
  // register governs xyz and the alpha register w, for the material as well as the light.
  out.Write(R"(
// Lighting
for (uint chan = 0u; chan < {0}u; chan++) {{
  uint colorreg = xfmem_color(chan);
  uint alphareg = xfmem_alpha(chan);
  int4 from_vertex = int4(round(((chan == 0u) ? {1} : {2}) * 255.0));
  int4 mat = cmtrl[chan + 2u];
  int4 lacc = int4(255, 255, 255, 255);

  if ({3} != 0u)
    mat.xyz = from_vertex.xyz;
  if ({4} != 0u)
    mat.w = from_vertex.w;

  if ({5} != 0u) {{
    lacc.xyz = {6} != 0u ? from_vertex.xyz : cmtrl[chan].xyz;)",
            MAX_COLOR_CHANNELS, operands.in_color_0, operands.in_color_1,
            BitfieldExtractExpr(&LitChannel::material_source, "colorreg"),
            BitfieldExtractExpr(&LitChannel::material_source, "alphareg"),
            BitfieldExtractExpr(&LitChannel::lighting_enabled, "colorreg"),
            BitfieldExtractExpr(&LitChannel::ambient_source, "colorreg"));
  WriteUberLights(out, operands, "colorreg", "xyz");

  // Ambient alpha from the vertex falls back in steps: the channel's own colour if the vertex has
  // it, else colour 0, else the 255 that lacc started with.
  out.Write(R"(  }}

  if ({0} != 0u) {{
    if ({1} == 0u)
      lacc.w = cmtrl[chan].w;
    else if ((components & ({2}u << chan)) != 0u) // VB_HAS_COL0
      lacc.w = from_vertex.w;
    else if ((components & {2}u) != 0u)
      lacc.w = int(round({3}.w * 255.0));)",
            BitfieldExtractExpr(&LitChannel::lighting_enabled, "alphareg"),
            BitfieldExtractExpr(&LitChannel::ambient_source, "alphareg"), VB_HAS_COL0,
            operands.in_color_0);
  WriteUberLights(out, operands, "alphareg", "w");

  // Adding lacc >> 7 raises values from 128 up by one: a light of 128 counts as 129, and a
  // material of 200 becomes 25800 >> 8 = 100. The clamp comes first, or a sum above 255 would make
  // the result brighter than the material.
  out.Write(R"(  }}

  lacc = clamp(lacc, 0, 255);
  float4 lit_color = float4((mat * (lacc + (lacc >> 7))) >> 8) / 255.0;
  switch (chan) {{
  case 0u: {} = lit_color; break;
  case 1u: {} = lit_color; break;
  }}
}}

)",
            operands.out_color_0, operands.out_color_1);
}
