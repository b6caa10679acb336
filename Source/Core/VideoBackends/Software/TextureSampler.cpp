/*
 * Turns a texel coordinate and a level of detail into one filtered colour. SampleTexture finds the
 * unit's entry in s_textures, or fills it from the BP registers at first use, then picks one mip
 * level or blends two. For each level, SampleLevel finds where its bytes start, wraps the
 * coordinates and decodes one texel or four. The entries have no lock and keep the registers as
 * they were at the lookup, so a register change shows only after ForgetTextures.
 */
#include "VideoBackends/Software/TextureSampler.h"

#include <optional>
#include <span>
#include <utility>

#include "Common/Alert.h"
#include "Core/HW/Memmap.h"
#include "Core/System.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "VideoCommon/Textures/TextureGeometry.h"

namespace SW::TextureSampler
{
namespace
{
using Bytes = std::span<const u8>;

/// Each span runs to the end of the memory that it lies in.
struct Texture
{
  TextureUnit registers;
  Bytes texels;
  Bytes palette;
  Bytes odd_bank;  // of a preloaded texture
};

// The registers in an entry are a copy, but its spans point into live memory and hold no texels of
// their own.
std::array<std::optional<Texture>, NUM_TEXTURE_UNITS> s_textures;

Texture LookUpTexture(u32 unit)
{
  const TextureUnit registers = bpmem.Texture(unit);
  const Bytes tmem = g_texture_memory;
  Texture texture{registers, {}, tmem.subspan(registers.palette.ByteOffset()), {}};
  if (registers.image1.preloaded)
  {
    texture.texels = tmem.subspan(registers.image1.ByteOffset());
    texture.odd_bank = tmem.subspan(registers.image2.ByteOffset());
  }
  else
  {
    const Memory::HostSpan span =
        Core::System::GetInstance().GetMemory().GetHostSpanForAddress(registers.image3.Address());
    texture.texels = {span.data, span.size};
  }
  return texture;
}

/// The levels follow each other, in texture memory by turns in its two banks. None is smaller than
/// a block.
Bytes TexelsOfLevel(const Texture& texture, u32 level)
{
  const TexImage0 image = texture.registers.image0;
  Bytes texels = texture.texels, next = texture.odd_bank;
  u32 width = image.width_minus_1 + 1, height = image.height_minus_1 + 1;
  for (; level > 0; --level, width /= 2, height /= 2)
  {
    // A level smaller than a block still fills a whole one, so its sides are raised before its
    // size is counted. With 4-bit texels in blocks of 8 by 8, a 4 by 4 level takes 1 * 8 * 8 / 2 =
    // 32 bytes.
    width = std::max<u32>(width, GetBlockWidthInTexels(image.format));
    height = std::max<u32>(height, GetBlockHeightInTexels(image.format));
    const std::size_t size = GetTexelSizeInNibbles(image.format) * width * height / 2;
    // The bound keeps subspan valid when the registers describe more than memory holds; the span
    // is then empty.
    texels = texels.subspan(std::min(size, texels.size()));
    // Level 1 starts the odd bank and level 2 follows level 0 in the even one, since `next` has
    // already been moved past the level it held.
    if (texture.registers.image1.preloaded)
      std::swap(texels, next);
  }
  return texels;
}

/// Only clamping works for a size that is no power of two.
s32 WrapTexelCoord(s32 coord, WrapMode mode, s32 size)
{
  switch (mode)
  {
    case WrapMode::Clamp:
      break;
    case WrapMode::Repeat:
      // Negative coordinates wrap as well: for a size of 8, -1 & 7 is 7.
      return coord & (size - 1);
    case WrapMode::Mirror:
      // Every second repetition runs backwards. For a size of 8, 9 has bit 8 set, and ~9 & 7 is 6;
      // -1 gives 0.
      return (coord & size ? ~coord : coord) & (size - 1);
    default:
      Common::ShowWarning(LogType::Video, "Invalid wrap mode: {}", mode);
  }
  return std::clamp(coord, 0, size - 1);
}

RGBA SampleLevel(const Texture& texture, TexCoord coord, u32 level, bool linear)
{
  const TextureUnit& registers = texture.registers;
  // 64 columns give 63 >> 1 = 31 at level 1. The result stops at 0, so a level keeps at least one
  // column.
  const s32 last_column = s32(registers.image0.width_minus_1 >> level);
  const s32 last_row = s32(registers.image0.height_minus_1 >> level);
  const Bytes texels = TexelsOfLevel(texture, level);

  const auto column = [&](s32 i)
  { return WrapTexelCoord(i, registers.mode0.wrap_s, last_column + 1); };
  const auto row = [&](s32 j) { return WrapTexelCoord(j, registers.mode0.wrap_t, last_row + 1); };
  // Its alpha and red lie in the even bank, its green and blue in the odd one.
  const bool is_split =
      level == 0 && registers.image1.preloaded && registers.image0.format == TextureFormat::RGBA8;
  const auto decode = [&](s32 i, s32 j)
  {
    RGBA texel{};
    if (is_split)
    {
      TexDecoder_DecodeTexelRGBA8FromTmem(texel.data(), texels, texture.odd_bank, i, j,
                                          last_column);
    }
    else
    {
      TexDecoder_DecodeTexel(texel.data(), texels, i, j, last_column, registers.image0.format,
                             texture.palette, registers.palette.format);
    }
    return texel;
  };

  // The shift by 7 rounds down, so a coordinate of -1 lies in texel -1, not 0, and wraps from
  // there.
  if (!linear)
    return decode(column(coord.s >> level >> 7), row(coord.t >> level >> 7));

  // From the centre of the texel up and to the left.
  const s32 s = (coord.s >> level) - 64, t = (coord.t >> level) - 64;
  // Both neighbours wrap on their own, so Repeat blends the last column with the first. A
  // coordinate of 0 gives s = -64: texels -1 and 0, with a weight of 64 out of 128 each.
  const s32 left = column(s >> 7), right = column((s >> 7) + 1);
  const s32 top = row(t >> 7), bottom = row((t >> 7) + 1);
  const RGBA top_left = decode(left, top), top_right = decode(right, top);
  const RGBA bottom_left = decode(left, bottom), bottom_right = decode(right, bottom);

  // The weights add up to 128, so a mix of mixes is scaled by 128 * 128, which the shift by 14
  // removes at the end.
  const auto mix = [](s32 a, s32 b, s32 weight) { return a * (128 - weight) + b * weight; };
  RGBA sample;
  for (u32 i = 0; i < 4; ++i)
  {
    const s32 upper = mix(top_left[i], top_right[i], s & 127);
    const s32 lower = mix(bottom_left[i], bottom_right[i], s & 127);
    sample[i] = u8(mix(upper, lower, t & 127) >> 14);
  }
  return sample;
}
}  // namespace

void ForgetTextures()
{
  for (std::optional<Texture>& texture : s_textures)
    texture.reset();
}

RGBA SampleTexture(TexCoord coord, LevelOfDetail lod, u32 unit)
{
  if (!s_textures[unit])
    s_textures[unit].emplace(LookUpTexture(unit));
  const Texture& texture = *s_textures[unit];

  const MipMode mode = texture.registers.mode0.mip_mode;
  // Beyond this point the level of detail is positive, which the casts to u32 below rely on.
  if (lod.sixteenths <= 0 || mode == MipMode::None)
    return SampleLevel(texture, coord, 0, lod.linear);

  // Point takes the nearest level: 23 sixteenths give 31 / 16 = 1, and 24 give 32 / 16 = 2. Linear
  // rounds down and blends with the next level: 20 sixteenths are 12 parts of level 1 and 4 of
  // level 2.
  const u32 level = u32(lod.sixteenths + (mode == MipMode::Point ? 8 : 0)) / 16;
  const u32 fraction = u32(lod.sixteenths) % 16;
  RGBA sample = SampleLevel(texture, coord, level, lod.linear);
  if (mode == MipMode::Linear && fraction != 0)
  {
    const RGBA smaller = SampleLevel(texture, coord, level + 1, lod.linear);
    for (u32 i = 0; i < 4; ++i)
      sample[i] = u8((sample[i] * (16 - fraction) + smaller[i] * fraction) >> 4);
  }
  return sample;
}
}  // namespace SW::TextureSampler
