#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Gfx/TexelBufferFormat.h"
#include "VideoCommon/Registers/TextureFormats.h"

// The shaders that decode a guest's texture on the host's GPU.

/// Offsets and the stride count elements of their texel buffer.
struct alignas(16) TextureDecodingUniforms
{
  std::array<u32, 2> u_dst_size;
  std::array<u32, 2> u_src_size;  // in whole blocks' worth of texels
  u32 u_src_offset;
  u32 u_src_row_stride;  // from one row of blocks to the next
  u32 u_palette_offset;
};

struct alignas(16) PaletteConversionUniforms
{
  float multiplier;  // from a normalised texel back to its index
  s32 texel_buffer_offset;
};

struct TextureDecodingShaderInfo
{
  TexelBufferFormat texel_buffer_format;
  u32 palette_bytes;  // 0 for a format without a palette
  u32 group_width;
  u32 group_height;
  bool one_dimensional;  // the groups are one flat list
  std::string_view source_text;
};

/// Null for a format that no shader decodes.
const TextureDecodingShaderInfo* GetTextureDecodingShaderInfo(TextureFormat format);
/// The work groups in x and y that cover a texture.
std::pair<u32, u32> GetDecodingDispatchGroups(const TextureDecodingShaderInfo& info, u32 width,
                                              u32 height);

/// A compute shader from the guest's bytes in texel buffer 0, and the palette's in texel buffer 1,
/// to an RGBA8 image. Empty for a format that no shader decodes.
std::string GenerateDecodingShader(TextureFormat format, std::optional<TLUTFormat> palette_format,
                                   APIType api);

/// A pixel shader from a texture of indices in sampler 1 and the palette in texel buffer 0.
std::string GeneratePaletteConversionPixelShader(TLUTFormat palette_format, APIType api);
