/*
 * Checks the OpenGL renderer from outside, by the pixels it draws, the calls it sends, and the
 * alerts and driver complaints it causes. Most tests start a renderer, set up textures or buffers
 * through g_gfx and g_vertex_manager, and let a Triangle with a shader of their own turn the
 * result into one colour. CountCalls works differently: it swaps the loaded GL functions for a
 * counter while a piece of work runs.
 */
#include <cstring>
#include <functional>
#include <map>

#include <fmt/core.h>

#include "Common/GL/GLExtensions/GLFunctionTable.h"
#include "Common/GL/GLExtensions/GLFunctions.h"
#include "Source/Core/VideoBackends/OGL/Triangle.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "video/Scene.h"
#include "video/suite/Canvas.h"

using testing::HasSubstr;

namespace
{
/// How many calls `work` would send to the driver, which gets none of them.
int CountCalls(const std::function<void()>& work)
{
  // Static, because the counter has to be a plain function pointer, for which the lambda can't
  // capture anything. Each call starts again from 0.
  static int s_calls;
  s_calls = 0;
  void (*const count)() = [] { ++s_calls; };
  std::map<void*, void*> real;
  for (const GLExtensions::FunctionRun& run : GLExtensions::GetFunctionTable())
  {
    for (const GLExtensions::FunctionRecord& record : run.records)
    {
      // If a target is listed twice, emplace keeps the first value, which is the real function;
      // the second time the target already holds the counter.
      real.emplace(record.target, *static_cast<void**>(record.target));
      std::memcpy(record.target, &count, sizeof(count));
    }
  }
  work();
  for (const auto& [target, function] : real)
    std::memcpy(target, &function, sizeof(function));
  return s_calls;
}

}  // namespace

TEST(OpenGLRenderer, LogsWhatTheDriverComplainsOf)
{
  TestVideo video;
  for (const Renderer& renderer : {OPENGL, OPENGL_3_3, OPENGL_ES})
  {
    ASSERT_TRUE(video.Start(renderer));
    // No capability has this number, so the driver must answer with GL_INVALID_ENUM.
    glEnable(0x1234);
    EXPECT_THAT(video.TakeComplaints(), HasSubstr("source: API, type: Error - GL_INVALID_ENUM"))
        << renderer;
  }

  video.TakeLog();
  // The severity also serves as the id, so the log shows which message came through: medium is
  // 0x9147, while low, 0x9148, is dropped. The pattern has to match the whole log, so a second
  // line would fail.
  for (const GLenum severity : {GL_DEBUG_SEVERITY_LOW, GL_DEBUG_SEVERITY_MEDIUM})
    glDebugMessageInsert(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_PERFORMANCE, severity, severity,
                         -1, "slow");
  EXPECT_THAT(video.TakeLog(),
              testing::MatchesRegex(
                  "[^\n]* W.HostGPU.: id: 9147, source: Application, type: Performance - slow\n"));
}

TEST(OpenGLRenderer, RepeatsADrawWithOneCall)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const Triangle triangle;
  const auto pipeline = triangle.MakePipeline(), twin = triangle.MakePipeline();
  const auto texture = MakeTexture({1, 1});
  const auto draw = [&](const AbstractPipeline* with)
  {
    g_gfx->SetFramebuffer(triangle.framebuffer.get());
    g_gfx->SetPipeline(with);
    g_gfx->SetTexture(3, texture.get());
    g_gfx->SetSamplerState(3, RenderState::GetLinearSamplerState());
    g_vertex_manager->UploadUniforms();
    g_gfx->Draw(0, 3);
  };
  // Sets all the state once, so that the repeats have nothing left to send but the draw itself.
  draw(pipeline.get());
  EXPECT_EQ(CountCalls([&] { draw(pipeline.get()); }), 1);
  // The twin is another object with the same shaders, so not even the program may be set again.
  EXPECT_EQ(CountCalls([&] { draw(twin.get()); }), 1);
}

TEST(OpenGLRenderer, KeepsEveryUnitWhileOtherTexturesAreMade)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const Triangle triangle(R"(
SAMPLER_BINDING(0) uniform sampler2DArray samp[16];
void main() { ocol0 = float4(0); for (int i = 0; i < 16; i++) ocol0 += texelFetch(samp[i], int3(0), 0); })");
  const auto texture = MakeTexture({1, 1, {1, 2, 3, 4}});
  // Each unit adds {1, 2, 3, 4}, which makes {16, 32, 48, 64} for 16 units.
  for (u32 unit = 0; unit < 16; unit++)
    g_gfx->SetTexture(unit, texture.get());
  // Making a texture binds it somewhere. If that took over one of the units, its 9 would replace a
  // 1 and red would be 15 + 9 = 24.
  const auto other = MakeTexture({1, 1, {9, 9, 9, 9}});
  EXPECT_EQ(triangle.Draw(), (Colour{16, 32, 48, 64}));
}

TEST(OpenGLRenderer, ReachesEachKindOfImageWithAndWithoutDirectCopies)
{
  using enum AbstractTextureFormat;
  using enum AbstractTextureKind;
  TestVideo video;
  for (const Renderer& renderer : {OPENGL, OPENGL_3_3})
  {
    SCOPED_TRACE(renderer.label);
    ASSERT_TRUE(video.Start(renderer));

    const auto staging = g_gfx->CreateStagingTexture(StagingTextureType::Upload,
                                                     {.width = 3, .height = 3, .format = R16});
    const u16 texels[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    staging->WriteTexels({0, 0, 3, 3}, texels, 3 * sizeof(u16));
    for (const auto& [type, layers] : {std::pair{Texture2D, 1u}, {TextureCubemap, 6}})
    {
      const auto texture = g_gfx->CreateTexture(
          {.width = 3, .height = 3, .layers = layers, .format = R16, .type = type});
      // Moves the square at (1, 1) to (0, 1), so the last texel, 9, goes from (2, 2) to (1, 2).
      // The target is the last layer, which for the cube map is face 5.
      staging->CopyToTexture({1, 1, 3, 3}, texture.get(), {0, 1, 2, 3}, layers - 1, 0);
      EXPECT_EQ(ReadTexel<u16>(*texture, 1, 2, layers - 1), 9);
    }

    const TextureConfig depth{
        .width = 3, .height = 3, .format = D32F, .flags = AbstractTextureFlag_RenderTarget};
    const auto from = g_gfx->CreateTexture(depth), to = g_gfx->CreateTexture(depth);
    // The framebuffer lives only for this statement; the depth stays in the texture.
    g_gfx->SetAndClearFramebuffer(g_gfx->CreateFramebuffer(nullptr, from.get()).get(), {}, 0.25f);
    // A single texel goes from (0, 0) to (2, 1), so a copy that ignored either position would miss
    // it.
    to->CopyRectangleFromTexture(from.get(), {0, 0, 1, 1}, 0, 0, {2, 1, 3, 2}, 0, 0);
    EXPECT_EQ(ReadTexel<float>(*to, 2, 1), 0.25f);
  }
}

TEST(OpenGLRenderer, LoadsBlocksFromLongerRows)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const Triangle triangle(R"(
SAMPLER_BINDING(0) uniform sampler2DArray samp0;
void main() { ocol0 = texelFetch(samp0, int3(2, 5, 0), 0); })");
  // A DXT1 block is 8 bytes for 4 x 4 texels. The rows are 8 texels long, so they take two blocks
  // each although the texture is only one block wide. Texel (2, 5) lies in the second row, which
  // begins with the third block, magenta; a loader that ignored the row length would take the
  // second, black one.
  const u64 blocks[] = {0, 0, 0xF81F, 0};
  const auto texture =
      g_gfx->CreateTexture({.width = 3, .height = 6, .format = AbstractTextureFormat::DXT1});
  texture->Load(0, 3, 6, 8, reinterpret_cast<const u8*>(blocks), sizeof(blocks));
  g_gfx->SetTexture(0, texture.get());
  EXPECT_EQ(triangle.Draw(), (Colour{255, 0, 255}));
}

TEST(OpenGLRenderer, AlertsOfMisuse)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const u8 bytes[16] = {};
  const auto texture = g_gfx->CreateTexture(
      {.width = 8, .height = 8, .levels = 2, .format = AbstractTextureFormat::Undefined});
  // Breaks several rules at once, and each gets its own alert, since no check stops the ones after
  // it. Level 3 of an 8 x 8 texture would be 1 x 1. The load still reaches the driver, which
  // complains too.
  texture->Load(3, 2, 2, 2, bytes, sizeof(bytes), 1);
  VertexDeclaration uneven;
  uneven.stride = 30;
  g_gfx->CreateNativeVertexFormat(uneven);
  EXPECT_EQ(video.TakeAlerts(),
            "Unhandled texture format.\n"
            "Texture only has 2 levels, can't update level 3\n"
            "Texture only has 1 layer, can't update layer 1\n"
            "Size of level 3 must be 1x1, but 2x2 requested\n"
            "Uneven vertex stride: 30\n");
  EXPECT_THAT(video.TakeComplaints(), HasSubstr("glTexSubImage3D"));
}

TEST(OpenGLRenderer, PlacesTexelsWhereTheirViewsFindThem)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  // 16 MiB are more than the buffer takes, so the upload has to refuse and not write past the end.
  const std::vector<u8> bytes(0x1000000);
  u32 offset, palette_offset;
  EXPECT_FALSE(g_vertex_manager->UploadTexelBuffer(bytes.data(), bytes.size(),
                                                   TexelBufferFormat::R8, offset));

  // After an odd number of bytes.
  const u16 palette[] = {0x1234};
  ASSERT_TRUE(g_vertex_manager->UploadTexelBuffer(bytes.data(), 3, TexelBufferFormat::R8, offset));
  ASSERT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
      bytes.data(), 5, TexelBufferFormat::R8, offset, palette, sizeof(palette),
      TexelBufferFormat::R16, palette_offset));
  // The offset counts 16-bit texels, so the shader can use it as it is. It unpacks the lowest byte
  // first, which turns 0x1234 into 0x34, 0x12, 0, 0.
  const Triangle triangle(fmt::format(R"(
TEXEL_BUFFER_BINDING(1) uniform usamplerBuffer palette;
void main() {{ ocol0 = unpackUnorm4x8(texelFetch(palette, {}).r); }})",
                                      palette_offset));
  EXPECT_EQ(triangle.Draw(), (Colour{0x34, 0x12, 0, 0}));
}

TEST(OpenGLRenderer, MapsAgainAfterABatchThatWasNotDrawn)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL_3_3));
  Scene scene;
  // Two vertices make no triangle.
  for (int i = 0; i < 2; i++)
  {
    // The second round has to map the buffers that the first one filled but never drew from.
    // Mapping a buffer that is still mapped is a GL error and would show among the complaints.
    scene.Draw(GXPrimitive::Triangles, {{}, {}});
    g_vertex_manager->Flush();
  }
  EXPECT_EQ(video.TakeComplaints(), "");
}
