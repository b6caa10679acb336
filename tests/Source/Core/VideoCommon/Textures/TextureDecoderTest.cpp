/*
 * Checks the texture decoder first against texels worked out by hand, then against itself.
 * Whole-image decoding has to agree with decoding one texel at a time, and the paths for RGBA8
 * split over two banks have to agree with the plain image path. Images start out filled with a
 * marker texel, which shows where a decoder wrote nothing. The overlay options outlast a decode,
 * so the last test switches them off again at its end.
 */
#include "VideoCommon/Textures/TextureDecoder.h"

#include <algorithm>
#include <array>
#include <vector>

#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "RandomBytes.h"
#include "VideoCommon/Registers/TextureFormats.h"

using enum TextureFormat;
using testing::Each;
using Bytes = std::vector<u8>;
using Texel = std::array<u8, 4>;

namespace
{
// The channels of UNTOUCHED all differ and its alpha is 4, so no grey or opaque result can pass
// for it.
constexpr Texel UNTOUCHED{1, 2, 3, 4}, BLACK{0, 0, 0, 255}, WHITE{255, 255, 255, 255};

/// Zeros up to `offset`.
Bytes At(std::size_t offset, Bytes bytes)
{
  bytes.insert(bytes.begin(), offset, 0);
  return bytes;
}

struct Image
{
  Image(s32 width, s32 height) : texels(width * height, UNTOUCHED) {}
  u8* Data() { return reinterpret_cast<u8*>(texels.data()); }
  std::vector<Texel> texels;
};
}  // namespace

TEST(TextureDecoder, DecodesSingleTexels)
{
  // Texel (6, 1) is in the second 4x4 block, which starts at byte 64, and is number 1 * 4 + 2 = 6
  // there. A block holds 32 bytes of alpha and red pairs, then 32 of green and blue, so the two
  // halves of this texel lie 32 bytes apart.
  Bytes rgba8 = At(64 + 2 * 6, {0x80, 0x10});
  rgba8.resize(64 + 32 + 2 * 6);
  rgba8.insert(rgba8.end(), {0x20, 0x30});
  // The first colour is greater than the second, which selects four colours. Indices 2 and 3 are
  // then blends: 255 * 5 / 8 gives 159 and 255 * 3 / 8 gives 95.
  const Bytes four_colors{0xFF, 0xFF, 0, 0, 0b00'01'10'11};
  // Blue, 0x001F, is less than red, 0xF800, so index 2 is their average and index 3 has the same
  // colour with alpha 0.
  const Bytes three_colors{0x00, 0x1F, 0xF8, 0, 0b00'01'10'11};
  // Three big-endian entries. Entry 2, 0xFC01, has green 32 of 63 as RGB565, which widens to 130,
  // but green 0 as RGB5A3. Index 3 lies past the end and reads as zero.
  const Bytes palette{0, 0, 0x80, 0x40, 0xFC, 0x01};

  // The image is 16 texels wide. Every source ends with the texel, or before it.
  const struct
  {
    TextureFormat format;
    // For I4 at (10, 9), blocks are 8x8 and two fill a row, so the texel is in block 3, at byte 1
    // * 4 + 1 = 5. An even s takes the high nibble.
    s32 s, t;
    Bytes source;
    Texel texel;
    TLUTFormat palette_format = TLUTFormat::IA8;
  } cases[] = {
      {I4, 10, 9, At(3 * 32 + 5, {0x12}), {0x11, 0x11, 0x11, 0x11}},
      {I4, 11, 9, At(3 * 32 + 5, {0x12}), {0x22, 0x22, 0x22, 0x22}},
      {I8, 10, 5, At(3 * 32 + 10, {0x9A}), {0x9A, 0x9A, 0x9A, 0x9A}},
      {IA4, 0, 1, At(8, {0x3C}), {0xCC, 0xCC, 0xCC, 0x33}},
      {IA8, 6, 5, At(5 * 32 + 12, {0x12, 0x34}), {0x34, 0x34, 0x34, 0x12}},
      {IA8, 0, 0, {0x12}, {0, 0, 0, 0x12}},
      {RGB565, 0, 0, {0x08, 0x21}, {8, 4, 8, 255}},
      {RGB565, 0, 0, {0xA6, 0x6D}, {165, 207, 107, 255}},
      {RGB565, 1, 0, {0xFF, 0xFF}, BLACK},
      {RGB5A3, 0, 0, {0xD3, 0x2D}, {165, 206, 107, 255}},
      {RGB5A3, 0, 0, {0x1A, 0xBC}, {0xAA, 0xBB, 0xCC, 36}},
      {RGB5A3, 0, 0, {0x50, 0x00}, {0, 0, 0, 182}},
      {RGBA8, 6, 1, rgba8, {0x10, 0x20, 0x30, 0x80}},
      {C4, 1, 0, {0x21}, {0x40, 0x40, 0x40, 0x80}},
      {C8, 0, 0, {2}, {255, 130, 8, 255}, TLUTFormat::RGB565},
      {C8, 0, 0, {3}, BLACK, TLUTFormat::RGB565},
      {C8, 0, 0, {2}, {0, 0, 0, 0}, TLUTFormat(3)},
      {C14X2, 0, 0, {0xC0, 0x02}, {255, 0, 8, 255}, TLUTFormat::RGB5A3},
      {CMPR, 0, 0, four_colors, WHITE},
      {CMPR, 1, 0, four_colors, BLACK},
      {CMPR, 14, 0, At(32 + 8, four_colors), {159, 159, 159, 255}},
      {CMPR, 3, 4, At(16, four_colors), {95, 95, 95, 255}},
      {CMPR, 2, 0, three_colors, {127, 0, 127, 255}},
      {CMPR, 3, 0, three_colors, {127, 0, 127, 0}},
      {CMPR, 3, 0, {0xF8, 0, 0xF8, 0, 3}, {255, 0, 0, 0}},
      {XFB, 2, 1, At(36, {16, 128, 235, 128}), BLACK},
      {XFB, 3, 1, At(36, {16, 128, 235, 128}), {254, 254, 254, 255}},
      {XFB, 0, 0, {116, 108, 0, 158}, {164, 99, 76, 255}},
      {XFB, 0, 1000, {}, {0, 135, 0, 255}},
      {TextureFormat(7), 0, 0, {0xFF}, UNTOUCHED},
  };
  for (const auto& c : cases)
  {
    Texel texel = UNTOUCHED;
    TexDecoder_DecodeTexel(texel.data(), c.source, c.s, c.t, 15, c.format, palette,
                           c.palette_format);
    EXPECT_EQ(texel, c.texel) << "case " << &c - cases;
  }
}

TEST(TextureDecoder, EveryVariantDecodesAnImageAsItsTexels)
{
  constexpr s32 width = 48, height = 40;
  for (const TextureFormat format :
       {I4, I8, IA4, IA8, RGB565, RGB5A3, RGBA8, C4, C8, C14X2, CMPR, XFB})
  {
    Bytes source = RandomBytes(TexDecoder_GetEncodedSizeInBytes(width, height, format), 1);
    // Equal colours must count as "not greater" and so give the three-colour mode, a boundary that
    // random bytes would rarely hit.
    std::fill_n(source.begin(), 4, 0x5A);  // a CMPR block of two equal colours
    const Bytes palette = RandomBytes(TexDecoder_GetPaletteSize(format), 2);

    for (const TLUTFormat entries : {TLUTFormat::IA8, TLUTFormat::RGB565, TLUTFormat::RGB5A3})
    {
      Image expected(width, height);
      for (s32 i = 0; i < width * height; ++i)
      {
        TexDecoder_DecodeTexel(expected.texels[i].data(), source, i % width, i / width, width - 1,
                               format, palette, entries);
      }
      // The decoder may choose its code by the CPU's features, so a default description is tried
      // as well as the host's own.
      for (const Common::CPUInfo& cpu : {Common::CPUInfo{}, cpu_info})
      {
        Image image(width, height);
        _TexDecoder_DecodeImpl(image.Data(), source.data(), width, height, format, palette.data(),
                               entries, cpu);
        EXPECT_EQ(image.texels, expected.texels) << u32(format) << ", SSSE3 " << cpu.has_ssse3;
      }
    }
  }
}

TEST(TextureDecoder, JoinsTheTwoBanksOfRGBA8)
{
  constexpr s32 width = 12, height = 8;
  const Bytes whole = RandomBytes(width * height * 4, 3);
  std::array<Bytes, 2> banks;
  // Chunks of 32 bytes alternate: bytes 0 to 31 go to the first bank, 32 to 63 to the second, 64
  // to 95 to the first again.
  for (std::size_t i = 0; i < whole.size(); ++i)
    banks[i / 32 % 2].push_back(whole[i]);

  Image expected(width, height), image(width, height), texels(width, height);
  TexDecoder_DecodeImage(expected.Data(), whole.data(), width, height, RGBA8, nullptr, {});
  TexDecoder_DecodeImageRGBA8FromTmem(image.Data(), banks[0].data(), banks[1].data(), width,
                                      height);
  for (s32 i = 0; i < width * height; ++i)
  {
    TexDecoder_DecodeTexelRGBA8FromTmem(texels.texels[i].data(), banks[0], banks[1], i % width,
                                        i / width, width - 1);
  }
  EXPECT_EQ(image.texels, expected.texels);
  EXPECT_EQ(texels.texels, expected.texels);
}

TEST(TextureDecoder, XFBRowsFollowTheStrideAndMayBeOdd)
{
  // Each row is 4 bytes of one pixel pair and the second row starts at byte 6, so the nines are
  // padding. With a width of 1, only the first luma of each pair may be used.
  const Bytes source{255, 128, 0, 128, 9, 9, 0, 128, 255, 128};
  Image image(1, 2);
  TexDecoder_DecodeXFBImage(image.Data(), source.data(), 1, 2, 6);
  EXPECT_THAT(image.texels, testing::ElementsAre(WHITE, BLACK));
}

TEST(TextureDecoder, InvalidFormatsAlertAndWriteNothing)
{
  AlertRecorder alerts;
  // It also serves as the palette below: 256 entries of two bytes for C8.
  const Bytes source(512);
  Image image(8, 4);
  // This call adds no alert, so the first message expected below comes from the next one.
  TexDecoder_DecodeImage(image.Data(), source.data(), 8, 4, C8, source.data(), TLUTFormat(3));
  TexDecoder_DecodeImage(image.Data(), source.data(), 8, 4, TextureFormat(11), nullptr, {});
  EXPECT_THAT(image.texels, Each(UNTOUCHED));

  EXPECT_EQ(GetBlockHeightInTexels(TextureFormat(7)), 4u);
  EXPECT_EQ(TexDecoder_GetEncodedSizeInBytes(8, 8, TextureFormat(16)), 32);
  EXPECT_EQ(GetEFBCopyBlockWidthInTexels(EFBCopyFormat(13)), 8u);
  EXPECT_EQ(alerts.Take(),
            "Invalid Texture Format Invalid (11)! (_TexDecoder_DecodeImpl)\n"
            "Invalid Texture Format Invalid (7)! (GetBlockHeightInTexels)\n"
            "Invalid Texture Format Invalid (16)! (GetTexelSizeInNibbles)\n"
            "Invalid EFB Copy Format Invalid (13)! (GetEFBCopyBlockWidthInTexels)\n");
}

TEST(TextureDecoder, TheOverlayNamesTheFormatInsideTheImage)
{
  const auto decode = [](s32 width, s32 height)
  {
    Image image(width, height);
    TexDecoder_DecodeImage(image.Data(), Bytes(width * height, 0x77).data(), width, height, I8,
                           nullptr, {});
    std::string picture;
    for (s32 i = 0; i < width * height; ++i)
      picture += image.texels[i] == BLACK ? '#' : image.texels[i] == WHITE ? ' ' : '.';
    return picture;
  };

  TexDecoder_SetOverlayOptions(true, false);
  EXPECT_EQ(decode(32, 4),
            "                        ........"
            "###  ###      #  #  #   ........"
            " #  #   #    #  ##   #  ........"
            " #  #   #   #    #    # ........");
  EXPECT_EQ(decode(8, 4).find('.'), std::string::npos);
  TexDecoder_SetOverlayOptions(true, true);
  // The second option moves the overlay: its first white texel is now at column 300 of row 235, no
  // longer in the top left corner.
  EXPECT_EQ(decode(640, 480).find(' '), 235u * 640 + 300);
  TexDecoder_SetOverlayOptions(false, false);
  EXPECT_EQ(decode(8, 4), std::string(32, '.'));
}
