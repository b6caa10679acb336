#pragma once

#include <span>

#include "Common/CPUInfo.h"
#include "Common/Types.h"
#include "VideoCommon/Textures/TextureGeometry.h"

enum class TLUTFormat : u32;

// From the guest's texture formats to texels of four bytes: R, G, B, A. For any thread.

/// The texel at column `s` and row `t`. `image_width` is the width less one, as the registers hold
/// it. What lies beyond `src` or `palette` reads as zeros; an invalid format leaves `dst` alone.
void TexDecoder_DecodeTexel(u8* dst, std::span<const u8> src, s32 s, s32 t, s32 image_width,
                            TextureFormat format, std::span<const u8> palette,
                            TLUTFormat palette_format);
/// In texture memory an RGBA8 texture has its alpha and red in one bank, green and blue in the
/// other.
void TexDecoder_DecodeTexelRGBA8FromTmem(u8* dst, std::span<const u8> src_ar,
                                         std::span<const u8> src_gb, s32 s, s32 t, s32 image_width);
/// `entry` is the two bytes as they lie in memory, not swapped.
u32 DecodePaletteEntry(u16 entry, TLUTFormat palette_format);

/// A whole image, with the format's name on it if that overlay is on. `width` and `height` are
/// whole tiles' worth, and the source and the palette are complete.
void TexDecoder_DecodeImage(u8* dst, const u8* src, s32 width, s32 height, TextureFormat format,
                            const u8* palette, TLUTFormat palette_format);
/// The same without the overlay, by the instructions that `cpu` has.
void _TexDecoder_DecodeImpl(u8* dst, const u8* src, s32 width, s32 height, TextureFormat format,
                            const u8* palette, TLUTFormat palette_format,
                            const Common::CPUInfo& cpu = cpu_info);
void TexDecoder_DecodeImageRGBA8FromTmem(u8* dst, const u8* src_ar, const u8* src_gb, s32 width,
                                         s32 height);
/// `stride` is the distance of the source's rows in bytes.
void TexDecoder_DecodeXFBImage(u8* dst, const u8* src, u32 width, u32 height, u32 stride);

void TexDecoder_DrawFormatOverlay(u8* dst, s32 width, s32 height, TextureFormat format);
/// Not while another thread decodes.
void TexDecoder_SetOverlayOptions(bool enabled, bool centred);
