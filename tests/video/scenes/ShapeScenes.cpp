// Which pixels triangles, lines and points cover, and what is interpolated across them.
#include <limits>

#include "Core/Config/GraphicsSettings.h"
#include "video/TestVideo.h"
#include "video/scenes/Scenes.h"

namespace
{
constexpr Colour RED = {255, 0, 0}, GREEN = {0, 255, 0}, BLUE = {0, 0, 255};
constexpr Colour UNTOUCHED = {Sheet::BACKGROUND.r, Sheet::BACKGROUND.g, Sheet::BACKGROUND.b};
constexpr Demand SLANTED = {.colour = 2, .slanted_edges = true};

// Places a corner relative to the panel, so that a shape keeps its coordinates wherever the grid
// puts its cell.
Scene::Vertex In(const Cell& cell, float x, float y, Colour colour, float depth = 0.5f)
{
  return {Scene::At(float(cell.left) + x, float(cell.top) + y, depth), colour};
}

Pixel PixelIn(const Cell& cell, int x, int y)
{
  return {cell.left + x, cell.top + y};
}

/// Brings the whole of clip space into the cell, mirrored if the sign is negative.
void SetViewport(Sheet& sheet, const Cell& cell, float x_sign = 1)
{
  // The half width serves for the height too, so the cell has to be square. Guest coordinates are
  // biased by 342: a 64 pixel cell at column 64 gets half = 32 and the centre 342 + 96, which maps
  // clip x from -1 to 1 onto columns 64 to 128. Only the width takes the sign; the height is
  // negative because clip y points up.
  const float half = float(cell.right - cell.left) / 2;
  sheet.XFFloats(XF_VIEWPORT, {x_sign * half, -half, Scene::FARTHEST, 342 + cell.left + half,
                               342 + cell.top + half, Scene::FARTHEST});
}

void AddTriangles(Sheet& sheet)
{
  using enum GXPrimitive;
  for (const GXPrimitive primitive : {Triangles, TriangleStrip, TriangleFan, Quads})
  {
    sheet.AddPanel("shaded", SLANTED,
                   [&](const Cell& cell)
                   {
                     // The corners go round the shape, as a fan and a quad want them. A strip
                     // zigzags, so its last two are swapped to cover the same area, and separate
                     // triangles use the first three alone. The fractions make the edges cross
                     // pixels at uneven places.
                     std::vector corners = {In(cell, 3.2f, 6.7f, RED), In(cell, 58, 2.4f, GREEN),
                                            In(cell, 61.5f, 50, BLUE), In(cell, 9, 60.1f, GREEN)};
                     if (primitive == TriangleStrip)
                       std::swap(corners[2], corners[3]);
                     corners.resize(primitive == Triangles ? 3 : 4);
                     sheet.Draw(primitive, corners);
                   });
  }
  for (const CullMode cull : {CullMode::Back, CullMode::Front})
  {
    sheet.AddPanel("culled and scissored", {},
                   [&](const Cell& cell)
                   {
                     // The 51 is a row of the screen, not of the cell, so the panel has to stand
                     // in the top row. With ten cells of 64 pixels to a row, the fifth and the
                     // sixth do.
                     sheet.Cull(cull).Scissor({cell.left + 3, cell.top + 7, cell.right - 9, 51});
                     sheet.Quad({cell.left, cell.top, cell.left + 20, cell.bottom}, RED);
                     // Left and right are exchanged, which reverses the winding: this quad faces
                     // away where the red one faces the viewer, so each cull mode leaves one of
                     // the two.
                     sheet.Quad({cell.right, cell.top, cell.left + 30, cell.bottom}, GREEN);
                     const bool front = cull == CullMode::Back;
                     // Column 3 and row 7 are the first that the scissor lets through.
                     sheet.Know(PixelIn(cell, 3, 7), front ? RED : UNTOUCHED);
                     // Column 54 and row 50 are the last inside the scissor, whose right and
                     // bottom bounds are exclusive. Column 55 therefore stays untouched in both
                     // modes.
                     sheet.Know(PixelIn(cell, 54, 50), front ? UNTOUCHED : GREEN);
                     sheet.Know(PixelIn(cell, 55, 50), UNTOUCHED);
                   });
  }
  sheet.AddPanel("cut by the near plane", SLANTED,
                 [&](const Cell& cell)
                 {
                   // Depth rises from left to right by 1.2 over 56 pixels. In row 30 it begins
                   // near -0.4 and passes zero at about column 23, so column 8 is cut away.
                   sheet.Draw(Quads,
                              {In(cell, 4, 4, RED, -0.5f), In(cell, 60, 4, {128, 0, 128}, 0.7f),
                               In(cell, 60, 60, {128, 0, 128}, 0.9f), In(cell, 4, 60, RED, -0.3f)});
                   sheet.Know(PixelIn(cell, 8, 30), UNTOUCHED);
                 });
  // The guest clamps such a depth for each pixel.
  sheet.AddPanel("depths that begin below the nearest", {},
                 [&](const Cell& cell)
                 {
                   // Word 2 of the viewport is the scale of depth and word 5 its offset. With an
                   // offset smaller than the scale, the range begins below zero.
                   sheet.XFFloats(XF_VIEWPORT + 2, {Scene::FARTHEST});
                   sheet.XFFloats(XF_VIEWPORT + 5, {8'000'000});
                   sheet.DepthTest(CompareMode::Always).Quad(cell, RED, 0.75f);
                   // A depth of 0.75 is -0.25 in clip space, where the far end is 0. The result is
                   // the offset minus a quarter of the scale.
                   sheet.Know(cell.Centre(), RED, 8'000'000 - Scene::FARTHEST / 4);
                 });
  sheet.AddPanel("a floor in perspective", SLANTED,
                 [&](const Cell& cell)
                 {
                   SetViewport(sheet, cell);
                   sheet.UseTexGens(1);
                   sheet.ShowCoordinate(0);
                   sheet.Perspective(1, 20).Scissor(cell);
                   // The ends lie at distances 0.5 and 4, so w differs eightfold and coordinates
                   // interpolated without perspective would be plainly off. The corner at x = -2
                   // projects to -2 / 0.5 = -4, far outside the cell, which is why the panel needs
                   // the scissor.
                   sheet.Draw(Quads, {{{-2, -1, -0.5f}, {}, {0, 0}},
                                      {{-2, 0.5f, -4}, {}, {0, 0.5f}},
                                      {{1.5f, 0.9f, -4}, {}, {0.5f, 0.5f}},
                                      {{1.5f, -0.6f, -0.5f}, {}, {0.5f, 0}}});
                 });
}

void AddOddBounds(Sheet& sheet)
{
  // The software renderer draws what lies behind it.
  sheet.AddPanel("cut by the far plane", SLANTED,
                 [&](const Cell& cell)
                 {
                   sheet.Draw(GXPrimitive::Quads,
                              {In(cell, 4, 4, RED), In(cell, 60, 4, RED, 1.3f),
                               In(cell, 60, 60, RED, 1.5f), In(cell, 4, 60, RED)});
                   // Depth is about 0.97 at this pixel and about 1.1 ten columns further on, so
                   // the far plane at 1 cuts between the two.
                   sheet.Know(PixelIn(cell, 30, 30), RED);
                   sheet.Know(PixelIn(cell, 40, 30), UNTOUCHED);
                 });
  sheet.AddPanel("a viewport of negative width", {},
                 [&](const Cell& cell)
                 {
                   SetViewport(sheet, cell, -1);
                   // In the usual viewport this is the top left quarter of the screen each way,
                   // clip x from -1 to -0.5. Mirrored into a 64 pixel cell it covers columns 48 to
                   // 63 and rows 0 to 15, so the known pixel at (60, 3) would be missed if the
                   // sign were dropped.
                   sheet.Quad({0, 0, 160, 132}, RED);
                   sheet.Know(PixelIn(cell, 60, 3), RED);
                 });
  sheet.AddPanel("viewports that no host takes", {},
                 [&](const Cell& cell)
                 {
                   sheet.Scissor(cell);
                   for (const float half : {std::numeric_limits<float>::quiet_NaN(), 24'200.0f})
                   {
                     // Overwrites the width and height only; the centre keeps its former value. A
                     // half of 24,200 makes a viewport of 48,400 columns, and the scissor holds
                     // both draws inside the cell.
                     sheet.XFFloats(XF_VIEWPORT, {half, -half});
                     sheet.Quad(Scene::WHOLE, GREEN);
                   }
                   sheet.Know(cell.Centre(), GREEN);
                 });
  sheet.AddPanel("a scissor that wraps round", {},
                 [&](const Cell& cell)
                 {
                   // From the screen's left edge to the column that is the EFB's 100th again.
                   sheet.Scissor({-342, cell.top + 5, 1024 + 100, cell.top + 40});
                   sheet.Quad({cell.left + 2, cell.top, cell.right - 7, cell.bottom}, GREEN);
                   // The quad begins at column 2 and the scissor at row 5, so this is the top left
                   // pixel that remains.
                   sheet.Know(PixelIn(cell, 2, 5), GREEN);
                 });
}

void AddLinesAndPoints(Sheet& sheet)
{
  // Bits 18 and 19 of a coordinate's scale register switch on the offset for lines and for points.
  // QUARTER is the size of that offset, a quarter of the texture across the full width.
  constexpr u32 OFFSETS = 3 << 18, QUARTER = 3;
  // Sizes count sixths of a pixel, with the line's in the low byte and the point's in the next.
  // Two pixels give 2 * 0x606 = 0xC0C, twelve sixths in each.
  const auto set_size = [&](u32 pixels)
  { sheet.BP(BP_LINE_POINT_SIZE, pixels * 0x606 | QUARTER << 16 | QUARTER << 19); };

  sheet.AddPanel("lines of two pixels", {.colour = 1},
                 [&](const Cell& cell)
                 {
                   set_size(2);
                   sheet.Draw(GXPrimitive::Lines, {In(cell, 4, 5, RED), In(cell, 60, 5, RED),
                                                   In(cell, 9, 61, GREEN), In(cell, 9, 10, BLUE)});
                   // A width of two round y = 5 covers rows 4 and 5. The rows beside them show
                   // that it is no wider.
                   for (int y = 3; y <= 6; ++y)
                     sheet.Know(PixelIn(cell, 30, y), y == 4 || y == 5 ? RED : UNTOUCHED);
                 });
  sheet.AddPanel("points of two pixels", {},
                 [&](const Cell& cell)
                 {
                   set_size(2);
                   sheet.Draw(GXPrimitive::Points, {In(cell, 5, 9, RED), In(cell, 40, 21, GREEN)});
                   // Row 8 is the upper of the point's two rows, 8 and 9, and its columns are 4
                   // and 5.
                   for (int x = 3; x <= 6; ++x)
                     sheet.Know(PixelIn(cell, x, 8), x == 4 || x == 5 ? RED : UNTOUCHED);
                 });
  sheet.AddPanel("a slanted strip", SLANTED,
                 [&](const Cell& cell)
                 {
                   set_size(6);
                   sheet.Draw(GXPrimitive::LineStrip,
                              {In(cell, 4, 9, RED), In(cell, 55, 20, RED), In(cell, 40, 60, RED)});
                 });

  sheet.AddPanel("a line that begins behind the eye", SLANTED,
                 [&](const Cell& cell)
                 {
                   set_size(6);
                   SetViewport(sheet, cell);
                   sheet.Perspective(1, 20).Scissor(cell);
                   // Both ends have x = 0, so the line stands upright round column 32 and six
                   // pixels of width are columns 29 to 34. At z = -1 it projects to y = 0.9 and at
                   // z = -4 to -0.9, rows 3.2 to 60.8 of the cell, which takes in all three rows
                   // checked.
                   sheet.Draw(GXPrimitive::Lines, {{{0, 5.4f, 2}, RED}, {{0, -3.6f, -4}, RED}});
                   for (const int y : {6, 32, 58})
                   {
                     for (int x = 27; x <= 36; ++x)
                       sheet.Know(PixelIn(cell, x, y), x >= 29 && x < 35 ? RED : UNTOUCHED);
                   }
                 });

  // Embossing tells a tangent from a binormal.
  sheet.UseTexGens(2);
  sheet.ShowCoordinate(1);
  // Set outside a panel, so it holds for both textured panels below. The light lies far along x,
  // so the dot products are 0.125 with the tangent and 0.25 with the binormal. Added to (0.125,
  // 0.25) they give (0.25, 0.5), texel (64, 128). Exchanging the two vectors would give another
  // texel.
  sheet.XF(XF_TEX_MATRIX_INFO + 1, {u32(TexGenType::EmbossMap) << 4 | u32(SourceRow::Tex0) << 7});
  // Register 2 is the first of coordinate 1's pair. It has to follow ShowCoordinate, which writes
  // 255 alone to all of these registers.
  sheet.XFFloats(XF_LIGHTS + 10, {10000, 0, 0}).BP(BP_TEXCOORD_SCALES + 2, 255 | OFFSETS);
  const auto textured = [&](const Cell& cell, GXPrimitive primitive, const std::vector<Pixel>& ends)
  {
    std::vector<FullVertex> vertices;
    for (const Pixel end : ends)
    {
      vertices.push_back({.position = In(cell, float(end.x), float(end.y), {}).position,
                          .tex_coords = {{{0.125f, 0.25f}}},
                          .normals = {{{0, 0, 1}, {0.125f, 0, 0}, {0.25f, 0, 0}}}});
    }
    set_size(16);
    sheet.DrawFull(primitive, {.tex_coords = 1, .normals = 3}, vertices);
  };
  sheet.AddPanel("a texture across lines", {.colour = 1},
                 [&](const Cell& cell)
                 {
                   // To the right and upwards. The other way round, only the software renderer
                   // changes the side of the offset.
                   textured(cell, GXPrimitive::Lines, {{2, 10}, {30, 10}, {40, 60}, {40, 22}});
                   // Sixteen pixels of width span 64 texels, four to a pixel. The first line
                   // covers rows 2 to 17, and the middle of the fourth pixel is 3.5 * 4 = 14
                   // texels in. The second line, going up, covers columns 32 to 47 and is measured
                   // the same way from its left side.
                   sheet.Know(PixelIn(cell, 9, 2 + 3), {64 + 14, 128, 255});
                   sheet.Know(PixelIn(cell, 32 + 3, 30), {64 + 14, 128, 255});
                 });
  sheet.AddPanel("a texture across a point", {.colour = 1},
                 [&](const Cell& cell)
                 {
                   textured(cell, GXPrimitive::Points, {{20, 30}});
                   // From (64, 128) at its top left, four texels to a pixel.
                   sheet.Know(PixelIn(cell, 12 + 3, 22 + 10), {64 + 14, 128 + 42, 255});
                 });
}

// The panels stay the same as in LinesAndPoints, so both ways to widen lines and points answer to
// the same known pixels.
void ExpandInVertexShaders()
{
  TestVideo::Set(GraphicsSettings::PreferVSForLinePointExpansion, true);
}
}  // namespace

std::vector<NamedScene> ShapeScenes()
{
  return {
      {.name = "Triangles", .add_panels = AddTriangles, .panel_size = 64},
      {.name = "OddBounds",
       .add_panels = AddOddBounds,
       .panel_size = 64,
       .judge = Judge::OtherShaders},
      {.name = "LinesAndPoints", .add_panels = AddLinesAndPoints, .panel_size = 64},
      {.name = "LinesAndPointsFromVertexShaders",
       .add_panels = AddLinesAndPoints,
       .change_settings = ExpandInVertexShaders,
       .panel_size = 64,
       .uber_sample_step = 4},
  };
}
