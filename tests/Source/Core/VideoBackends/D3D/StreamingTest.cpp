/*
 * Checks buffers and queries that are used in a ring, by running far enough to come round again.
 * Each upload or draw carries a mark of its round, so old data in a reused place would differ from
 * what is expected. The last test looks at the same danger over time: many frames must not leave
 * more objects alive than a few.
 */
#include "Core/Config/GraphicsSettings.h"
#include "Direct3D11Test.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Present/Presenter.h"
#include "video/Scene.h"

using namespace Direct3DLayer;

TEST_F(Direct3D11, LapsItsStreamBuffers)
{
  ASSERT_TRUE(Start());
  RecordDraws();
  Canvas canvas(1, 1);
  canvas.Use({});

  // 9 MiB each, of which the draw takes the last triangle. Other strides come in between.
  std::vector<Canvas::Vertex> vertices(300'000);
  for (u16 batch = 0; batch < 8; batch++)
  {
    u32 base_vertex, base_index;
    // Up to seven vertices of 7 bytes move the write position, for example by 21 bytes in batch 3.
    // The next upload must then find a start that is a multiple of its own vertex size.
    g_vertex_manager->UploadUtilityVertices(vertices.data(), 7, batch, nullptr, 0, base_vertex,
                                            base_index);

    const std::span triangle = std::span(vertices).last(3);
    // The span looks into `vertices`, so the mark is part of the next upload. It is never 0, which
    // would look like an untouched vertex.
    triangle[batch % 3].colour.r = u8(batch + 1);
    const std::vector<u16> indices{2, u16(batch % 3), 0};
    g_vertex_manager->UploadUtilityVertices(vertices.data(), sizeof(Canvas::Vertex),
                                            vertices.size(), indices.data(), 3, base_vertex,
                                            base_index);
    // The indices count from 0 to 2, so the base is moved to the last three vertices, at the far
    // end of the upload.
    g_gfx->DrawIndexed(base_index, 3, base_vertex + vertices.size() - 3);

    EXPECT_EQ(last.indices, indices);
    ASSERT_EQ(last.vertices.size(), triangle.size_bytes());
    EXPECT_EQ(std::memcmp(last.vertices.data(), triangle.data(), triangle.size_bytes()), 0)
        << batch;
  }
}

TEST_F(Direct3D11, LapsItsTexelBuffer)
{
  ASSERT_TRUE(Start());
  Canvas canvas(1, 1);
  canvas.Use({.pixel_text = R"(
TEXEL_BUFFER_BINDING(0) uniform usamplerBuffer texels;
TEXEL_BUFFER_BINDING(1) uniform usamplerBuffer palette;
void main() { ocol0 = float4(texelFetch(texels, 0) + texelFetch(palette, 0)); })"});

  // An odd size, so that every second upload starts at an odd byte.
  std::vector<u8> texels((5 << 20) + 1);
  std::array<u8, 4> palette{};
  u32 offset, palette_offset, checked = 0;
  // Compares what the shader would read at the returned offsets. They count elements, so the one
  // for R16 is doubled to get bytes.
  GetSettings().on_draw = [&](const Draw& draw)
  {
    EXPECT_EQ(std::memcmp(&draw.pixel.textures.at(0).buffer[offset], texels.data(), texels.size()),
              0);
    EXPECT_EQ(std::memcmp(&draw.pixel.textures.at(1).buffer[2 * palette_offset], palette.data(), 4),
              0);
    checked++;
  };
  for (u8 i = 1; i <= 7; i++)
  {
    // Marks both ends of the data, so that a cut or shifted upload is noticed.
    texels.front() = texels.back() = palette.front() = palette.back() = i;
    // Uploads one byte in odd rounds and none in even ones; an empty upload has to succeed too.
    ASSERT_TRUE(
        g_vertex_manager->UploadTexelBuffer(texels.data(), i % 2, TexelBufferFormat::R8, offset));
    // Texels and palette are read by the same draw, so a wrap for the second must not overwrite
    // the first.
    ASSERT_TRUE(g_vertex_manager->UploadTexelBufferWithPalette(
        texels.data(), texels.size(), TexelBufferFormat::R8, offset, palette.data(), 4,
        TexelBufferFormat::R16, palette_offset));
    canvas.Fill({0, 0, 1, 1});
  }
  // The handler refers to local variables and must go before they do.
  GetSettings().on_draw = {};
  EXPECT_EQ(checked, 7u);
  // One byte more than 16 MiB is refused. The seven rounds above pass 35 MiB through the buffer in
  // parts.
  EXPECT_FALSE(g_vertex_manager->UploadTexelBuffer(texels.data(), (16 << 20) + 1,
                                                   TexelBufferFormat::R8, offset));
}

TEST_F(Direct3D11, WaitsForAQueryOnlyWhenAllArePending)
{
  video.Set(GraphicsSettings::PerfQueriesEnable, true);
  // Keeps results back for many polls, so that queries do not become free by themselves in the
  // meantime.
  GetSettings().polls_until_ready = 300;
  ASSERT_TRUE(Start());
  Scene scene;
  scene.Scissor({0, 0, 4, 2});
  for (int i = 0; i < 520; i++)
  {
    scene.Quad({0, 0, 8, 8}).Flush();
    // Draws 0 to 511 each find a free query. From draw 512 on, the oldest has to be waited for.
    EXPECT_EQ(video.TakeLog().find("Flushed query buffer early!") != std::string::npos, i >= 512)
        << i;
  }
  g_perf_query->FlushResults();
  // The scissor leaves 4 x 2 = 8 pixels per draw, and the result is a quarter of the pixels: 520 x
  // 8 / 4 = 1040.
  EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::BlendInput), 520u * 8 / 4);
}

TEST_F(Direct3D11, GathersNoObjectsOverFrames)
{
  ASSERT_TRUE(video.StartInWindow(DIRECT3D_11, 32, 32));
  const auto run = [&](int frames)
  {
    for (int frame = 0; frame < frames; frame++)
    {
      {
        // The canvas has three sizes and the texture four patterns, so the combinations repeat
        // after 12 frames.
        Canvas passing(4 + frame % 3, 4);
        passing.Read();
      }
      Scene().Texture(Noise(8, 8, frame % 4)).Quad({0, 0, 8, 8}).Flush();
      if (frame % 10 == 0)
        g_presenter->NotifySurfaceResized();
      g_presenter->Present();
      TakeCalls();
    }
    return GetLiveObjects();
  };
  // Twenty frames see all combinations and two resizes, so caches are filled by then and later
  // growth would be a leak.
  const auto early = run(20);
  EXPECT_EQ(run(300), early);
}
