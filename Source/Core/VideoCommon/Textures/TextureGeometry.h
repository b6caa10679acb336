#pragma once

#include <optional>

#include "Common/Types.h"

enum class EFBCopyFormat : u32;
enum class TextureFormat : u32;

// A texture lies in memory as rows of tiles ("blocks"). An invalid format raises an alert and
// counts as 8 x 4 texels of one nibble.
u32 GetBlockWidthInTexels(TextureFormat format);
u32 GetBlockHeightInTexels(TextureFormat format);
u32 GetTexelSizeInNibbles(TextureFormat format);

/// The one that has its blocks. Nothing, and no alert, for an invalid format.
std::optional<TextureFormat> GetTextureFormatOfCopy(EFBCopyFormat format);
u32 GetEFBCopyBlockWidthInTexels(EFBCopyFormat format);
u32 GetEFBCopyBlockHeightInTexels(EFBCopyFormat format);

/// In bytes; 0 for a format without a palette.
u32 TexDecoder_GetPaletteSize(TextureFormat format);
/// `width` and `height` are whole tiles' worth.
s32 TexDecoder_GetEncodedSizeInBytes(s32 width, s32 height, TextureFormat format);

/// Of an image of any size, whose last blocks may be partly used.
u32 GetBlocksPerRow(TextureFormat format, u32 width);
u32 GetRowsOfBlocks(TextureFormat format, u32 height);
u32 GetBytesPerBlock(TextureFormat format);
