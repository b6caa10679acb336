/*
 * Checks how the software backend turns vertices into pixels: the widening of lines and points,
 * clipping, scissoring, culling and frozen depth. Most tests draw through the scene and compare a
 * short text from TakeCoverage, which gives the number of pixels and the box around them. The last
 * test feeds a SetupUnit by hand. TakeCoverage blackens the corner again, so cases can follow one
 * another without a new scene.
 */
#include <fmt/core.h>

#include "SoftwareTest.h"
#include "VideoBackends/Software/SetupUnit.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace
{
class Geometry : public SoftwareTest
{
protected:
  static Scene::Vertex At(float x, float y, float depth = 0.5f) { return {Scene::At(x, y, depth)}; }

  /// How many pixels of the EFB's top left corner are drawn and where; they are black afterwards.
  std::string TakeCoverage()
  {
    constexpr Cell CORNER = {0, 0, 40, 40};
    const Picture picture = scene.Read(CORNER);
    // Starts inside out, so that the first pixel found sets all four edges. With no pixel it stays
    // so, which is why the count decides on "none".
    Cell box = {40, 40, 0, 0};
    int count = 0;
    for (int i = 0; i < 40 * 40; ++i)
    {
      if (picture.pixels[i] == BLACK)
        continue;
      ++count;
      box = {std::min(box.left, i % 40), std::min(box.top, i / 40), std::max(box.right, i % 40 + 1),
             std::max(box.bottom, i / 40 + 1)};
    }
    scene.Quad(CORNER, BLACK).Flush();
    return count == 0 ? "none"
                      : fmt::format("{} in {},{} to {},{}", count, box.left, box.top, box.right,
                                    box.bottom);
  }
};

TEST_F(Geometry, WidensLinesAndPoints)
{
  // Sizes are in sixths of a pixel: lines are 12 / 6 = 2 pixels wide and points 24 / 6 = 4.
  scene.BP(BP_LINE_POINT_SIZE, 24 << 8 | 12);
  struct
  {
    GXPrimitive primitive;
    std::vector<Scene::Vertex> vertices;
    const char* coverage;
  } const cases[] = {
      {GXPrimitive::Points, {At(10, 20)}, "16 in 8,18 to 12,22"},
      {GXPrimitive::Points, {At(-1, 20, 3)}, "4 in 0,18 to 1,22"},  // never clipped
      {GXPrimitive::Lines, {At(5, 10), At(15, 10), At(1, 1)}, "20 in 5,9 to 15,11"},
      {GXPrimitive::Lines, {At(15, 10), At(5, 10)}, "20 in 5,9 to 15,11"},
      {GXPrimitive::Lines, {At(5, 10), At(5, 30)}, "40 in 4,10 to 6,30"},
      {GXPrimitive::Lines, {At(5, 30), At(9, 10)}, "40 in 4,10 to 10,30"},
      {GXPrimitive::LineStrip, {At(5, 10), At(15, 10), At(15, 20)}, "39 in 5,9 to 16,20"},
      // Cut at the near plane, at both sides of the depth range, and dropped.
      {GXPrimitive::Lines, {At(0, 10, -0.5f), At(20, 10, 0.5f)}, "20 in 10,9 to 20,11"},
      {GXPrimitive::Lines, {At(0, 10, -1), At(32, 10, 3)}, "32 in 8,9 to 24,11"},
      {GXPrimitive::Lines, {At(0, 10, -1), At(20, 10, -2)}, "none"},
  };
  for (const auto& c : cases)
  {
    scene.Draw(c.primitive, c.vertices);
    EXPECT_EQ(TakeCoverage(), c.coverage);
  }
}

TEST_F(Geometry, SpreadsATextureAcrossLinesAndPoints)
{
  const Picture texture = Noise(4, 4);
  // The EFB reads back opaque, so the random alpha of the noise is replaced before comparing.
  const auto opaque = [&](int s, int t)
  { return Colour::FromARGB(texture.At(s, t).ToARGB() | 0xFF000000); };
  // Four pixels wide; the whole texture across a line, and half of it across a point.
  scene.Texture(texture).BP(BP_TEXCOORD_SCALES, 3 << 18 | 3);
  scene.BP(BP_LINE_POINT_SIZE, 4 << 19 | 5 << 16 | 24 << 8 | 24);
  scene.Draw(GXPrimitive::Lines, {At(5, 10), At(15, 10)}).Draw(GXPrimitive::Points, {At(30, 30)});
  for (int i = 0; i < 4; ++i)
  {
    EXPECT_EQ(scene.ColourAt({8, 8 + i}), opaque(i, 0));
    // Half the texture is two texels over four pixels, so each texel covers two pixels in both
    // directions.
    EXPECT_EQ(scene.ColourAt({28 + i, 31 - i}), opaque(i / 2, (3 - i) / 2));
  }
}

TEST_F(Geometry, ClipsUnlessTheGuestTurnsThatOff)
{
  const auto draw = [&](float left_depth, float right_depth)
  {
    g_video_statistics.ResetFrame();
    scene
        .Draw(GXPrimitive::Quads, {At(0, 0, left_depth), At(20, 0, right_depth),
                                   At(20, 10, right_depth), At(0, 10, left_depth)})
        .Flush();
    // Copied before TakeCoverage runs, since the quad that it draws would be counted as well.
    const FrameCounters c = g_video_statistics;
    return fmt::format("{} in, {} rejected, {} clipped, {} drawn: {}", c.triangles_in,
                       c.triangles_rejected, c.triangles_clipped, c.triangles_drawn,
                       TakeCoverage());
  };
  // The cut at depth 0 leaves one triangle with three corners and the other with four, which takes
  // two triangles to draw, hence 3.
  EXPECT_EQ(draw(-0.5f, 0.5f), "2 in, 0 rejected, 2 clipped, 3 drawn: 100 in 10,0 to 20,10");
  // Reaching past depth 1 counts as clipped but does not change the shape; only triangles that lie
  // wholly beyond it are rejected.
  EXPECT_EQ(draw(0.5f, 1.5f), "2 in, 0 rejected, 2 clipped, 2 drawn: 200 in 0,0 to 20,10");
  EXPECT_EQ(draw(1.5f, 1.5f), "2 in, 2 rejected, 0 clipped, 0 drawn: none");
  scene.XF(XF_CLIP_DISABLE, {1});
  EXPECT_EQ(draw(-0.5f, 0.5f), "2 in, 0 rejected, 0 clipped, 2 drawn: 200 in 0,0 to 20,10");

  // Its edge values have long outgrown 32 bits.
  scene.Scissor({4, 4, 20, 14})
      .Draw(GXPrimitive::Triangles, {At(10, -1e6f), At(1e6f, 0), At(10, 1e6f)});
  EXPECT_EQ(TakeCoverage(), "100 in 10,4 to 20,14");
}

TEST_F(Geometry, DrawsInEveryPieceOfAScissorThatWraps)
{
  // The screen's columns 342 to 351 and, 1024 further, 1386 to 1395.
  scene.BP(BP_SCISSOR_BOTTOM_RIGHT, 1395 << 12 | 351).XF(XF_CLIP_DISABLE, {1});
  scene.Quad({-5, 0, 10, 10}).Quad({630, 0, 1100, 5}, ORANGE);
  EXPECT_EQ(scene.ColourAt({5, 7}), WHITE);
  // The right edge is 1395 - 342 = 1053, and 1053 - 1024 = 29, so column 29 is the last one that
  // the wrapped piece reaches.
  EXPECT_EQ(scene.ColourAt({29, 2}), ORANGE);
  EXPECT_EQ(scene.ColourAt({30, 2}), BLACK);
}

TEST_F(Geometry, FreezesTheDepthOfTheLastTriangleEvenIfItWasCulled)
{
  scene.DepthTest(CompareMode::Always).Cull(CullMode::All);
  scene.Draw(GXPrimitive::Triangles, {At(0, 0, 0.25f), At(256, 0, 0.75f), At(0, 256, 0.5f)});
  scene.Cull(CullMode::None).Quad({-20, 0, -10, 10}, WHITE, 0.9f);  // rejected
  // The culled triangle has set the depth plane without writing a depth.
  EXPECT_EQ(scene.DepthAt({10, 6}), 0u);

  scene.BP(BP_GEN_MODE, 1 << 19, 1 << 19).Quad(CELL, WHITE, 0.1f);
  // The quad's own 0.1 is ignored. The frozen plane starts at 0.25 and rises by 0.5 over 256
  // columns and by 0.25 over 256 rows, taken near the pixel's centre.
  EXPECT_NEAR(scene.DepthAt({10, 6}), 0xFFFFFF * (0.25 + 10.495 / 512 + 6.495 / 1024), 4);
}

/// The vertex manager hands over plain lists, so no draw reaches the other forms.
TEST_F(Geometry, AssemblesEachPrimitiveFacingOneWay)
{
  // Back faces are culled, so a triangle wound the wrong way would leave a hole in the coverage.
  // In a strip every other triangle has to be turned round for that.
  scene.BP(BP_LINE_POINT_SIZE, 12).Cull(CullMode::Back).Quad(CELL, BLACK).Flush();
  // Quads use the first four corners and leave two over, while the fan takes all six and so
  // reaches column 4.
  const std::vector<Pixel> round = {{10, 10}, {20, 10}, {20, 20}, {10, 20}, {4, 20}, {4, 10}};
  const std::tuple<GXPrimitive, std::vector<Pixel>, const char*> cases[] = {
      {GXPrimitive::Quads, round, "100 in 10,10 to 20,20"},
      {GXPrimitive::Quads2, round, "100 in 10,10 to 20,20"},
      {GXPrimitive::TriangleFan, round, "160 in 4,10 to 20,20"},
      {GXPrimitive::TriangleStrip,
       {{0, 9}, {0, 0}, {5, 9}, {5, 0}, {8, 9}, {8, 0}},
       "72 in 0,0 to 8,9"},
      {GXPrimitive::LineStrip, {{5, 5}, {10, 5}, {20, 5}, {25, 5}}, "40 in 5,4 to 25,6"},
  };
  SW::SetupUnit unit;
  for (const auto& [primitive, corners, coverage] : cases)
  {
    unit.Begin(primitive);
    for (const Pixel corner : corners)
    {
      const auto [x, y, z] = Scene::At(float(corner.x), float(corner.y));
      // The slot must be filled before AddVertex, which takes the vertex and may complete a
      // primitive with it.
      SW::TransformedVertex& vertex = unit.NextVertex();
      vertex.projected_position = {x, y, z, 1};
      vertex.colors[0].fill(255);
      unit.AddVertex();
    }
    EXPECT_EQ(TakeCoverage(), coverage) << u32(primitive);
  }
}
}  // namespace
