/*
 * Checks the software backend's copies out of the EFB into guest memory, and those between
 * textures. The EFB tests fill the EFB with noise or quads, copy it through CopyOf or Copy, and
 * compare the bytes or the texels decoded from them with what the scene itself reports.
 * COPY_FORMATS pairs each copy format with the texture format that decodes it, and Shows compares
 * only as many bits as that format keeps. The last two tests go through g_gfx alone and follow a
 * few marked texels from texture to texture.
 */
#include "Core/Config/GraphicsSettings.h"
#include "SoftwareTest.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Textures/TextureDecoder.h"

namespace
{
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

class SoftwareCopy : public SoftwareTest
{
protected:
  // The left and top edges are off the block grid. A halved copy reads 32 by 32 pixels, up to
  // column 38 and row 35, so 40 by 40 pixels of noise are enough.
  static constexpr int LEFT = 6, TOP = 3, SIZE = 16;

  /// Four kilobytes of guest memory, all zeros but for the copy.
  std::vector<u8> CopyOf(const Cell& source, EFBCopyRequest request, u32 stride,
                         const CopyOptions& options = {})
  {
    const std::span area = RAM().subspan(0x1000, 0x1000);
    // Zeros let a test tell bytes that the copy skipped from those it wrote. The result is
    // returned as a vector because the next call reuses the same memory.
    std::ranges::fill(area, 0);
    request.address = 0x1000;
    scene.Flush();
    Copy(source, request, stride, options);
    return {area.begin(), area.end()};
  }

  /// The average of the pixels that a texel stands for. A depth's bytes count as a colour's.
  Colour SourceTexel(int s, int t, bool half, bool depth)
  {
    std::array<int, 4> sum{};
    // At full size the same pixel is added four times, so the division by 4 gives it back
    // unchanged. Halved, i walks the 2 by 2 block and the division rounds down: 1, 2, 2, 2 average
    // to 1.
    for (int i = 0; i < 4; ++i)
    {
      const Pixel p = {LEFT + (half ? 2 * s + i % 2 : s), TOP + (half ? 2 * t + i / 2 : t)};
      // The depth 0x123456 counts as red 0x12, green 0x34 and blue 0x56, with an alpha of 255.
      const Colour c = depth ? Colour::FromARGB(0xFF000000 | scene.DepthAt(p)) : scene.ColourAt(p);
      sum = {sum[0] + c.r, sum[1] + c.g, sum[2] + c.b, sum[3] + c.a};
    }
    return {u8(sum[0] / 4), u8(sum[1] / 4), u8(sum[2] / 4), u8(sum[3] / 4)};
  }
};

struct CopyFormat
{
  EFBCopyFormat copy;
  TextureFormat texture;
  u32 stride;            // of sixteen texels
  const char* channels;  // what red, green, blue and alpha decode to; 'i' is red or the intensity
  // Bits to compare in each decoded channel. With 0 bits everything is shifted out, so the alpha
  // of RGB565 is not checked.
  std::array<int, 4> bits;
  // Whether the format can also be copied from a Z24 EFB; the others must raise an alert and write
  // nothing.
  bool of_depth;
};
const CopyFormat COPY_FORMATS[] = {
    {EFBCopyFormat::R4, TextureFormat::I4, 64, "iiii", {4, 4, 4, 4}, true},
    {EFBCopyFormat::R8_0x1, TextureFormat::I8, 64, "iiii", {8, 8, 8, 8}, true},
    {EFBCopyFormat::RA4, TextureFormat::IA4, 64, "iiia", {4, 4, 4, 4}, false},
    {EFBCopyFormat::RA8, TextureFormat::IA8, 128, "iiia", {8, 8, 8, 8}, false},
    {EFBCopyFormat::RGB565, TextureFormat::RGB565, 128, "rgba", {5, 6, 5, 0}, false},
    {EFBCopyFormat::RGB5A3, TextureFormat::RGB5A3, 128, "rgba", {4, 4, 4, 3}, false},
    {EFBCopyFormat::RGBA8, TextureFormat::RGBA8, 256, "rgba", {8, 8, 8, 8}, true},
    {EFBCopyFormat::A8, TextureFormat::I8, 64, "aaaa", {8, 8, 8, 8}, false},
    {EFBCopyFormat::R8, TextureFormat::I8, 64, "iiii", {8, 8, 8, 8}, true},
    {EFBCopyFormat::G8, TextureFormat::I8, 64, "gggg", {8, 8, 8, 8}, true},
    {EFBCopyFormat::B8, TextureFormat::I8, 64, "bbbb", {8, 8, 8, 8}, true},
    {EFBCopyFormat::RG8, TextureFormat::IA8, 128, "rrrg", {8, 8, 8, 8}, true},
    {EFBCopyFormat::GB8, TextureFormat::IA8, 128, "gggb", {8, 8, 8, 8}, true},
};

/// Whether `decoded` has the top bits of a value within `slack` of the source's in each channel.
bool Shows(const CopyFormat& format, Colour decoded, Colour source, bool intensity, int slack)
{
  // White gives 16 + 220 * 255 / 256 = 235, the top of the video range.
  const int luma = 16 + (66 * source.r + 129 * source.g + 25 * source.b) / 256;
  // RGB5A3 holds either an alpha and four bits a colour, or no alpha and five bits. A decoded
  // alpha of 255 is taken as the second form, which makes the shift for the colours 3 instead of
  // 4.
  const bool is_opaque_form = format.copy == EFBCopyFormat::RGB5A3 && decoded.a == 255;
  for (int i = 0; i < 4; ++i)
  {
    const int expected = std::array<int, 5>{
        source.r, source.g, source.b, source.a,
        intensity ? luma : source.r}[std::string_view("rgbai").find(format.channels[i])];
    const int shift = 8 - format.bits[i] - (is_opaque_form && i < 3);
    const int actual = std::array{decoded.r, decoded.g, decoded.b, decoded.a}[i] >> shift;
    // The slack is applied before the shift, so it matters only near a step: with four bits, 128
    // and a slack of 1 allow 127 >> 4 = 7 up to 129 >> 4 = 8.
    if (actual < (expected - slack) >> shift || actual > (expected + slack) >> shift)
      return false;
  }
  return true;
}

TEST_F(SoftwareCopy, LeavesMemoryAloneWithoutAnEncoder)
{
  const std::span block = RAM().subspan(0x1000, 32);
  std::ranges::fill(block, 0x55);
  scene.Format(PixelFormat::Z24);
  // Copy is called directly, as CopyOf would overwrite the pattern with zeros.
  Copy({0, 0, 4, 4}, {0x1000, EFBCopyFormat::RGB565}, 32);
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("Unknown texture copy format"));
  EXPECT_THAT(block, Each(0x55));
}

TEST_F(SoftwareCopy, DecodesToTheEFBAtEachFormatsPrecision)
{
  scene.DepthTest(CompareMode::Always);
  for (int i = 0; i < 40 * 40; ++i)
  {
    SW::StoreColor(i % 40, i / 40, u32(random()));
    SW::StoreDepth(i % 40, i / 40, u32(random()));
  }

  for (const PixelFormat efb : {PixelFormat::RGB8_Z24, PixelFormat::RGBA6_Z24, PixelFormat::Z24})
  {
    scene.Format(efb);
    const bool depth = efb == PixelFormat::Z24;
    for (const CopyFormat& format : COPY_FORMATS)
    {
      // The two bits of the variant are the two options, so 3 is a halved intensity copy.
      for (int variant = 0; variant < 4; ++variant)
      {
        const bool half = variant & 1, intensity = variant & 2;
        SCOPED_TRACE(
            fmt::format("{} from {}, half {}, intensity {}", format.copy, efb, half, intensity));
        const std::vector<u8> bytes =
            CopyOf({LEFT, TOP, LEFT + (SIZE << half), TOP + (SIZE << half)},
                   {.format = format.copy, .intensity = intensity}, format.stride, {.half = half});
        if (depth && !format.of_depth)
        {
          EXPECT_THAT(video.TakeAlerts(),
                      HasSubstr(fmt::format("Unknown texture copy format: {}\n", format.copy)));
          EXPECT_THAT(bytes, Each(0));
          continue;
        }

        int wrong = 0;
        for (int i = 0; i < SIZE * SIZE; ++i)
        {
          Colour decoded, source = SourceTexel(i % SIZE, i / SIZE, half, depth);
          TexDecoder_DecodeTexel(&decoded.r, bytes, i % SIZE, i / SIZE, SIZE - 1, format.texture,
                                 {}, {});
          // A halved depth copy has its first and third bytes exchanged in the wider formats, here
          // RGBA8, RG8 and GB8. RG8 then shows the low byte of the depth where it would show the
          // high one.
          if (depth && half && format.stride > 64)
            std::swap(source.r, source.b);
          // Six-bit fields are averaged before they are widened.
          const int slack = half && efb == PixelFormat::RGBA6_Z24;
          // Depth copies ignore the intensity flag, so it is passed on only for colours. Wrong
          // texels are counted so that a broken format fails once and not 256 times.
          wrong += !Shows(format, decoded, source, intensity && !depth, slack);
        }
        EXPECT_EQ(wrong, 0);
      }
    }
  }
}

TEST_F(SoftwareCopy, WritesWholeBlocksAtTheGuestsStride)
{
  // What lies beyond the EFB repeats its last pixel.
  scene.Clear(BLACK).Quad({636, 500, 640, 528}, ORANGE);
  const std::vector<u8> bytes = CopyOf({636, 500, 640, 528}, {.format = EFBCopyFormat::G8}, 512);
  // Four columns still fill a block eight texels wide, which is 32 bytes, and 28 rows make 7 rows
  // of blocks. Each starts 512 bytes after the last, and 128 is the green of ORANGE.
  for (std::size_t i = 0; i < bytes.size(); ++i)
    ASSERT_EQ(bytes[i], i % 512 < 32 && i < 7 * 512 ? 128 : 0) << i;

  // Into a part of the widest texture, whose rows are longer than any that the EFB fills.
  constexpr u32 ROWS = 16, BYTES = 16 * 64, STRIDE = 256 * 64, NARROW = 0x1000, WIDE = 0x10000;
  for (int i = 0; i < 64 * 64; ++i)
    SW::StoreColor(i % 64, i / 64, u32(random()));
  Copy({0, 0, 64, 64}, {NARROW, EFBCopyFormat::RGBA8}, BYTES);
  // The same pixels go out twice and only the stride differs, so each row of 16 blocks must match.
  // The narrow copy ends at 0x5000, well below the wide one.
  Copy({0, 0, 64, 64}, {WIDE, EFBCopyFormat::RGBA8}, STRIDE);
  for (u32 row = 0; row < ROWS; ++row)
  {
    EXPECT_TRUE(std::ranges::equal(RAM().subspan(WIDE + row * STRIDE, BYTES),
                                   RAM().subspan(NARROW + row * BYTES, BYTES)))
        << row;
  }
}

TEST_F(SoftwareCopy, EncodesTheXfb)
{
  // Orange is Y 144, U 62, V 185.
  scene.Clear(BLACK).Quad({10, 4, 12, 5}, ORANGE).Quad({12, 4, 14, 5}).Quad({10, 5, 14, 6});
  const auto copy = [&](const Cell& source, const EFBCopyRequest& request = {},
                        const CopyOptions& options = {.weights = {16, 32, 16}})
  { return CopyOf(source, request, 32, options); };
  const auto lumas = [](const std::vector<u8>& xfb) {
    return std::array{xfb[0], xfb[32], xfb[64], xfb[96]};
  };

  // The block's other pixels are the black ones beyond the copy.
  const std::vector<u8> xfb = copy({10, 4, 14, 6});
  // Two pixels share U and V in the order Y, U, Y, V. The white pair takes a quarter of its chroma
  // from the orange on its left: 128 falls by about 66 / 4 to 111, and 128 rises by about 57 / 4
  // to 142.
  EXPECT_THAT(std::vector(xfb.begin(), xfb.begin() + 32),
              ElementsAreArray({144, 62,  144, 185, 235, 111, 235, 142, 16,  128, 16,
                                128, 16,  128, 16,  128, 16,  128, 16,  128, 16,  128,
                                16,  128, 16,  128, 16,  128, 16,  128, 16,  128}));
  // Two rows become three here and four below. The last 0 is memory that the copy did not reach.
  EXPECT_THAT(lumas(copy({10, 4, 14, 6}, {.y_scale = 1.5f})), ElementsAre(144, 235, 235, 0));
  EXPECT_THAT(lumas(copy({10, 4, 14, 6}, {.y_scale = 2})), ElementsAre(144, 235, 235, 235));
  // A gamma of 2 takes the square root of each channel: 255 * sqrt(128 / 255) is 180 after
  // rounding down.
  EXPECT_EQ(copy({10, 4, 14, 6}, {.gamma = 2})[0], 177) << "of {247, 180, 63}";

  // A quarter of each neighbour: black, white, white, black from row 3 on.
  TestVideo::Set(GraphicsSettings::DisableCopyFilter, false);
  // Unclamped, the first row is (0 + 2 * 255 + 255) / 4 = 191, whose luma is 180. Clamping repeats
  // the edge row in place of the black neighbour, which brings back the 235 of pure white.
  const struct
  {
    bool clamp_top, clamp_bottom;
    u8 first, second;
  } cases[] = {{false, false, 180, 180}, {true, false, 235, 180}, {false, true, 180, 235}};
  for (const auto& c : cases)
  {
    const CopyOptions options = {
        .weights = {16, 32, 16}, .clamp_top = c.clamp_top, .clamp_bottom = c.clamp_bottom};
    EXPECT_THAT(lumas(copy({12, 4, 14, 6}, {}, options)), ElementsAre(c.first, c.second, 0, 0));
  }

  // An odd left edge would split a pair of pixels that shares its chroma.
  copy({11, 4, 14, 6});
  EXPECT_THAT(video.TakeLog(), HasSubstr("Trying to copy XFB to from unaligned EFB source"));
}

TEST_F(SoftwareCopy, MovesTexelsOfAnySizeBetweenTextures)
{
  const TextureConfig config = {
      .width = 5, .height = 4, .levels = 2, .layers = 2, .format = AbstractTextureFormat::RGBA16F};
  const auto first = g_gfx->CreateTexture(config), second = g_gfx->CreateTexture(config);
  const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::ReadWrite, config);
  // Eight bytes each, as RGBA16F needs. The 0 pads the first row to a length of three, and ~3 sets
  // the high bytes and is made of NaNs as half floats, so the texels must be moved bit for bit.
  const u64 texels[] = {1, 2, 0, ~u64{3}, 4};

  first->Load(1, 2, 2, 3, reinterpret_cast<const u8*>(texels), sizeof(texels), 1);
  second->CopyRectangleFromTexture(first.get(), {0, 0, 2, 2}, 1, 1, {3, 2, 5, 4}, 0, 0);
  staging->CopyFromTexture(second.get());
  staging->CopyToTexture({3, 2, 5, 4}, first.get(), {0, 1, 2, 3}, 0, 0);
  staging->CopyFromTexture(first.get());
  std::array<u64, 6> read;
  // Three columns are read although two were written, so the zeros in the result are the untouched
  // third column and not the padding above.
  staging->ReadTexels({0, 1, 3, 3}, read.data(), 3 * sizeof(u64));
  EXPECT_THAT(read, ElementsAre(1, 2, 0, ~u64{3}, 4, 0));
}

TEST_F(SoftwareCopy, ScalesToTheNearestTexelAndNeverOutOfBounds)
{
  const auto source = g_gfx->CreateTexture({.width = 3, .height = 1});
  const auto target =
      g_gfx->CreateTexture({.width = 7, .height = 1, .flags = AbstractTextureFlag_RenderTarget});
  const auto framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);
  const u32 texels[] = {1, 2, 3};
  source->Load(0, 3, 1, 3, reinterpret_cast<const u8*>(texels), sizeof(texels));

  // Target texel 3 is the third of six, and 2 * 2 / 6 = 0.67 rounds to the source's last texel.
  // Target texel 6 would round to one beyond it, 5 * 2 / 6 = 1.67, and must be held at the last.
  g_gfx->ScaleTexture(framebuffer.get(), {1, 0, 7, 1}, source.get(), {1, 0, 3, 1});
  // One texel too wide, so it is refused as a whole: the first texel stays 0 where this call would
  // have put 1.
  g_gfx->ScaleTexture(framebuffer.get(), {0, 0, 8, 1}, source.get(), {0, 0, 3, 1});
  EXPECT_THAT(video.TakeAlerts(), HasSubstr("dstrect.left >= 0 && dstrect.right <= dst_width"));

  const auto staging =
      g_gfx->CreateStagingTexture(StagingTextureType::Readback, {.width = 7, .height = 1});
  staging->CopyFromTexture(target.get());
  std::array<u32, 7> read;
  staging->ReadTexels(target->GetRect(), read.data(), sizeof(read));
  EXPECT_THAT(read, ElementsAre(0, 2, 2, 3, 3, 3, 3));
}
}  // namespace
