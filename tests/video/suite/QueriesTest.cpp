/*
 * Draws rectangles of known size and compares the pixel counters and the bounding box with values
 * worked out by hand. The first test starts the renderer anew for each pair of scale and sample
 * count, draws inside enabled queries and reads the counters after a flush. The second seeds the
 * box from the CPU, lets a pixel shader widen it with atomics and reads it back.
 */
#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "video/suite/Canvas.h"

TEST_P(EveryRenderer, CountsEmulatedPixels)
{
  video.Set(GraphicsSettings::PerfQueriesEnable, true);
  for (const auto& [scale, samples] : {std::pair{1, 1u}, {2, 1}, {1, 4}, {2, 4}})
  {
    SCOPED_TRACE(fmt::format("scale {}, {} samples", scale, samples));
    video.Set(GraphicsSettings::InternalResolution, scale);
    video.Set(GraphicsSettings::MSAA, samples);
    ASSERT_TRUE(Start());
    Canvas canvas(g_framebuffer_manager->GetEFBFramebuffer());
    canvas.Use({});
    const auto count = [&](PerfQueryGroup group, const Rect& rect)
    {
      // The fill covers the whole framebuffer, so the scissor alone sets how many pixels are
      // counted.
      g_gfx->SetViewportAndScissor(g_framebuffer_manager->ScaleEFBRectangle(rect));
      g_perf_query->EnableQuery(group);
      canvas.Fill(g_framebuffer_manager->GetEFBFramebuffer()->GetRect());
      g_perf_query->DisableQuery(group);
    };

    // More than any backend has room for at once.
    const u32 small_ones = scale == 1 && samples == 1 ? 1200 : 3;
    for (u32 i = 0; i < small_ones; i++)
      count(PerfQueryGroup::LateDepth, {7, 9, 11, 11});
    count(PerfQueryGroup::EarlyDepth, {13, 21, 53, 38});
    g_perf_query->FlushResults();
    EXPECT_TRUE(g_perf_query->IsFlushed());
    if (GetParam().counts_pixels)
    {
      // The result is a quarter of the unscaled pixels, whatever the scale and sample count: 40 by
      // 17 gives 680 / 4 = 170, and 1200 rectangles of 4 by 2 give 2400.
      EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::EarlyDepthOutput), 40u * 17 / 4);
      EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::LateDepthOutput), small_ones * 8 / 4);
    }
    g_perf_query->ResetQuery();
    EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::BlendInput), 0u);
  }
}

TEST_P(EveryRenderer, GrowsTheBoundingBox)
{
  video.Set(GraphicsSettings::BBoxEnable, true);
  ASSERT_TRUE(Start());
  if (!g_backend_info.supports_bounding_box)
    return;
  Canvas canvas(40, 30);
  canvas.Use({.pixel_text = R"(
SSBO_BINDING(0) coherent buffer BBox { int bbox_data[4]; };
void main()
{
  int2 at = int2(gl_FragCoord.xy);
  atomicMin(bbox_data[0], at.x);
  atomicMax(bbox_data[1], at.x);
  atomicMin(bbox_data[2], at.y);
  atomicMax(bbox_data[3], at.y);
  ocol0 = v_col0;
})",
              .usage = AbstractPipelineUsage::GX});
  const auto draw_and_read = [&](const Rect& rect)
  {
    // Values from Set have to reach the buffer before the draw, as the shader's atomics start from
    // them.
    g_bounding_box->Flush();
    VertexManagerBase::MarkAllConstantsDirty();
    g_vertex_manager->UploadUniforms();
    canvas.Fill(rect);
    return std::array{g_bounding_box->Get(0), g_bounding_box->Get(1), g_bounding_box->Get(2),
                      g_bounding_box->Get(3)};
  };
  const bool grows = GetParam().draws_pixels;

  for (u32 i = 0; const s32 value : {20, 21, 3, 4})
    g_bounding_box->Set(i++, value);
  // The pixels span x 5 to 11 and y 9 to 16, so only the left edge (20 to 5) and the bottom edge
  // (4 to 16) move.
  EXPECT_EQ(draw_and_read({5, 9, 12, 17}),
            (grows ? std::array{5, 21, 3, 16} : std::array{20, 21, 3, 4}));
  g_bounding_box->Set(1, 0);
  g_bounding_box->Set(2, 29);
  // Edges 1 and 2 were just overwritten and become 9 and 6; edges 0 and 3 must still hold 5 and 16
  // from the first draw.
  EXPECT_EQ(draw_and_read({8, 6, 10, 7}),
            (grows ? std::array{5, 9, 6, 16} : std::array{20, 0, 29, 4}));
}
