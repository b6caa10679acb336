/*
 * Compares what the post-processor draws with results worked out independently. Real renderers
 * show noise from emulated memory in a window, and ImageMagick computes the expected picture from
 * the same noise; an HDR target is instead read back texel by texel and held against figures from
 * the colour formulas. The last test draws nothing real: a recording backend fails one chosen
 * call, which shows whether the video core still starts and still draws.
 */
#include "VideoCommon/Present/PostProcessor.h"

#include <cmath>
#include <random>

#include "Core/HW/Memmap.h"
#include "Source/Core/VideoCommon/Present/Frames.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"

namespace
{
class DefaultPass : public testing::TestWithParam<Renderer>
{
protected:
  /// Noise, so that every weight counts, and in middle tones, so that nothing overshoots.
  Picture PutNoiseIntoXFB(int width, int height)
  {
    // Two bytes for each pixel: brightness in the even bytes, from 95 to 158, and colour in the
    // odd ones, from 112 to 143.
    const std::span xfb(video.system.GetMemory().GetPointerForRange(XFB_ADDRESS, 1),
                        std::size_t(width * height * 2));
    // The width is the seed, so a case gets the same noise in every run.
    std::minstd_rand random(width);
    for (std::size_t i = 0; i < xfb.size(); ++i)
      xfb[i] = u8(i % 2 == 0 ? 95 + random() % 64 : 112 + random() % 32);
    Picture picture(width, height);
    // The reference comes from decoding these very bytes on the CPU, so rounding in the YUV
    // conversion is part of both sides of the comparison.
    TexDecoder_DecodeXFBImage(&picture.pixels[0].r, xfb.data(), width, height, width * 2);
    return picture;
  }

  TestVideo video;
};
INSTANTIATE_TEST_SUITE_P(, DefaultPass, testing::ValuesIn(PixelRenderers()),
                         testing::PrintToStringParamName());

testing::AssertionResult AgreesInside(const Picture& picture, const Picture& expected)
{
  // Near the edge a resampling filter reaches beyond the source, and the result depends on how the
  // missing texels are filled in. These outer six pixels are left out.
  constexpr int BORDER = 6;
  for (int y = BORDER; y < picture.height - BORDER; ++y)
  {
    for (int x = BORDER; x < picture.width - BORDER; ++x)
    {
      if (picture.At(x, y).DistanceTo(expected.At(x, y)) > 2)
      {
        return testing::AssertionFailure()
               << picture.At(x, y) << " for " << expected.At(x, y) << " at " << x << ", " << y;
      }
    }
  }
  return testing::AssertionSuccess();
}

float FromHalf(u16 half)
{
  // The exponent bias of 15 and the 10 mantissa bits make up the 25: 0x4200 has exponent 16 and
  // mantissa 0x200, so 1536 x 2^-9 = 3. The implicit leading one is always added, so this is meant
  // for normal numbers; a zero comes out as 2^-15, far below the tolerances used here.
  return std::ldexp(float(0x400 | (half & 0x3FF)), (half >> 10 & 31) - 25) * (half >> 15 ? -1 : 1);
}
}  // namespace

TEST_P(DefaultPass, AgreesWithImageMagick)
{
  struct
  {
    int width, height;
    void (*choose)(VideoSettings&);
    // ImageMagick's -gamma raises to the reciprocal: 1 / 0.72727 = 1.375, which is 2.2 / 1.6, and
    // 0.4 stands for the exponent 2.5. For resampling, a direction that shrinks is averaged by
    // -scale and one that grows goes through Catrom; the 80 x 310 case needs one of each. The rows
    // of the colour matrix each add up to 1, so greys stay as they are.
    const char* operations;
  } const cases[] = {
      {64, 40, [](VideoSettings& s) { s.resampling_method = 1; },
       "-filter Catrom -resize 160x120!"},
      {420, 290, [](VideoSettings& s) { s.resampling_method = 1; }, "-scale 160x120!"},
      {80, 310, [](VideoSettings& s) { s.resampling_method = 1; },
       "-scale 80x120! -filter Catrom -resize 160x120!"},
      {160, 120,
       [](VideoSettings& s) { s.correct_gamma = true, s.sdr_display_custom_gamma = 1.6f; },
       "-gamma 0.72727"},
      {160, 120,
       [](VideoSettings& s)
       { s.correct_gamma = s.sdr_display_gamma_srgb = true, s.game_gamma = 2.5f; },
       "-gamma 0.4 -set colorspace RGB -colorspace sRGB"},
      {160, 120, [](VideoSettings& s) { s.correct_color_space = true; },
       "-gamma 0.4545 -color-matrix '.9395 .0502 .0103 .0178 .9658 .0164 -.0016 -.0044 1.006' "
       "-gamma 2.2"},
  };
  video.user_directory.Write("Shaders/negative.glsl",
                             "void main() { SetOutput(float4(1.0 - Sample().rgb, 1.0)); }");
  ASSERT_TRUE(video.StartInWindow(GetParam(), 160, 120));
  // Each case starts from this copy, so that no setting of one case reaches the next.
  const VideoSettings defaults = g_video_settings;

  for (const bool with_user_shader : {false, true})
  {
    for (const auto& c : cases)
    {
      const std::string file = video.user_directory / "source.png";
      ASSERT_TRUE(PutNoiseIntoXFB(c.width, c.height).Save(file));
      // The user shader inverts what the default pass has produced, so -negate has to come after
      // the other operations.
      const Picture expected =
          Convert(file, std::string(c.operations) + (with_user_shader ? " -negate" : ""));
      // A failed conversion must stop the test here, because AgreesInside takes its bounds from
      // the shown picture alone.
      ASSERT_EQ(expected.width, 160);

      g_video_settings = defaults;
      g_video_settings.post_processing_shader = with_user_shader ? "negative" : "";
      c.choose(g_video_settings);
      EXPECT_TRUE(ComesToShow(
          *video.window, [&] { OutputXFB(c.width, c.height); },
          [&](const Picture& picture) { return AgreesInside(picture, expected); }))
          << c.operations << ", user shader " << with_user_shader;
    }
  }
}

TEST_P(DefaultPass, GivesLinearLightToAnHDRTarget)
{
  // In scRGB 1.0 stands for 80 nits, so paper white at 240 nits is 3. This is the factor in the
  // expected values below.
  g_video_settings.hdr_paper_white_nits = 240;
  g_video_settings.correct_color_space = true;
  g_video_settings.game_color_space = 1;
  g_video_settings.resampling_method = 1;
  ASSERT_TRUE(video.Start(GetParam()));

  // Nothing of the white beside the source rectangle may come in.
  Picture source(3, 1, {255, 255, 255});
  source.At(1, 0) = {0, 255, 128};
  const auto texture = g_gfx->CreateTexture({.width = 3, .height = 1});
  texture->Load(0, 3, 1, 3, source.Bytes(), 12);
  // The two textures must agree in size and format for the copy. Only the drawn one gets the
  // render target flag, which is why the staging texture is made first.
  TextureConfig config{.width = 4, .height = 4, .format = AbstractTextureFormat::RGBA16F};
  const auto readback = g_gfx->CreateStagingTexture(StagingTextureType::Readback, config);
  config.flags = AbstractTextureFlag_RenderTarget;
  const auto target = g_gfx->CreateTexture(config);
  const auto framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);

  PostProcessor processor;
  ASSERT_TRUE(processor.Initialize(AbstractTextureFormat::RGBA8));
  g_gfx->BeginUtilityDrawing();
  g_gfx->SetAndClearFramebuffer(framebuffer.get());
  // Only the middle texel is the source. It is enlarged to 4 x 4 by the resampling filter, whose
  // reach would take in the white neighbours if it weren't held to the rectangle.
  processor.Blit(config.GetRect(), {1, 0, 2, 1}, texture.get());
  g_gfx->EndUtilityDrawing();

  std::array<u16, 4> texel{};
  readback->CopyFromTexture(target.get());
  readback->ReadTexel(0, 0, texel.data());
  // The green of 625 lines lies outside BT.709.
  EXPECT_NEAR(FromHalf(texel[0]), 3 * -0.044, 0.005);
  EXPECT_NEAR(FromHalf(texel[1]), 3, 0.005);
  // Blue takes a little of the green: 128 / 255 to the power of 2.2 is about 0.22, which gives 3 x
  // 0.229, or about 0.69.
  EXPECT_NEAR(FromHalf(texel[2]), 3 * (0.0118 + 0.9882 * std::pow(128 / 255.0, 2.2)), 0.005);
}

TEST(PostProcessor, FailsTheStartOnlyWhenNothingCanBeDrawn)
{
  struct
  {
    const char *failing_call, *alerts;
    bool starts;
  } const cases[] = {
      {"CreateShaderFromSource Default post-processing pixel", "", true},
      {"CreateShaderFromSource User post", "Failed to compile user post-processing shader \n",
       true},
      {"CreateShaderFromSource Post-processing vertex",
       "Failed to compile post-processing vertex shader\nFailed to initialize renderer classes\n",
       false},
  };
  // Declared before the video, the backend is destroyed after it and so outlives whatever still
  // uses it.
  RecordingBackend backend;
  backend.surface = {640, 480, 1.0f, AbstractTextureFormat::RGBA8};
  TestVideo video;
  g_video_settings.correct_gamma = true;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.failing_call);
    backend.failing_call = c.failing_call;
    ASSERT_EQ(video.Start(backend), c.starts);
    EXPECT_EQ(video.TakeAlerts(), c.alerts);
    // A failed start has to leave no presenter behind.
    ASSERT_EQ(bool(g_presenter), c.starts);
    if (c.starts)
    {
      // The calls of the start are dropped, so that the count holds the draws of one frame only.
      // It must be a single triangle even when one of the pixel shaders is missing.
      backend.Forget();
      OutputXFB();
      EXPECT_EQ(backend.Count("Draw 3"), 1u);
    }
  }
}
