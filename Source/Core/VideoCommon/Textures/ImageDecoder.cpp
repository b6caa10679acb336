/*
 * Decodes the guest's texture formats, and its XFB, into rows of RGBA8 texels.
 * `_TexDecoder_DecodeImpl` picks a decoder for the format; `Image::DecodeTiles` walks the tiles in
 * the order of memory and calls it with a `Canvas` at each tile's corner, so a decoder knows only
 * its own tile. Many formats pass through a conversion into two halves, which `JoinFirstFour` and
 * `JoinLastFour` weave into texels. Where the processor has SSSE3, some formats take a version
 * that does the same with byte shuffles. XFB images are not tiled and are read row by row.
 */
#include <array>
#include <cstring>

#include <tmmintrin.h>

#include "Common/Alert.h"
#include "Common/Swap.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/Textures/TexelEncodings.h"
#include "VideoCommon/Textures/TextureDecoder.h"

using namespace TexelEncodings;

namespace
{
/// Four texels.
using Texels = u32 __attribute__((vector_size(16)));
/// What eight texels are made of, in the processor's byte order.
using Halfwords = u16 __attribute__((vector_size(16)));

constexpr u32 TILE_SIZE = 32;  // bytes; an RGBA8 tile has two such halves

/// A place in the decoded image.
struct Canvas
{
  u8* origin;
  std::size_t pitch;

  Canvas At(u32 x, u32 y) const { return {origin + y * pitch + x * sizeof(u32), pitch}; }

  /// One texel, or four side by side.
  template <typename T>
  void Put(u32 x, u32 y, T texels) const
  {
    std::memcpy(At(x, y).origin, &texels, sizeof(texels));
  }
};

struct Image
{
  u8* dst;
  const u8* src;
  s32 width, height;

  template <u32 tile_width, u32 tile_height, u32 tile_size = TILE_SIZE>
  void DecodeTiles(const auto& decode_tile) const
  {
    // Tiles are decoded whole, so `width` and `height` must be multiples of a tile's. With a width
    // of 12 and tiles of 8, the second tile's last four columns would land in the next row.
    const Canvas canvas{dst, std::size_t(width) * sizeof(u32)};
    const u8* tile = src;
    for (s32 y = 0; y < height; y += tile_height)
    {
      for (s32 x = 0; x < width; x += tile_width, tile += tile_size)
        decode_tile(canvas.At(x, y), tile);
    }
  }
};

__m128i Load16Bytes(const u8* src)
{
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(src));
}

__m128i Load8Bytes(const u8* src)
{
  return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(src));
}

/// From or to big-endian values.
Halfwords SwapBytes(Halfwords v)
{
  // The lanes stay 16 bits wide, so what is shifted out is gone: 0x1234 becomes 0x3412.
  return v << 8 | v >> 8;
}

Texels JoinFirstFour(const Halves<Halfwords>& texels)
{
  // Interleaving bytes gives red, green, blue, alpha, given that red and green are the low bytes
  // of their halves.
  return Texels(_mm_unpacklo_epi8(__m128i(texels.red_blue), __m128i(texels.green_alpha)));
}

Texels JoinLastFour(const Halves<Halfwords>& texels)
{
  return Texels(_mm_unpackhi_epi8(__m128i(texels.red_blue), __m128i(texels.green_alpha)));
}

/// Makes 16 bytes of the 16 nibbles at `src`, the upper nibble of each byte first.
__m128i LoadWidenedNibbles(const u8* src)
{
  const __m128i bytes = Load8Bytes(src);
  // The shift works on 16 bits and drags bits over from the neighbouring byte, which the mask
  // removes. 0xA5 becomes 0x0A, 0x05.
  const __m128i nibbles =
      _mm_and_si128(_mm_unpacklo_epi8(_mm_srli_epi16(bytes, 4), bytes), _mm_set1_epi8(0x0F));
  // Repeating the nibble maps 0..15 onto 0..255: 0x0A becomes 0xAA. After the mask nothing can
  // cross into another byte.
  return _mm_or_si128(nibbles, _mm_slli_epi16(nibbles, 4));
}

/// Two rows of eight intensities.
void PutIntensities(Canvas out, __m128i bytes)
{
  // Doubling each byte and then each pair makes four equal bytes, so the intensity is the alpha as
  // well.
  const __m128i upper = _mm_unpacklo_epi8(bytes, bytes);
  const __m128i lower = _mm_unpackhi_epi8(bytes, bytes);
  out.Put(0, 0, _mm_unpacklo_epi16(upper, upper));
  out.Put(4, 0, _mm_unpackhi_epi16(upper, upper));
  out.Put(0, 1, _mm_unpacklo_epi16(lower, lower));
  out.Put(4, 1, _mm_unpackhi_epi16(lower, lower));
}

[[gnu::target("ssse3")]] void PutIntensitiesSSSE3(Canvas out, __m128i bytes)
{
  // Each byte is the index of a source byte: 0x01010101 takes byte 1 four times.
  const Texels first_four{0x00000000, 0x01010101, 0x02020202, 0x03030303};
  out.Put(0, 0, _mm_shuffle_epi8(bytes, __m128i(first_four)));
  out.Put(4, 0, _mm_shuffle_epi8(bytes, __m128i(first_four + 0x04040404)));
  out.Put(0, 1, _mm_shuffle_epi8(bytes, __m128i(first_four + 0x08080808)));
  out.Put(4, 1, _mm_shuffle_epi8(bytes, __m128i(first_four + 0x0C0C0C0C)));
}

void DecodeI4(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 8; y += 2)
    PutIntensities(out.At(0, y), LoadWidenedNibbles(tile + y * 4));
}

[[gnu::target("ssse3")]] void DecodeI4SSSE3(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 8; y += 2)
    PutIntensitiesSSSE3(out.At(0, y), LoadWidenedNibbles(tile + y * 4));
}

void DecodeI8(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 4; y += 2)
    PutIntensities(out.At(0, y), Load16Bytes(tile + y * 8));
}

[[gnu::target("ssse3")]] void DecodeI8SSSE3(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 4; y += 2)
    PutIntensitiesSSSE3(out.At(0, y), Load16Bytes(tile + y * 8));
}

void DecodeIA4(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 4; ++y)
  {
    const __m128i row = _mm_unpacklo_epi8(Load8Bytes(tile + y * 8), _mm_setzero_si128());
    const Halves<Halfwords> texels = FromIA4(Halfwords(row));
    out.Put(0, y, JoinFirstFour(texels));
    out.Put(4, y, JoinLastFour(texels));
  }
}

using Conversion = Halves<Halfwords> (*)(Halfwords);

template <Conversion convert>
void DecodeHalfwords(Canvas out, const u8* tile)
{
  for (u32 y = 0; y < 4; y += 2)
  {
    const Halves<Halfwords> texels = convert(SwapBytes(Halfwords(Load16Bytes(tile + y * 8))));
    out.Put(0, y, JoinFirstFour(texels));
    out.Put(0, y + 1, JoinLastFour(texels));
  }
}

[[gnu::target("ssse3")]] void DecodeIA8SSSE3(Canvas out, const u8* tile)
{
  // In memory alpha comes before intensity; the result is intensity three times, then alpha.
  const __m128i order = _mm_setr_epi8(1, 1, 1, 0, 3, 3, 3, 2, 5, 5, 5, 4, 7, 7, 7, 6);
  for (u32 y = 0; y < 4; ++y)
    out.Put(0, y, _mm_shuffle_epi8(Load8Bytes(tile + y * 8), order));
}

/// A row of four texels in the byte order A, R, G, B.
__m128i LoadARGB(const u8* alpha_red, const u8* green_blue, u32 y)
{
  return _mm_unpacklo_epi16(Load8Bytes(alpha_red + y * 8), Load8Bytes(green_blue + y * 8));
}

void DecodeRGBA8Halves(Canvas out, const u8* alpha_red, const u8* green_blue)
{
  for (u32 y = 0; y < 4; ++y)
  {
    const Texels argb = Texels(LoadARGB(alpha_red, green_blue, y));
    // Read in little-endian order, A is the lowest byte. Rotating by 8 bits moves it to the top
    // and leaves R, G, B, A in memory.
    out.Put(0, y, argb >> 8 | argb << 24);
  }
}

void DecodeRGBA8(Canvas out, const u8* tile)
{
  DecodeRGBA8Halves(out, tile, tile + TILE_SIZE);
}

[[gnu::target("ssse3")]] void DecodeRGBA8SSSE3(Canvas out, const u8* tile)
{
  const __m128i order = _mm_setr_epi8(1, 2, 3, 0, 5, 6, 7, 4, 9, 10, 11, 8, 13, 14, 15, 12);
  for (u32 y = 0; y < 4; ++y)
    out.Put(0, y, _mm_shuffle_epi8(LoadARGB(tile, tile + TILE_SIZE, y), order));
}

Texels Select(Texels mask, Texels if_set, Texels if_clear)
{
  // Bit by bit: where the mask is 0 the xor leaves `if_clear`, where it is 1 it turns that into
  // `if_set`.
  return if_clear ^ (mask & (if_set ^ if_clear));
}

/// `ends` is the block's two colours with 16 bits for each channel.
void PutCMPRBlock(Canvas out, const u8* block, __m128i ends)
{
  using Channels = u16 __attribute__((vector_size(16)));
  const Channels near = Channels(ends);
  // The two colours swapped, so that one sum serves both in-between entries.
  const Channels far = Channels(_mm_shuffle_epi32(ends, _MM_SHUFFLE(1, 0, 3, 2)));
  // Weights of 5/8 and 3/8: channels of 255 and 0 give 159 and 95. The sum is at most 2040 and
  // fits 16 bits.
  const Channels weighted = (near * 5 + far * 3) >> 3;
  // With three colours both entries are the average; the mask clears the alpha of the last, which
  // is transparent.
  const Channels average = (near + far) >> 1 & Channels{255, 255, 255, 255, 255, 255, 255, 0};
  const bool has_four_colors =
      Common::ReadBigEndian<u16>(block) > Common::ReadBigEndian<u16>(block + 2);
  // 0 - 1 sets all bits, so the whole vector comes from one side.
  const Texels between = Select(Texels{} - has_four_colors, Texels(weighted), Texels(average));
  const Texels palette = Texels(_mm_packus_epi16(ends, __m128i(between)));
  const auto entry = [&](u32 i) { return Texels{} + palette[i]; };

  u32 rows;
  std::memcpy(&rows, block + 4, sizeof(rows));
  // Every lane has all four rows, the first in its lowest byte. The leftmost texel has a row's top
  // two bits: 0x1B, binary 00 01 10 11, picks entries 0, 1, 2, 3.
  Texels selectors = Texels{} + rows;
  for (u32 y = 0; y < 4; ++y, selectors >>= 8)
  {
    const Texels is_even = Texels((selectors & Texels{0x40, 0x10, 0x04, 0x01}) == 0);
    const Texels is_end = Texels((selectors & Texels{0x80, 0x20, 0x08, 0x02}) == 0);
    out.Put(
        0, y,
        Select(is_end, Select(is_even, entry(0), entry(1)), Select(is_even, entry(2), entry(3))));
  }
}

void DecodeCMPR(Canvas out, const u8* tile)
{
  const __m128i zero = _mm_setzero_si128();
  // Four blocks of 8 bytes: the upper two side by side, then the lower two.
  for (u32 y = 0; y < 8; y += 4, tile += 16)
  {
    // A block starts with its two colours, 4 bytes; this puts those of both blocks side by side to
    // convert them at once.
    const __m128i both = _mm_unpacklo_epi32(Load8Bytes(tile), Load8Bytes(tile + 8));
    const __m128i ends = __m128i(JoinFirstFour(FromRGB565(SwapBytes(Halfwords(both)))));
    PutCMPRBlock(out.At(0, y), tile, _mm_unpacklo_epi8(ends, zero));
    PutCMPRBlock(out.At(4, y), tile + 8, _mm_unpackhi_epi8(ends, zero));
  }
}

/// `convert` decodes entries of the palette.
template <Conversion convert>
void DecodePaletted(const Image& image, TextureFormat format, const u8* palette)
{
  // Looks up raw entries and converts only those that the tile uses, as 14 bits can index 16384
  // colours.
  const auto decode_c14x2 = [&](Canvas out, const u8* tile)
  {
    for (u32 y = 0; y < 4; y += 2)
    {
      Halfwords entries;
      for (u32 i = 0; i < 8; ++i)
      {
        // The upper two bits are no part of the index: 0xC005 is entry 5.
        const u32 index = Common::ReadBigEndian<u16>(tile + y * 8 + i * 2) & 0x3FFF;
        std::memcpy(reinterpret_cast<u8*>(&entries) + i * 2, palette + index * 2, sizeof(u16));
      }
      const Halves<Halfwords> texels = convert(SwapBytes(entries));
      out.Put(0, y, JoinFirstFour(texels));
      out.Put(0, y + 1, JoinLastFour(texels));
    }
  };
  if (format == TextureFormat::C14X2)
    return image.DecodeTiles<4, 4>(decode_c14x2);

  // The small palettes are decoded once.
  std::array<u32, 256> colors;
  const u32 color_count = TexDecoder_GetPaletteSize(format) / 2;
  // Eight at a time, so the count must be a multiple of 8 and at most 256.
  for (u32 i = 0; i < color_count; i += 8)
  {
    const auto eight = convert(SwapBytes(Halfwords(Load16Bytes(palette + i * 2))));
    const Texels joined[]{JoinFirstFour(eight), JoinLastFour(eight)};
    std::memcpy(&colors[i], joined, sizeof(joined));
  }

  const auto decode_c4 = [&](Canvas out, const u8* tile)
  {
    for (u32 i = 0; i < 16; ++i, tile += 2)
    {
      // Two groups of four make a row: group 5 goes to x = 4, y = 2.
      out.Put(i % 2 * 4, i / 2,
              Texels{colors[tile[0] >> 4], colors[tile[0] & 15], colors[tile[1] >> 4],
                     colors[tile[1] & 15]});
    }
  };
  const auto decode_c8 = [&](Canvas out, const u8* tile)
  {
    for (u32 i = 0; i < 8; ++i, tile += 4)
    {
      out.Put(i % 2 * 4, i / 2,
              Texels{colors[tile[0]], colors[tile[1]], colors[tile[2]], colors[tile[3]]});
    }
  };
  if (format == TextureFormat::C4)
    image.DecodeTiles<8, 8>(decode_c4);
  else
    image.DecodeTiles<8, 4>(decode_c8);
}

void DecodePaletted(const Image& image, TextureFormat format, const u8* palette,
                    TLUTFormat palette_format)
{
  switch (palette_format)
  {
    case TLUTFormat::IA8:
      return DecodePaletted<FromIA8>(image, format, palette);
    case TLUTFormat::RGB565:
      return DecodePaletted<FromRGB565>(image, format, palette);
    case TLUTFormat::RGB5A3:
      return DecodePaletted<FromRGB5A3>(image, format, palette);
  }
}
}  // namespace

void _TexDecoder_DecodeImpl(u8* dst, const u8* src, s32 width, s32 height, TextureFormat format,
                            const u8* palette, TLUTFormat palette_format,
                            const Common::CPUInfo& cpu)
{
  const Image image{dst, src, width, height};
  // The SSSE3 versions must not run on a processor without it, which would meet an illegal
  // instruction.
  const bool ssse3 = cpu.has_ssse3;
  switch (format)
  {
    case TextureFormat::I4:
      return image.DecodeTiles<8, 8>(ssse3 ? DecodeI4SSSE3 : DecodeI4);
    case TextureFormat::I8:
      return image.DecodeTiles<8, 4>(ssse3 ? DecodeI8SSSE3 : DecodeI8);
    case TextureFormat::IA4:
      return image.DecodeTiles<8, 4>(DecodeIA4);
    case TextureFormat::IA8:
      return image.DecodeTiles<4, 4>(ssse3 ? DecodeIA8SSSE3 : DecodeHalfwords<FromIA8>);
    case TextureFormat::RGB565:
      return image.DecodeTiles<4, 4>(DecodeHalfwords<FromRGB565>);
    case TextureFormat::RGB5A3:
      return image.DecodeTiles<4, 4>(DecodeHalfwords<FromRGB5A3>);
    case TextureFormat::RGBA8:
      return image.DecodeTiles<4, 4, 2 * TILE_SIZE>(ssse3 ? DecodeRGBA8SSSE3 : DecodeRGBA8);
    case TextureFormat::C4:
    case TextureFormat::C8:
    case TextureFormat::C14X2:
      return DecodePaletted(image, format, palette, palette_format);
    case TextureFormat::CMPR:
      return image.DecodeTiles<8, 8>(DecodeCMPR);
    case TextureFormat::XFB:
      return TexDecoder_DecodeXFBImage(dst, src, width, height, width * 2);
  }
  // Only a value outside these cases gets here; `dst` is left as it was.
  Common::ShowWarning(LogType::Video, "Invalid Texture Format {}! (_TexDecoder_DecodeImpl)",
                      format);
}

void TexDecoder_DecodeImageRGBA8FromTmem(u8* dst, const u8* src_ar, const u8* src_gb, s32 width,
                                         s32 height)
{
  // The halves lie in separate places, but a tile is at the same offset in both.
  Image{dst, src_ar, width, height}.DecodeTiles<4, 4>(
      [&](Canvas out, const u8* tile) { DecodeRGBA8Halves(out, tile, src_gb + (tile - src_ar)); });
}

/// Two pairs of texels, each of which shares its U and V.
static __m128i DecodeYUV(const u8* pairs)
{
  // Each 32-bit lane gets a Y below and a U or V above, from the byte order Y, U, Y, V.
  const __m128i halfwords = _mm_unpacklo_epi8(Load8Bytes(pairs), _mm_setzero_si128());
  const __m128 y = _mm_cvtepi32_ps(_mm_and_si128(halfwords, _mm_set1_epi32(0xFFFF)));
  const __m128 uv = _mm_cvtepi32_ps(_mm_srli_epi32(halfwords, 16));
  const auto texels = FromYUV<__m128>(y, _mm_shuffle_ps(uv, uv, _MM_SHUFFLE(2, 2, 0, 0)),
                                      _mm_shuffle_ps(uv, uv, _MM_SHUFFLE(3, 3, 1, 1)));

  // Packing limits them. What comes out has the four reds first.
  const __m128i packed = _mm_packus_epi16(
      _mm_packs_epi32(_mm_cvttps_epi32(texels.red), _mm_cvttps_epi32(texels.green)),
      _mm_packs_epi32(_mm_cvttps_epi32(texels.blue), _mm_set1_epi32(255)));
  // Two rounds of interleaving turn RRRR GGGG BBBB AAAA into RGBA for each texel: the first pairs
  // red with blue and green with alpha.
  const __m128i red_blue_green_alpha = _mm_unpacklo_epi8(packed, _mm_srli_si128(packed, 8));
  return _mm_unpacklo_epi8(red_blue_green_alpha, _mm_srli_si128(red_blue_green_alpha, 8));
}

void TexDecoder_DecodeXFBImage(u8* dst, const u8* src, u32 width, u32 height, u32 stride)
{
  const Canvas out{dst, width * sizeof(u32)};
  for (u32 y = 0; y < height; ++y)
  {
    const u8* pair = src + std::size_t(y) * stride;
    u32 x = 0;
    for (; x + 4 <= width; x += 4, pair += 8)
      out.Put(x, y, DecodeYUV(pair));
    // The rest, pair by pair. With a width of 7, four texels are done above; then come 4 and 5,
    // and 6 without its partner.
    for (; x < width; x += 2, pair += 4)
    {
      out.Put(x, y, FromYUV(pair[0], pair[1], pair[3]));
      if (x + 1 < width)
        out.Put(x + 1, y, FromYUV(pair[2], pair[1], pair[3]));
    }
  }
}
