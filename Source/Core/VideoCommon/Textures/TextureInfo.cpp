/*
 * Describes the texture that a unit's registers select, walks its smaller levels and derives its
 * name. FromStage turns the registers into spans of main or texture memory, and the constructor
 * works out the block-aligned size and checks that the base level and the palette fit. No texels
 * are copied, so the name's hashes reflect what the memory holds at the time of the call. MipWalk
 * uses up its own copies of the spans level by level, which leaves the TextureInfo unchanged.
 */
#include "VideoCommon/Textures/TextureInfo.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include <xxhash.h>

#include "Common/Align.h"
#include "Common/Log.h"
#include "Core/HW/Memmap.h"
#include "Core/System.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Textures/TextureGeometry.h"

namespace
{
/// Beyond all RAM. The address register means nothing for a preloaded texture.
constexpr u32 TMEM_ADDRESS = 0xF0000000;

using Bytes = std::span<const u8>;
using ByteVector = u8 __attribute__((vector_size(16)));

// A plain subspan beyond the end would be undefined. This gives an empty span instead, which then
// counts as too small for any level.
Bytes Skip(Bytes bytes, std::size_t count)
{
  return bytes.subspan(std::min(count, bytes.size()));
}

/// The lowest and the highest of all bytes that it is shown.
class ByteRange
{
public:
  // Works on sixteen lanes side by side, each with its own minimum and maximum. Only GetMin and
  // GetMax fold the lanes into one value.
  void Include(ByteVector bytes)
  {
    m_min = bytes < m_min ? bytes : m_min;
    m_max = bytes > m_max ? bytes : m_max;
  }
  u32 GetMin() const { return std::ranges::min(std::bit_cast<std::array<u8, 16>>(m_min)); }
  u32 GetMax() const { return std::ranges::max(std::bit_cast<std::array<u8, 16>>(m_max)); }

private:
  // The start values are 255 and 0 in every lane, so the first bytes included replace both.
  ByteVector m_min = ~ByteVector{};
  ByteVector m_max{};
};
}  // namespace

std::string TextureNameParts::GetFullName() const
{
  // The palette part brings its own underscore, so without a palette the format number follows the
  // texel hash directly. The empty parts of an invalid texture give two underscores, not an empty
  // string.
  return fmt::format("{}_{}{}_{}", base_name, hash_name, palette_name, format_name);
}

// Members are initialised in the order of their declaration, so m_block_width and m_block_height
// must stay declared ahead of the expanded sizes that read them.
TextureInfo::TextureInfo(u32 stage, Bytes data, Bytes palette, u32 address, TextureFormat format,
                         TLUTFormat palette_format, u32 width, u32 height, bool from_tmem,
                         Bytes tmem_odd, Bytes tmem_even, std::optional<u32> mip_count)
    : m_data(data),
      m_palette(palette),
      m_address(address),
      m_from_tmem(from_tmem),
      m_tmem_even(tmem_even),
      m_tmem_odd(tmem_odd),
      m_format(format),
      m_palette_format(palette_format),
      m_mipmaps_enabled(mip_count.has_value()),
      m_block_width(GetBlockWidthInTexels(format)),
      m_expanded_width(Common::AlignUp(width, m_block_width)),
      m_raw_width(width),
      m_block_height(GetBlockHeightInTexels(format)),
      m_expanded_height(Common::AlignUp(height, m_block_height)),
      m_raw_height(height),
      m_stage(stage)
{
  // Stays unset for a format without a palette, which is what IsPaletted tests. This and the
  // texture size must be known before CheckAddresses runs.
  if (const u32 palette_size = TexDecoder_GetPaletteSize(format))
    m_palette_size = palette_size;
  m_texture_size = TexDecoder_GetEncodedSizeInBytes(m_expanded_width, m_expanded_height, format);
  m_valid = CheckAddresses();

  // The chain ends at 1 x 1, whatever the registers ask for.
  const u32 smaller_levels = u32(std::bit_width(std::max(width, height) / 2));
  // For 64 x 16 the larger side halved is 32, whose bit width is 6, so at most six levels follow,
  // with widths 32, 16, 8, 4, 2 and 1.
  m_mip_count = std::min(mip_count.value_or(0), smaller_levels);
}

TextureInfo TextureInfo::FromStage(u32 stage)
{
  const TextureUnit unit = bpmem.Texture(stage);
  const Bytes tmem = g_texture_memory;
  const u32 address =
      unit.image1.preloaded ? TMEM_ADDRESS + unit.image1.ByteOffset() : unit.image3.Address();

  std::optional<u32> mip_count;
  // The limit counts sixteenths of a level and is rounded up: 33 gives 48 / 16 = 3 levels, 32
  // gives 47 / 16 = 2. A limit of 0 still counts as mipmapped and keeps the "_m" in the name.
  if (unit.mode0.mip_mode != MipMode::None)
    mip_count = (unit.mode1.max_lod + 15) / 16;

  Bytes data, even, odd;
  if (unit.image1.preloaded)
  {
    data = even = tmem.subspan(unit.image1.ByteOffset());
    odd = tmem.subspan(unit.image2.ByteOffset());
  }
  else
  {
    const auto memory = Core::System::GetInstance().GetMemory().GetHostSpanForAddress(address);
    data = {memory.data, memory.size};
  }

  return TextureInfo(stage, data, tmem.subspan(unit.palette.ByteOffset()), address,
                     unit.image0.format, unit.palette.format, unit.image0.width_minus_1 + 1,
                     unit.image0.height_minus_1 + 1, unit.image1.preloaded, odd, even, mip_count);
}

bool TextureInfo::CheckAddresses() const
{
  if (m_data.size() < m_texture_size ||
      (IsSplitBetweenBanks() && m_tmem_odd.size() < m_texture_size / 2))
  {
    LogError(LogType::Video, "Trying to use an invalid texture address {:#010x}", m_address);
    return false;
  }
  if (m_palette.size() < m_palette_size.value_or(0))
  {
    LogError(LogType::Video, "Trying to use an invalid TLUT address {:#010x}", m_address);
    return false;
  }
  return true;
}

TextureInfo::MipWalk::MipWalk(const TextureInfo& info)
    : m_info(&info),
      m_main(Skip(info.m_data, info.m_texture_size)),
      m_even(Skip(info.m_tmem_even, info.m_texture_size)),
      m_odd(info.m_tmem_odd)
{
  // The level starts at 0, so this step puts a new walk on level 1, or at its end if there are no
  // smaller levels.
  ++*this;
}

TextureInfo::MipWalk& TextureInfo::MipWalk::operator++()
{
  MipLevel& mip = m_level;
  // The level is now one past the count, which is what the comparison with end() looks for. The
  // other fields keep the values of the last level.
  if (++mip.level > m_info->m_mip_count)
    return *this;

  // The shorter side reaches 0 first and is held at 1: at level 5 of a 64 x 16 texture, 16 >> 5 is
  // 0.
  mip.raw_width = std::max(m_info->m_raw_width >> mip.level, 1u);
  mip.raw_height = std::max(m_info->m_raw_height >> mip.level, 1u);
  mip.expanded_width = Common::AlignUp(mip.raw_width, m_info->m_block_width);
  mip.expanded_height = Common::AlignUp(mip.raw_height, m_info->m_block_height);
  mip.size =
      TexDecoder_GetEncodedSizeInBytes(mip.expanded_width, mip.expanded_height, m_info->m_format);

  // In texture memory the levels take turns between the banks.
  Bytes& source = !m_info->m_from_tmem ? m_main : mip.level % 2 == 1 ? m_odd : m_even;
  // Once a level does not fit, Skip leaves its source empty, so later levels from that source are
  // absent too. The pointer is set even then, so callers must look at present first.
  mip.present = source.size() >= mip.size;
  mip.data = source.data();
  source = Skip(source, mip.size);
  return *this;
}

u32 TextureInfo::GetFullLevelSize() const
{
  u32 size = m_texture_size;
  for (const MipLevel& mip : GetMipLevels())
    size += mip.present ? mip.size : 0;
  return size;
}

/// From the lowest to the highest entry that a texel of the base level names.
Bytes TextureInfo::GetUsedPalette() const
{
  ByteRange range;
  // Needs a valid texture, as the copy below is unchecked. Paletted formats have blocks of 32
  // bytes, so steps of 16 end exactly at the texture's size.
  for (u32 offset = 0; offset < m_texture_size; offset += sizeof(ByteVector))
  {
    ByteVector bytes;
    std::memcpy(&bytes, &m_data[offset], sizeof(bytes));
    if (m_format == TextureFormat::C4)
    {
      range.Include(bytes & 0xF);
      range.Include(bytes >> 4);
    }
    else if (m_format == TextureFormat::C8)
    {
      range.Include(bytes);
    }
    else
    {
      // Only an index's upper byte counts. The names in existing texture packs depend on that.
      using Halfwords = u16 __attribute__((vector_size(16)));
      // On a little-endian host the index's upper byte is the low half of the lane. Bytes 12 34
      // (hex) load as 0x3412, the mask leaves 0x12, and the product 0x1212 fills both bytes, so
      // that no stray zero pulls the minimum down.
      range.Include(ByteVector((Halfwords(bytes) & 0x3F) * 0x0101));
    }
  }

  const u32 step = m_format == TextureFormat::C14X2 ? 256 : 1;
  const u32 first = range.GetMin() * step;
  const u32 last = range.GetMax() * step;
  // For C14X2, upper bytes from 1 to 3 give entries 256 to 768, which are 513 entries or 1026
  // bytes from offset 512.
  return m_palette.subspan(first * sizeof(u16), (last - first + 1) * sizeof(u16));
}

TextureNameParts TextureInfo::CalculateNameParts() const
{
  if (!m_valid)
    return {};

  TextureNameParts parts;
  parts.base_name =
      fmt::format("{}{}x{}{}", "tex1_", m_raw_width, m_raw_height, m_mipmaps_enabled ? "_m" : "");
  parts.hash_name = fmt::format("{:016x}", XXH64(m_data.data(), m_texture_size, 0));
  if (IsPaletted())
  {
    const Bytes palette = GetUsedPalette();
    parts.palette_name = fmt::format("_{:016x}", XXH64(palette.data(), palette.size(), 0));
  }
  // The enum's number becomes part of the name, so renumbering the formats would orphan existing
  // texture packs.
  parts.format_name = std::to_string(u32(m_format));
  return parts;
}
