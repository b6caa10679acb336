/*
 * Decodes single texels of the guest's textures to four bytes, red first and alpha last. A
 * Position turns coordinates into an offset, bounded readers fetch the bytes there, and
 * TexelEncodings widens them to 8 bits a channel. Palette formats take one more step through
 * LookUp. Bytes past the end of the source or the palette read as zero.
 */
#include <cstring>

#include "Common/Swap.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/Textures/TexelEncodings.h"
#include "VideoCommon/Textures/TextureDecoder.h"

using namespace TexelEncodings;

namespace
{
using Bytes = std::span<const u8>;

u32 Read8(Bytes bytes, std::size_t offset)
{
  return offset < bytes.size() ? bytes[offset] : 0;
}

// If just one byte is left it becomes the upper one, as the guest is big-endian, and the lower one
// is zero.
u32 Read16(Bytes bytes, std::size_t offset)
{
  if (offset + 2 <= bytes.size()) [[likely]]
    return Common::ReadBigEndian<u16>(&bytes[offset]);
  return Read8(bytes, offset) << 8;
}

/// The even texel of a byte is its upper nibble.
u32 ReadNibble(Bytes bytes, std::size_t index)
{
  return Read8(bytes, index >> 1) >> (index & 1 ? 0 : 4) & 0xF;
}

// `image_width` is the width less one, as the decoding functions receive it.
struct Position
{
  u32 s, t, image_width;

  template <u32 width, u32 height>
  std::size_t GetTile() const
  {
    // Adding one after the division rounds a partly filled tile up: a width of 64 comes as 63 and
    // gives 8 tiles of 8, a width of 65 gives 9.
    const u16 tiles_per_row = u16(image_width / width + 1);
    return std::size_t(u16(t / height)) * tiles_per_row + u16(s / width);
  }

  /// How many texels lie before this one in memory.
  template <u32 width, u32 height>
  std::size_t GetIndex() const
  {
    // For 8x4 tiles and a width of 16, the texel at s = 9, t = 5 is in tile 3, so its index is (3
    // * 4 + 1) * 8 + 1 = 105.
    return (GetTile<width, height>() * height + t % height) * width + s % width;
  }
};

u32 LookUp(Bytes palette, TLUTFormat format, u32 index)
{
  // DecodePaletteEntry takes an entry in the guest's byte order and swaps it itself, so the swap
  // that Read16 made is undone first.
  return DecodePaletteEntry(Common::SwapBytes(u16(Read16(palette, index * 2))), format);
}

// 0x80FF and 0x4020 give 0x802040FF.
u32 FromHalves(u32 alpha_red, u32 green_blue)
{
  return (alpha_red & 0xFF) | (green_blue & 0xFF00) | (green_blue & 0xFF) << 16 |
         (alpha_red >> 8) << 24;
}

u32 DecodeRGBA8(Bytes src, const Position& at)
{
  // A tile has 32 bytes of alpha and red, then 32 of green and blue. In an image 8 wide, s = 5, t
  // = 2 reads at 64 + 9 * 2 = 82 and at 114.
  const std::size_t offset = at.GetTile<4, 4>() * 64 + (at.t % 4 * 4 + at.s % 4) * 2;
  return FromHalves(Read16(src, offset), Read16(src, offset + 32));
}

/// `eighths` of the first colour and the rest of the second, without alpha.
u32 Mix(u32 first, u32 second, u32 eighths)
{
  // Red and blue go through together: a product needs at most 11 bits, so red's stays clear of
  // blue's 16 bits up. The mask then drops the fractions. 255 and 0 with 5 eighths give 1275 >> 3
  // = 159.
  const auto mix = [&](u32 mask)
  { return ((first & mask) * eighths + (second & mask) * (8 - eighths)) >> 3 & mask; };
  return mix(0xFF00FF) | mix(0x00FF00);
}

u32 DecodeCMPR(Bytes src, const Position& at)
{
  // A tile is four blocks of 4x4 texels, each with two colours and then a byte of selectors per
  // row, leftmost texel in the top bits. In the first tile, s = 6, t = 1 is in the block at 8, and
  // its selector is in byte 13, shifted down by 2.
  const std::size_t block = at.GetTile<8, 8>() * 32 + (at.t / 4 % 2 * 2 + at.s / 4 % 2) * 8;
  const u32 raw0 = Read16(src, block);
  const u32 raw1 = Read16(src, block + 2);
  const u32 selector = Read8(src, block + 4 + at.t % 4) >> (6 - 2 * (at.s % 4)) & 3;
  if (selector < 2)
    return FromRGB565(selector == 0 ? raw0 : raw1);
  // The order of the raw colours picks the mode, so they are compared before decoding. Equal ones
  // get the mode with a transparent texel.
  if (raw0 > raw1)
    return Mix(FromRGB565(raw0), FromRGB565(raw1), selector == 2 ? 5 : 3) | OPAQUE_ALPHA;
  // The transparent texel keeps the average's colour, which filtering then blends in.
  return Mix(FromRGB565(raw0), FromRGB565(raw1), 4) | (selector == 2 ? OPAQUE_ALPHA : 0);
}

u32 DecodeXFB(Bytes src, const Position& at)
{
  // Rows are not tiled here. Two texels share four bytes: luma, U, luma, V. With a width of 8, s =
  // 3, t = 1 has its pair at 20 and its luma at 22.
  const std::size_t pair = (std::size_t(at.t) * (at.image_width + 1) + (at.s & ~1u)) * 2;
  return FromYUV(u8(Read8(src, pair + at.s % 2 * 2)), u8(Read8(src, pair + 1)),
                 u8(Read8(src, pair + 3)));
}

void Store(u8* dst, u32 texel)
{
  std::memcpy(dst, &texel, sizeof(texel));
}
}  // namespace

u32 DecodePaletteEntry(u16 entry, TLUTFormat palette_format)
{
  const u32 value = Common::SwapBytes(entry);
  switch (palette_format)
  {
    case TLUTFormat::IA8:
      return FromIA8(value);
    case TLUTFormat::RGB565:
      return FromRGB565(value);
    case TLUTFormat::RGB5A3:
      return FromRGB5A3(value);
  }
  return 0;
}

void TexDecoder_DecodeTexel(u8* dst, Bytes src, s32 s, s32 t, s32 image_width, TextureFormat format,
                            Bytes palette, TLUTFormat palette_format)
{
  const Position at{u32(s), u32(t), u32(image_width)};
  // These are lambdas so that only the read that the format needs is made. The three tile shapes
  // all come to 32 bytes.
  const auto nibble = [&] { return ReadNibble(src, at.GetIndex<8, 8>()); };
  const auto byte = [&] { return Read8(src, at.GetIndex<8, 4>()); };
  const auto halfword = [&] { return Read16(src, at.GetIndex<4, 4>() * 2); };

  switch (format)
  {
    case TextureFormat::I4:
      // Times 17 repeats the nibble: 0xA becomes 0xAA.
      return Store(dst, FromI8(nibble() * 17));
    case TextureFormat::I8:
      return Store(dst, FromI8(byte()));
    case TextureFormat::IA4:
      return Store(dst, FromIA4(byte()));
    case TextureFormat::IA8:
      return Store(dst, FromIA8(halfword()));
    case TextureFormat::RGB565:
      return Store(dst, FromRGB565(halfword()));
    case TextureFormat::RGB5A3:
      return Store(dst, FromRGB5A3(halfword()));
    case TextureFormat::RGBA8:
      return Store(dst, DecodeRGBA8(src, at));
    case TextureFormat::C4:
      return Store(dst, LookUp(palette, palette_format, nibble()));
    case TextureFormat::C8:
      return Store(dst, LookUp(palette, palette_format, byte()));
    case TextureFormat::C14X2:
      // Only the lower 14 bits are the index.
      return Store(dst, LookUp(palette, palette_format, halfword() & 0x3FFF));
    case TextureFormat::CMPR:
      return Store(dst, DecodeCMPR(src, at));
    case TextureFormat::XFB:
      return Store(dst, DecodeXFB(src, at));
  }
}

void TexDecoder_DecodeTexelRGBA8FromTmem(u8* dst, Bytes src_ar, Bytes src_gb, s32 s, s32 t,
                                         s32 image_width)
{
  // Each source holds just its own half of a tile, 32 bytes, so one offset serves both.
  const std::size_t offset = Position{u32(s), u32(t), u32(image_width)}.GetIndex<4, 4>() * 2;
  Store(dst, FromHalves(Read16(src_ar, offset), Read16(src_gb, offset)));
}
