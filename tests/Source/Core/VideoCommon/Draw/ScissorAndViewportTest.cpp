/*
 * Checks how scissor registers become rectangles in the EFB, and how the viewport registers become
 * a host viewport and the shader's corrections to it. The scissor is compared with a search that
 * follows each screen position to its pixel, over random but repeatable registers. The viewport
 * tests write registers, prepare the constants and read what reached the backend, case by case for
 * each mix of capabilities and settings.
 */
#include "VideoCommon/Draw/ScissorAndViewport.h"

#include <cmath>
#include <limits>
#include <map>
#include <random>

#include "Core/Config/GraphicsSettings.h"
#include "Source/Core/VideoCommon/Draw/RegisterRig.h"

using testing::ElementsAre;

namespace
{
/// The screen positions of one axis that land in the EFB with the same offset.
struct Stretch
{
  // The pixels go from start up to but not including end; in_viewport counts those positions that
  // the viewport covers as well.
  s32 start = 0, end = 0, in_viewport = 0;
};

/// Follows every position inside the scissor to the pixel that it wraps to.
std::map<s32, Stretch> TraceAxis(s32 first, s32 last, s32 offset, s32 size, s32 low, s32 high)
{
  std::map<s32, Stretch> runs;
  for (s32 position = first; position <= last; ++position)
  {
    // Positions wrap every 1024, and the mask does so for negative differences too. With an offset
    // of 342, position 352 lands on pixel 10, and so does 1376.
    const s32 pixel = (position - offset) & 1023;
    if (pixel >= size)
      continue;
    // The key is the screen position of pixel 0, equal throughout a stretch and 1024 higher after
    // each wrap. Only the first position of a stretch sets its start.
    Stretch& run = runs.try_emplace(position - pixel, Stretch{pixel}).first->second;
    run.end = pixel + 1;
    run.in_viewport += position >= low && position < high;
  }
  return runs;
}

using HostViewport = RegisterRig;
}  // namespace

TEST(Scissor, EqualsABruteForceSearch)
{
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round)
  {
    // With all 24 bits, those that have no effect too.
    const ScissorCorner top_left{u32(random() & 0xBFFBFF)}, bottom_right{u32(random() >> 8)};
    // The register holds half of the real offset, hence the factors of 2 below.
    const ScissorOffset offset{u32(random() >> 8)};
    const s32 x = random() % 2048, y = random() % 2048, w = random() % 700, h = random() % 700;
    // The width changes its sign from round to round, because a mirrored viewport covers the same
    // pixels.
    const Viewport viewport{float(round % 2 ? w : -w), float(-h), 0, float(x), float(y), 0};

    std::vector<ScissorRect> expected;
    // Pairs compare by their first member, so the area inside the viewport decides, and the whole
    // area only breaks a tie.
    std::pair<s32, s32> best_areas;
    const auto rows = TraceAxis(top_left.y, bottom_right.y, 2 * offset.y, 528, y - h, y + h);
    for (const auto& [x_offset, column] :
         TraceAxis(top_left.x, bottom_right.x, 2 * offset.x, 640, x - w, x + w))
    {
      for (const auto& [y_offset, row] : rows)
      {
        expected.push_back({column.start, row.start, column.end, row.end, x_offset, y_offset});
        best_areas = std::max(best_areas, {column.in_viewport * row.in_viewport,
                                           (column.end - column.start) * (row.end - row.start)});
      }
    }

    const ScissorRectSet set = CollectScissorRects(top_left, bottom_right, offset, viewport);
    // The order of the rectangles is left open.
    ASSERT_THAT(set.rects, testing::UnorderedElementsAreArray(expected)) << round;
    // Several rectangles can be equally good, so their areas are compared and not the rectangles.
    // When there are none, the result is a single pixel at 1000, outside the 640 by 528 of the
    // EFB.
    const ScissorRect best = set.Best();
    if (expected.empty())
      ASSERT_EQ(best, (ScissorRect{1000, 1000, 1001, 1001, 0, 0}));
    else
      ASSERT_EQ(
          std::pair(set.ViewportArea(best), (best.right - best.left) * (best.bottom - best.top)),
          best_areas)
          << round;
  }
}

TEST(Scissor, BearsAnyViewport)
{
  constexpr float infinity = std::numeric_limits<float>::infinity();
  const float values[] = {infinity, -infinity, std::numeric_limits<float>::quiet_NaN(), 3e9f, -5};
  for (const float size : values)
  {
    for (const float origin : values)
    {
      // The corners span 0 to 2047 on both axes. Each axis wraps once and gives two stretches,
      // which makes four rectangles whatever the viewport is.
      const ScissorRectSet set =
          CollectScissorRects({}, {0x7FF7FF}, {}, {size, size, 0, origin, origin, 0});
      EXPECT_EQ(set.rects.size(), 4u);
      EXPECT_GE(set.ViewportArea(set.Best()), 0);
    }
  }
}

TEST_F(HostViewport, IsScaledRoundedAndTurnedForTheHost)
{
  // The centre is at 500 - 342 = 158, so at scale 1 the left edge is 158 - 100.125 = 57.875. At
  // scale 2 it is 115.75, which rounding moves to 116, and the width goes from 400.5 to 400. With
  // a lower left origin the y is counted from the bottom: 528 - 108 - 100 = 320.
  const struct
  {
    int scale;
    bool rounding, lower_left;
    float half_width;
    Common::Rectangle<int> scissor;
    float4 viewport;
    float shift_pixels;  // the width that the pixel centre's shift is relative to
  } cases[] = {
      {1, true, false, 100.125f, {10, 20, 310, 220}, {57.875f, 108, 200.25f, 100}, 200.25f},
      {2, false, false, 100.125f, {20, 40, 620, 440}, {115.75f, 216, 400.5f, 200}, 400.5f},
      {2, true, false, 100.125f, {20, 40, 620, 440}, {116, 216, 400, 200}, 200.25f},
      {1, false, true, -100, {10, 308, 310, 508}, {58, 320, 200, 100}, -200},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(&c - cases);
    TestVideo::Set(GraphicsSettings::InternalResolution, c.scale);
    TestVideo::Set(GraphicsSettings::VertexRounding, c.rounding);
    backend.capabilities.uses_lower_left_origin = c.lower_left;
    // Starts anew, so that each case runs with its own capabilities.
    Start();
    // The corners hold x above y and include their last pixel: 651 - 342 = 309 gives a right edge
    // of 310.
    WriteBP(BP_SCISSOR_TOP_LEFT, 352 << 12 | 362);
    WriteBP(BP_SCISSOR_BOTTOM_RIGHT, 651 << 12 | 561);
    WriteBP(BP_SCISSOR_OFFSET, 171 << 10 | 171);
    WriteFloats(XF_VIEWPORT, {c.half_width, -50, 0, 500, 500, 0});
    Prepare();

    const AbstractGfx::HostViewport& host = backend.current.viewport;
    EXPECT_EQ(backend.current.scissor, c.scissor);
    EXPECT_EQ((float4{host.x, host.y, host.width, host.height}), c.viewport);
    // The viewport is 2 wide in clip space, so this is a twelfth of a pixel. With rounding at a
    // higher scale it is a twelfth of a native pixel instead.
    EXPECT_NEAR(vs.cpixelcenter[0], 2 / c.shift_pixels / 12, 1e-9);
    EXPECT_THAT(vs.cviewport, ElementsAre(2 * c.half_width, -100));
  }
}

TEST_F(HostViewport, StaysWithinWhatEveryAPITakes)
{
  constexpr float INFINITE = std::numeric_limits<float>::infinity();
  TestVideo::Set(GraphicsSettings::InternalResolution, 4);
  for (const bool lower_left : {false, true})
  {
    backend.capabilities.uses_lower_left_origin = lower_left;
    Start();
    const float most = float(g_backend_info.max_texture_size);
    for (const float half_size : {0.0f, 320.0f, 24'200.0f, -24'200.0f, 3e38f, INFINITE, NAN})
    {
      for (const float origin : {342.0f, 30'000.0f, -30'000.0f, INFINITE, -INFINITE, NAN})
      {
        WriteFloats(XF_VIEWPORT, {half_size, half_size, 0, origin, origin, 0});
        Prepare();
        const AbstractGfx::HostViewport& host = backend.current.viewport;
        for (const auto& [start, size] : {std::pair{host.x, host.width}, {host.y, host.height}})
        {
          // A size or start that is not a number fails too, since its comparisons are false.
          EXPECT_TRUE(size >= 0 && size <= most && start >= -2 * most &&
                      start + size <= 2 * most - 1)
              << half_size << " at " << origin << " becomes " << size << " at " << start;
        }
      }
    }
  }
}

TEST_F(HostViewport, LeavesToTheVertexShaderTheDepthRangesThatItCannotHold)
{
  // Depths have 24 bits. The largest, as a fraction of 2 to the 24th, falls just short of 1, and
  // quarter is exactly 0.25.
  constexpr float all = 16777215, top = all / 16777216, quarter = 4194304;
  // The depth is far - range * z. If the host can hold both ends, near_far has them, far first, or
  // as 1 - far and 1 - near where reversed ranges are not supported. Otherwise the host gets the
  // full range and the shader maps z by a scale and an offset. A range of all with far at all / 4
  // needs z + 0.75, because 1 - (z + 0.75) is 0.25 - z.
  const struct
  {
    const char* what;
    bool clamp, reversed, unrestricted, depth_texture;
    float range, far;
    float2 near_far, mapping;
  } cases[] = {
      {"usual", 1, 1, 0, 0, all, all, {top, 0}, {1, 0}},
      {"inverted for the host", 1, 0, 0, 0, quarter, 2 * quarter, {0.5f, 0.75f}, {1, 0}},
      {"backwards", 1, 1, 0, 0, -quarter, quarter, {0.25f, 0.5f}, {1, 0}},
      {"backwards, not for this host", 1, 0, 0, 0, -all, 0, {1 - top, 1}, {-1, 1}},
      {"too deep", 1, 1, 0, 0, 2 * all, all, {top, 0}, {2, 0}},
      {"too deep and backwards", 1, 1, 0, 0, -2 * all, all / 4, {0, top}, {2, 0.25f}},
      {"nearer than the nearest", 1, 1, 0, 0, all, all / 4, {top, 0}, {1, 0.75f}},
      {"backwards, and too deep", 1, 1, 0, 0, -all / 2, all * 0.75f, {0, top}, {0.5f, 0.75f}},
      {"no numbers, no clamping", 0, 1, 0, 0, NAN, NAN, {0, 0}, {1, 0}},
      {"too deep, unrestricted", 1, 1, 1, 0, 8 * quarter, 6 * quarter, {1.5f, -0.5f}, {1, 0}},
      {"too deep, no clamping", 0, 1, 0, 0, 8 * quarter, 6 * quarter, {top, 0}, {1, 0}},
      {"depth texture", 1, 1, 0, 1, all / 2, all / 2, {top, 0}, {0.5f, 0.5f}},
  };
  for (const auto& c : cases)
  {
    backend.capabilities.supports_depth_clamp = c.clamp;
    backend.capabilities.supports_reversed_depth_range = c.reversed;
    backend.capabilities.supports_unrestricted_depth_range = c.unrestricted;
    Start();
    // Any depth texture operation moves the mapping to the shader, even for a range that the host
    // could hold.
    WriteBP(BP_DEPTH_TEXTURE_MODE, c.depth_texture << 2);
    WriteFloats(XF_VIEWPORT, {320, -264, c.range, 662, 606, c.far});
    Prepare();

    const AbstractGfx::HostViewport& host = backend.current.viewport;
    EXPECT_EQ((float2{host.near_depth, host.far_depth}), c.near_far) << c.what;
    EXPECT_EQ((float2{vs.cpixelcenter[2], vs.cpixelcenter[3]}), c.mapping) << c.what;
  }
}
