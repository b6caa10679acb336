/*
 * Generates compute shaders that decode textures from a raw buffer, and a pixel shader that turns
 * palette indices into colours. A compute shader is put together from format macros, shared texel
 * decoders, a common header and a body looked up by texture format. The macros have to come first,
 * because the header picks its buffer types and palette code by them. The same table supplies the
 * dispatch size, so its group sizes have to equal those in the bodies.
 */
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaderInterface.h"

namespace
{
using Common::Log::LogType;

/// Textures and palettes share the three 16-bit formats.
constexpr std::string_view TEXEL_DECODERS = R"(
uint Swap16(uint v) { return ((v >> 8) | (v << 8)) & 0xFFFFu; }

uint Convert3To8(uint v) { return (v << 5) | (v << 2) | (v >> 1); }
uint Convert4To8(uint v) { return (v << 4) | v; }
uint Convert5To8(uint v) { return (v << 3) | (v >> 2); }
uint Convert6To8(uint v) { return (v << 2) | (v >> 4); }

uint4 DecodeIA4(uint val)
{
  uint i = Convert4To8(val & 0xFu);
  return uint4(i, i, i, Convert4To8(val >> 4));
}

uint4 DecodeIA8(uint val)
{
  uint i = val & 0xFFu;
  return uint4(i, i, i, val >> 8);
}

uint4 DecodeRGB565(uint val)
{
  return uint4(Convert5To8((val >> 11) & 0x1Fu), Convert6To8((val >> 5) & 0x3Fu),
               Convert5To8(val & 0x1Fu), 255u);
}

uint4 DecodeRGB5A3(uint val)
{
  if ((val & 0x8000u) != 0u)
  {
    return uint4(Convert5To8((val >> 10) & 0x1Fu), Convert5To8((val >> 5) & 0x1Fu),
                 Convert5To8(val & 0x1Fu), 255u);
  }
  return uint4(Convert4To8((val >> 8) & 0xFu), Convert4To8((val >> 4) & 0xFu),
               Convert4To8(val & 0xFu), Convert3To8((val >> 12) & 0x7u));
}
)";

// Offsets and `u_src_row_stride` count buffer elements, not bytes, and for tiled formats the
// stride spans a whole row of blocks. In 4 x 4 blocks the texel (5, 6) lies in block (1, 1) at (1,
// 2), so its offset is the stride + 16 + 2 * 4 + 1. For nibbles, column 5 is in byte column 2 and,
// being odd, takes the low half.
constexpr std::string_view DECODING_HEADER = R"(
#if defined(PALETTE_FORMAT_IA8) || defined(PALETTE_FORMAT_RGB565) || defined(PALETTE_FORMAT_RGB5A3)
#define HAS_PALETTE 1
#endif

UBO_BINDING(std140, 1) uniform UBO {
  uint2 u_dst_size;
  uint2 u_src_size;
  uint u_src_offset;
  uint u_src_row_stride;
  uint u_palette_offset;
};

#if defined(TEXEL_BUFFER_FORMAT_R8)
  #define ELEMENT_TYPE uint8_t
  #define ELEMENT_CHANNELS r
  #define FETCHED_TYPE uint
#elif defined(TEXEL_BUFFER_FORMAT_R16)
  #define ELEMENT_TYPE uint16_t
  #define ELEMENT_CHANNELS r
  #define FETCHED_TYPE uint
#elif defined(TEXEL_BUFFER_FORMAT_RGBA8)
  #define ELEMENT_TYPE u8vec4
  #define ELEMENT_CHANNELS rgba
  #define FETCHED_TYPE uint4
#elif defined(TEXEL_BUFFER_FORMAT_R32G32)
  #define ELEMENT_TYPE uvec2
  #define ELEMENT_CHANNELS rg
  #define FETCHED_TYPE uint2
#else
  #error No texel buffer?
#endif

#if defined(API_METAL)
  SSBO_BINDING(0) readonly buffer Input { ELEMENT_TYPE s_input_buffer[]; };
  #define FETCH(offset) FETCHED_TYPE(s_input_buffer[offset])
  #ifdef HAS_PALETTE
    SSBO_BINDING(1) readonly buffer Palette { uint16_t s_palette_buffer[]; };
    #define FETCH_PALETTE(offset) uint(s_palette_buffer[offset])
  #endif
#else
  TEXEL_BUFFER_BINDING(0) uniform usamplerBuffer s_input_buffer;
  #define FETCH(offset) texelFetch(s_input_buffer, int((offset) + u_src_offset)).ELEMENT_CHANNELS
  #ifdef HAS_PALETTE
    TEXEL_BUFFER_BINDING(1) uniform usamplerBuffer s_palette_buffer;
    #define FETCH_PALETTE(offset) texelFetch(s_palette_buffer, int((offset) + u_palette_offset)).r
  #endif
#endif

IMAGE_BINDING(rgba8, 0) uniform writeonly image2DArray output_image;

#define GROUP_MEMORY_BARRIER_WITH_SYNC memoryBarrierShared(); barrier();
#define GROUP_SHARED shared
#define DEFINE_MAIN(lx, ly) layout(local_size_x = lx, local_size_y = ly) in; void main()
// One thread for each texel, which has this colour of four bytes.
#define EACH_TEXEL(color) DEFINE_MAIN(8, 8) { uint2 coords = gl_GlobalInvocationID.xy; StoreBytes(coords, color); }

void Store(uint2 coords, float4 normalized)
{
  imageStore(output_image, int3(int2(coords), 0), normalized);
}

void StoreBytes(uint2 coords, uint4 color)
{
  Store(coords, float4(color) / 255.0);
}

uint GetTiledTexelOffset(uint2 block_size, uint2 coords)
{
  uint2 block = coords / block_size;
  uint2 offset = coords % block_size;
  return block.y * u_src_row_stride + block.x * (block_size.x * block_size.y) +
         offset.y * block_size.x + offset.x;
}

#ifdef TEXEL_BUFFER_FORMAT_R8
// A block of 8 x 8 nibbles is one of 4 x 8 bytes, each with its left texel in the high half.
uint FetchNibble(uint2 coords)
{
  uint pair = FETCH(GetTiledTexelOffset(uint2(4u, 8u), uint2(coords.x / 2u, coords.y)));
  return (coords.x & 1u) == 0u ? pair >> 4 : pair & 0xFu;
}

uint FetchByte(uint2 coords)
{
  return FETCH(GetTiledTexelOffset(uint2(8u, 4u), coords));
}
#endif

#ifdef TEXEL_BUFFER_FORMAT_R16
uint FetchHalfword(uint2 coords)
{
  return Swap16(FETCH(GetTiledTexelOffset(uint2(4u, 4u), coords)));
}
#endif

#ifdef HAS_PALETTE
uint4 GetPaletteColor(uint index)
{
  uint val = Swap16(FETCH_PALETTE(index));
#if defined(PALETTE_FORMAT_IA8)
  return DecodeIA8(val);
#elif defined(PALETTE_FORMAT_RGB565)
  return DecodeRGB565(val);
#else
  return DecodeRGB5A3(val);
#endif
}
#endif
)";

// clang-format off
constexpr std::string_view I4     = "EACH_TEXEL(uint4(Convert4To8(FetchNibble(coords))))";
// The one value fills all four channels, so alpha equals the intensity.
constexpr std::string_view I8     = "EACH_TEXEL(uint4(FetchByte(coords)))";
// Alpha is in the high half: 0x3F gives alpha 0x33 and intensity 0xFF.
constexpr std::string_view IA4    = "EACH_TEXEL(DecodeIA4(FetchByte(coords)))";
// FetchHalfword has already swapped the bytes, which puts alpha in the high one.
constexpr std::string_view IA8    = "EACH_TEXEL(DecodeIA8(FetchHalfword(coords)))";
// Channels widen by repeating their top bits, so that 31 of five bits and 63 of six both become
// 255.
constexpr std::string_view RGB565 = "EACH_TEXEL(DecodeRGB565(FetchHalfword(coords)))";
// The top bit picks the layout: if set, five bits a colour and opaque; if clear, four bits a
// colour and three of alpha. 0x7FFF is therefore opaque white too.
constexpr std::string_view RGB5A3 = "EACH_TEXEL(DecodeRGB5A3(FetchHalfword(coords)))";
// This body, C8 and C14X2 need a palette macro, since GetPaletteColor isn't defined without one.
constexpr std::string_view C4     = "EACH_TEXEL(GetPaletteColor(FetchNibble(coords)))";
constexpr std::string_view C8     = "EACH_TEXEL(GetPaletteColor(FetchByte(coords)))";
// The index has 14 bits; the mask drops the upper two, so it can't exceed 16383.
constexpr std::string_view C14X2  = "EACH_TEXEL(GetPaletteColor(FetchHalfword(coords) & 0x3FFFu))";
// clang-format on

constexpr std::string_view RGBA8 = R"(
// A block holds the alpha and red of its 16 texels, then their green and blue.
uint4 FetchRGBA8(uint2 coords)
{
  uint2 block = coords / 4u;
  uint2 offset = coords % 4u;
  uint element = block.y * u_src_row_stride + block.x * 32u + offset.y * 4u + offset.x;
  uint ar = FETCH(element);
  uint gb = FETCH(element + 16u);
  return uint4(ar >> 8, gb & 0xFFu, gb >> 8, ar & 0xFFu);
}

EACH_TEXEL(FetchRGBA8(coords))
)";

// Each group of 64 threads decodes four blocks. In group 3, with 8 blocks to a row, thread 37 has
// texel 5 of block 3 * 4 + 2 = 14, at (6, 1), and stores to (25, 5). The barrier holds the other
// threads until the block is in shared memory. The two colours are compared after the byte swap: a
// larger first one gives four opaque colours, otherwise the fourth is transparent. Mixing 255 and
// 0 gives 159 and 95. The index bits need no swap, as each row is one byte with its left texel on
// top.
constexpr std::string_view CMPR = R"(
#define GROUP_SIZE 64u
#define BLOCK_TEXELS 16u
#define BLOCKS_PER_GROUP 4u

GROUP_SHARED uint2 shared_blocks[BLOCKS_PER_GROUP];

// The hardware mixes in eighths, not in thirds.
uint4 DXTBlend(uint4 first, uint4 second)
{
  return (first * 3u + second * 5u) >> 3;
}

DEFINE_MAIN(64, 1)
{
  uint block_in_group = gl_LocalInvocationID.x / BLOCK_TEXELS;
  uint texel_in_block = gl_LocalInvocationID.x % BLOCK_TEXELS;
  uint block_index = gl_WorkGroupID.x * BLOCKS_PER_GROUP + block_in_group;
  uint blocks_wide = u_src_size.x / 4u;
  uint2 block;
  block.y = block_index / blocks_wide;
  block.x = block_index - block.y * blocks_wide;

  // One thread reads the block for all sixteen. A tile is 2 x 2 blocks.
  if (texel_in_block == 0u)
    shared_blocks[block_in_group] = FETCH(GetTiledTexelOffset(uint2(2u, 2u), block));
  GROUP_MEMORY_BARRIER_WITH_SYNC

  uint2 raw = shared_blocks[block_in_group];
  uint c1 = Swap16(raw.x & 0xFFFFu);
  uint c2 = Swap16(raw.x >> 16);
  uint4 color0 = DecodeRGB565(c1);
  uint4 color1 = DecodeRGB565(c2);
  uint4 color2, color3;
  if (c1 > c2)
  {
    color2 = DXTBlend(color1, color0);
    color3 = DXTBlend(color0, color1);
  }
  else
  {
    color2 = (color0 + color1) / 2u;
    color3 = uint4(color2.rgb, 0u);
  }

  uint2 texel = uint2(texel_in_block % 4u, texel_in_block / 4u);
  uint index = bitfieldExtract(raw.y, int(texel.y * 8u + (6u - texel.x * 2u)), 2);
  uint4 color = index < 2u ? (index == 0u ? color0 : color1) : (index == 2u ? color2 : color3);
  StoreBytes(block * 4u + texel, color);
}
)";

// One element holds Y, U, Y, V for two neighbouring texels, so columns 6 and 7 both fetch element
// 3 and differ only in Y. Rows aren't tiled here, and the stride covers a single one. Y of 235
// with U and V of 128 gives 1.164 * 219, about 254.9, in all three colours. The rgba8 image clamps
// what falls outside its range.
constexpr std::string_view YUYV = R"(
DEFINE_MAIN(8, 8)
{
  uint2 uv = gl_GlobalInvocationID.xy;
  float4 yuyv = float4(FETCH(uv.y * u_src_row_stride + uv.x / 2u));
  float yComp = 1.164 * (((uv.x & 1u) != 0u ? yuyv.b : yuyv.r) - 16.0);
  float u = yuyv.g - 128.0;
  float v = yuyv.a - 128.0;
  float4 color = float4(yComp + 1.596 * v, yComp - 0.813 * v - 0.391 * u, yComp + 2.018 * u, 255.0);
  Store(uv, color / 255.0);
}
)";

// The buffer format has to suit the body, as the header defines FetchNibble and FetchByte for R8
// only and FetchHalfword for R16 only. The second number is 0 without a palette, else two bytes
// for each possible index: 16 * 2 = 32, 256 * 2 = 512 and 16384 * 2 = 32768. The next two repeat
// the group size in the body's DEFINE_MAIN.
constexpr std::pair<TextureFormat, TextureDecodingShaderInfo> DECODERS[] = {
    {TextureFormat::I4, {TexelBufferFormat::R8, 0, 8, 8, false, I4}},
    {TextureFormat::I8, {TexelBufferFormat::R8, 0, 8, 8, false, I8}},
    {TextureFormat::IA4, {TexelBufferFormat::R8, 0, 8, 8, false, IA4}},
    {TextureFormat::IA8, {TexelBufferFormat::R16, 0, 8, 8, false, IA8}},
    {TextureFormat::RGB565, {TexelBufferFormat::R16, 0, 8, 8, false, RGB565}},
    {TextureFormat::RGB5A3, {TexelBufferFormat::R16, 0, 8, 8, false, RGB5A3}},
    {TextureFormat::RGBA8, {TexelBufferFormat::R16, 0, 8, 8, false, RGBA8}},
    {TextureFormat::C4, {TexelBufferFormat::R8, 32, 8, 8, false, C4}},
    {TextureFormat::C8, {TexelBufferFormat::R8, 512, 8, 8, false, C8}},
    {TextureFormat::C14X2, {TexelBufferFormat::R16, 32768, 8, 8, false, C14X2}},
    {TextureFormat::CMPR, {TexelBufferFormat::R32G32, 0, 64, 1, true, CMPR}},
    {TextureFormat::XFB, {TexelBufferFormat::RGBA8, 0, 8, 8, false, YUYV}},
};

// Indexed by the value of TexelBufferFormat, so the order has to follow that enum. The names
// complete the macros that DECODING_HEADER tests.
constexpr std::string_view TEXEL_BUFFER_NAMES[] = {"R8", "R16", "RGBA8", "R32G32"};

// Relies on RGB5A3 having the highest value of the formats that the decoders know.
bool IsValid(TLUTFormat format)
{
  return format <= TLUTFormat::RGB5A3;
}
}  // namespace

// The result points into the static table, so it stays valid and isn't the caller's to free. Null
// means that the format has no decoder.
const TextureDecodingShaderInfo* GetTextureDecodingShaderInfo(TextureFormat format)
{
  // Bound by reference, so that `&info` is the address of the table's entry and not of a copy that
  // ends with the loop.
  for (const auto& [decoded_format, info] : DECODERS)
  {
    if (decoded_format == format)
      return &info;
  }
  return nullptr;
}

std::pair<u32, u32> GetDecodingDispatchGroups(const TextureDecodingShaderInfo& info, u32 width,
                                              u32 height)
{
  // The groups form a single row over all texels: 16 x 8 texels are 128, or 2 groups of 64.
  if (info.one_dimensional)
    return {Common::DivideRoundingUp(width * height, info.group_width), 1};
  // A partly filled group at an edge still has to run: 20 x 12 texels in groups of 8 x 8 take 3 x
  // 2.
  return {Common::DivideRoundingUp(width, info.group_width),
          Common::DivideRoundingUp(height, info.group_height)};
}

// Gives an empty string for a format without a decoder. The API goes unused, since the header
// tells Metal apart by a macro.
std::string GenerateDecodingShader(TextureFormat format, std::optional<TLUTFormat> palette_format,
                                   APIType)
{
  const TextureDecodingShaderInfo* const info = GetTextureDecodingShaderInfo(format);
  if (!info)
    return {};

  ShaderCode out;
  if (palette_format && IsValid(*palette_format))
    out.Write("#define PALETTE_FORMAT_{:n} 1\n", *palette_format);
  out.Write("#define TEXEL_BUFFER_FORMAT_{} 1\n",
            TEXEL_BUFFER_NAMES[u32(info->texel_buffer_format)]);
  // Before the header, whose functions call Swap16 and the palette decoders.
  out.Append(TEXEL_DECODERS);
  out.Append(DECODING_HEADER);
  // Passed as an argument, so that braces in the body aren't read as format fields.
  out.Write("{}\n", info->source_text);
  return out.TakeBuffer();
}

// Red times `multiplier`, rounded, is the palette index: 0.2 with a multiplier of 255 gives entry
// 51. The entry's bytes are swapped, 0x3412 to 0x1234, before it is decoded.
std::string GeneratePaletteConversionPixelShader(TLUTFormat palette_format, APIType api)
{
  ShaderCode out;
  out.Append(TEXEL_DECODERS);
  if (IsValid(palette_format))
  {
    // The format's name completes that of a function in TEXEL_DECODERS, such as DecodeIA8.
    out.Write(
        "\nfloat4 DecodePixel(int val) {{ return float4(Decode{:n}(uint(val))) / 255.0; }}\n\n",
        palette_format);
  }
  else
  {
    Common::ShowWarning(LogType::Video, "Unknown format");
  }

  const bool metal = api == APIType::Metal;
  out.Append(metal ? "SSBO_BINDING(0) readonly buffer Palette { uint16_t palette[]; };\n"
                   : "TEXEL_BUFFER_BINDING(0) uniform usamplerBuffer samp0;\n");
  out.Append(R"(SAMPLER_BINDING(1) uniform sampler2DArray samp1;
UBO_BINDING(std140, 1) uniform PSBlock {
  float multiplier;
  int texel_buffer_offset;
};
)");
  // `main` reads this one texture coordinate as `v_tex0`.
  WriteUtilityVaryings(out, "in", {.texcoords = 1});
  // This part is formatted to fill in the palette read, hence the doubled braces.
  // `texel_buffer_offset` is added just for the texel buffer.
  out.Write(R"(FRAGMENT_OUTPUT_LOCATION(0) out float4 ocol0;

void main() {{
  float3 coords = v_tex0;
  int src = int(round(texture(samp1, coords).r * multiplier));
  src = int({});
  src = ((src << 8) | (src >> 8)) & 0xFFFF;
  ocol0 = DecodePixel(src);
}}
)",
            metal ? "palette[uint(src)]" : "texelFetch(samp0, src + texel_buffer_offset).r");
  return out.TakeBuffer();
}
