// The bytes and the texels that the texture cache makes on real renderers.
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "Common/Files/UserPaths.h"
#include "Core/Config/GraphicsSettings.h"
#include "ImageMagick.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoCommon/Feed/ClearEFB.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "VideoCommon/VideoSettings.h"
#include "video/TestVideo.h"
#include "video/suite/Canvas.h"

namespace
{
using Bytes = std::vector<u8>;
using Format = EFBCopyFormat;
using enum PixelFormat;
using testing::HasSubstr;

// HERE lies beyond the first AREA bytes of RAM, which Start fills with noise, and so does the
// stretch of AREA bytes before HERE that one test fills too. Filling either leaves the bytes at
// the start as they were.
constexpr u32 HERE = 0x10000, AREA = 0x4000;
/// Off the centre of what is painted, and that off the centre of the EFB.
constexpr Cell PAINTED = {100, 44, 140, 64}, SOURCE = {104, 46, 136, 62};

// Puts RAM and texture memory into the same state on whichever renderer it starts. The noise has a
// fixed seed and also lands at the start of texture memory, so that the cache and Decode look up
// paletted textures in the same colours.
void Start(TestVideo& video, const Renderer& renderer, int scale = 1, u32 samples = 1)
{
  // The copy filter stays on because several tests give weights to it, and true colour stays off
  // so that the EFB keeps the precision of its pixel format.
  video.Set(GraphicsSettings::DisableCopyFilter, false);
  video.Set(GraphicsSettings::ForceTrueColor, false);
  video.Set(GraphicsSettings::InternalResolution, scale);
  video.Set(GraphicsSettings::MSAA, samples);
  ASSERT_TRUE(video.Start(renderer));
  FillWithNoise(RAM().first(AREA), 2);
  WriteTextureMemory(0, RAM().first(AREA));
}

/// Random colours and depths, by clears, which all renderers make exactly.
void Paint(PixelFormat format, int block_width = 1, int block_height = 1)
{
  WriteBP(BP_PE_CONTROL, u32(format));
  WriteBP(BP_BLEND_MODE, 0x18);
  WriteBP(BP_DEPTH_MODE, 0x10);
  // The seed is fixed and the standard lays down this generator's sequence, so two renderers get
  // the same picture for the same block size.
  std::mt19937 random(3);
  // The last row of blocks may hang over the edge: with a height of 3 the tops run from 44 to 62,
  // and the lowest block ends at 65 where PAINTED ends at 64.
  for (int top = PAINTED.top; top < PAINTED.bottom; top += block_height)
  {
    for (int left = PAINTED.left; left < PAINTED.right; left += block_width)
    {
      // Six bits a channel, so that every pixel format but RGB565 holds the same.
      const u32 high_bits = random() & 0xFCFCFCFC,
                colour = high_bits | (high_bits >> 6 & 0x03030303);
      // ClearEFB takes no arguments. Its rectangle, colour and depth come from the registers, so
      // they have to be written before the call.
      SetCopySource({left, top, left + block_width, top + block_height});
      // The two low bits of a channel repeat its two high ones, which is how six bits widen to
      // eight: 0x84 becomes 0x86.
      WriteBP(BP_CLEAR_ALPHA_RED, colour >> 16);
      WriteBP(BP_CLEAR_GREEN_BLUE, colour & 0xFFFF);
      WriteBP(BP_CLEAR_DEPTH, random() & 0xFFFFFF);
      ClearEFB();
    }
  }
}

Bytes ReadBack(const TCacheEntry& entry, u32 level = 0)
{
  return ReadBytes(*entry.texture, 0, level);
}

/// Its size is whole blocks.
Bytes Decode(const GuestTexture& texture)
{
  // Four bytes a texel, whatever the guest's format takes.
  Bytes texels(texture.width * texture.height * 4);
  // Decodes just the level at the texture's address. To check a smaller level, a test passes that
  // level's own address and size, as with HERE + 1024 for the 16x8 level behind a 32x16 one of two
  // bytes a texel.
  TexDecoder_DecodeImage(texels.data(), &RAM()[texture.address], texture.width, texture.height,
                         texture.format, g_texture_memory.data(), TLUTFormat::RGB5A3);
  return texels;
}

// The greatest difference between two bytes at the same place, from 0 to 255, to be held against a
// tolerance.
int Distance(const Bytes& a, const Bytes& b)
{
  // Sizes that differ give 256, which no two bytes can reach, so they fail under every tolerance
  // used here. The loop below then stays within the shorter one.
  int distance = a.size() == b.size() ? 0 : 256;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
    distance = std::max(distance, std::abs(a[i] - b[i]));
  return distance;
}

// A copy to make and how far its bytes may be from those it is compared with, as Distance measures
// it. The address in the request doesn't count, since the functions that run the cases set it.
struct CopyCase
{
  EFBCopyRequest request;
  CopyOptions options{};
  int tolerance = 0;
};

// A copy with default options that has to match to the byte, as its tolerance stays 0.
CopyCase Plain(Format format)
{
  return {{.format = format}};
}

/// What each leaves in memory, the gaps between its rows included.
std::vector<Bytes> MakeCopies(const Renderer& renderer, PixelFormat efb_format,
                              const std::vector<CopyCase>& cases, int block_width = 1)
{
  // It lives as long as this call, so when two renderers are compared, the first one's video is
  // gone before the second one's is made.
  TestVideo video;
  Start(video, renderer);
  Paint(efb_format, block_width);
  std::vector<Bytes> results;
  for (CopyCase c : cases)
  {
    const std::span<u8> area = RAM().subspan(HERE, AREA);
    // A byte that the copy doesn't write keeps this value. That shows writes into the gaps, and
    // keeps one case's bytes out of the next one's result.
    std::ranges::fill(area, 0x5A);
    c.request.address = HERE;
    // The stride is 32 bytes more than the widest row needs: 32 pixels of RGBA8 are 8 blocks of 64
    // bytes, 512 in all. So even that format leaves gaps. An XFB row takes only 64 bytes of it.
    Copy(SOURCE, c.request, 544, c.options);
    // The bytes are copied out, because the next case fills the same area again.
    results.emplace_back(area.begin(), area.end());
  }
  return results;
}

// Runs the cases on one renderer and then on the other, and compares the results pair by pair.
// Both paint from the same seed, so what differs comes from the renderers.
void ExpectSameCopies(const Renderer& a, const Renderer& b, PixelFormat efb_format,
                      const std::vector<CopyCase>& cases, int block_width = 1)
{
  const std::vector<Bytes> of_a = MakeCopies(a, efb_format, cases, block_width);
  const std::vector<Bytes> of_b = MakeCopies(b, efb_format, cases, block_width);
  for (std::size_t i = 0; i < cases.size(); ++i)
  {
    // Two renderers that both wrote nothing would agree as well, so the area must have changed.
    EXPECT_NE(of_a[i], Bytes(AREA, 0x5A));
    EXPECT_LE(Distance(of_a[i], of_b[i]), cases[i].tolerance)
        << "case " << i << ", format " << u32(cases[i].request.format);
  }
}

using OnEveryRenderer = testing::TestWithParam<Renderer>;
using OnHardware = testing::TestWithParam<Renderer>;
INSTANTIATE_TEST_SUITE_P(, OnEveryRenderer, testing::Values(SOFTWARE, VULKAN, OPENGL, OPENGL_ES),
                         testing::PrintToStringParamName());
// The software renderer is not among these, since it is the yardstick that several of the tests
// hold the others against.
INSTANTIATE_TEST_SUITE_P(, OnHardware, testing::Values(VULKAN, OPENGL),
                         testing::PrintToStringParamName());

TEST_P(OnEveryRenderer, CopiesTheBytesWorkedOutByHand)
{
  TestVideo video;
  Start(video, GetParam());
  // The quad is still in its batch when the first copy comes.
  Scene().Clear({0, 0, 255}).Quad({0, 0, 2, 1}, {255, 130, 16});
  // The quad covers the first two pixels of the top row, and the rest is blue. In RGB565 its
  // colour is 31, 32 and 2, which packs to 0xFC02, and blue is 0x001F. A row of a block has four
  // texels, so the fifth value already belongs to the second row. R4 puts two pixels into a byte,
  // hence one 0xFF. GB8 stores blue before green: 16, 130.
  const struct
  {
    EFBCopyRequest request;
    Bytes start;
  } cases[] = {
      {{HERE, Format::RGB565}, {0xFC, 0x02, 0xFC, 0x02, 0x00, 0x1F, 0x00, 0x1F, 0x00, 0x1F}},
      {{HERE, Format::R4}, {0xFF, 0, 0, 0, 0}},
      {{HERE, Format::GB8}, {16, 130, 16, 130, 255, 0}},
  };
  for (const auto& [request, start] : cases)
  {
    Copy({0, 0, 8, 8}, request, 64);
    EXPECT_EQ(Bytes(&RAM()[HERE], &RAM()[HERE + start.size()]), start);
  }
}

TEST_P(OnEveryRenderer, StretchesAnXFBFromTheTopOfItsSource)
{
  TestVideo video;
  Start(video, GetParam());
  // Four white rows at the top of the source become eight when stretched, so rows 0 to 7 are white
  // and the other 24 of the 32 are black. In an XFB's luma, white is 235 and black is 16.
  Scene().Clear({0, 0, 0}).Quad({0, SOURCE.top, 640, SOURCE.top + 4});
  // The stride is just the 32 pixels at two bytes each, so the rows follow one another without
  // gaps and byte row * 64 is the first luma of a row.
  Copy(SOURCE, {.address = HERE, .y_scale = 2}, 64);
  // The renderers round differently in the row at the edge.
  for (const auto& [row, luma] : {std::pair{0, 235}, {6, 235}, {8, 16}, {31, 16}, {32, 0}})
    EXPECT_NEAR(RAM()[HERE + row * 64], luma, 1) << row;
}

TEST_P(OnEveryRenderer, KeepsCopiesInsideRAM)
{
  TestVideo video;
  Start(video, GetParam());
  Scene().Clear({200, 0, 0});
  const u32 end = u32(RAM().size());
  // Four rows of 128 bytes.
  for (const u32 stride : {256, 128, 32, 0})
  {
    // The last of the four rows then ends exactly where RAM does. With a stride of 256 that is 768
    // + 128 = 896 bytes before the end.
    const u32 address = end - 3 * stride - 128;
    std::ranges::fill(RAM().last(0x1000), 0);
    // Moved on by 32 bytes, only the last row runs over the end, and still the whole copy must be
    // refused: not even the rows that would fit may be written.
    Copy(SOURCE, {address + 32, Format::R8}, stride);
    EXPECT_THAT(video.TakeLog(), HasSubstr("not all in RAM"));
    EXPECT_THAT(RAM().last(0x1000), testing::Each(0));

    Copy(SOURCE, {address, Format::R8}, stride);
    // The copy that just fits has to be made, without touching the byte before it.
    EXPECT_EQ(RAM()[address - 1], 0);
    // What rows that overlap leave behind is the renderer's affair.
    EXPECT_TRUE(stride < 128 || RAM().back() == 200);
  }

  // Each of these must be turned down with its own message: an address far outside RAM, a format
  // number past GB8, a source right of the EFB's 640 columns, a negative height, and the whole EFB
  // stretched to twice its rows.
  const struct
  {
    Cell source;
    EFBCopyRequest request;
    const char* fault;
  } cases[] = {
      {SOURCE, {0x0F000000, Format::R8}, "not all in RAM"},
      {SOURCE, {HERE, Format(13)}, "no such format"},
      {{640, 0, 650, 8}, {HERE, Format::R8}, "empty"},
      {SOURCE, {.address = HERE, .y_scale = -1}, "empty"},
      {Scene::WHOLE, {.address = HERE, .y_scale = 2}, "too many rows"},
  };
  for (const auto& c : cases)
  {
    Copy(c.source, c.request, 1280);
    EXPECT_THAT(video.TakeLog(), HasSubstr(c.fault));
  }
}

TEST_P(OnEveryRenderer, DrawsWithACopy)
{
  TestVideo video;
  Start(video, GetParam());
  g_active_video_settings.defer_efb_copies = true;
  Scene scene;
  Paint(RGB8_Z24, 5, 3);
  // At a stride of 512, which is 8 blocks of 64 bytes, the copy lies in memory just as a 32x16
  // RGBA8 texture does.
  Copy(SOURCE, {HERE, Format::RGBA8}, 512);
  scene.Texture(Picture(32, 16));
  // This comes after the scene has set up its own texture of the same size, so that the unit ends
  // up pointing at the copy.
  SetUnit({HERE, TextureFormat::RGBA8, 32, 16});
  constexpr Cell DRAWN = {300, 200, 332, 216};
  // DRAWN is as large as SOURCE and lies apart from what is painted, so each texel falls on one
  // pixel and the two pictures can be compared exactly.
  EXPECT_EQ(scene.Quad(DRAWN).Read(DRAWN).pixels, scene.Read(SOURCE).pixels);
}

TEST_P(OnEveryRenderer, DumpsEachLevelOnce)
{
  TestVideo video;
  Start(video, GetParam());
  g_active_video_settings.dump_textures = true;
  g_active_video_settings.arbitrary_mipmap_detection = true;
  // Noise makes the smaller levels unlike averages of the larger ones, which is what earns the
  // name its "_arb".
  FillWithNoise(RAM().subspan(HERE, AREA), 4);
  const GuestTexture texture{HERE, TextureFormat::RGB5A3, 32, 16, 3};
  SetUnit(texture);

  // The name is worked out from the registers of unit 0, so the unit has to be set first.
  const std::string name = TextureInfo::FromStage(0).CalculateNameParts().GetFullName() + "_arb";
  const std::string folder =
      FileUtil::LookUpUserPath(FileUtil::UserPathIndex::TextureDumps) + Config::GetGameId() + "/";
  std::filesystem::create_directories(folder + "sorted");
  // Level 2 counts as dumped already, although its file is in a subfolder, is empty and has its
  // extension in capitals. It must be there before the load that looks for it.
  std::ofstream(folder + "sorted/" + name + "_mip2.PNG");
  Load(texture);
  EXPECT_THAT(video.TakeLog(), HasSubstr("Found 1 dumped textures"));

  EXPECT_EQ(ReadWithImageMagick(folder + name + ".png"), Decode(texture));
  EXPECT_EQ(ReadWithImageMagick(folder + name + "_mip1.png"),
            Decode({HERE + 1024, texture.format, 16, 8}));
  // Levels 0 and 1 were written, but the one that was found in the subfolder must not appear a
  // second time.
  EXPECT_FALSE(std::filesystem::exists(folder + name + "_mip2.png"));
}

TEST_P(OnHardware, EncodesEveryFormatAsTheSoftwareRendererDoes)
{
  std::vector<CopyCase> cases;
  for (u32 format = 0; format <= u32(Format::GB8); ++format)
    cases.push_back(Plain(Format(format)));
  // This pixel format has alpha, so the formats that copy alpha get something other than a
  // constant. No case has a tolerance.
  ExpectSameCopies(GetParam(), SOFTWARE, RGBA6_Z24, cases);
}

TEST_P(OnHardware, EncodesIntensitiesAndHalvesAsTheSoftwareRendererDoes)
{
  // Unfiltered colours must match to the byte. Intensities are weighted sums and halves are
  // averages, where rounding may differ by one.
  ExpectSameCopies(GetParam(), SOFTWARE, RGB8_Z24,
                   {Plain(Format::RGBA8),
                    Plain(Format::RGB5A3),
                    {{.format = Format::R8_0x1, .intensity = true}, {}, 1},
                    {{.format = Format::RA8, .intensity = true}, {}, 1},
                    {{.format = Format::RGBA8}, {.half = true}, 1},
                    {{.format = Format::G8}, {.half = true}, 1}});
}

TEST_P(OnHardware, EncodesDepthsAsTheSoftwareRendererDoes)
{
  using enum EFBCopyFormat;
  std::vector<CopyCase> cases;
  for (const Format format : {R4, R8_0x1, RGBA8, R8, G8, B8, RG8, GB8})
    cases.push_back(Plain(format));
  ExpectSameCopies(GetParam(), SOFTWARE, Z24, cases);
}

// PAINTED reaches two rows beyond SOURCE at the top and the bottom, so a filter that isn't clamped
// there reads painted rows. The weights add up to 64, which keeps the brightness.
TEST_P(OnHardware, EncodesXFBsAsTheSoftwareRendererDoes)
{
  // The two smooth colours differently along a row, so each row is flat.
  ExpectSameCopies(GetParam(), SOFTWARE, RGB8_Z24,
                   {{{}, {}, 1},
                    {{.gamma = 2.2f}, {}, 2},  // one rounds its curve, the other cuts it off
                    {{}, {.weights = {24, 32, 8}, .clamp_top = false}, 1},
                    {{}, {.weights = {24, 32, 8}, .clamp_bottom = false}, 1}},
                   PAINTED.right - PAINTED.left);
}

TEST(VulkanAndOpenGL, AgreeOnCopiesThatTheSoftwareRendererMakesOtherwise)
{
  // These weights add up to 134, more than twice the 64 that keep the brightness, so bright values
  // run into the upper limit. The two must still agree to the byte.
  ExpectSameCopies(VULKAN, OPENGL, RGB565_Z16,
                   {Plain(Format::RGBA8),
                    {{.format = Format::RGBA8, .gamma = 1.7f}, {.weights = {40, 64, 30}}}});
  ExpectSameCopies(VULKAN, OPENGL, Z24, {{{.format = Format::RGBA8}, {.half = true}}});
}

TEST_P(OnHardware, KeepsACopyAsItsBytesWouldDecode)
{
  TestVideo video;
  Start(video, GetParam());
  Paint(RGBA6_Z24);
  using enum TextureFormat;
  // clang-format off
  const struct
  {
    CopyCase copy;
    TextureFormat read_as;
  } cases[] = {
    {Plain(Format::R4), I4},       {Plain(Format::RA4), IA4},  {Plain(Format::RA8), IA8},
    {Plain(Format::A8), I8},       {Plain(Format::RG8), IA8},  {Plain(Format::GB8), IA8},
    {Plain(Format::RGBA8), RGBA8}, {Plain(Format::R4), C4},    {Plain(Format::A8), C8},
    {Plain(Format::A8), IA4},      {Plain(Format::RA4), I8}, 
    // Shaders widen five bits by a division, the decoder by repeating them.
    {{{.format = Format::RA8}, {}, 1}, RGB565},
    {{{.format = Format::RA8}, {}, 1}, RGB5A3},
    {{{.format = Format::RGB565}, {}, 1}, RGB565},
    {{{.format = Format::R8, .intensity = true}}, I8},
    // Only the encoder cuts an average back to the EFB's six bits.
    {{{.format = Format::RGBA8}, {.half = true}, 3}, RGBA8},
    {{{.format = Format::RGBA8}, {.weights = {24, 32, 8}, .clamp_top = false}}, RGBA8},
    {{{.format = Format::RGBA8, .gamma = 2.2f}, {.weights = {8, 40, 24}}}, RGBA8},
  };
  // clang-format on
  for (const auto& c : cases)
  {
    // A halved copy of the 32x16 source is a texture of 16x8.
    const u32 shift = c.copy.options.half;
    const GuestTexture texture{HERE, c.read_as, 32u >> shift, 16u >> shift};
    EFBCopyRequest request = c.copy.request;
    request.address = HERE;
    // Without this a case could be served by an entry that an earlier one left at the same
    // address.
    g_texture_cache->InvalidateAll();
    // The stride is one row of blocks in the format that is read, so the copy's bytes lie without
    // gaps where the texture expects them. For I4 at 32 texels that is 4 blocks of 32 bytes, 128.
    Copy(SOURCE, request, GetBlocksPerRow(c.read_as, texture.width) * GetBytesPerBlock(c.read_as),
         c.copy.options);

    const TCacheEntry& entry = *Load(texture);
    // Without this check the test would prove nothing when the cache uploads the texture from RAM,
    // as both sides would then come from the decoder.
    EXPECT_NE(entry.framebuffer, nullptr) << "decoded from memory";
    // One side is the copy that was kept on the GPU, the other is what the same copy wrote to RAM,
    // put through the CPU's decoder.
    EXPECT_LE(Distance(ReadBack(entry), Decode(texture)), c.copy.tolerance) << &c - cases;
  }

  // Odd sides.
  const GuestTexture odd{HERE + AREA, RGBA8, 4, 4};
  // Seven pixels each way halve to four, rounded up, so the last column and row of texels have
  // only one column and row of the source left to them.
  Copy({104, 46, 111, 53}, {odd.address, Format::RGBA8}, 64, {.half = true});
  EXPECT_LE(Distance(ReadBack(*Load(odd)), Decode(odd)), 3);

  // Only the register changes, not the EFB's contents: the copy now takes the depths that Paint
  // left beside the colours.
  WriteBP(BP_PE_CONTROL, u32(Z24));
  const GuestTexture depths{HERE + AREA, RGBA8, 16, 8};
  Copy(SOURCE, {depths.address, Format::RGBA8}, 256, {.half = true});
  EXPECT_EQ(ReadBack(*Load(depths)), Decode(depths));
}

TEST_P(OnHardware, ReadsACopyForBothEyesInEveryFormat)
{
  TestVideo video;
  video.Set(GraphicsSettings::StereoMode, 1);
  g_video_settings.stereo_depth = 0.05f;
  g_video_settings.stereo_convergence = 1;
  Start(video, GetParam());
  // White from column 312 on for one eye, and from 328 on for the other.
  Scene().Clear({0, 0, 0}).Perspective(1, 10).Draw(
      GXPrimitive::Quads, {{{0, 1, -2}}, {{1, 1, -2}}, {{1, -1, -2}}, {{0, -1, -2}}});
  // The copy starts at column 304. The first eye's edge is thus at texel 8, between the 4 and 12
  // looked at below, and the second eye's at texel 24, between 20 and 28.
  Copy({304, 240, 336, 256}, {HERE, Format::R8}, 128);
  for (const TextureFormat format : {TextureFormat::I8, TextureFormat::C8, TextureFormat::IA4})
  {
    const TCacheEntry& entry = *Load({HERE, format, 32, 16});
    const Picture first = ReadPicture(*entry.texture, 0), second = ReadPicture(*entry.texture, 1);
    // Were the texels on both sides of the edge alike, the comparisons of the second eye with the
    // first would hold for a blank picture too.
    EXPECT_NE(first.At(4, 8), first.At(12, 8)) << u32(format);
    EXPECT_EQ(second.At(20, 8), first.At(4, 8)) << u32(format);
    EXPECT_EQ(second.At(28, 8), first.At(12, 8)) << u32(format);
  }
}

TEST_P(OnHardware, FiltersRowsBeyondAnUnclampedEdgeOfAMultisampledEFB)
{
  TestVideo video;
  Start(video, GetParam(), 1, 4);
  Scene().Clear({200, 200, 200});
  // Half of the first row comes from the row above the source. It is 200 there as well, so the sum
  // is (32 * 200 + 32 * 200) / 64 = 200. If that row were read as black, the result would be 100.
  Copy(SOURCE, {HERE, Format::R8}, 128, {.weights = {32, 32, 0}, .clamp_top = false});
  EXPECT_EQ(RAM()[HERE], 200);
}

TEST_P(OnHardware, FillsTheLastBlocksFromAMultisampledEFB)
{
  TestVideo video;
  Start(video, GetParam(), 1, 4);
  Scene scene;
  scene.Clear({0, 100, 0});
  // Has the whole EFB read once while it is 100. Stale samples from this copy would then show up
  // as 100 in the blocks below, which have to be 200 throughout.
  Copy(Scene::WHOLE, {HERE, Format::G8}, 640);
  scene.Clear({0, 200, 0});
  for (const bool half : {false, true})
  {
    // Seven by seven pixels of G8 need two blocks of 8x4, or 64 bytes, and halved to four by four
    // they need one. The texels past the source are filled as well, so the whole blocks are
    // checked.
    Copy({8, 8, 15, 15}, {HERE, Format::G8}, 32, {.half = half});
    EXPECT_THAT(RAM().subspan(HERE, half ? 32 : 64), testing::Each(200)) << half;
  }
}

TEST_P(OnHardware, ShowsTheSameWhetherCopiesAreDeferredOrNot)
{
  TestVideo video;
  Start(video, GetParam());
  Paint(RGB8_Z24, 5, 3);
  const GuestTexture whole{HERE, TextureFormat::C8, 64, 64};
  const GuestTexture small{HERE, TextureFormat::C8, 40, 20};
  const std::span<u8> memory = RAM().subspan(HERE, AREA);
  // A row of blocks of the 64x64 texture takes 256 bytes, the stride here. Offset 0x400 is
  // therefore texel row 16 and 0x440 is 16 columns further right, so copies to the two overlap by
  // half their width.
  const auto copy = [](u32 offset, Format format) { Copy(SOURCE, {HERE + offset, format}, 256); };
  const struct
  {
    const char* name;
    GuestTexture shown;
    std::function<void()> steps;
  } cases[] = {
      {"a copy over the start of an older one", whole,
       [&] { copy(0x440, Format::G8), copy(0x400, Format::B8); }},
      {"a copy over the end of an older one", whole,
       [&] { copy(0x400, Format::G8), copy(0x440, Format::B8); }},
      {"a copy that was read in another format", whole,
       [&]
       {
         Copy(SOURCE, {HERE, Format::G8}, 128);
         Load({HERE, TextureFormat::RGB565, 32, 16});
       }},
      {"memory that is as it was before the copy", whole,
       [&]
       {
         std::ranges::fill(memory, 0);
         Load(whole);
         copy(0, Format::G8);
         Load(whole);
         // The copy has to reach memory before the zeros do, or writing it late would undo them.
         g_texture_cache->FlushPendingEFBCopies();
         std::ranges::fill(memory, 0);
       }},
      {"a copy that the guest has written over", whole,
       [&]
       {
         copy(0, Format::G8);
         FillWithNoise(memory.subspan(0x200, 0x200), 6);
         memory[0] = 1;
       }},
      {"a copy with a newer one inside", small,
       [&]
       {
         Copy(PAINTED, {HERE, Format::G8}, 160);
         Load(small);
         // PAINTED is 40 pixels wide, 160 bytes a row of blocks. Offset 192 is one such row and
         // one block, so the newer copy covers columns 8 to 23 of texel rows 4 to 7.
         Copy({120, 50, 136, 54}, {HERE + 192, Format::G8}, 160);
       }},
      {"a palette that is a copy", whole,
       [&]
       {
         copy(0x3000, Format::G8);
         // A C8 texture has 256 colours of two bytes, so these 512 bytes are its whole palette.
         WriteTextureMemory(0, memory.subspan(0x3000, 512));
       }},
  };
  for (const auto& [name, shown, steps] : cases)
  {
    std::array<Bytes, 2> shown_texels, written;
    for (const bool deferred : {false, true})
    {
      // Both runs begin with an empty cache, the same noise and the same palette, so that only the
      // deferral differs.
      g_texture_cache->InvalidateAll();
      g_active_video_settings.defer_efb_copies = deferred;
      FillWithNoise(memory, 5);
      WriteTextureMemory(0, memory.first(512));
      steps();
      // The texture is loaded before the flush, so what is still pending has to show in it without
      // having been written to RAM.
      shown_texels[deferred] = ReadBack(*Load(shown));
      g_texture_cache->FlushPendingEFBCopies();
      written[deferred].assign(memory.begin(), memory.end());
    }
    EXPECT_EQ(Distance(shown_texels[0], shown_texels[1]), 0) << name;
    // RAM still holds the bytes of the second run. Since both runs must leave the same bytes,
    // decoding them serves for either.
    EXPECT_EQ(Distance(shown_texels[0], Decode(shown)), 0) << name;
    EXPECT_EQ(written[0], written[1]) << name;
  }
}

TEST_P(OnHardware, PastesPendingCopiesWhereTheirBytesWillLie)
{
  // Once plainly, and once with nine samples of texture for each of the guest's texels and a
  // multisampled EFB.
  for (const auto& [scale, samples] : {std::pair{1, 1u}, {3, 4u}})
  {
    TestVideo video;
    Start(video, GetParam(), scale, samples);
    g_active_video_settings.defer_efb_copies = true;
    Paint(RGB8_Z24, 5, 3);
    for (const TextureFormat format : {TextureFormat::I8, TextureFormat::C8, TextureFormat::IA4})
    {
      FillWithNoise(RAM().subspan(HERE - AREA, 2 * AREA), 5);
      // Over its top edge, inside it, and over its bottom edge.
      for (const u32 address : {HERE - 0x1E0, HERE + 0x480, HERE + 0xF00})
        Copy(SOURCE, {address, Format::G8}, 256);
      const GuestTexture texture{HERE, format, 64, 64};
      const Bytes scaled = ReadBack(*Load(texture));
      ASSERT_EQ(scaled.size(), 64u * 64 * 4 * scale * scale);

      Bytes centres;
      for (int i = 0; i < 64 * 64; ++i)
      {
        // Takes the middle one of the scale * scale pixels that stand for a texel. At scale 3,
        // texel 5 covers columns 15 to 17 and column 16 is taken.
        const int x = i % 64 * scale + scale / 2, y = i / 64 * scale + scale / 2;
        std::copy_n(&scaled[(y * 64 * scale + x) * 4], 4, std::back_inserter(centres));
      }
      // The pasted texture has been read by now. Only here do the copies reach RAM, where Decode
      // looks for them.
      g_texture_cache->FlushPendingEFBCopies();
      EXPECT_EQ(Distance(centres, Decode(texture)), 0) << scale << ", format " << u32(format);
    }
  }
}

TEST_P(OnHardware, KeepsALevelThatIsACopyToo)
{
  TestVideo video;
  Start(video, GetParam(), 2);
  Paint(RGB8_Z24);
  const GuestTexture texture{HERE, TextureFormat::I8, 32, 16, 2};
  // The smaller level follows the 512 bytes of the larger one.
  const u32 behind = HERE + 32 * 16;
  const auto load_with = [&](const std::function<void()>& copy_behind) -> const TCacheEntry&
  {
    Copy(SOURCE, {HERE, Format::G8}, 128);
    copy_behind();
    // Tells the cache to look at the texture again, even though the unit's registers haven't
    // changed since the last load.
    WriteBP(BP_INVALIDATE_TEXTURES, 0x1000);
    return *Load(texture);
  };
  // Another texture's copy, which may lie there by chance, doesn't make this one coarse.
  EXPECT_EQ(load_with([&] { Copy(SOURCE, {behind, Format::G8}, 128); }).texture->GetWidth(), 64u);

  // The second frame finds the texture of the first. In the third only the smaller level changes.
  for (const Format format : {Format::B8, Format::B8, Format::R8})
  {
    const TCacheEntry& entry = load_with(
        [&] {
          Copy(SOURCE, {behind, format}, 64, {.half = true});
        });
    ASSERT_EQ(entry.texture->GetLevels(), 2u);
    // The bytes match only if the sizes do. So with a copy as its second level, the texture has
    // the guest's 32x16 texels although the EFB is at twice the resolution.
    EXPECT_EQ(ReadBack(entry, 0), Decode(texture));
    EXPECT_EQ(ReadBack(entry, 1), Decode({behind, texture.format, 16, 8}));
  }
}

TEST_P(OnHardware, ShowsAnXFBAsSharpAsTheCopiesInIt)
{
  constexpr int SCALE = 3, WIDTH = 64, HEIGHT = 48, STRIDE = 2 * WIDTH;
  constexpr Cell DRAWN = {288, 240, 288 + WIDTH, 240 + HEIGHT};
  constexpr Colour GREY = {130, 130, 130};  // bytes of 128
  // A run of XFB rows. It may begin above the first row shown, with a negative number, and a count
  // of 0 contains no row.
  struct Rows
  {
    bool Contains(int row) const { return row >= first && row < first + count; }

    int first, count;  // from the first that is shown
  };
  const struct
  {
    const char* name;
    std::vector<Rows> copies;
    // By default nothing is written: the count is 0, and no copy in the table reaches up to row
    // -48, so none counts as written into.
    Rows written{-HEIGHT, 0};
  } cases[] = {
      {"a line less than is shown", {{0, HEIGHT - 1}}},
      {"two halves", {{0, 24}, {24, 24}}},
      {"between bars", {{8, 32}}},
      {"moved up", {{-5, HEIGHT}}},
      {"moved down", {{5, HEIGHT}}},
      {"the CPU has written into one half", {{0, 24}, {24, 24}}, {30, 4}},
      {"the CPU has written between them", {{0, 20}, {24, 24}}, {21, 2}},
  };

  TestVideo video;
  video.Set(GraphicsSettings::StereoMode, 1);
  g_video_settings.stereo_depth = 0.05f;
  g_video_settings.stereo_convergence = 1;
  Start(video, GetParam(), SCALE);
  // Its slanted edges are finer than the guest's pixels, and each eye sees it elsewhere.
  Scene()
      .Clear({20, 60, 200})
      .Perspective(1, 10)
      .Draw(GXPrimitive::Triangles,
            {{{-0.2f, 0.18f, -2}}, {{0.2f, 0.02f, -2}}, {{-0.1f, -0.18f, -2}}});

  const auto copy = [&](const Rows& rows)
  {
    // Every copy starts at the top of DRAWN, wherever it goes. Row r of the XFB thus shows row r -
    // first of the drawing: with the second half at 24, row 30 shows row 6.
    Copy({DRAWN.left, DRAWN.top, DRAWN.right, DRAWN.top + rows.count},
         {.address = HERE + rows.first * STRIDE}, STRIDE);
  };
  const auto fill = [&](const Rows& rows)
  { std::ranges::fill(RAM().subspan(HERE + rows.first * STRIDE, rows.count * STRIDE), 128); };
  const auto read_eyes = [&]
  {
    const auto xfb = g_texture_cache->GetXFBTexture(HERE, WIDTH, HEIGHT, STRIDE);
    EXPECT_EQ(xfb->texture->GetConfig().layers, 2u);
    return std::array{ReadPicture(*xfb->texture, 0), ReadPicture(*xfb->texture, 1)};
  };
  const auto lines_of = [&](const Picture& picture, int row)
  {
    const auto first = picture.pixels.begin() + row * SCALE * picture.width;
    return std::vector(first, first + SCALE * picture.width);
  };

  // The whole drawing in one copy, which the cases below are held against.
  copy({0, HEIGHT});
  const std::array<Picture, 2> drawn = read_eyes();
  // If both eyes saw the same, mixing them up would go unnoticed.
  EXPECT_NE(drawn[0].pixels, drawn[1].pixels);
  for (const auto& [name, copies, written] : cases)
  {
    SCOPED_TRACE(name);
    // Makes the memory grey from 48 rows above what is shown to 48 rows below, which takes in the
    // copies that stick out and wipes the last case's bytes.
    fill({-HEIGHT, 3 * HEIGHT});
    std::ranges::for_each(copies, copy);
    // The CPU writes after the copies, as the test is about what becomes of a copy that is already
    // there.
    fill(written);
    const std::array<Picture, 2> shown = read_eyes();
    for (int row = 0; row < HEIGHT; ++row)
    {
      const auto source = std::ranges::find_if(copies, [&](auto& c) { return c.Contains(row); });
      const bool is_memory = source == copies.end() || written.Contains(row);
      for (const u32 eye : {0, 1})
      {
        ASSERT_EQ(shown[eye].width, SCALE * WIDTH);
        if (is_memory)
        {
          EXPECT_THAT(shown[eye].At(WIDTH / 2, row * SCALE + SCALE / 2), IsWithin(1, GREY)) << row;
        }
        else if (!source->Contains(written.first))
        {
          EXPECT_TRUE(lines_of(shown[eye], row) == lines_of(drawn[eye], row - source->first))
              << row;
        }
      }
    }
  }
}

TEST_P(OnHardware, DecodesOnTheGPUAsOnTheCPU)
{
  TestVideo video;
  Start(video, GetParam());
  // Without GPU decoding both passes would take the CPU's path and agree for nothing.
  ASSERT_TRUE(g_backend_info.supports_gpu_texture_decoding);
  FillWithNoise(RAM().subspan(HERE, AREA), 6);
  using enum TextureFormat;
  for (const TextureFormat format : {I4, I8, IA4, IA8, RGB565, RGB5A3, RGBA8, C4, C8, C14X2, CMPR})
  {
    const auto decode = [&](bool on_gpu)
    {
      g_texture_cache->InvalidateAll();
      g_active_video_settings.enable_gpu_texture_decoding = on_gpu;
      // Only the CPU's decoder draws this, so a fall-back to it shows.
      TexDecoder_SetOverlayOptions(on_gpu, false);
      // Neither side is a whole number of blocks, and the smaller levels are 22x9 and 11x4, so the
      // cut-off blocks at the edges are compared too.
      const TCacheEntry& entry = *Load({HERE, format, 45, 19, 3});
      return std::array{ReadBack(entry, 0), ReadBack(entry, 1), ReadBack(entry, 2)};
    };
    EXPECT_TRUE(decode(true) == decode(false)) << u32(format);
  }
}
}  // namespace
