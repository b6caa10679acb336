// DDS and PNG files as ImageMagick writes them, and what can be made of those by patching.
#include <sys/stat.h>

#include <random>

#include <fmt/format.h>

#include "FileTree.h"
#include "ImageMagick.h"
#include "MessageRecorder.h"
#include "Source/Core/VideoCommon/Assets/PatchedFiles.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/Assets/DDSFile.h"
#include "VideoCommon/Assets/TextureAssetFile.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace
{
using namespace VideoCommon;
using Level = CustomTextureData::Level;
using Format = AbstractTextureFormat;
using Kind = AbstractTextureKind;

// Both contain 0x1007. WITH_MIPS adds 0x20000, without which the mip count in the header is
// ignored and one level is read. WITH_PITCH adds 0x80008, with which DDS_PITCH gives the bytes of
// a row.
constexpr u32 WITH_MIPS = 0x21007, WITH_PITCH = 0x8100F;
// The letters of a code lie in the file in reading order, so as a little-endian word they are
// reversed: DXT3 is the bytes 44 58 54 33.
constexpr u32 DXT3 = 0x33545844, DX10 = 0x30315844;
// The fixed seed gives the same noise on each call, so that files from separate calls can be
// compared with one another.
constexpr char PICTURE[] = "-size 16x8 -seed 1 plasma: -depth 8";
// 40% of 255 is 102, the alpha that the tests expect back.
constexpr char TRANSLUCENT[] = "-alpha set -channel A -evaluate set 40% +channel";

class TextureFiles : public testing::Test
{
protected:
  // The backend info is global and one test clears these flags, so each test sets them again;
  // otherwise compressed files could be refused because of what ran before.
  TextureFiles() { g_backend_info.supports_s3tc = g_backend_info.supports_bptc = true; }

  /// 16 x 8, with all five levels.
  std::string MakeDDS(const char* compression, const char* operations = TRANSLUCENT)
  {
    // Each call overwrites made.dds, so whoever converts that file afterwards gets the picture of
    // the latest call.
    RunImageMagick(fmt::format("{} {} -define dds:compression={} {}", PICTURE, operations,
                               compression, folder / "made.dds"));
    return ReadWholeFile(folder / "made.dds");
  }

  // Turns a file with the plain header into one with the DX10 extension. The 20 extra bytes move
  // the pixels from 128 to 148, and the pixels are repeated for each slice. With slices = 0 the
  // header announces none, though the pixels of one are still there.
  static std::string Extended(std::string dds, u32 dxgi_format, u32 slices = 1)
  {
    const std::string slice = dds.substr(DDS_DATA);
    dds = dds.substr(0, DDS_DATA) + std::string(20, '\0') + slice;
    for (u32 i = 1; i < slices; ++i)
      dds += slice;
    // This has to come last: the format at 128 and the array size at 140 lie in the 20 bytes just
    // inserted, where the pixels were before.
    return Patched(dds,
                   {{DDS_FOUR_CC, DX10}, {DDS_DXGI_FORMAT, dxgi_format}, {DDS_ARRAY_SIZE, slices}});
  }

  bool ReadDDS(const std::string& contents)
  {
    // Cleared so that Describe can't show levels left over from an earlier read.
    data = {};
    return ReadDDSFile(&data, folder.Write("wall.dds", contents));
  }

  // Unlike ReadDDS, this goes through the extension of the name and also takes in neighbouring
  // _mipN files, so whatever else a test puts in the folder matters.
  bool ReadAsset(const char* name, Kind kind = Kind::Texture2D)
  {
    data = {};
    return ReadTextureAssetFile("id", folder / name, kind, &data);
  }

  /// The levels of each slice, then the width, height, row length and bytes of the first slice's.
  std::string Describe() const
  {
    std::string text;
    for (const auto& slice : data.slices)
      text += std::to_string(slice.levels.size());
    // Without slices there is nothing to index, so an empty list stands in and the text stays
    // empty. The loop runs over a temporary copy, which lives until the loop ends.
    for (const Level& l : data.slices.empty() ? std::vector<Level>() : data.slices[0].levels)
      text += fmt::format(" {}x{}/{}:{}", l.width, l.height, l.row_length, l.data.size());
    return text;
  }

  const TemporaryFolder folder;
  CustomTextureData data;
};

// The levels hold no bytes and no padding, since the functions tested with these chains judge
// counts, sizes and formats.
CustomTextureData Chain(std::initializer_list<std::pair<u32, u32>> sizes)
{
  CustomTextureData data{{{}}};
  for (const auto& [width, height] : sizes)
    data.slices[0].levels.push_back({{}, Format::RGBA8, width, height, width});
  return data;
}
}  // namespace

TEST_F(TextureFiles, PlainLayoutsBecomeRGBA)
{
  // These are made in order, so made.dds ends up as the file without alpha. Its colours serve for
  // all the cases, because both files come from the same seed.
  const std::string bgra = MakeDDS("none"), bgr = MakeDDS("none", "-alpha off");
  const Picture picture = Convert(folder / "made.dds");
  // The masks change but the bytes don't. The first byte of a texel, written as blue, is now
  // declared red, so the red to expect is p.b.
  const std::string rgba = Patched(bgra, {{DDS_RED_MASK, 0xFF}, {DDS_BLUE_MASK, 0xFF0000}});
  // The fourth byte still holds 102, but with no alpha declared it must be ignored and 255 filled
  // in.
  const Patches no_alpha = {{DDS_LAYOUT_FLAGS, 0x40}, {DDS_ALPHA_MASK, 0}};
  const struct
  {
    const char* layout;
    std::string file;
    bool swapped;  // the patch calls blue what was written as red
    u8 alpha;
  } cases[] = {
      {"BGRA", bgra, false, 102}, {"BGRX", Patched(bgra, no_alpha), false, 255},
      {"RGBA", rgba, true, 102},  {"RGBX", Patched(rgba, no_alpha), true, 255},
      {"BGR", bgr, false, 255},
  };
  for (const auto& c : cases)
  {
    ASSERT_TRUE(ReadDDS(c.file)) << c.layout;
    // Each layout grows or stays at four bytes per texel: 16 * 8 * 4 = 512.
    EXPECT_EQ(Describe(), "5 16x8/16:512 8x4/8:128 4x2/4:32 2x1/2:8 1x1/1:4") << c.layout;
    std::vector<u8> expected;
    for (const Colour& p : picture.pixels)
      expected.insert(expected.end(), {c.swapped ? p.b : p.r, p.g, c.swapped ? p.r : p.b, c.alpha});
    EXPECT_EQ(data.slices[0].levels[0].data, expected) << c.layout;
  }
}

TEST_F(TextureFiles, HeadersDecideFormatLevelsAndSlices)
{
  const std::string plain = MakeDDS("none"), dxt5 = MakeDDS("dxt5");
  const std::string dxt1 = MakeDDS("dxt1", "-alpha off"), cube = AsCubeMap(dxt1);
  // A DXT1 block covers 4x4 texels in 8 bytes, so 16x8 takes 4 * 2 blocks, or 64 bytes. Smaller
  // levels still take a whole block, hence the row length of 4 for 2x1 and 1x1. Blocks of the
  // other formats have 16 bytes.
  const std::string chain8 = " 16x8/16:64 8x4/8:16 4x2/4:8 2x1/4:8 1x1/4:8";
  const std::string chain16 = " 16x8/16:128 8x4/8:32 4x2/4:16 2x1/4:16 1x1/4:16";
  // A face of the DXT1 cube has 64 + 16 + 8 + 8 + 8 = 104 bytes. Cutting off 9 costs the last face
  // its last level and one byte of the level before, which leaves 3. A mip count of 0 or of ~0
  // gives the full chain. In the last case 64 bytes of pitch make rows of 16 texels for a width of
  // 10; the pitch holds for the first level only, and the second is packed into 5 * 4 * 4 = 80
  // bytes.
  const struct
  {
    std::string file;
    Format format;
    std::string shape;
  } cases[] = {
      {dxt1, Format::DXT1, "5" + chain8},
      {dxt5, Format::DXT5, "5" + chain16},
      {Patched(dxt5, {{DDS_FOUR_CC, DXT3}}), Format::DXT3, "5" + chain16},
      {Extended(dxt1, 71), Format::DXT1, "5" + chain8},
      {Extended(dxt5, 74), Format::DXT3, "5" + chain16},
      {Extended(dxt5, 77), Format::DXT5, "5" + chain16},
      {Extended(dxt5, 98, 3), Format::BPTC, "555" + chain16},
      {cube, Format::DXT1, "555555" + chain8},
      {cube.substr(0, cube.size() - 9), Format::DXT1, "555553" + chain8},
      {Patched(dxt1, {{DDS_MIP_COUNT, 0}}) + "more than the chain", Format::DXT1, "5" + chain8},
      {Patched(dxt1, {{DDS_MIP_COUNT, ~0u}}), Format::DXT1, "5" + chain8},
      {Patched(dxt1, {{DDS_FLAGS, 0x1007}}), Format::DXT1, "1 16x8/16:64"},
      {Patched(plain, {{DDS_FLAGS, WITH_PITCH | WITH_MIPS},
                       {DDS_WIDTH, 10},
                       {DDS_PITCH, 64},
                       {DDS_MIP_COUNT, 2}}),
       Format::RGBA8, "2 10x8/16:512 5x4/5:80"},
  };
  for (const auto& c : cases)
  {
    ASSERT_TRUE(ReadDDS(c.file)) << "case " << &c - cases;
    EXPECT_EQ(Describe(), c.shape) << "case " << &c - cases;
    EXPECT_EQ(data.slices[0].levels[0].format, c.format) << "case " << &c - cases;
  }
}

TEST_F(TextureFiles, RefusesWhatItCannotUpload)
{
  const std::string plain = MakeDDS("none"), dxt = MakeDDS("dxt5");
  // With this appended, missing data can't be the reason for a refusal. 16385 texels need 65540 of
  // the 131072 bytes. 32769 * 32768 * 4 is 2^32 + 131072, which wraps in 32 bits to exactly the
  // size of this room.
  const std::string room(0x20000, '\0');
  // A pitch of 60 is less than 16 * 4 = 64 bytes, and 0x7E00 lacks one bit of a full cube's
  // 0xFE00. A DXT5 face takes 208 bytes, so the 200 after the first face leave the second one 8
  // short; only the last slice may have fewer levels.
  const std::pair<const char*, std::string> cases[] = {
      {"magic", Patched(plain, {{DDS_MAGIC, 1}})},
      {"short header", Patched(plain, {{DDS_SIZE, 123}})},
      {"no pixel layout", Patched(plain, {{DDS_FLAGS, 7}})},
      {"volume", Patched(plain, {{DDS_FLAGS, 0x801007}})},
      {"no height", Patched(plain, {{DDS_HEIGHT, 0}})},
      {"too wide", Patched(plain, {{DDS_WIDTH, 16385}, {DDS_HEIGHT, 1}}) + room},
      {"size wraps", Patched(plain, {{DDS_WIDTH, 32769}, {DDS_HEIGHT, 32768}}) + room},
      {"more than the file", Patched(plain, {{DDS_WIDTH, 16384}, {DDS_HEIGHT, 16384}})},
      {"huge pitch", Patched(plain, {{DDS_FLAGS, WITH_PITCH}, {DDS_PITCH, ~0u}})},
      {"pitch below the width", Patched(plain, {{DDS_FLAGS, WITH_PITCH}, {DDS_PITCH, 60}})},
      {"layout's size", Patched(plain, {{DDS_LAYOUT_SIZE, 24}})},
      {"further layout flag", Patched(plain, {{DDS_LAYOUT_FLAGS, 0x43}})},
      {"mask", Patched(plain, {{DDS_RED_MASK, 0x3FF}})},
      {"unknown code", Patched(dxt, {{DDS_FOUR_CC, 0}})},
      {"sRGB", Extended(dxt, 72)},
      {"faces missing", Patched(AsCubeMap(dxt), {{DDS_CAPS2, 0x7E00}})},
      {"ends in an earlier slice", AsCubeMap(dxt).substr(0, dxt.size() + 200)},
      {"endless array", Patched(Extended(dxt, 77), {{DDS_ARRAY_SIZE, ~0u}})},
      {"header alone", plain.substr(0, DDS_DATA)},
  };
  MessageRecorder log;
  for (const auto& [fault, file] : cases)
    EXPECT_FALSE(ReadDDS(file)) << fault;

  // One flag goes at a time, which shows that each guards its own formats: DXT5 still loads
  // without BPTC.
  g_backend_info.supports_bptc = false;
  EXPECT_FALSE(ReadDDS(Extended(dxt, 98)));
  EXPECT_TRUE(ReadDDS(dxt));
  g_backend_info.supports_s3tc = false;
  EXPECT_FALSE(ReadDDS(dxt));
  // None of these refusals logs anything at this level; ReadTextureAssetFile reports the failed
  // file.
  EXPECT_EQ(log.Take(), "");
}

TEST_F(TextureFiles, MipFilesContinueTheChain)
{
  // There is no a_mip2, and the search stops at that gap, so a_mip3 is not reached.
  for (const auto& [name, size] :
       {std::pair{"a.PNG", "6x4"}, {"a_mip1.PNG", "3x2"}, {"a_mip3.PNG", "1x1"}})
  {
    RunImageMagick(fmt::format("-size {} xc:red {}", size, folder / name));
  }
  ASSERT_TRUE(ReadAsset("a.PNG"));
  EXPECT_EQ(Describe(), "2 6x4/6:96 3x2/3:24");

  // Only a first level must be whole blocks.
  const std::string dxt = MakeDDS("dxt5");
  const std::string odd = Patched(dxt, {{DDS_WIDTH, 6}, {DDS_HEIGHT, 2}});
  // This file brings two levels itself, so the search for more begins at _mip2 and the nonsense in
  // b_mip1.dds does no harm.
  folder.Write("b.dds", Patched(dxt, {{DDS_MIP_COUNT, 2}}));
  folder.Write("b_mip1.dds", "never read");
  folder.Write("b_mip2.dds", odd);
  ASSERT_TRUE(ReadAsset("b.dds"));
  // After 8x4 a 4x2 should follow. The 6x2 level is noted from its header alone, with no row
  // length and no bytes.
  EXPECT_EQ(Describe(), "3 16x8/16:128 8x4/8:32 6x2/0:0");

  MessageRecorder log;
  // An array size of 0 yields no level at all, so the chain begins with _mip0, and its 6x2 is then
  // judged as a first level.
  folder.Write("c.dds", Extended(dxt, 77, 0));
  folder.Write("c_mip0.dds", odd);
  EXPECT_FALSE(ReadAsset("c.dds"));
  EXPECT_EQ(log.Take(), "Invalid dimensions for DDS texture " + folder / "c_mip0.dds" +
                            ". For compressed textures of this format, the width/height of the "
                            "first mip level must be a multiple of 4.\n"
                            "Custom mipmap 'c_mip0' failed to load");
}

TEST_F(TextureFiles, TheChainEndsAtTheFirstHeaderThatDoesNotFit)
{
  RunImageMagick("-size 8x8 xc:red " + folder / "a.png");
  RunImageMagick("-size 4x4 xc:red " + folder / "a_mip1.png");
  RunImageMagick("-size 1x1 xc:red " + folder / "b.png");
  // Without 0x20000 in the flags only the first level is read, which makes c_mip1.dds the next
  // one.
  folder.Write("c.dds", Patched(MakeDDS("none"), {{DDS_FLAGS, 0x1007}}));
  // The pictures behind these headers are missing, so that reading one would fail the whole.
  std::string large = ReadWholeFile(folder / "a.png").substr(0, 64);
  // A PNG has its width and height at 16 and 20 as big-endian words, and 0x2328 is 9000.
  for (const std::size_t side : {16, 20})
    large.replace(side, 4, {0, 0, 0x23, 0x28});
  folder.Write("a_mip2.png", large);
  folder.Write("b_mip1.png", large);
  folder.Write("c_mip1.dds", Patched(MakeDDS("none"), {{DDS_WIDTH, 9000}, {DDS_HEIGHT, 9000}}));

  const std::tuple<const char*, std::size_t, const char*> cases[] = {
      {"a.png", 2, "size 9000x9000 for texture asset id. Slice 0 with mipmap level 2 must be 2x2."},
      {"b.png", 1, "has too many 1x1 mipmaps for slice 0."},
      {"c.dds", 1, "size 9000x9000 for texture asset id. Slice 0 with mipmap level 1 must be 8x4."},
  };
  for (const auto& [name, levels, fault] : cases)
  {
    MessageRecorder log;
    // Reading succeeds with the misfit as the last level, and trimming then takes it off. A failed
    // read is not trimmed.
    EXPECT_TRUE(ReadAsset(name) && TrimInvalidMipLevels("id", &data)) << name;
    EXPECT_EQ(data.slices[0].levels.size(), levels) << name;
    EXPECT_THAT(log.Take(), testing::HasSubstr(fault)) << name;
  }
}

TEST_F(TextureFiles, SaysWhyAFileIsRefused)
{
  RunImageMagick("xc:red " + folder / "sound.png");
  RunImageMagick("xc:red " + folder / "photo.png");
  // The prefix makes the tool write a JPEG in spite of the name, so the file is there but can't be
  // decoded as a PNG.
  RunImageMagick("xc:red jpeg:" + folder / "photo_mip1.png");
  // Opening a pipe that nobody writes to can block, and /dev/zero below has no end, so a reader
  // that ignored the kind of file would hang instead of failing.
  for (const char* pipe : {"pipe.png", "pipe.dds", "sound_mip1.png"})
    mkfifo((folder / pipe).c_str(), 0600);
  std::filesystem::create_symlink("/dev/zero", folder / "zero.png");

  const std::tuple<const char*, Kind, const char*> cases[] = {
      {"wall.TGA", Kind::Texture2D, "Asset 'id' error - extension '.tga' unknown!"},
      {"sound.png", Kind::TextureCubemap,
       "Asset 'id' error - PNG is not supported for texture type 'Cubemap (2)'!"},
      {"missing.dds", Kind::Texture2D, "Asset 'id' error - could not load dds texture!"},
      {"pipe.dds", Kind::Texture2D, "Asset 'id' error - could not load dds texture!"},
      {"pipe.png", Kind::Texture2D, "Asset 'id' error - could not load png texture!"},
      {"zero.png", Kind::Texture2D, "Asset 'id' error - could not load png texture!"},
      {"sound.png", Kind::Texture2D, "Custom mipmap 'sound_mip1' failed to load"},
      {"photo.png", Kind::Texture2D, "Custom mipmap 'photo_mip1' failed to load"},
  };
  MessageRecorder log;
  for (const auto& [name, kind, message] : cases)
  {
    EXPECT_FALSE(ReadAsset(name, kind)) << name;
    EXPECT_EQ(log.Take(), message);
  }
}

TEST_F(TextureFiles, ChainsAreCutWhereTheyStopFitting)
{
  MessageRecorder log;
  // Sizes halve, rounded down but not below 1: 100x6, 50x3, 25x1 and so on. The seventh level is
  // 1x1 already, so the eighth is surplus.
  data = Chain({{100, 6}, {50, 3}, {25, 1}, {12, 1}, {6, 1}, {3, 1}, {1, 1}, {1, 1}});
  data.slices.push_back(Chain({{64, 32}, {32, 16}, {32, 16}}).slices[0]);
  // This level also has the wrong size and is cut for that, so its format no longer counts.
  data.slices[1].levels[2].format = Format::DXT1;
  EXPECT_TRUE(TrimInvalidMipLevels("id", &data));
  EXPECT_EQ(Describe().substr(0, 2), "72");
  EXPECT_EQ(log.Take(),
            "Custom game texture id has too many 1x1 mipmaps for slice 0. Skipping extra levels.\n"
            "Invalid custom game texture size 32x16 for texture asset id. Slice 1 with mipmap "
            "level 2 must be 16x8.");

  // Level 1 has the right size and survives the cut, so here a different format fails the whole
  // texture.
  data.slices[1].levels[1].format = Format::DXT1;
  EXPECT_FALSE(TrimInvalidMipLevels("id", &data));
  EXPECT_EQ(log.Take(),
            "Custom game texture id has inconsistent formats across mip levels for slice 1.");
}

TEST_F(TextureFiles, OnlyItsStructureRefusesAReplacement)
{
  const std::string refusal = "Texture data can't be validated for asset 'id' because ";
  // 128x64 is twice the native 64x32, and 96x48 is 1.5 times. A wrong aspect or factor is logged
  // but accepted; missing or surplus structure is refused.
  const std::tuple<CustomTextureData, bool, std::string> cases[] = {
      {Chain({{128, 64}}), true, ""},
      {Chain({{128, 128}}), true,
       "Invalid texture data size 128x128 for asset 'id'. The aspect differs from the native size "
       "64x32."},
      {Chain({{96, 48}}), true,
       "Invalid texture data size 96x48 for asset 'id'. Please use an integer upscaling factor "
       "based on the native size 64x32."},
      {{}, false, refusal + "no data was available."},
      {{{{}, {}}}, false, refusal + "it has more slices than expected."},
      {Chain({}), false, refusal + "first slice has no data available."},
  };
  MessageRecorder log;
  for (const auto& [texture, accepted, message] : cases)
  {
    EXPECT_EQ(ValidateTextureDataSize("id", texture, 64, 32), accepted) << message;
    EXPECT_EQ(log.Take(), message);
  }
  // With a native size of 0x0 there is nothing to measure against, so even 3x5 passes.
  EXPECT_TRUE(ValidateTextureDataSize("id", Chain({{3, 5}}), 0, 0));
}

TEST_F(TextureFiles, WhatSurvivesRandomDamageHoldsAllItsTexels)
{
  RunImageMagick(fmt::format("{} {}", PICTURE, folder / "made.png"));
  const std::string dxt5 = MakeDDS("dxt5");
  const std::pair<const char*, std::string> sound_files[] = {
      {"a.png", ReadWholeFile(folder / "made.png")},
      {"a.dds", Patched(MakeDDS("none", "-alpha off"), {{DDS_FLAGS, WITH_PITCH | WITH_MIPS}})},
      {"a.dds", AsCubeMap(dxt5)},
      {"a.dds", Extended(dxt5, 98, 2)},
  };
  std::mt19937 random(17);
  int accepted = 0;
  for (int round = 0; round < 2000; ++round)
  {
    // A copy, so that damage doesn't add up from round to round.
    auto [name, file] = sound_files[round % std::size(sound_files)];
    // Up to three bytes change, about half of them in the first 32, where a DDS file has its sizes
    // and flags. The shift makes small values common, which more often leaves a file that is still
    // accepted.
    for (int changes = random() % 4; changes > 0; --changes)
      file[random() % (random() % 2 ? 32 : 160)] = char(random() >> random() % 32);
    if (random() % 4 == 0)
      file.resize(random() % file.size());
    folder.Write(name, file);
    if (!ReadAsset(name) || !TrimInvalidMipLevels("id", &data))
      continue;

    ++accepted;
    for (const auto& slice : data.slices)
    {
      for (const Level& level : slice.levels)
      {
        const TextureConfig rows{.width = level.row_length, .format = level.format};
        // A row of blocks is 4 texels high, rounded up: height 8 makes 2 rows, height 1 makes 1.
        const u32 row_count = level.format == Format::RGBA8 ? level.height : (level.height + 3) / 4;
        ASSERT_GE(level.row_length, level.width) << round;
        ASSERT_EQ(level.data.size(), rows.GetStride() * row_count) << round;
      }
    }
  }
  // Guards against a test that passes because nearly everything was refused and nothing was
  // checked.
  EXPECT_GT(accepted, 200);
}
