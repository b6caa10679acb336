#pragma once

#include <iterator>
#include <optional>
#include <span>
#include <string>

#include "Common/Types.h"
#include "VideoCommon/Registers/TextureFormats.h"

/// The name under which texture packs, dumps and graphics mods know a texture.
struct TextureNameParts
{
  std::string base_name;
  std::string hash_name;
  std::string palette_name;
  std::string format_name;

  std::string GetFullName() const;
};

/// A texture as a unit's registers describe it. Points into the guest's memory and texture memory.
class TextureInfo
{
public:
  struct MipLevel
  {
    bool present = false;  // all of its data lies inside the memory that holds it
    const u8* data = nullptr;
    u32 size = 0;
    u32 expanded_width = 0;
    u32 raw_width = 0;
    u32 expanded_height = 0;
    u32 raw_height = 0;
    u32 level = 0;  // 1 for the first after the base level
  };

  /// A range of the levels after the base level.
  class MipWalk
  {
  public:
    explicit MipWalk(const TextureInfo& info);

    MipWalk begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    bool operator==(std::default_sentinel_t) const { return m_level.level > m_info->m_mip_count; }
    const MipLevel& operator*() const { return m_level; }
    MipWalk& operator++();

  private:
    const TextureInfo* m_info;
    std::span<const u8> m_main, m_even, m_odd;  // what the levels so far have left
    MipLevel m_level;
  };

  /// The spans reach to the end of the memory that they lie in.
  TextureInfo(u32 stage, std::span<const u8> data, std::span<const u8> palette, u32 address,
              TextureFormat format, TLUTFormat palette_format, u32 width, u32 height,
              bool from_tmem, std::span<const u8> tmem_odd, std::span<const u8> tmem_even,
              std::optional<u32> mip_count);
  static TextureInfo FromStage(u32 stage);

  /// The base level and the palette lie inside their memory.
  bool IsValid() const { return m_valid; }
  bool IsFromTmem() const { return m_from_tmem; }
  /// Its alpha and red lie in the even bank of texture memory, its green and blue in the odd one.
  bool IsSplitBetweenBanks() const { return m_from_tmem && m_format == TextureFormat::RGBA8; }
  u32 GetStage() const { return m_stage; }
  u32 GetAddress() const { return m_address; }
  const u8* GetData() const { return m_data.data(); }
  const u8* GetTmemOddData() const { return m_tmem_odd.data(); }
  TextureFormat GetFormat() const { return m_format; }

  bool IsPaletted() const { return m_palette_size.has_value(); }
  const u8* GetPalette() const { return m_palette.data(); }
  TLUTFormat GetPaletteFormat() const { return m_palette_format; }
  std::optional<u32> GetPaletteSize() const { return m_palette_size; }

  u32 GetRawWidth() const { return m_raw_width; }
  u32 GetRawHeight() const { return m_raw_height; }
  /// Rounded up to whole blocks.
  u32 GetExpandedWidth() const { return m_expanded_width; }
  u32 GetExpandedHeight() const { return m_expanded_height; }
  /// The bytes of the base level.
  u32 GetTextureSize() const { return m_texture_size; }

  u32 GetLevelCount() const { return m_mip_count + 1; }
  MipWalk GetMipLevels() const { return MipWalk(*this); }
  /// The bytes of all levels that are present.
  u32 GetFullLevelSize() const;

  /// Empty for an invalid texture.
  TextureNameParts CalculateNameParts() const;

private:
  bool CheckAddresses() const;
  std::span<const u8> GetUsedPalette() const;

  std::span<const u8> m_data;
  std::span<const u8> m_palette;
  u32 m_address;
  bool m_valid = false;
  bool m_from_tmem;
  std::span<const u8> m_tmem_even;
  std::span<const u8> m_tmem_odd;
  TextureFormat m_format;
  TLUTFormat m_palette_format;
  bool m_mipmaps_enabled;
  u32 m_mip_count = 0;
  u32 m_texture_size = 0;
  std::optional<u32> m_palette_size;
  u32 m_block_width;
  u32 m_expanded_width;
  u32 m_raw_width;
  u32 m_block_height;
  u32 m_expanded_height;
  u32 m_raw_height;
  u32 m_stage;
};
