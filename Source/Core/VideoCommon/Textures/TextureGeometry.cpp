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
using GeometryTable = std::array<Geometry, 16>;

constexpr Geometry INVALID_GEOMETRY{8, 4, 1};

constexpr GeometryTable TEXTURE_GEOMETRY{{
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

constexpr GeometryTable COPY_GEOMETRY{{
    {8, 8, 1},  // R4
    {8, 4, 2},  // R8_0x1
    {8, 4, 2},  // RA4
    {4, 4, 4},  // RA8
    {4, 4, 4},  // RGB565
    {4, 4, 4},  // RGB5A3
    {4, 4, 8},  // RGBA8
    {8, 4, 2},  // A8
    {8, 4, 2},  // R8
    {8, 4, 2},  // G8
    {8, 4, 2},  // B8
    {4, 4, 4},  // RG8
    {4, 4, 4},  // GB8
    {},
    {},
    {16, 1, 4},  // XFB
}};

bool IsIn(const GeometryTable& table, u32 format)
{
  return format < table.size() && table[format].width != 0;
}

Geometry GetGeometry(TextureFormat format, const char* caller)
{
  if (IsIn(TEXTURE_GEOMETRY, u32(format)))
    return TEXTURE_GEOMETRY[u32(format)];
  Common::ShowWarning(LogType::Video, "Invalid Texture Format {}! ({})", format, caller);
  return INVALID_GEOMETRY;
}

Geometry GetGeometry(EFBCopyFormat format, const char* caller)
{
  if (IsIn(COPY_GEOMETRY, u32(format)))
    return COPY_GEOMETRY[u32(format)];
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
