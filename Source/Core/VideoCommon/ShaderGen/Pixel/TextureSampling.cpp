/*
 * Writes the shader function that samples a texture, in one of two bodies with the same signature
 * and integer results of 0 to 255. One asks the host's sampler; the other fetches single texels
 * and does the wrapping, the choice of level and the filtering itself. The manual text is put
 * together from the bottom up, since a shader function must be defined before its caller, and the
 * later pieces of the body use the local variables of the earlier ones. The fixed-point
 * coordinates that the function takes are declared by separate text, which the callers place in
 * their own code.
 */
#include "VideoCommon/ShaderGen/Pixel/TextureSampling.h"

#include "Common/Log.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"

namespace
{
constexpr std::string_view SIGNATURE =
    "\nint4 sampleTexture(uint texmap, in sampler2DArray tex, int2 uv, int layer) {\n";

void WriteHostSampling(ShaderCode& out, HostShaderFlags host)
{
  out.Append(SIGNATURE);
  // Dividing by the guest's size times 128 normalises the coordinate: 4096 in a texture of 64
  // texels gives 0.5. A host texture of another size is therefore sampled at the same place.
  out.Append(R"(  float size_s = float(texdim[texmap].x * 128);
  float size_t = float(texdim[texmap].y * 128);
  float3 coords = float3(float(uv.x) / size_s, float(uv.y) / size_t, layer);
)");
  // Here the host's sampler applies the bias, and passing it again would count it twice.
  if (host.has_sampler_lod_bias)
  {
    out.Append("  return iround(255.0 * texture(tex, coords));\n}\n");
    return;
  }
  // The stored bias is in 1/256 of a level, so 128 is half a level. Write formats its text, hence
  // the doubled brace, where Append takes a single one.
  out.Write(R"(  uint texmode0 = samp_texmode0(texmap);
  float lod_bias = float({}) / 256.0f;
  return iround(255.0 * texture(tex, coords, lod_bias));
}}
)",
            BitfieldExtractExpr(&SamplerState::lod_bias, "texmode0"));
}

/// The hardware repeats and mirrors with masks, which serves powers of two only. A replacement may
/// have any size.
void WriteWrapCoord(ShaderCode& out, bool any_size)
{
  if (any_size)
  {
    // The remainder of a negative number isn't dependable in shading languages, so it is taken of
    // the complement, which isn't negative: -1 with divisor 5 gives 4 - 0 = 4, and -6 gives 4
    // again.
    out.Append(R"(
int SafeModulo(int dividend, int divisor) {
  return dividend >= 0 ? dividend % divisor : (divisor - 1) - (~dividend % divisor);
}
)");
  }
  // Mirroring complements the coordinate in every second repetition. With size 4, coordinate 5 has
  // the bit of 4 set, becomes -6, and the mask leaves 2, so the texels run 0 1 2 3 3 2 1 0.
  out.Write(R"(
uint WrapCoord(int coord, uint wrap, int size) {{
  switch (wrap) {{
  case {0:s}:
    return uint({3});
  case {1:s}:
    if ({4})
      coord = ~coord;
    return uint({3});
  case {2:s}:
  default:
    return uint(clamp(coord, 0, size - 1));
  }}
}}
)",
            WrapMode::Repeat, WrapMode::Mirror, WrapMode::Clamp,
            any_size ? "SafeModulo(coord, size)" : "coord & (size - 1)",
            any_size ? "SafeModulo(coord, 2 * size) >= size" : "(coord & size) != 0");
}

// The four weights add up to 128 * 128, which the shift by 14 takes out again. Linear filtering
// looks half a texel, or 64 units, to either side: at 64, the centre of texel 0, the neighbours
// are 0 and 1 and the fraction is 0, so texel 0 counts alone. The size stays at least 1, as the
// wrapping needs.
constexpr std::string_view LEVEL_READERS = R"(
int4 readTexture(in sampler2DArray tex, uint u, uint v, int layer, int lod) {
  return iround(texelFetch(tex, int3(u, v, layer), lod) * 255.0);
}

int4 readTextureLinear(in sampler2DArray tex, uint2 uv1, uint2 uv2, int layer, int lod, int2 frac_uv) {
  int4 result = readTexture(tex, uv1.x, uv1.y, layer, lod) * (128 - frac_uv.x) * (128 - frac_uv.y) +
                readTexture(tex, uv2.x, uv1.y, layer, lod) * frac_uv.x * (128 - frac_uv.y) +
                readTexture(tex, uv1.x, uv2.y, layer, lod) * (128 - frac_uv.x) * frac_uv.y +
                readTexture(tex, uv2.x, uv2.y, layer, lod) * frac_uv.x * frac_uv.y;
  return result >> 14;
}

uint2 WrapTexel(int2 texel, uint2 wrap, int2 size) {
  return uint2(WrapCoord(texel.x, wrap.x, size.x), WrapCoord(texel.y, wrap.y, size.y));
}

// uv and size are those of level 0.
int4 readLevel(in sampler2DArray tex, int2 uv, int layer, int lod, int2 size, uint2 wrap, bool is_linear) {
  uv = uv >> lod;
  size = max(size >> lod, 1);
  if (is_linear) {
    return readTextureLinear(tex, WrapTexel((uv - 64) >> 7, wrap, size),
                             WrapTexel((uv + 64) >> 7, wrap, size), layer, lod, (uv - 64) & 0x7f);
  }
  uint2 texel = WrapTexel(uv >> 7, wrap, size);
  return readTexture(tex, texel.x, texel.y, layer, lod);
}
)";

void WriteSamplerWords(ShaderCode& out)
{
  // These names are read by the text that follows. The bias is in 1/256 of a level, while the two
  // limits are in sixteenths.
  out.Write(R"(  uint texmode0 = samp_texmode0(texmap);
  uint texmode1 = samp_texmode1(texmap);
  uint2 wrap = uint2({}, {});
  bool mag_linear = {} != 0u;
  bool mipmap_linear = {} != 0u;
  bool min_linear = {} != 0u;
  bool diag_lod = {} != 0u;
  int lod_bias = {};
  int min_lod = int({});
  int max_lod = int({});
  int2 size = texdim[texmap].xy;
)",
            BitfieldExtractExpr(&SamplerState::wrap_u, "texmode0"),
            BitfieldExtractExpr(&SamplerState::wrap_v, "texmode0"),
            BitfieldExtractExpr(&SamplerState::mag_linear, "texmode0"),
            BitfieldExtractExpr(&SamplerState::mip_linear, "texmode0"),
            BitfieldExtractExpr(&SamplerState::min_linear, "texmode0"),
            BitfieldExtractExpr(&SamplerState::diag_lod, "texmode0"),
            BitfieldExtractExpr(&SamplerState::lod_bias, "texmode0"),
            BitfieldExtractExpr(&SamplerState::min_lod, "texmode1"),
            BitfieldExtractExpr(&SamplerState::max_lod, "texmode1"));
}

/// For replacements and scaled copies, which are larger than the guest believes.
void WriteRealSize(ShaderCode& out)
{
  if (g_backend_info.supports_texture_query_levels)
  {
    out.Append("  int number_of_levels = textureQueryLevels(tex);\n");
  }
  else
  {
    // The limit becomes 4080 sixteenths, so a lower `max_lod` of the sampler stands even if the
    // texture has fewer levels.
    out.Append("  int number_of_levels = 256;  // textureQueryLevels is not supported\n");
    LogError(Common::Log::LogType::Video,
             "textureQueryLevels is not supported!  Odd graphical results may occur if custom "
             "textures are in use!");
  }
  // The whole product of a far coordinate and a large size has more than 32 bits.
  out.Append(R"(  max_lod = min(max_lod, (number_of_levels - 1) << 4);
  int2 native_size = max(size, 1);
  int3 real_size = textureSize(tex, 0);
  size = real_size.xy;
  int2 quotient = uv / native_size;
  uv = quotient * size + (uv - quotient * native_size) * size / native_size;
  layer = clamp(layer, 0, real_size.z - 1);
)");
}

void WriteManualSampling(ShaderCode& out, HostShaderFlags host)
{
  WriteWrapCoord(out, host.manual_sampling_custom_sizes);
  out.Append(LEVEL_READERS);
  out.Append(SIGNATURE);
  WriteSamplerWords(out);
  // Rewrites `uv`, `size`, `layer` and `max_lod`, so it must come after their declaration and
  // before the derivatives, which then measure real texels. For a texture of 64 that is really 256
  // wide, 130 splits into 2 * 64 + 2 and becomes 2 * 256 + 8 = 520.
  if (host.manual_sampling_custom_sizes)
    WriteRealSize(out);

  // The hardware takes one level of detail for each 2 x 2 pixels, in sixteenths.
  out.Write(R"(
  float2 uv_delta_x = abs(dFdx{0}(float2(uv)));
  float2 uv_delta_y = abs(dFdy{0}(float2(uv)));
)",
            g_backend_info.supports_coarse_derivatives ? "Coarse" : "");
  // A step of 3 texels gives floor(1.58 * 16) = 25, or level 1 and 9 sixteenths. With linear
  // mipmapping the levels 1 and 2 mix as 7 to 9; without it, 9 rounds up to level 2. A step of
  // zero has no logarithm and takes the lower limit. The choice between the filters looks at the
  // level before it is clamped.
  out.Append(
      R"(  float2 uv_delta = diag_lod ? uv_delta_x + uv_delta_y : max(uv_delta_x, uv_delta_y);
  float max_delta = max(uv_delta.x, uv_delta.y) / 128.0;
  int lod = max_delta == 0.0 ? min_lod : int(floor(log2(max_delta) * 16.0)) + (lod_bias >> 4);

  bool is_linear = lod > 0 ? min_linear : mag_linear;
  lod = min(max(lod, min_lod), max_lod);
  int base_lod = lod >> 4;
  int frac_lod = lod & 15;
  if (!mipmap_linear && frac_lod >= 8)
    base_lod++;

  int4 result = readLevel(tex, uv, layer, base_lod, size, wrap, is_linear);
  if (mipmap_linear && frac_lod != 0) {
    int4 next = readLevel(tex, uv, layer, base_lod + 1, size, wrap, is_linear);
    result = (result * (16 - frac_lod) + next * frac_lod) >> 4;
  }
  return result;
}
)");
}
}  // namespace

void WriteSampleTexture(ShaderCode& out, HostShaderFlags host)
{
  if (host.manual_texture_sampling)
    WriteManualSampling(out, host);
  else
    WriteHostSampling(out, host);
}

void WriteFixedPointCoordinates(ShaderCode& out, const char* prefix, u32 texgens)
{
  for (u32 i = 0; i < texgens; ++i)
  {
    // A z of zero skips the division. The conversion to integers cuts toward zero: 0.5 with a
    // scale of 64 becomes 4096.
    out.Write(
        "  int2 fixpoint_uv{1} = int2(({0}tex{1}.z == 0.0 ? {0}tex{1}.xy : "
        "{0}tex{1}.xy / {0}tex{1}.z) * float2(texdim[{1}].zw * 128));\n",
        prefix, i);
  }
}
