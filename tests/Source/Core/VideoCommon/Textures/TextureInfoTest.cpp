/*
 * Writes registers of one texture unit and checks what TextureInfo derives from them: the name of
 * a texture, its number of mip levels, where each level lies and whether all of it fits in memory.
 * The helpers of the fixture pack sizes, formats and lod limits into register words, and
 * TextureInfo::FromStage then reads them back for the same unit. Registers keep their values
 * between the steps of a test, so later checks build on earlier settings.
 */
#include "VideoCommon/Textures/TextureInfo.h"

#include <vector>

#include <gmock/gmock.h>
#include <xxhash.h>

#include "Core/HW/Memmap.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "video/TestVideo.h"

using enum TextureFormat;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

namespace
{
constexpr u32 UNIT = 5;
constexpr u32 PRELOADED = 1 << 21;

class TextureInfoTest : public testing::Test, public TestVideo
{
protected:
  TextureInfoTest() { InitBPMemory(); }

  static void SetRegister(BPRegister kind, u32 value)
  {
    bpmem.SetWord(TextureUnitRegister(kind, UNIT), value);
  }
  static void SetImage(TextureFormat format, u32 width, u32 height)
  {
    // Width and height are stored less one, in fields that start at bits 0 and 10, with the format
    // from bit 20. 9 by 5 becomes 8 | 4 << 10.
    SetRegister(BP_TEX_IMAGE0, u32(format) << 20 | (height - 1) << 10 | (width - 1));
  }
  static void SetMaxLod(u32 sixteenths)
  {
    // A mip filter has to be on for the limit in the next register to count.
    SetRegister(BP_TEX_MODE0, 1 << 5);
    SetRegister(BP_TEX_MODE1, sixteenths << 8);
  }
  /// The offset from `base` and the size of each level; the size is 0 where it isn't present.
  static std::vector<std::pair<std::ptrdiff_t, u32>> Walk(const u8* base)
  {
    const TextureInfo info = TextureInfo::FromStage(UNIT);
    std::vector<std::pair<std::ptrdiff_t, u32>> levels;
    for (const TextureInfo::MipLevel& mip : info.GetMipLevels())
      levels.emplace_back(mip.data - base, mip.present ? mip.size : 0);
    return levels;
  }
};
}  // namespace

TEST_F(TextureInfoTest, NamesHashTheTilesAndTheUsedPartOfThePalette)
{
  u8* const palette = &g_texture_memory[3 * 512];
  // The second term makes blocks of 256 bytes differ. i * 7 alone repeats after 256 bytes, so a
  // hash taken at a wrong offset could still match.
  for (u32 i = 0; i < 32768; ++i)
    palette[i] = u8(i * 7 + i / 256);
  SetRegister(BP_TEX_PALETTE, 3);
  SetRegister(BP_TEX_IMAGE3, 0x1000 / 32);

  const struct
  {
    TextureFormat format;
    // Whole blocks count, not the 9 by 5 texels: C4 has blocks of 8 by 8 in 32 bytes, so it needs
    // 2 by 1 of them.
    u32 size;
    u8 fill;
    std::array<u8, 2> last_bytes;
    // In bytes, from the lowest entry used to the highest, two bytes each. The third case uses the
    // indices 5, 9 and 3, so entries 3 to 9 give offset 6 and length 14. For C14X2 the expected
    // range follows the first byte of a texel: 0xC2 & 0x3F is entry 0x200 and 0x05 is 0x500, which
    // makes 0x301 entries.
    u32 palette_offset, palette_length;
  } cases[] = {
      {RGBA8, 3 * 2 * 64, 1, {2, 3}, 0, 0},
      {C4, 2 * 32, 0x21, {0x21, 0x21}, 2, 4},
      {C4, 2 * 32, 0x55, {0x95, 0x53}, 6, 14},
      {C8, 2 * 2 * 32, 0x90, {0xF0, 0x7F}, 0xFE, 0xE4},
      {C14X2, 3 * 2 * 32, 0, {0, 2}, 0, 2},
      {C14X2, 3 * 2 * 32, 0xC2, {0x05, 0x3F}, 0x400, 0x602},
  };
  for (const auto& c : cases)
  {
    std::vector<u8> texels(c.size - 2, c.fill);
    texels.insert(texels.end(), c.last_bytes.begin(), c.last_bytes.end());
    system.GetMemory().CopyToEmu(0x1000, texels.data(), texels.size());
    SetImage(c.format, 9, 5);

    std::string name = fmt::format("tex1_9x5_{:016x}", XXH64(texels.data(), c.size, 0));
    if (c.palette_length != 0)
      name += fmt::format("_{:016x}", XXH64(palette + c.palette_offset, c.palette_length, 0));
    EXPECT_EQ(TextureInfo::FromStage(UNIT).CalculateNameParts().GetFullName(),
              fmt::format("{}_{}", name, u32(c.format)));
  }

  // The filter alone puts the "_m" in the name, even with a limit of 0.
  SetMaxLod(0);
  EXPECT_EQ(TextureInfo::FromStage(UNIT).CalculateNameParts().base_name, "tex1_9x5_m");
}

TEST_F(TextureInfoTest, TheMipChainEndsAtTheLodLimitOrAtOneTexel)
{
  const struct
  {
    u32 width, height, max_lod, levels;
  } cases[] = {{1, 1, 80, 1}, {1024, 512, 160, 11}, {3, 7, 255, 3}, {64, 64, 17, 3}};
  for (const auto& c : cases)
  {
    SetImage(I4, c.width, c.height);
    SetMaxLod(c.max_lod);
    EXPECT_EQ(TextureInfo::FromStage(UNIT).GetLevelCount(), c.levels) << c.width;
  }
}

TEST_F(TextureInfoTest, LevelsFollowEachOtherInMemoryAndTakeTurnsInTextureMemory)
{
  SetImage(I8, 32, 16);
  SetMaxLod(3 * 16);
  const Memory::HostSpan ram = system.GetMemory().GetHostSpanForAddress(0);
  // Leaves room for the base level and two mips. The third, 4 by 2, still takes a block of 32
  // bytes and would begin right at the end of memory, so it isn't present and isn't in the full
  // size of 672.
  const u32 address = u32(ram.size) - (512 + 128 + 32);
  SetRegister(BP_TEX_IMAGE3, address / 32);
  EXPECT_THAT(Walk(ram.data + address), ElementsAre(Pair(512, 128), Pair(640, 32), Pair(672, 0)));
  EXPECT_EQ(TextureInfo::FromStage(UNIT).GetFullLevelSize(), 672u);

  SetRegister(BP_TEX_IMAGE1, PRELOADED | 0x1000 / 32);
  SetRegister(BP_TEX_IMAGE2, 0x8000 / 32);
  // Odd levels come from the second bank and even ones from the first, after the 512 bytes of the
  // base level: 0x1000 + 512 is 0x1200. Level 3 follows level 1 at 0x8000 + 128.
  EXPECT_THAT(Walk(g_texture_memory.data()),
              ElementsAre(Pair(0x8000, 128), Pair(0x1200, 32), Pair(0x8080, 32)));
}

TEST_F(TextureInfoTest, WhatReachesPastItsMemoryIsInvalid)
{
  SetImage(RGBA8, 8, 8);
  // The texture takes four blocks of 64 bytes, so 256, and only 224 are left.
  SetRegister(BP_TEX_IMAGE3, u32(system.GetMemory().GetHostSpanForAddress(0).size - 224) / 32);
  EXPECT_EQ(TextureInfo::FromStage(UNIT).CalculateNameParts().hash_name, "");
  EXPECT_THAT(TakeLog(), HasSubstr("Trying to use an invalid texture address 0x017fff20"));

  SetRegister(BP_TEX_IMAGE1, PRELOADED);
  // Preloaded RGBA8 is split between the banks, 128 bytes in each. The second half just fits here,
  // and with 96 bytes left it no longer does.
  SetRegister(BP_TEX_IMAGE2, (TMEM_SIZE - 128) / 32);
  EXPECT_TRUE(TextureInfo::FromStage(UNIT).IsValid());
  SetRegister(BP_TEX_IMAGE2, (TMEM_SIZE - 96) / 32);
  EXPECT_FALSE(TextureInfo::FromStage(UNIT).IsValid());

  // A C8 palette has 256 entries of two bytes, so this is one byte short, while the texture itself
  // needs just 32.
  const std::vector<u8> bytes(511);
  EXPECT_FALSE(TextureInfo(0, bytes, bytes, 0x40, C8, {}, 8, 4, false, {}, {}, {}).IsValid());
  EXPECT_THAT(TakeLog(), HasSubstr("Trying to use an invalid TLUT address 0x00000040"));
}
