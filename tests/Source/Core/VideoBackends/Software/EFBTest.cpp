/*
 * Checks what the software EFB stores, clears and counts for a draw, by setting BP registers
 * through the scene and reading pixels, depths or counters back. Expected colours already include
 * the loss of the pixel format in use. Draws are chained on the scene, so a register write applies
 * to the quads that follow it.
 */
#include "SoftwareTest.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
using SoftwareEFB = SoftwareTest;
using testing::ElementsAre;

TEST_F(SoftwareEFB, StoresSixBitsOfWhatTheUpdateEnablesLetThrough)
{
  constexpr u32 COLOUR = 8, ALPHA = 0x10, BY_DESTINATION_ALPHA = 1 | 6 << 8;
  struct
  {
    u32 blend_mode, constant_alpha;
    Colour expected;
  } const cases[] = {
      {COLOUR | ALPHA, 0, {255, 130, 16, 203}},
      {COLOUR, 0, {255, 130, 16, 65}},
      {ALPHA, 0, {4, 8, 12, 203}},
      {0, 0, {4, 8, 12, 65}},
      {COLOUR | ALPHA, 0x120, {255, 130, 16, 32}},
      {COLOUR | ALPHA | BY_DESTINATION_ALPHA, 0, {60, 32, 4, 48}},
  };
  scene.Format(PixelFormat::RGBA6_Z24);
  for (const auto& c : cases)
  {
    // Redraws the background with blending and constant alpha off, so that no case depends on the
    // one before.
    scene.BP(BP_BLEND_MODE, COLOUR | ALPHA).BP(BP_CONSTANT_ALPHA, 0).Quad(CELL, {4, 8, 12, 64});
    scene.BP(BP_BLEND_MODE, c.blend_mode).BP(BP_CONSTANT_ALPHA, c.constant_alpha);
    EXPECT_EQ(scene.Quad(CELL, {252, 128, 19, 200}).ColourAt(CELL.Centre()), c.expected);
  }
}

TEST_F(SoftwareEFB, DithersOnlySixBitColours)
{
  constexpr Colour FINE = {2, 3, 255, 3};
  scene.BP(BP_BLEND_MODE, 0x1C).Quad(CELL, FINE);
  EXPECT_EQ(scene.ColourAt(CELL.Centre()), (Colour{2, 3, 255}));
  // Of the four pixels, two round the 2 up to 4 and three round the 3 up, so the averages are
  // kept. 255 does not overflow, and the alpha is cut to 0 without dithering.
  EXPECT_THAT(scene.Format(PixelFormat::RGBA6_Z24).Quad(CELL, FINE).Read({8, 4, 10, 6}).pixels,
              ElementsAre(Colour{0, 0, 255, 0}, Colour{4, 4, 255, 0}, Colour{4, 4, 255, 0},
                          Colour{0, 4, 255, 0}));
}

TEST_F(SoftwareEFB, TouchesNothingInAFormatOfVideoPictures)
{
  scene.Clear(ORANGE).Format(PixelFormat::Y8).Quad({0, 0, 1, 1});
  EXPECT_EQ(scene.ColourAt({0, 0}), (Colour{0, 0, 0, 0}));
  EXPECT_THAT(video.TakeLog(), testing::HasSubstr("Unsupported pixel format: Y8 (4)"));
  // Back in the old format the pixel is still orange, so the white quad stored nothing.
  EXPECT_EQ(scene.Format(PixelFormat::RGB8_Z24).ColourAt({0, 0}), ORANGE);
}

TEST_F(SoftwareEFB, ClearsTheCopyRectangleUpToItsEdges)
{
  scene.DepthTest(CompareMode::Never)
      .BP(BP_COPY_SOURCE, 500 << 10 | 630)
      .BP(BP_COPY_SIZE, 99 << 10 | 99);
  scene.BP(BP_CLEAR_ALPHA_RED, 240).BP(BP_CLEAR_GREEN_BLUE, 0x8010).BP(BP_CLEAR_DEPTH, 0x123456);
  // The arguments are all empty: colour, depth and rectangle come from the registers. The clear
  // also ignores the depth test, which would let nothing through.
  g_gfx->ClearRegion({}, false, false, false, 0, 0);
  EXPECT_EQ(std::ranges::count(scene.Read().pixels, ORANGE), 10 * 28);
  EXPECT_EQ(scene.DepthAt({639, 527}), 0x123456u);
}

TEST_F(SoftwareEFB, CountsPixelsAndBoxesThemIn)
{
  scene.Clear(BLACK, 0x800000).DepthTest(CompareMode::Less);
  g_active_video_settings.bounding_box_enabled = true;
  g_bounding_box->Enable();
  // Minimums start high and maximums at 0, so that the first pixel sets them.
  for (u32 i = 0; i < 4; ++i)
    g_bounding_box->Set(i, i % 2 == 0 ? 1023 : 0);
  scene.Quad({11, 5, 17, 9}, WHITE, 0.2f).Quad({0, 0, 3, 3}, WHITE, 0.8f);
  scene.BP(BP_PE_CONTROL, 0x40).Quad({20, 4, 23, 6}, WHITE, 0.2f).Quad({0, 0, 3, 1}, WHITE, 0.8f);

  // The box is inclusive and grows to whole blocks of 2 by 2 pixels: the left edge 11 becomes 10
  // and the last row 8 becomes 9. The quads that fail the depth test do not widen it.
  EXPECT_THAT((std::array{g_bounding_box->Get(0), g_bounding_box->Get(1), g_bounding_box->Get(2),
                          g_bounding_box->Get(3)}),
              ElementsAre(10, 23, 4, 9));
  std::array<u32, 5> counts;
  for (u32 i = 0; i < counts.size(); ++i)
    counts[i] = g_perf_query->GetQueryResult(PerfQueryType(i));
  // The first pair of quads has 24 + 9 pixels and the second, with 0x40 set, 6 + 3, counted apart.
  // Only 24 and 6 pass the depth test, and both reach the blender. Results are a third of the
  // pixels.
  EXPECT_THAT(counts, ElementsAre(9 / 3, 6 / 3, 33 / 3, 24 / 3, 30 / 3));
  g_perf_query->ResetQuery();
  EXPECT_EQ(g_perf_query->GetQueryResult(PerfQueryType::BlendInput), 0u);
}
}  // namespace
