// Textures, their copies and their samplers; texel buffers and compute shaders.

#include <cstring>

#include <fmt/core.h>

#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "video/suite/Canvas.h"

using enum AbstractTextureFormat;
using enum AbstractTextureKind;

namespace
{
// Copies a rectangle of one picture to (x, y) in another, row by row, as the two may differ in
// width. Nothing is clipped: the rectangle must fit in both.
void Paste(Picture& to, int x, int y, const Picture& from, const Rect& rect)
{
  for (int row = 0; row < rect.GetHeight(); row++)
    std::copy_n(&from.At(rect.left, rect.top + row), rect.GetWidth(), &to.At(x, y + row));
}
}  // namespace

// Loads a texture whose last unit alone is not zero, samples that unit and compares the colour.
// Uncompressed formats are also read back byte for byte. Then it checks the memory order of a
// rendered BGRA8 target and the clearing and sampling of depth formats.
TEST_P(EveryRenderer, SamplesEachFormat)
{
  ASSERT_TRUE(Start());
  const bool s3tc = g_backend_info.supports_s3tc;
  struct
  {
    AbstractTextureFormat format;
    bool supported;
    std::vector<u8> unit;  // a texel or a block, which fills the texture
    Colour expected;
  } const cases[] = {
      {RGBA8, true, {10, 20, 30, 40}, {10, 20, 30, 40}},
      {BGRA8, true, {10, 20, 30, 40}, {30, 20, 10, 40}},
      {RGB10_A2, true, {0xFF, 0x03, 0x04, 0x88}, {255, 64, 32, 170}},
      {RGBA16F, true, {0, 0x3C, 0, 0x38, 0, 0x34, 0, 0x3A}, {255, 128, 64, 191}},
      {R16, true, {0x00, 0x40}, {64, 0, 0, 255}},
      {R32F, true, {0, 0, 0x40, 0x3F}, {191, 0, 0, 255}},
      {DXT1, s3tc, {0x10, 0xF9, 0, 0, 0, 0, 0, 0}, {255, 32, 132, 255}},
      // As DXT5, the two zeros would be all of its alpha.
      {DXT3,
       s3tc,
       {0, 0, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x10, 0xF9, 0, 0, 0, 0, 0, 0},
       {255, 32, 132, 85}},
      {DXT5, s3tc, {99, 0, 0, 0, 0, 0, 0, 0, 0x10, 0xF9, 0, 0, 0, 0, 0, 0}, {255, 32, 132, 99}},
      // Mode 6 with the first end point at 127, 16, 64 and 32 of 127, and all indices 0.
      {BPTC,
       g_backend_info.supports_bptc,
       {0xC0, 0x3F, 0, 0x02, 0, 0x02, 0x40, 0, 0, 0, 0, 0, 0, 0, 0, 0},
       {254, 32, 128, 64}},
  };

  Canvas canvas(1, 1);
  canvas.Use({.pixel_text = TEXTURED});
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());
  for (const auto& c : cases)
  {
    if (!c.supported)
      continue;
    SCOPED_TRACE(int(c.format));
    // The last texel shows rows that are skewed.
    const u32 block = AbstractTexture::GetBlockSizeForFormat(c.format);
    // The texture is 3 by 5 units, where a unit is a texel or a compressed block. 14 units of
    // zeros and then the one under test make up the 15.
    const TextureConfig config{.width = 3 * block, .height = 5 * block, .format = c.format};
    std::vector<u8> bytes(14 * c.unit.size());
    bytes.insert(bytes.end(), c.unit.begin(), c.unit.end());
    const auto texture = g_gfx->CreateTexture(config);
    texture->Load(0, config.width, config.height, config.width, bytes.data(), bytes.size());

    g_gfx->SetTexture(0, texture.get());
    // The middle of these coordinates is 0.925. For 3 by 5 texels that is texel (2, 4), the last;
    // for blocks of 4 by 4 it is texel (11, 18), inside the last block.
    canvas.Fill({0, 0, 1, 1}, {}, 0, {0.9f, 0.9f, 0.95f, 0.95f});
    ExpectDrawn(canvas.Read().At(0, 0), c.expected, 1);
    if (block == 1)
    {
      EXPECT_EQ(ReadBytes(*texture), bytes);
    }
  }

  // What was drawn has its channels in the same order in memory.
  const auto target = g_gfx->CreateTexture(
      {.width = 1, .height = 1, .format = BGRA8, .flags = AbstractTextureFlag_RenderTarget});
  const auto target_framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);
  g_gfx->SetAndClearFramebuffer(target_framebuffer.get(),
                                AbstractGfx::ToClearColor(Colour{30, 20, 10, 40}.ToARGB()));
  // Binding the canvas takes the target out of use as a framebuffer before it is read.
  canvas.Bind();
  // BGRA8 stores blue first, so a clear to red 30, green 20, blue 10 must read back as 10, 20, 30.
  EXPECT_EQ(ReadBytes(*target), (std::vector<u8>{10, 20, 30, 40}));

  for (const AbstractTextureFormat format : {D16, D24_S8, D32F, D32F_S8})
  {
    const auto texture = g_gfx->CreateTexture(
        {.width = 3, .height = 5, .format = format, .flags = AbstractTextureFlag_RenderTarget});
    const auto framebuffer = g_gfx->CreateFramebuffer(nullptr, texture.get());
    ASSERT_TRUE(framebuffer) << int(format);
    g_gfx->SetAndClearFramebuffer(framebuffer.get(), {}, 0.25f);
    canvas.Bind();
    // For formats with stencil, the test ends at creating and clearing the framebuffer; they are
    // not sampled.
    if (AbstractTexture::IsStencilFormat(format))
      continue;
    texture->FinishRendering();
    g_gfx->SetTexture(0, texture.get());
    canvas.Fill({0, 0, 1, 1});
    // Only red is compared, as the depth is expected there: 0.25 * 255 = 63.75, which rounds to
    // 64.
    ExpectDrawn({canvas.Read().At(0, 0).r, 0, 0}, {64, 0, 0}, 1);
  }
}

// Fills every level of every layer with its own noise before reading any back, so a load that
// lands in the wrong place spoils a picture that is checked later.
TEST_P(EveryRenderer, KeepsLevelsAndLayersApart)
{
  ASSERT_TRUE(Start());
  for (const auto& [type, layers] :
       {std::pair{Texture2DArray, 3u}, {Texture2D, 1}, {TextureCubemap, 6}})
  {
    SCOPED_TRACE(int(type));
    // The faces of a cube map have to be square, so that type gets a height of 13.
    const u32 width = 13, height = type == TextureCubemap ? 13 : 7;
    const auto texture = g_gfx->CreateTexture(
        {.width = width, .height = height, .levels = 3, .layers = layers, .type = type});
    // One index stands for both level (i % 3) and layer (i / 3). For i = 7 that is level 1 of
    // layer 2, which is 6 by 3 texels when the texture is 13 by 7. The index also seeds the noise,
    // so the loop that checks can make the same picture again.
    const auto noise = [&](u32 i) { return Noise(width >> i % 3, height >> i % 3, i); };
    for (u32 i = 0; i < 3 * layers; i++)
    {
      // From rows that are longer than the level's.
      const Picture picture = noise(i);
      Picture wider(picture.width + 3, picture.height);
      Paste(wider, 0, 0, picture, {0, 0, picture.width, picture.height});
      // The row length is given in texels of the wider picture. If the level's width were used
      // instead, each row after the first would start 3 texels too early.
      texture->Load(i % 3, picture.width, picture.height, wider.width, wider.Bytes(),
                    wider.pixels.size() * sizeof(Colour), i / 3);
    }
    for (u32 i = 0; i < 3 * layers; i++)
      EXPECT_EQ(ReadPicture(*texture, i / 3, i % 3).pixels, noise(i).pixels) << i;
  }
}

// Repeats each GPU copy on the CPU with Paste and compares the results. The expected picture
// carries over from copy to copy, so both sides must apply them in the same order.
TEST_P(EveryRenderer, CopiesRectangles)
{
  ASSERT_TRUE(Start());
  const Picture first = Noise(11, 9, 1), second = Noise(7, 5, 2);
  Picture expected = Noise(9, 7, 3);
  const auto source = MakeTexture(first);
  // Level 1 of 18 by 14 is 9 by 7, the size of the expected picture. The copies go to layer 1 and
  // level 1, so both a wrong layer and a wrong level show.
  const auto target = g_gfx->CreateTexture({.width = 18, .height = 14, .levels = 2, .layers = 2});
  LoadPicture(*target, expected, 1, 1);

  // Two that overlap, then one from a staging texture's last rows and one of all of it.
  target->CopyRectangleFromTexture(source.get(), {3, 1, 8, 5}, 0, 0, {1, 2, 6, 6}, 1, 1);
  Paste(expected, 1, 2, first, {3, 1, 8, 5});
  // It shares the 2 by 2 texels from (4, 4) with the copy before, and there the later one must
  // win.
  target->CopyRectangleFromTexture(source.get(), {0, 6, 3, 9}, 0, 0, {4, 4, 7, 7}, 1, 1);
  Paste(expected, 4, 4, first, {0, 6, 3, 9});
  EXPECT_EQ(ReadPicture(*target, 1, 1).pixels, expected.pixels);

  for (const auto type : {StagingTextureType::Upload, StagingTextureType::ReadWrite})
  {
    const auto staging = g_gfx->CreateStagingTexture(type, {.width = 7, .height = 5});
    staging->WriteTexels({0, 0, 7, 5}, second.Bytes(), 7 * sizeof(Colour));
    staging->CopyToTexture({0, 0, 7, 5}, target.get(), {2, 1, 9, 6}, 1, 1);
    Paste(expected, 2, 1, second, {0, 0, 7, 5});
    staging->CopyToTexture({4, 3, 7, 5}, target.get(), {0, 5, 3, 7}, 1, 1);
    Paste(expected, 0, 5, second, {4, 3, 7, 5});
    EXPECT_EQ(ReadPicture(*target, 1, 1).pixels, expected.pixels);
  }

  const auto staging =
      g_gfx->CreateStagingTexture(StagingTextureType::Readback, {.width = 7, .height = 5});
  staging->CopyFromTexture(source.get(), {4, 4, 11, 9}, 0, 0, {0, 0, 7, 5});
  // This lands inside the area that the first copy filled, so the readback must show the first
  // copy around it and the second within.
  staging->CopyFromTexture(source.get(), {1, 2, 4, 4}, 0, 0, {3, 1, 6, 3});
  Picture read(7, 5), wanted(7, 5);
  Paste(wanted, 0, 0, first, {4, 4, 11, 9});
  Paste(wanted, 3, 1, first, {1, 2, 4, 4});
  staging->ReadTexels({0, 0, 7, 5}, &read.pixels.front().r, 7 * sizeof(Colour));
  EXPECT_EQ(read.pixels, wanted.pixels);

  // Into a texture that has never been used.
  const auto fresh = g_gfx->CreateTexture({.width = 11, .height = 9, .type = Texture2D});
  fresh->CopyRectangleFromTexture(source.get(), source->GetRect(), 0, 0, fresh->GetRect(), 0, 0);
  EXPECT_EQ(ReadPicture(*fresh).pixels, first.pixels);
}

TEST_P(EveryRenderer, ResolvesSamples)
{
  ASSERT_TRUE(Start());
  // Four samples are not offered by every backend, and the expected averages hold for that count.
  if (std::ranges::count(g_backend_info.aa_modes, 4u) == 0)
    return;
  constexpr Colour behind{0, 200, 40, 0}, paint{200, 0, 80, 100};
  Canvas canvas(4, 2, behind, 1, 4);
  canvas.Use({});
  // Half of the samples of column 1.
  canvas.Draw(
      std::array{canvas.At(1.5f, -9, paint), canvas.At(1.5f, 9, paint), canvas.At(-9, 1, paint)});

  const auto resolved =
      g_gfx->CreateTexture({.width = 4, .height = 2, .flags = AbstractTextureFlag_RenderTarget});
  resolved->ResolveFromTexture(canvas.colour_texture.get(), resolved->GetRect(), 0, 0);
  const Picture picture = ReadPicture(*resolved);
  ExpectDrawn(picture.At(0, 1), paint);
  // Two samples of each colour average to (0 + 200) / 2 = 100 for red, (200 + 0) / 2 = 100 for
  // green, (40 + 80) / 2 = 60 for blue and (0 + 100) / 2 = 50 for alpha.
  ExpectDrawn(picture.At(1, 1), {100, 100, 60, 50}, 1);
  EXPECT_EQ(picture.At(3, 1), behind);
}

// Draws one pixel for each case, all from the same texture, and reads them together at the end.
// The colour tells which texel and which level the sampler chose, and values in between show
// filtering.
TEST_P(EveryRenderer, SamplesAsTheSamplerSays)
{
  ASSERT_TRUE(Start());
  // Red tells the column, green the row and blue the level.
  const auto texture = g_gfx->CreateTexture({.width = 4, .height = 4, .levels = 3});
  for (u32 level = 0; level < 3; level++)
  {
    Picture picture(4 >> level, 4 >> level);
    // Columns are 80 apart in red, rows 60 in green and levels 100 in blue, so the largest values
    // are 240, 180 and 200 and fit a byte.
    for (int i = 0; i < std::ssize(picture.pixels); i++)
      picture.pixels[i] = {u8(i % picture.width * 80), u8(i / picture.width * 60), u8(level * 100)};
    LoadPicture(*texture, picture, 0, level);
  }

  using S = SamplerState;
  // u and v are the pixel's centre in texels of level 0, and texels_in_pixel is how many of them
  // the pixel spans. Its base 2 logarithm is the level of detail: 0.5 magnifies, 2 asks for level
  // 1 and 4 for level 2. The lod limits count sixteenths of a level, so 8 is half a level and 32
  // is level 2, while lod_bias counts 256ths, so -256 is one level down.
  struct
  {
    const char* name;
    void (*change)(S&);
    float u, v, texels_in_pixel;
    Colour expected;
  } const cases[] = {
      {"nearest", [](S&) {}, 1.9f, 2.1f, 0.5f, {80, 120, 0}},
      {"linear", [](S& s) { s.mag_linear = true; }, 1.75f, 2, 0.5f, {100, 90, 0}},
      {"clamp", [](S&) {}, 5.5f, -1.5f, 0.5f, {240, 0, 0}},
      {"repeat u", [](S& s) { s.wrap_u = WrapMode::Repeat; }, 5.5f, 5.5f, 0.5f, {80, 180, 0}},
      {"mirror v", [](S& s) { s.wrap_v = WrapMode::Mirror; }, 5.5f, 5.5f, 0.5f, {240, 120, 0}},
      {"level 1", [](S&) {}, 3, 1, 2, {80, 0, 100}},
      {"between levels",
       [](S& s) { s.mip_linear = true, s.max_lod = 8; },
       0.5f,
       0.5f,
       4,
       {0, 0, 50}},
      {"least level", [](S& s) { s.min_lod = 32; }, 1, 1, 0.5f, {0, 0, 200}},
      {"linear when small",
       [](S& s) { s.min_linear = true, s.max_lod = 1; },
       1.75f,
       2,
       4,
       {100, 90, 0}},
      {"bias", [](S& s) { s.lod_bias = -256; }, 3, 1, 4,
       g_backend_info.supports_sampler_lod_bias ? Colour{80, 0, 100} : Colour{0, 0, 200}},
  };

  Canvas canvas(std::size(cases), 1);
  canvas.Use({.pixel_text = TEXTURED});
  g_gfx->SetTexture(0, texture.get());
  for (int x = 0; const auto& c : cases)
  {
    S sampler = RenderState::GetPointSamplerState();
    c.change(sampler);
    g_gfx->SetSamplerState(0, sampler);
    const float half = c.texels_in_pixel / 2;
    // The coordinates reach half the span to each side of the centre. Dividing by the texture's
    // size of 4 normalises them, so that both the position and the rate of change come out as the
    // case asks.
    canvas.Fill({x, 0, x + 1, 1}, {}, 0,
                {(c.u - half) / 4, (c.v - half) / 4, (c.u + half) / 4, (c.v + half) / 4});
    x++;
  }

  const Picture picture = canvas.Read();
  for (int x = 0; const auto& c : cases)
  {
    SCOPED_TRACE(c.name);
    ExpectDrawn(picture.At(x++, 0), c.expected, 2);
  }
}

// Each round fills three pixels in different ways: from a texture, from the same texture after its
// texel is replaced, and by a copy from another canvas. The texture and that canvas are destroyed
// at the end of the round, before anything is read.
TEST_P(EveryRenderer, DrawsWithWhatWasThereAtTheTime)
{
  ASSERT_TRUE(Start());
  const Picture colours = Noise(9, 1, 4);
  const auto texel = [&](int i) { return Picture(1, 1, colours.At(i, 0)); };
  Canvas canvas(9, 1);
  g_gfx->SetSamplerState(0, RenderState::GetPointSamplerState());

  // Nothing is submitted while texels are replaced and objects die, and their successors may get
  // their addresses.
  for (int x = 0; x < 9; x += 3)
  {
    g_gfx->BeginUtilityDrawing();
    // The previous round left its other canvas in use, so the target has to be bound again.
    canvas.Bind();
    const auto texture = MakeTexture(texel(x));
    canvas.Use({.pixel_text = TEXTURED});
    g_gfx->SetTexture(0, texture.get());
    canvas.Fill({x, 0, x + 1, 1});
    // The draw above must still show the old texel, although its texture gets new contents before
    // the result is read.
    LoadPicture(*texture, texel(x + 1));
    g_gfx->SetTexture(0, texture.get());
    canvas.Fill({x + 1, 0, x + 2, 1});

    Canvas other(1, 1);
    other.Use({});
    other.Fill({0, 0, 1, 1}, colours.At(x + 2, 0));
    canvas.colour_texture->CopyRectangleFromTexture(other.colour_texture.get(), {0, 0, 1, 1}, 0, 0,
                                                    {x + 2, 0, x + 3, 1}, 0, 0);
  }

  const Picture picture = canvas.Read();
  for (int x = 0; x < 9; x++)
    ExpectDrawn(picture.At(x, 0), colours.At(x, 0));
}

// Uploads the same 16 bytes once for each format and reads the second element. Its size in bytes
// is 1, 2, 4 and 8 in turn, so the element starts at byte 1, 2, 4 and 8, where the values are 2,
// 3, 5 and 9. Channels that a format lacks read as 0, and alpha as 1.
TEST_P(EveryRenderer, ReadsTexelBuffers)
{
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_texel_buffers)
    return;
  const u8 bytes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
  // The low bytes of the second element's channels.
  const Colour expected[] = {{2, 0, 0, 1}, {3, 0, 0, 1}, {5, 6, 7, 8}, {9, 13, 0, 1}};

  Canvas canvas(4, 1);
  canvas.Use({.pixel_text = R"(
UBO_BINDING(std140, 1) uniform PSBlock { int4 offset; };
TEXEL_BUFFER_BINDING(0) uniform usamplerBuffer samp0;
void main() { ocol0 = float4(texelFetch(samp0, offset.x + 1) & 0xFFu) / 255.0; })"});
  for (int format = 0; format < 4; format++)
  {
    u32 offset[4]{};
    // The upload reports where the data begins, and the shader adds that to its index, so it must
    // come before the uniforms are uploaded.
    ASSERT_TRUE(g_vertex_manager->UploadTexelBuffer(bytes, sizeof(bytes), TexelBufferFormat(format),
                                                    offset[0]));
    g_vertex_manager->UploadUtilityUniforms(offset, sizeof(offset));
    canvas.Fill({format, 0, format + 1, 1});
  }
  const Picture picture = canvas.Read();
  for (int format = 0; format < 4; format++)
    ExpectDrawn(picture.At(format, 0), expected[format]);
}

// Runs a compute shader that looks up indices in a palette and writes an image, first for three
// rows and then for the first row again.
TEST_P(EveryRenderer, Dispatches)
{
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_gpu_texture_decoding)
    return;
  const auto shader = g_gfx->CreateShaderFromSource(ShaderStage::Compute, R"(
UBO_BINDING(std140, 1) uniform UBO { int4 offsets; };
TEXEL_BUFFER_BINDING(0) uniform usamplerBuffer indices;
TEXEL_BUFFER_BINDING(1) uniform usamplerBuffer palette;
IMAGE_BINDING(rgba8, 0) uniform writeonly image2DArray image;
layout(local_size_x = 2, local_size_y = 1) in;
void main()
{
  int3 at = int3(gl_GlobalInvocationID);
  uint index = texelFetch(indices, offsets.x + at.x).r;
  uint value = texelFetch(palette, offsets.y + int(index)).r;
  imageStore(image, at, float4(value & 0xFFu, value >> 8, at.y, offsets.z) / 255.0);
})");
  ASSERT_TRUE(shader);
  const auto image =
      g_gfx->CreateTexture({.width = 4, .height = 3, .flags = AbstractTextureFlag_ComputeImage});
  const u8 indices[] = {2, 0, 1, 2, 0};
  const u16 palette[] = {0x1020, 0x3040, 0x5060};

  g_gfx->BeginUtilityDrawing();
  // The second writes the first row again.
  for (const u32 rows : {3, 1})
  {
    // The upload fills in the first two offsets. The third carries the row count, which the shader
    // stores as alpha to show which dispatch wrote a texel.
    u32 offsets[4] = {0, 0, rows};
    ASSERT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
        indices, sizeof(indices), TexelBufferFormat::R8, offsets[0], palette, sizeof(palette),
        TexelBufferFormat::R16, offsets[1]));
    g_vertex_manager->UploadUtilityUniforms(offsets, sizeof(offsets));
    g_gfx->SetComputeImageTexture(0, image.get(), false, true);
    // Two groups of two invocations cover the four columns, and there is one group for each row.
    g_gfx->DispatchComputeShader(shader.get(), 2, 1, 1, 2, rows, 1);
  }
  g_gfx->EndUtilityDrawing();

  const Picture picture = ReadPicture(*image);
  for (int i = 0; i < 12; i++)
  {
    const u16 value = palette[indices[i % 4]];
    // For i = 5, column 1 has index 0 and so the value 0x1020: red 0x20, green 0x10, blue 1 for
    // the row and alpha 3, as the second dispatch reached row 0 alone.
    ExpectDrawn(picture.pixels[i], {u8(value), u8(value >> 8), u8(i / 4), u8(i < 4 ? 1 : 3)});
  }
}

TEST_P(EveryRenderer, ScalesATextureAndClearsSomeChannels)
{
  ASSERT_TRUE(Start());
  const Picture picture = Noise(5, 7, 6);
  const auto source = MakeTexture(picture);
  const auto target =
      g_gfx->CreateTexture({.width = 9, .height = 6, .flags = AbstractTextureFlag_RenderTarget});
  const auto framebuffer = g_gfx->CreateFramebuffer(target.get(), nullptr);
  g_gfx->ScaleTexture(framebuffer.get(), target->GetRect(), source.get(), source->GetRect());
  // Source and destination are both 3 by 2 here, so texels are copied one to one and can be
  // compared with the source.
  g_gfx->ScaleTexture(framebuffer.get(), {4, 1, 7, 3}, source.get(), {1, 2, 4, 4});
  const Picture scaled = ReadPicture(*target);
  const bool from_below = g_backend_info.uses_lower_left_origin;
  // With a lower left origin, rows count from the bottom. Rows 1 to 2 of 6 are then rows 3 to 4
  // from the top, and rows 2 to 3 of 7 are also rows 3 to 4.
  const int target_row = from_below ? 3 : 1, source_row = from_below ? 3 : 2;
  for (int i = 0; i < 6; i++)
    ExpectDrawn(scaled.At(4 + i % 3, target_row + i / 3), picture.At(1 + i % 3, source_row + i / 3),
                1);

  g_gfx->BeginUtilityDrawing();
  g_gfx->ClearRegion({0, 0, 9, 2}, true, true, true, 0x10203040, 0);
  // This changes colour but not alpha in columns 1 and 2; the next one changes alpha but not
  // colour in columns 2 to 4.
  g_gfx->ClearRegion({1, 1, 3, 2}, true, false, false, 0x50607080, 0);
  g_gfx->ClearRegion({2, 1, 5, 2}, false, true, true, 0x90A0B0C0, 0);
  g_gfx->EndUtilityDrawing();
  const Picture efb = ReadPicture(*g_framebuffer_manager->GetEFBColorTexture());
  // Columns 0 to 3 of row 1 show the four outcomes: neither later clear, colour only, both, and
  // alpha only. In column 1, for example, alpha stays 0x10 while the colour becomes 0x607080.
  for (int x = 0; const u32 expected : {0x10203040u, 0x10607080u, 0x90607080u, 0x90203040u})
    ExpectDrawn(efb.At(x++, 1), Colour::FromARGB(expected));
}
