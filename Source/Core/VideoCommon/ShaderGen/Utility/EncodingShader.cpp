/*
 * Writes the pixel shader that packs EFB texels into the bytes of a guest texture, four bytes to
 * an output pixel. The text from WriteSourcePosition finds a pixel's first source texel as `uv0`,
 * and a body from ENCODERS reads from there to the right through TEXEL. That leads to SampleEFB,
 * which runs the copy filter over SampleEFB0, where the guest's EFB precision is applied. An
 * encoder's sample count also steers WriteSourcePosition, so the table and the position code must
 * change together.
 */
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"

#include <algorithm>
#include <bit>

#include "Common/Alert.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"
#include "VideoCommon/Textures/TextureGeometry.h"

namespace
{
using Common::Log::LogType;

// Has to match EfbCopyToRamUniforms. Under std140 clamp_tb lands at byte 24 and the uint3 at 32,
// with no gap before either.
constexpr std::string_view UNIFORMS = R"(UBO_BINDING(std140, 1) uniform PSBlock {
  int4 position;
  float y_scale;
  float gamma_rcp;
  float2 clamp_tb;
  uint3 filter_coefficients;
};
SAMPLER_BINDING(0) uniform sampler2DArray samp0;
FRAGMENT_OUTPUT_LOCATION(0) out float4 ocol0;
)";

/// The host's EFB has eight bits a channel whatever the guest's has.
constexpr std::string_view EFB_PRECISION = R"(
float4 RGBA8ToRGB8(float4 src)
{
  return float4(src.xyz, 1.0);
}

float4 RGBA8ToRGBA6(float4 src)
{
  int4 val = int4(roundEven(src * 255.0));
  val = (val & 0xfc) | (val >> 6);
  return float4(val) / 255.0;
}

float4 RGBA8ToRGB565(float4 src)
{
  int4 val = int4(roundEven(src * 255.0));
  val.rgb = (val.rgb & int3(0xf8, 0xfc, 0xf8)) | (val.rgb >> int3(5, 6, 5));
  val.a = 255;
  return float4(val) / 255.0;
}
)";

// TEXEL needs the locals `uv0` and `pixel_size` of main(). TOP_BITS takes a normalised value and
// gives its highest bits as a whole number: 171 / 255 with a count of 4 becomes floor(171 / 16),
// or 10.
constexpr std::string_view BODY_MACROS = R"(
#define TEXEL(x) SampleEFB(uv0, pixel_size, x)
#define TOP_BITS(value, count) floor((value) * 255.0 / exp2(8.0 - count))
)";

// In the bodies, the channels of `ocol0` are the bytes 0 to 3, and CHANNELS is the format's
// swizzle.

constexpr std::string_view ONE_4_BIT_CHANNEL = R"(
  float4 color0 = float4(TEXEL(0).CHANNELS, TEXEL(2).CHANNELS, TEXEL(4).CHANNELS, TEXEL(6).CHANNELS);
  float4 color1 = float4(TEXEL(1).CHANNELS, TEXEL(3).CHANNELS, TEXEL(5).CHANNELS, TEXEL(7).CHANNELS);
  ocol0 = (TOP_BITS(color0, 4.0) * 16.0 + TOP_BITS(color1, 4.0)) / 255.0;
)";

constexpr std::string_view TWO_4_BIT_CHANNELS = R"(
  float4 left = float4(TEXEL(0).CHANNELS, TEXEL(1).CHANNELS);
  float4 right = float4(TEXEL(2).CHANNELS, TEXEL(3).CHANNELS);
  float4 color0 = float4(left.xz, right.xz);
  float4 color1 = float4(left.yw, right.yw);
  ocol0 = (TOP_BITS(color0, 4.0) * 16.0 + TOP_BITS(color1, 4.0)) / 255.0;
)";

constexpr std::string_view ONE_8_BIT_CHANNEL = R"(
  ocol0 = float4(TEXEL(0).CHANNELS, TEXEL(1).CHANNELS, TEXEL(2).CHANNELS, TEXEL(3).CHANNELS);
)";

constexpr std::string_view TWO_8_BIT_CHANNELS = R"(
  ocol0 = float4(TEXEL(0).CHANNELS, TEXEL(1).CHANNELS);
)";

// Two bytes a texel, high byte first, with green split across them. Codes of red 31, green 45 and
// blue 0 give 31 * 8 + 5 = 253 and 0 + 5 * 32 = 160.
constexpr std::string_view RGB565 = R"(
  float3 texSample0 = TEXEL(0).rgb;
  float3 texSample1 = TEXEL(1).rgb;
  float2 texRs = float2(texSample0.r, texSample1.r);
  float2 texGs = float2(texSample0.g, texSample1.g);
  float2 texBs = float2(texSample0.b, texSample1.b);
  float2 gInt = TOP_BITS(texGs, 6.0);
  float2 gUpper = floor(gInt / 8.0);
  float2 gLower = gInt - gUpper * 8.0;
  ocol0.rb = TOP_BITS(texRs, 5.0) * 8.0 + gUpper;
  ocol0.ga = TOP_BITS(texBs, 5.0) + gLower * 32.0;
  ocol0 = ocol0 / 255.0;
)";

// 0.878 lies just below 224 / 255, so the first branch takes alphas whose top three bits are all
// set, and marks the texel with 128. In the other branch the first byte is at most 6 * 16 + 15 =
// 111, which leaves that bit clear.
constexpr std::string_view RGB5A3 = R"(
  float2 bytes[2];
  for (int i = 0; i < 2; i++) {
    float4 texSample = TEXEL(i);
    if (texSample.a > 0.878f) {
      float3 color = TOP_BITS(texSample.rgb, 5.0);
      float gUpper = floor(color.g / 8.0);
      float gLower = color.g - gUpper * 8.0;
      bytes[i] = float2(color.r * 4.0 + gUpper + 128.0, color.b + gLower * 32.0);
    } else {
      float3 color = TOP_BITS(texSample.rgb, 4.0);
      bytes[i] = float2(color.r + TOP_BITS(texSample.a, 3.0) * 16.0, color.b + color.g * 16.0);
    }
  }
  ocol0 = float4(bytes[0], bytes[1]) / 255.0;
)";

// WriteSourcePosition declares `first` only for a sample count of 1. It picks the half of the
// block with alpha and red; the other half holds green and blue.
constexpr std::string_view RGBA8 = R"(
  float4 color0 = TEXEL(0);
  float4 color1 = TEXEL(1);
  ocol0 = first ? float4(color0.ar, color1.ar) : float4(color0.gb, color1.gb);
)";

// Two texels share one U and one V, taken from their average. The alpha of 1.0 makes dot() add the
// fourth component of each constant as an offset.
constexpr std::string_view YUYV = R"(
  float4 color0 = float4(TEXEL(0).rgb, 1.0);
  float4 color1 = float4(TEXEL(1).rgb, 1.0);
  float4 average = (color0 + color1) * 0.5;
  ocol0.r = round(dot(color0, y_const)) / 256.0;
  ocol0.g = round(dot(average, u_const)) / 256.0;
  ocol0.b = round(dot(color1, y_const)) / 256.0;
  ocol0.a = round(dot(average, v_const)) / 256.0;
)";

struct Encoder
{
  EFBCopyFormat format;
  int samples;
  std::string_view body;
  // In byte order. The ONE_ bodies need one letter and the TWO_ bodies two, or their float4
  // constructors get the wrong number of values.
  std::string_view channels = "rgba";
};

constexpr Encoder ENCODERS[] = {
    {EFBCopyFormat::R4, 8, ONE_4_BIT_CHANNEL, "r"},
    {EFBCopyFormat::R8_0x1, 4, ONE_8_BIT_CHANNEL, "r"},
    {EFBCopyFormat::RA4, 4, TWO_4_BIT_CHANNELS, "ar"},
    {EFBCopyFormat::RA8, 2, TWO_8_BIT_CHANNELS, "ar"},
    {EFBCopyFormat::RGB565, 2, RGB565},
    {EFBCopyFormat::RGB5A3, 2, RGB5A3},
    {EFBCopyFormat::RGBA8, 1, RGBA8},
    {EFBCopyFormat::A8, 4, ONE_8_BIT_CHANNEL, "a"},
    {EFBCopyFormat::R8, 4, ONE_8_BIT_CHANNEL, "r"},
    {EFBCopyFormat::G8, 4, ONE_8_BIT_CHANNEL, "g"},
    {EFBCopyFormat::B8, 4, ONE_8_BIT_CHANNEL, "b"},
    {EFBCopyFormat::RG8, 2, TWO_8_BIT_CHANNELS, "gr"},
    {EFBCopyFormat::GB8, 2, TWO_8_BIT_CHANNELS, "bg"},
    {EFBCopyFormat::XFB, 2, YUYV},
};

const Encoder* FindEncoder(EFBCopyFormat format)
{
  const Encoder* const found = std::ranges::find(ENCODERS, format, &Encoder::format);
  return found == std::end(ENCODERS) ? nullptr : found;
}

void WriteSamplingFunctions(ShaderCode& out, const EfbCopyToRamParams& params, APIType api)
{
  // OpenGL's rows count upwards.
  out.Write(R"(
uint4 SampleEFB0(float2 uv, float2 pixel_size, float x_offset, float y_offset) {{
  float y = clamp(uv.y {} y_offset * pixel_size.y, clamp_tb.x, clamp_tb.y);
  float4 tex_sample = texture(samp0, float3(uv.x + x_offset * pixel_size.x, y, 0.0));
)",
            api == APIType::OpenGL ? '-' : '+');
  // Drops the bits that the guest's EFB could not hold and refills the low ones from the top: six
  // bits turn 0x83 into 0x82. Other pixel formats go through unchanged.
  if (params.efb_format == PixelFormat::RGB8_Z24)
    out.Append("  tex_sample = RGBA8ToRGB8(tex_sample);\n");
  else if (params.efb_format == PixelFormat::RGBA6_Z24)
    out.Append("  tex_sample = RGBA8ToRGBA6(tex_sample);\n");
  else if (params.efb_format == PixelFormat::RGB565_Z16)
    out.Append("  tex_sample = RGBA8ToRGB565(tex_sample);\n");
  WriteEFBSampleResult(out, params.depth);

  out.Append("\nfloat4 SampleEFB(float2 uv, float2 pixel_size, int x_offset)\n{\n");
  WriteCopyFilter(out, "SampleEFB0(uv, pixel_size, float(x_offset)",
                  {.adjacent_rows = params.all_copy_filter_coefs_needed,
                   .can_overflow = params.copy_filter_can_overflow,
                   .has_alpha = true,
                   .gamma = params.apply_gamma,
                   .intensity = params.yuv});
  out.Append("  return float4(texcol_raw) / 255.0;\n}\n");
}

/// Finds the first of the neighbouring texels that an output pixel holds: the pixels of a row walk
/// through block after block.
void WriteSourcePosition(ShaderCode& out, const EfbCopyToRamParams& params, APIType api)
{
  const EFBCopyFormat format = params.copy_format;
  const auto log2 = [](u32 power_of_two) { return std::countr_zero(power_of_two); };
  const u32 width = GetEFBCopyBlockWidthInTexels(format);
  const u32 height = GetEFBCopyBlockHeightInTexels(format);
  u32 samples = GetEncodedSampleCount(format);

  // A block takes up width * height / samples pixels of an output row. With 4x4 blocks and two
  // samples that is 8, so pixel 13 lies in block 1 at offset 5: row 2, column 2 of the block that
  // starts at texel 4.
  out.Write(R"(  int2 uv1 = int2(gl_FragCoord.xy);
  int x_block_position = (uv1.x >> {}) << {};
  int y_block_position = uv1.y << {};
)",
            log2(width * height / samples), log2(width), log2(height));
  if (samples == 1)
  {
    // A block of RGBA8 is two blocks of two channels each.
    out.Write("  bool first = (uv1.x & {}) == 0;\n", width * height / 2);
    // From here on each half counts as a block with two texels a pixel, so both halves walk over
    // the same texels. The block shift above still needs the undivided count.
    samples = 2;
  }
  out.Write(R"(  int offset_in_block = uv1.x & {};
  int y_offset_in_block = offset_in_block >> {};
  int x_offset_in_block = (offset_in_block & {}) << {};
)",
            width * height / samples - 1, log2(width / samples), width / samples - 1,
            log2(samples));

  // The half moves to the texel's centre before scaling. From an origin of 0, a step of 1 reads
  // texel 3 at 3.5, the middle of an EFB pixel; a step of 2 reads it at 7.0, the border of two,
  // where linear filtering averages them.
  out.Write(R"(  int2 sampleUv;
  sampleUv.x = x_block_position + x_offset_in_block;
  sampleUv.y = y_block_position + y_offset_in_block;
  float2 uv0 = float2(sampleUv);
  uv0 += float2(0.5, 0.5);
  uv0 *= float(position.w);
  uv0 /= float2(1, y_scale);
  uv0 += float2(position.xy);
  uv0 /= float2({0}, {1});
  float2 pixel_size = float2(position.w, position.w) / float2({0}, {1});
)",
            EFB_WIDTH, EFB_HEIGHT);
  // Depths are not averaged, and at half size the centre is where four of them meet.
  if (params.depth)
    out.Append("  uv0 += pixel_size * 0.25 * float(position.w - 1);\n");
  // Comes last because it needs normalised coordinates; SampleEFB0 subtracts the row offset to
  // match.
  if (api == APIType::OpenGL)
    out.Append("  uv0.y = 1.0-uv0.y;\n");
}
}  // namespace

int GetEncodedSampleCount(EFBCopyFormat format)
{
  if (const Encoder* const encoder = FindEncoder(format))
    return encoder->samples;
  Common::ShowWarning(LogType::Video, "Invalid EFB Copy Format {}! (GetEncodedSampleCount)",
                      format);
  // Not 0, because WriteSourcePosition divides by the count.
  return 1;
}

std::string GenerateEncodingShader(const EfbCopyToRamParams& params, APIType api)
{
  ShaderCode out;
  out.Append(UNIFORMS);
  WriteUtilityVaryings(out, "in", {.texcoords = 1});
  out.Append(YUV_CONSTANTS);
  out.Append(EFB_PRECISION);
  WriteSamplingFunctions(out, params, api);
  out.Append(BODY_MACROS);

  out.Append("\nvoid main()\n{\n");
  WriteSourcePosition(out, params, api);
  if (const Encoder* const encoder = FindEncoder(params.copy_format))
  {
    // Each body begins with a line break, which ends the #define; without it the first statement
    // would become part of the macro.
    out.Write("#define CHANNELS {}{}", encoder->channels, encoder->body);
  }
  else
  {
    Common::ShowWarning(LogType::Video, "Invalid EFB Copy Format {}! (GenerateEncodingShader)",
                        params.copy_format);
  }
  out.Append("}\n");
  return out.TakeBuffer();
}
