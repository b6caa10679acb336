/*
 * Answers how a texture format lays its texels out in blocks, from one table indexed by the
 * format's number. The functions for a single property look their row up through GetGeometry,
 * which warns about an unknown format and substitutes a fallback. A copy format is first mapped to
 * the texture format that has the same blocks, and the sizes and block counts are then worked out
 * from those figures.
 */
#include "VideoCommon/Textures/TextureGeometry.h"

#include <array>

#include "Common/Alert.h"
#include "Common/Align.h"
#include "VideoCommon/Registers/TextureFormats.h"

namespace
{
struct Geometry
{
  u8 width = 0;
  u8 height = 0;
  u8 nibbles = 0;
};

// No side is zero, so a caller that divides by one or aligns to it still works after the warning.
constexpr Geometry INVALID_GEOMETRY{8, 4, 1};

// A row holds width, height and nibbles per texel, and an empty row, known by its width of 0,
// marks an invalid format. I4 has 8 x 8 x 1 = 64 nibbles, or 32 bytes; RGBA8 has 4 x 4 x 8 = 128
// nibbles, or 64 bytes.
constexpr std::array<Geometry, 16> TEXTURE_GEOMETRY{{
    {8, 8, 1},  // I4
    {8, 4, 2},  // I8
    {8, 4, 2},  // IA4
    {4, 4, 4},  // IA8
    {4, 4, 4},  // RGB565
    {4, 4, 4},  // RGB5A3
    {4, 4, 8},  // RGBA8
    {},
    {8, 8, 1},  // C4
    {8, 4, 2},  // C8
    {4, 4, 4},  // C14X2
    {},
    {},
    {},
    {8, 8, 1},   // CMPR
    {16, 1, 4},  // XFB
}};

Geometry GetGeometry(TextureFormat format, const char* caller)
{
  if (u32(format) < TEXTURE_GEOMETRY.size() && TEXTURE_GEOMETRY[u32(format)].width != 0)
    return TEXTURE_GEOMETRY[u32(format)];
  Common::ShowWarning(LogType::Video, "Invalid Texture Format {}! ({})", format, caller);
  return INVALID_GEOMETRY;
}

Geometry GetGeometry(EFBCopyFormat format, const char* caller)
{
  // No test for an empty row is needed, as the mapping names only formats whose rows are filled.
  if (const std::optional<TextureFormat> texture_format = GetTextureFormatOfCopy(format))
    return TEXTURE_GEOMETRY[u32(*texture_format)];
  Common::ShowWarning(LogType::Video, "Invalid EFB Copy Format {}! ({})", format, caller);
  return INVALID_GEOMETRY;
}
}  // namespace

u32 GetBlockWidthInTexels(TextureFormat format)
{
  return GetGeometry(format, __func__).width;
}

u32 GetBlockHeightInTexels(TextureFormat format)
{
  return GetGeometry(format, __func__).height;
}

u32 GetTexelSizeInNibbles(TextureFormat format)
{
  return GetGeometry(format, __func__).nibbles;
}

std::optional<TextureFormat> GetTextureFormatOfCopy(EFBCopyFormat format)
{
  using enum TextureFormat;
  constexpr std::array<std::optional<TextureFormat>, 16> FORMATS = {
      I4, I8, IA4, IA8, RGB565, RGB5A3, RGBA8, I8, I8, I8, I8, IA8, IA8, {}, {}, XFB};
  return u32(format) < FORMATS.size() ? FORMATS[u32(format)] : std::nullopt;
}

u32 GetEFBCopyBlockWidthInTexels(EFBCopyFormat format)
{
  return GetGeometry(format, __func__).width;
}

u32 GetEFBCopyBlockHeightInTexels(EFBCopyFormat format)
{
  return GetGeometry(format, __func__).height;
}

u32 TexDecoder_GetPaletteSize(TextureFormat format)
{
  switch (format)
  {
    case TextureFormat::C4:
      return 16 * sizeof(u16);
    case TextureFormat::C8:
      return 256 * sizeof(u16);
    case TextureFormat::C14X2:
      return 16384 * sizeof(u16);
    default:
      return 0;
  }
}

s32 TexDecoder_GetEncodedSizeInBytes(s32 width, s32 height, TextureFormat format)
{
  // Halving comes last, so that one-nibble formats come out whole: 8 x 8 texels of I4 are 8 * 1 *
  // 8 / 2 = 32 bytes.
  return width * s32(GetTexelSizeInNibbles(format)) * height / 2;
}

u32 GetBlocksPerRow(TextureFormat format, u32 width)
{
  const u32 block_width = GetBlockWidthInTexels(format);
  return Common::DivideRoundingUp(width, block_width);
}

u32 GetRowsOfBlocks(TextureFormat format, u32 height)
{
  const u32 block_height = GetBlockHeightInTexels(format);
  return Common::DivideRoundingUp(height, block_height);
}

u32 GetBytesPerBlock(TextureFormat format)
{
  return format == TextureFormat::RGBA8 ? 64 : 32;
}
