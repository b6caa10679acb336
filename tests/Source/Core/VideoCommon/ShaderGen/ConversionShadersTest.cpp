// The shaders that turn texels into other texels, each against the decoder on the CPU.

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "Core/Config/GraphicsSettings.h"
#include "RandomBytes.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/Textures/TextureDecoder.h"
#include "video/suite/Canvas.h"

namespace
{
using Bytes = std::vector<u8>;
using enum TextureFormat;

constexpr int SIZE = 32;
constexpr TLUTFormat PALETTE_FORMATS[] = {TLUTFormat::IA8, TLUTFormat::RGB565, TLUTFormat::RGB5A3};

// The size of the picture isn't consulted: it must be SIZE by SIZE, or the load reads the wrong
// number of bytes.
std::unique_ptr<AbstractTexture> Upload(const Picture& picture)
{
  auto texture = g_gfx->CreateTexture({.width = SIZE, .height = SIZE});
  texture->Load(0, SIZE, SIZE, SIZE, picture.Bytes(), SIZE * SIZE * sizeof(Colour));
  return texture;
}

// Draws three vertices without a vertex buffer, so the pipeline's vertex shader has to make them
// up itself. Point sampling hands over texels unblended, which the exact comparisons rely on. A
// framebuffer must be bound already. If the pipeline is null, the assertion leaves only this
// function and the caller goes on.
void DrawPass(const AbstractPipeline* pipeline, u32 unit, const AbstractTexture& source)
{
  ASSERT_TRUE(pipeline);
  g_gfx->SetPipeline(pipeline);
  g_gfx->SetTexture(unit, &source);
  g_gfx->SetSamplerState(unit, RenderState::GetPointSamplerState());
  g_gfx->Draw(0, 3);
}

/// What a pipeline without vertices makes of a texture in this unit. `upload` gives it uniforms.
Picture Convert(
    const AbstractPipeline* pipeline, u32 unit, const Picture& picture,
    const std::function<void()>& upload = [] {})
{
  const auto source = Upload(picture);
  const auto target = g_gfx->CreateTexture(
      {.width = SIZE, .height = SIZE, .flags = AbstractTextureFlag_RenderTarget});
  const auto framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);
  {
    // The uniforms are uploaded just before the draw that reads them, and the target is read back
    // only after the canvas has gone out of scope.
    const Canvas canvas(framebuffer.get());
    upload();
    DrawPass(pipeline, unit, *source);
  }
  return ReadPicture(*target);
}

// Gives the largest difference of any pixel, not a sum, so 0 means that no pixel differs. The
// second picture needs at least as many pixels as the first, or at() throws.
int Distance(const Picture& a, const Picture& b)
{
  int distance = 0;
  for (std::size_t i = 0; i < a.pixels.size(); ++i)
    distance = std::max(distance, a.pixels[i].DistanceTo(b.pixels.at(i)));
  return distance;
}

// Holds random texture and palette memory that both decoders read. Decode gives the picture
// expected from the CPU, while DecodeOnGPU and Convert give what the shaders make of the same
// bytes. Each test runs once for each renderer.
class ConversionShaders : public testing::TestWithParam<Renderer>
{
protected:
  void SetUp() override { ASSERT_TRUE(video.Start(GetParam())); }

  // The decoders write raw bytes from the first pixel's r on, which relies on Colour being four
  // bytes with r in front. An XFB has its own decoder, which wants the length of a line in bytes,
  // two for each texel.
  Picture Decode(TextureFormat format, TLUTFormat palette_format = {}) const
  {
    Picture picture(SIZE, SIZE);
    u8* const texels = &picture.pixels.front().r;
    if (format == XFB)
      TexDecoder_DecodeXFBImage(texels, bytes.data(), SIZE, SIZE, 2 * SIZE);
    else
      TexDecoder_DecodeImage(texels, bytes.data(), SIZE, SIZE, format, palette.data(),
                             palette_format);
    return picture;
  }

  // The stride comes in bytes, but the shader counts in elements of its texel buffer, hence the
  // division below.
  Picture DecodeOnGPU(TextureFormat format, std::optional<TLUTFormat> palette_format,
                      u32 row_stride) const
  {
    const TextureDecodingShaderInfo& info = *GetTextureDecodingShaderInfo(format);
    const TexelBufferFormat element = info.texel_buffer_format;
    const auto image = g_gfx->CreateTexture(
        {.width = SIZE, .height = SIZE, .flags = AbstractTextureFlag_ComputeImage});
    TextureDecodingUniforms uniforms{
        {SIZE, SIZE}, {SIZE, SIZE}, 0, row_stride / GetTexelBufferElementSize(element), 0};
    // Fills in the two offsets left as 0 above, so it must come before the uniforms are uploaded.
    EXPECT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
        bytes.data(), u32(bytes.size()), element, uniforms.u_src_offset, palette.data(),
        u32(palette.size()), TexelBufferFormat::R16, uniforms.u_palette_offset));
    g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
    const auto [groups_x, groups_y] = GetDecodingDispatchGroups(info, SIZE, SIZE);
    g_gfx->SetComputeImageTexture(0, image.get(), false, true);
    g_gfx->DispatchComputeShader(g_shader_cache->GetTextureDecodingShader(format, palette_format),
                                 info.group_width, info.group_height, 1, groups_x, groups_y, 1);
    return ReadPicture(*image);
  }

  TestVideo video;
  // Two bytes a texel is the most that a format used here needs; the smaller formats read only the
  // front part. Not const, because one test adjusts it.
  Bytes bytes = RandomBytes(SIZE * SIZE * 2, 1);
  // An index of 14 bits reaches 16384 entries of two bytes, which is 0x8000 bytes.
  const Bytes palette = RandomBytes(0x8000, 2);
};
INSTANTIATE_TEST_SUITE_P(, ConversionShaders, testing::Values(VULKAN, OPENGL),
                         testing::PrintToStringParamName());

// The texture cache's own tests decode the other formats.
TEST_P(ConversionShaders, DecodeAndApplyEveryPalette)
{
  for (const TLUTFormat colours : PALETTE_FORMATS)
  {
    SCOPED_TRACE(fmt::format("{}", colours));
    // The stride is that of a row of blocks of 32 bytes. Four blocks of C4 or C8, each 8 texels
    // wide, span the 32 texels and take 128 bytes; C14X2 needs eight blocks of 4 texels, or 256.
    for (const auto& [format, stride] : {std::pair{C4, 128}, {C8, 128}, {C14X2, 256}})
      EXPECT_EQ(Distance(DecodeOnGPU(format, colours, stride), Decode(format, colours)), 0);

    // The conversion shader gets its indices as intensities from 0 to 1 and multiplies them by the
    // last index. A nibble of 9 decodes to 153, and 153 / 255 * 15 is 9 again.
    for (const auto& [indices, format, last] : {std::tuple{I4, C4, 15.0f}, {I8, C8, 255.0f}})
    {
      const auto upload = [&, last = last]
      {
        u32 offset = 0;
        // 512 bytes are 256 entries, as many as an index of eight bits can reach. The offset that
        // comes back goes into the uniforms.
        g_vertex_manager->UploadTexelBuffer(palette.data(), 512, TexelBufferFormat::R16, offset);
        const PaletteConversionUniforms uniforms{last, s32(offset)};
        g_vertex_manager->UploadUtilityUniforms(&uniforms, sizeof(uniforms));
      };
      const Picture converted = Convert(g_shader_cache->GetPaletteConversionPipeline(colours), 1,
                                        Decode(indices), upload);
      EXPECT_EQ(Distance(converted, Decode(format, colours)), 0);
    }
  }
  EXPECT_LE(Distance(DecodeOnGPU(XFB, {}, 2 * SIZE), Decode(XFB)), 1);
}

// Decodes the bytes as one format, lets the shader reinterpret the picture, and expects what
// decoding the same bytes as the other format gives. The first loop must run before any decoding.
// It looks at the high byte of each 16-bit texel and turns, say, 0x7A into 0x6A, lowering the
// alpha from 7 to 6.
TEST_P(ConversionShaders, ReinterpretAsTheBytesWouldDecode)
{
  // A translucent RGB5A3 texel of full alpha can't be told from an opaque one once it is decoded.
  for (std::size_t i = 0; i < bytes.size(); i += 2)
    bytes[i] ^= bytes[i] >> 4 == 7 ? 0x10 : 0;

  // Both formats of a pair have equally many bits per texel, so a texel keeps its place.
  const std::pair<TextureFormat, TextureFormat> pairs[] = {
      {I8, IA4},     {IA4, I8},        {IA8, RGB565}, {IA8, RGB5A3},
      {RGB565, IA8}, {RGB565, RGB5A3}, {RGB5A3, IA8}, {RGB5A3, RGB565}};
  for (const auto& [from, to] : pairs)
  {
    const Picture converted =
        Convert(g_shader_cache->GetTextureReinterpretPipeline(from, to), 0, Decode(from));
    // Shaders widen three, five and six bits by a division, the decoder by repeating them.
    EXPECT_LE(Distance(converted, Decode(to)), to == RGB565 || to == RGB5A3 ? 1 : 0)
        << fmt::format("{} as {}", from, to);
  }
}

// No caller in the video core draws with these two on a software driver.
TEST_P(ConversionShaders, RestoreAndResolveAnEFB)
{
  // Compiles the text, draws it over the whole canvas and reads the result back while the pipeline
  // still exists. The depth format must be that of the canvas, and depth is written without a test
  // so that a shader's depth output gets through.
  const auto draw = [](const Canvas& canvas, const std::string& text, const AbstractTexture& source)
  {
    const auto shader = g_gfx->CreateShaderFromSource(ShaderStage::Pixel, text, nullptr, "pass");
    AbstractPipelineConfig config = VideoCommon::MakeUtilityPipelineConfig(
        g_shader_cache->GetScreenQuadVS(), nullptr, shader.get());
    config.framebuffer_state.depth_format = canvas.depth_texture->GetFormat();
    config.depth_state = RenderState::GetAlwaysWriteDepthState();
    const auto pipeline = g_gfx->CreatePipeline(config);
    DrawPass(pipeline.get(), 0, source);
    return canvas.Read();
  };

  {
    const Picture colours = Noise(SIZE, SIZE, 3);
    // The restore shader takes depth from the red channel in unit 1, which DrawPass doesn't bind.
    // 51 / 255 is the 0.2 expected below.
    const auto colour_texture = Upload(colours), depth_texture = Upload(Picture(SIZE, SIZE, {51}));
    const Canvas canvas(SIZE, SIZE);
    g_gfx->SetTexture(1, depth_texture.get());
    g_gfx->SetSamplerState(1, RenderState::GetPointSamplerState());
    EXPECT_EQ(Distance(draw(canvas, GenerateEfbRestorePixelShader(), *colour_texture), colours), 0);
    float depth;
    std::memcpy(&depth, ReadBytes(*canvas.depth_texture).data(), sizeof(depth));
    EXPECT_NEAR(depth, 0.2f, 1e-6f);
  }

  std::unique_ptr<AbstractTexture> samples;
  {
    // Four samples a pixel, cleared to blue. The triangle's upright edge at x = 8.5 cuts column 8
    // in half, so two samples there turn red and two stay blue. Averaging gives 100 for red and
    // blue and 50 for alpha.
    Canvas canvas(SIZE, SIZE, {0, 0, 200, 0}, 1, 4);
    canvas.Use({});
    const Colour red = {200, 0, 0, 100};
    canvas.Draw(
        std::array{canvas.At(-1, -1, red), canvas.At(8.5f, -1, red), canvas.At(8.5f, 99, red)});
    // Moved out, so that the texture outlives the canvas and can be sampled by the next pass.
    samples = std::move(canvas.colour_texture);
  }
  samples->FinishRendering();
  const Canvas canvas(SIZE, SIZE);
  const Picture resolved = draw(canvas, GenerateColorResolvePixelShader(4), *samples);
  EXPECT_THAT(resolved.At(8, SIZE / 2), IsWithin(1, {100, 0, 100, 50}));
}

// Only an HDR window asks for it, and no software driver has one.
TEST_P(ConversionShaders, DrawTheOverlayInLinearLight)
{
  const auto texture = Upload(Picture(SIZE, SIZE, {255, 255, 255, 128}));
  const auto shader =
      g_gfx->CreateShaderFromSource(ShaderStage::Pixel, GenerateImGuiPixelShader(true));
  Canvas canvas(1, 1);
  canvas.Use({.pixel_shader = shader.get()});
  g_gfx->SetTexture(0, texture.get());
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  canvas.Fill({0, 0, 1, 1}, {200, 128, 64, 100});
  // Colour is raised to the power 2.2 and alpha is only multiplied: (200 / 255)^2.2 * 255 is about
  // 149, and 100 * 128 / 255 is about 50. The colour isn't scaled by alpha.
  EXPECT_THAT(canvas.Read().At(0, 0), IsWithin(1, {149, 56, 12, 50}));
}

TEST_P(ConversionShaders, CopyBothEyes)
{
  video.Set(GraphicsSettings::StereoMode, 1);
  // SetUp has already started the video without stereo, so it is started again with the new mode.
  ASSERT_TRUE(video.Start(GetParam()));
  TextureConfig config{.width = SIZE, .height = SIZE, .layers = 2};
  const auto source = g_gfx->CreateTexture(config);
  for (const u32 eye : {0, 1})
    source->Load(0, SIZE, SIZE, SIZE, Noise(SIZE, SIZE, eye).Bytes(), SIZE * SIZE * sizeof(Colour),
                 eye);
  config.flags = AbstractTextureFlag_RenderTarget;
  const auto target = g_gfx->CreateTexture(config);
  const auto framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);

  // Source and target are equally large, so nothing is really scaled. The layers hold different
  // noise, so a copy that swapped the eyes or repeated one would fail.
  g_gfx->ScaleTexture(framebuffer.get(), target->GetRect(), source.get(), source->GetRect());
  for (const u32 eye : {0, 1})
    EXPECT_LE(Distance(ReadPicture(*target, eye), Noise(SIZE, SIZE, eye)), 1) << eye;
}
}  // namespace
