/*
 * Writes the name of a texture's format over its decoded texels, in a small font kept as pictures
 * of text. `TexDecoder_DecodeImage` decodes first and then, if the overlay is on,
 * `TexDecoder_DrawFormatOverlay` looks up one glyph after another and copies it in, moving right
 * by each glyph's width. Two flags, set through `TexDecoder_SetOverlayOptions`, are shared by all
 * calls; changing them leaves pictures that are already decoded as they were.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/Textures/TextureDecoder.h"

namespace
{
constexpr s32 GLYPH_HEIGHT = 10;
// Centring reckons with this width, whatever the name's real length, so the left edge is the same
// for every format on textures of one size.
constexpr s32 TYPICAL_TEXT_WIDTH = 40;
// Opaque black; the top byte is the alpha.
constexpr u32 INK = 0xFF000000;
constexpr u32 PAPER = 0xFFFFFFFF;

using Picture = std::array<std::string_view, GLYPH_HEIGHT>;

/// Glyphs side by side, each closed by a bar.
struct Strip
{
  // A character's place in here is the number of its glyph in `rows`, counted from 0.
  std::string_view characters;
  Picture rows;
};

// clang-format off
constexpr Strip FONT[] = {
    {"0123456789 ", {
        "      |    |      |      |      |      |      |      |      |      |  |",
        " ###  | #  | ###  |####  |   #  |##### |  ##  |##### | ###  | ###  |  |",
        "#   # |##  |#   # |    # |  ##  |#     | #    |    # |#   # |#   # |  |",
        "#  ## | #  |    # |    # | # #  |####  |#     |   #  |#   # |#   # |  |",
        "# # # | #  |   #  | ###  |#  #  |    # |####  |  #   | ###  | #### |  |",
        "##  # | #  |  #   |    # |##### |    # |#   # | #    |#   # |    # |  |",
        "#   # | #  | #    |    # |   #  |#   # |#   # | #    |#   # |   #  |  |",
        " ###  |### |##### |####  |   #  | ###  | ###  | #    | ###  | ##   |  |",
        "      |    |      |      |      |      |      |      |      |      |  |",
        "      |    |      |      |      |      |      |      |      |      |  |",
    }},
    {"ABCDEFGHIJKLM", {
        "      |      |      |      |      |      |      |      |    |      |      |      |      |",
        " ###  |####  | ###  |####  |##### |##### | ###  |#   # |### |  ### |#   # |#     |#   # |",
        "#   # |#   # |#   # |#   # |#     |#     |#   # |#   # | #  |   #  |#  #  |#     |## ## |",
        "#   # |#   # |#     |#   # |#     |#     |#     |#   # | #  |   #  |# #   |#     |# # # |",
        "##### |####  |#     |#   # |####  |####  |# ### |##### | #  |   #  |##    |#     |# # # |",
        "#   # |#   # |#     |#   # |#     |#     |#   # |#   # | #  |   #  |# #   |#     |#   # |",
        "#   # |#   # |#   # |#   # |#     |#     |#   # |#   # | #  |#  #  |#  #  |#     |#   # |",
        "#   # |####  | ###  |####  |##### |#     | #### |#   # |### | ##   |#   # |##### |#   # |",
        "      |      |      |      |      |      |      |      |    |      |      |      |      |",
        "      |      |      |      |      |      |      |      |    |      |      |      |      |",
    }},
    {"NOPQRSTUVWXYZ", {
        "      |      |      |      |      |      |      |      |      |      |      |      |      |",
        "#   # | ###  |####  | ###  |####  | #### |##### |#   # |#   # |#   # |#   # |#   # |##### |",
        "##  # |#   # |#   # |#   # |#   # |#     |  #   |#   # |#   # |#   # |#   # |#   # |    # |",
        "##  # |#   # |#   # |#   # |#   # |#     |  #   |#   # |#   # |#   # | # #  | # #  |   #  |",
        "# # # |#   # |####  |#   # |####  | ###  |  #   |#   # |#   # |# # # |  #   |  #   |  #   |",
        "#  ## |#   # |#     |# # # |# #   |    # |  #   |#   # | # #  |# # # | # #  |  #   | #    |",
        "#  ## |#   # |#     |#  #  |#  #  |    # |  #   |#   # | # #  |## ## |#   # |  #   |#     |",
        "#   # | ###  |#     | ## # |#   # |####  |  #   | ###  |  #   |#   # |#   # |  #   |##### |",
        "      |      |      |      |      |      |      |      |      |      |      |      |      |",
        "      |      |      |      |      |      |      |      |      |      |      |      |      |",
    }},
    {"abcdefghijklm", {
        "     |     |     |     |     |    |     |     |  |   |     |   |      |",
        "     |#    |     |   # |     | ## |     |#    |# | # |#    |#  |      |",
        "     |#    |     |   # |     | #  |     |#    |  |   |#    |#  |      |",
        " ##  |###  | ### | ### | ##  |### | ### |###  |# | # |#  # |#  |####  |",
        "   # |#  # |#    |#  # |#  # | #  |#  # |#  # |# | # |# #  |#  |# # # |",
        " ### |#  # |#    |#  # |#### | #  |#  # |#  # |# | # |##   |#  |# # # |",
        "#  # |#  # |#    |#  # |#    | #  |#  # |#  # |# | # |# #  |#  |# # # |",
        " ### |###  | ### | ### | ### | #  | ### |#  # |# | # |#  # | # |# # # |",
        "     |     |     |     |     |    |   # |     |  | # |     |   |      |",
        "     |     |     |     |     |    | ##  |     |  |#  |     |   |      |",
    }},
    {"nopqrstuvwxyz()", {
        "     |     |     |     |    |     |    |     |      |      |      |     |     |    |    |",
        "     |     |     |     |    |     | #  |     |      |      |      |     |     |  # |#   |",
        "     |     |     |     |    |     | #  |     |      |      |      |     |     | #  | #  |",
        "###  | ##  |###  | ### |# # | ### |### |#  # |#   # |#   # |#   # |#  # |#### |#   |  # |",
        "#  # |#  # |#  # |#  # |##  |#    | #  |#  # |#   # |#   # | # #  |#  # |   # |#   |  # |",
        "#  # |#  # |#  # |#  # |#   | ##  | #  |#  # | # #  |# # # |  #   |#  # | ##  |#   |  # |",
        "#  # |#  # |#  # |#  # |#   |   # | #  |#  # | # #  |# # # | # #  |#  # |#    | #  | #  |",
        "#  # | ##  |###  | ### |#   |###  |  # | ### |  #   | # #  |#   # | ### |#### |  # |#   |",
        "     |     |#    |   # |    |     |    |     |      |      |      |   # |     |    |    |",
        "     |     |#    |   # |    |     |    |     |      |      |      | ##  |     |    |    |",
    }},
};
// clang-format on

bool s_enabled = false;
// Otherwise the text starts in the top left corner.
bool s_centred = false;

/// A character that the font lacks is a space.
Picture GetGlyph(char character)
{
  for (const Strip& strip : FONT)
  {
    const std::size_t index = strip.characters.find(character);
    if (index == std::string_view::npos)
      continue;

    // Walks over the bars of the top row, which stand in the same columns as those of the other
    // rows. For '1', index 1, the bar at 6 makes `left` 7, and the next bar at 11 makes the width
    // 4.
    std::size_t left = 0;
    for (std::size_t i = 0; i < index; ++i)
      left = strip.rows[0].find('|', left) + 1;
    const std::size_t width = strip.rows[0].find('|', left) - left;

    // A copy of views; cutting them leaves the font as it is.
    Picture glyph = strip.rows;
    for (std::string_view& row : glyph)
      row = row.substr(left, width);
    return glyph;
  }
  // This ends, since the first strip has a space, two columns wide.
  return GetGlyph(' ');
}
}  // namespace

void TexDecoder_SetOverlayOptions(bool enabled, bool centred)
{
  s_enabled = enabled;
  s_centred = centred;
}

void TexDecoder_DrawFormatOverlay(u8* dst, s32 width, s32 height, TextureFormat format)
{
  // For a width of 128 the text starts at (128 - 40) / 2 = 44. A texture narrower than the typical
  // text gives 0, not a negative start.
  s32 left = s_centred ? (width - std::min(width, TYPICAL_TEXT_WIDTH)) >> 1 : 0;
  const s32 top = s_centred ? (height - std::min(height, GLYPH_HEIGHT)) >> 1 : 0;

  for (const char character : fmt::format("{}", format))
  {
    const Picture glyph = GetGlyph(character);
    const s32 glyph_width = s32(glyph[0].size());
    // A picture lower than a glyph gets only the glyph's upper rows.
    for (s32 y = 0; y < std::min(GLYPH_HEIGHT, height - top); ++y)
    {
      // Cuts the text at the right edge. Past it `width - left` is negative and the loop does not
      // run; that needs the signed types, since an unsigned difference would be huge.
      for (s32 x = 0; x < std::min(glyph_width, width - left); ++x)
      {
        // The gaps are painted too, so the text stays legible on a dark picture.
        const u32 texel = glyph[y][x] == '#' ? INK : PAPER;
        // Rows lie `width` texels apart without padding. The copy asks no alignment of `dst`.
        std::memcpy(dst + ((top + y) * width + left + x) * sizeof(texel), &texel, sizeof(texel));
      }
    }
    // No spacing is added, as the glyphs bring their own blank column at the right.
    left += glyph_width;
  }
}

void TexDecoder_DecodeImage(u8* dst, const u8* src, s32 width, s32 height, TextureFormat format,
                            const u8* palette, TLUTFormat palette_format)
{
  // The decoder writes the picture's texels, so the text has to come second or it would be painted
  // over.
  _TexDecoder_DecodeImpl(dst, src, width, height, format, palette, palette_format);
  if (s_enabled)
    TexDecoder_DrawFormatOverlay(dst, width, height, format);
}
