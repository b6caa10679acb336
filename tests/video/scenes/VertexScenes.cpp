// The transform unit: lit colours show directly, coordinates through a texture of its own places.
#include <bit>
#include <cmath>
#include <limits>

#include "Core/Config/GraphicsSettings.h"
#include "video/TestVideo.h"
#include "video/scenes/Scenes.h"

namespace
{
using Vector = FullVertex::Vector;

/// Its z is `towards_eye` and more before it is normalised.
Vector AnyDirection(Sheet& sheet, float towards_eye)
{
  // With 1 the raw z is 1 to 2, so the unit z is at least 0.577; with -4 it is -4 to -3 and the
  // vector points away. Braces evaluate from left to right, which fixes the order in which the
  // numbers are drawn.
  const Vector v = {sheet.Between(-1, 1), sheet.Between(-1, 1), towards_eye + sheet.Between(0, 1)};
  const float length = std::hypot(v[0], v[1], v[2]);
  return {v[0] / length, v[1] / length, v[2] / length};
}

/// Far enough in front of the picture to light all of a small square alike.
void SetAnyLights(Sheet& sheet)
{
  for (u32 light = 0; light < NUM_LIGHTS; ++light)
  {
    // A light takes 16 words: its colour is at 3, the factors for the angle at 4, those for the
    // distance at 7, its position at 10 and its direction at 13.
    const u32 address = XF_LIGHTS + 16 * light;
    const auto share = [&] { return sheet.Between(0.05f, 0.5f); };
    const auto [x, y, z] = AnyDirection(sheet, 1);
    sheet.XF(address + 3, {sheet.AnyColour().ToARGB()});
    sheet.XFFloats(address + 4, {share() - 0.2f, share(), share()});
    sheet.XFFloats(address + 7, {share() + 0.5f, share() / 4, share() / 16});
    sheet.XFFloats(address + 10, {sheet.Between(-2, 1), sheet.Between(-1, 2), 5, x, y, z});
  }
}

/// Red and green show components of the first channel, and blue one of the second.
void ShowBothChannels(Sheet& sheet)
{
  sheet.SetStageCount(2);
  sheet.SetOrder(1, {u32(RasColorChan::Color1) << 7});
  sheet.TevColour(1, {255, 255, 0, 0}).TevColour(2, {0, 0, 255, 0});
  sheet.BP(BP_TEV_COMBINERS, 0x08FA2F).BP(BP_TEV_COMBINERS + 2, 0x08FA40);
  sheet.BP(BP_TEV_COMBINERS + 3, 0x08FFD0);
  sheet.BP(BP_KONST_SELECT, sheet.Below(3) | 3 << 2).BP(BP_KONST_SELECT + 1, sheet.Below(4));
}

// Draws one panel of random lighting. `number` moves the attenuation functions round the four
// channel controls. What the panel demands follows from the controls drawn here, so this has to
// run while that panel is the current one.
void DrawLitSquares(Sheet& sheet, const Cell& cell, u32 number)
{
  SetAnyLights(sheet);
  ShowBothChannels(sheet);
  int most_lights = 0;
  for (u32 i = 0; i < 4; ++i)
  {
    LitChannel control{sheet.Below(1 << 15)};
    control.lighting_enabled = i == 0 || !sheet.OneIn(5);
    // Four controls in a row get four different functions: with number 6 they are 2, 3, 0 and 1.
    // Over 40 panels a control gets each function ten times.
    control.attenuation_func = AttenuationFunc((number + i) % 4);
    control.diffuse_func = DiffuseFunc(sheet.Below(3));
    // A light's bit stays if it is set in the first random number and clear in the second. That is
    // one case in four, or about two of the eight lights.
    control.hex &= ~(sheet.Below(1 << 15) & 0x783C);  // few lights, or the sum is white
    sheet.XF(XF_COLOR_CHANNELS + i, {control.hex});
    // The two registers after the ambient colours hold the material colours. Ambient bytes are cut
    // to 63 at most, which leaves room for the lights before the sum is cut off.
    sheet.XF(XF_AMBIENT_COLORS + i, {sheet.AnyColour().ToARGB() & (i < 2 ? 0x3F3F3F3F : ~0u)});
    most_lights = std::max(most_lights, std::popcount(control.LightMask()));
  }
  // Shaders round each light, the software renderer cuts off the sum and what it interpolates.
  sheet.CurrentPanel().demand.colour = most_lights + 1;

  sheet.XFFloats(XF_NORMAL_MATRICES, {1.5f, 0.2f, 0, -0.3f, 1.4f, 0.1f, 0, -0.1f, 2});
  sheet.Mosaic(cell, 2, {.normals = 1},
               [&]
               {
                 return FullVertex{.position = {0, 0, sheet.Between(0.1f, 0.9f)},
                                   .colours = {sheet.AnyColour(), sheet.AnyColour()},
                                   .normals = {AnyDirection(sheet, sheet.OneIn(8) ? -4 : 1)}};
               });
}

void AddLightings(Sheet& sheet)
{
  sheet.UseTwoColours();
  sheet.AddPanel("a white light at 60 degrees, and at 30 by another matrix", {.colour = 2},
                 [&](const Cell& cell)
                 {
                   // The light stands 10000 away in the direction (0, 0.866, 0.5). Its cosine to
                   // +z is 0.5 and to +y 0.866, and from so far the angle hardly changes over the
                   // cell.
                   sheet.XF(XF_LIGHTS + 3, {~0u}).XFFloats(XF_LIGHTS + 10, {0, 8660, 5000});
                   sheet.XF(XF_AMBIENT_COLORS, {0x00400000}).XF(XF_COLOR_CHANNELS, {0x107});
                   // There are half as many rows for normals as for positions. These turn +z to +y.
                   constexpr u8 TURNED = 32 + 3;
                   // An identity in row 35 keeps squares with the other index in place. Rows of
                   // normals count modulo 32, so the same index finds its normal matrix at row 3,
                   // after nine floats.
                   sheet.XFFloats(4 * TURNED, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
                   sheet.XFFloats(XF_NORMAL_MATRICES + 3 * 3, {1, 0, 0, 0, 0, 1, 0, -1, 0});
                   FullVertex vertex{.position = {0, 0, 0.5f}, .colours = {{{200, 200, 100}}}};
                   sheet.Mosaic(cell, 8, {.normals = 1, .matrix_indices = true},
                                [&]
                                {
                                  // XOR swaps the index from square to square, and the first call
                                  // already does, so the square in the top left corner has the
                                  // turned normal.
                                  vertex.position_matrix ^= TURNED;
                                  return vertex;
                                });
                   // 0.866 of (200, 200, 100) is (173, 173, 87). Green also has the ambient 64 /
                   // 255, which makes its sum 1.117; that is cut off at 1, so it shows the full
                   // 200.
                   sheet.Know({cell.left, cell.top}, {173, 200, 87});
                   // Here the light gives 0.5: red is 100, blue is 50, and green is (0.5 + 0.251)
                   // * 200 = 150.
                   sheet.Know(cell.Centre(), {100, 150, 50});
                 });
  for (u32 i = 0; i < 40; ++i)
    sheet.AddPanel("random lights", {}, [&](const Cell& cell) { DrawLitSquares(sheet, cell, i); });
}

// STQ and ABC1 belong to a texgen register, NORMALISE to a post-matrix one. STQ makes a third
// coordinate q to divide by. ABC1 takes the source's third component, in place of which 1 is used
// without it.
constexpr u32 STQ = 1 << 1, ABC1 = 1 << 2, NORMALISE = 1 << 8;

constexpr u32 From(SourceRow row, TexGenType type = TexGenType::Regular)
{
  return u32(row) << 7 | u32(type) << 4;
}

/// Near one, so that q stays away from zero.
void SetAnyMatrix(Sheet& sheet, u32 first_row_address, u32 area_end)
{
  // Three rows of four. The ones go to the first, sixth and last float, so s and t stay near the
  // source's first two components, while q is near a constant 1, not near the third component.
  for (u32 i = 0; i < 12; ++i)
  {
    const u32 address = first_row_address + i - (first_row_address + i >= area_end ? 256 : 0);
    sheet.XFFloats(address, {sheet.Between(-0.25f, 0.25f) + (i == 0 || i == 5 || i == 11)});
  }
}

FullVertex AnyVertex(Sheet& sheet)
{
  const auto coordinate = [&] { return sheet.Between(0, 1); };
  return {.position = {0, 0, sheet.Between(0.1f, 0.9f)},
          .colours = {sheet.AnyColour(), sheet.AnyColour()},
          .tex_coords = {{{coordinate(), coordinate()}, {coordinate(), coordinate()}}},
          .normals = {AnyDirection(sheet, 0), AnyDirection(sheet, 0), AnyDirection(sheet, 0)}};
}

/// Each case makes the first coordinate, of which the second is a copy or an embossed one.
void AddTexGens(Sheet& sheet)
{
  // Row 60 holds the matrix in use when vertices bring no index. A case with indices has to name
  // it itself or fill rows of its own.
  constexpr u32 MATRIX = XF_POSITION_MATRICES + 4 * 60;
  constexpr VertexLayout LAYOUT = {.tex_coords = 2, .normals = 3};
  sheet.UseTwoColours();
  sheet.UseTexGens(2);
  sheet.ShowCoordinate(0);
  SetAnyLights(sheet);
  const auto add = [&](const char* label, u32 texgen, const std::function<void(const Cell&)>& draw)
  {
    sheet.AddPanel(label, {.colour = 1},
                   [&](const Cell& cell)
                   {
                     // This comes before `draw`, so that a case that needs exact numbers can write
                     // over the random matrix, as the last two do.
                     SetAnyMatrix(sheet, MATRIX, XF_POSITION_MATRICES_END);
                     sheet.XF(XF_TEX_MATRIX_INFO, {texgen});
                     draw(cell);
                   });
  };
  const auto squares = [&](const Cell& cell)
  { sheet.Mosaic(cell, 2, LAYOUT, [&] { return AnyVertex(sheet); }); };
  const auto known = [&](const Cell& cell, std::array<float, 2> st, Colour colour)
  {
    sheet.Mosaic(cell, 8, LAYOUT,
                 [&] {
                   return FullVertex{.position = {0, 0, 0.5f}, .tex_coords = {st}};
                 });
    sheet.Know(cell.Centre(), colour);
  };

  using enum SourceRow;
  add("from the position", From(Geometry) | STQ | ABC1, squares);
  add("from the normal", From(Normal) | ABC1, squares);
  add("from the tangent", From(BinormalT) | STQ, squares);
  add("from the binormal", From(BinormalB) | STQ | ABC1, squares);
  add("from another coordinate", From(Tex1), squares);
  add("from a colour", From(Colors, TexGenType::Color1), squares);
  add("embossed", From(Tex0),
      [&](const Cell& cell)
      {
        sheet.XFFloats(XF_NORMAL_MATRICES, {0.3f, 0.1f, 0, -0.1f, 0.2f, 0.1f, 0, -0.1f, 0.4f});
        sheet.XF(XF_TEX_MATRIX_INFO + 1, {From(Tex0, TexGenType::EmbossMap) | 5 << 15});
        sheet.SetOrder(0, {0x48});
        squares(cell);
      });
  add("through a post-matrix", From(Normal) | STQ | ABC1,
      [&](const Cell& cell)
      {
        SetAnyMatrix(sheet, XF_POST_MATRICES + 4 * 7, XF_POST_MATRICES_END);
        sheet.XF(XF_DUAL_TEXTURE, {1}).XF(XF_POST_MATRIX_INFO, {7 | NORMALISE, 7});
        squares(cell);
      });
  add("with matrices for each vertex", From(Tex0) | STQ,
      [&](const Cell& cell)
      {
        // The second position matrix moves a square one place to the right.
        sheet.XFFloats(4 * 3, {1, 0, 0, 2.0f / 320, 0, 1, 0, 0, 0, 0, 1, 0});
        for (const u32 row : {30, 33, 36})
          SetAnyMatrix(sheet, 4 * row, XF_POSITION_MATRICES_END);
        // The right edge is drawn in by one square of 2, so a square that is moved to the right
        // still ends inside the cell.
        sheet.Mosaic({cell.left, cell.top, cell.right - 2, cell.bottom}, 2,
                     {.tex_coords = 2, .normals = 1, .matrix_indices = true},
                     [&]
                     {
                       FullVertex vertex = AnyVertex(sheet);
                       vertex.position_matrix = u8(3 * sheet.Below(2));
                       vertex.texture_matrix = u8(30 + 3 * sheet.Below(3));
                       return vertex;
                     });
      });
  add("embossed, with a normal matrix for each vertex", From(Tex0),
      [&](const Cell& cell)
      {
        // Those of the first two position matrices, which are alike.
        sheet.XFFloats(XF_NORMAL_MATRICES, {0.5f, 0.1f, 0, -0.1f, 0.6f, 0, 0, 0.2f, 0.7f});
        sheet.XFFloats(XF_NORMAL_MATRICES + 9, {0.2f, -0.4f, 0, 0.3f, 0.1f, 0.3f, 0.1f, 0, 0.9f});
        sheet.XFFloats(4 * 3, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
        sheet.XF(XF_TEX_MATRIX_INFO + 1, {From(Tex0, TexGenType::EmbossMap) | 5 << 15});
        sheet.SetOrder(0, {0x48});
        sheet.Mosaic(cell, 2, {.tex_coords = 2, .normals = 3, .matrix_indices = true},
                     [&]
                     {
                       FullVertex vertex = AnyVertex(sheet);
                       vertex.position_matrix = u8(3 * sheet.Below(2));
                       vertex.texture_matrix = 60;
                       return vertex;
                     });
      });
  add("embossed without a tangent of its own", From(Tex0),
      [&](const Cell& cell)
      {
        // The last one that was sent stays.
        sheet.XFFloats(XF_NORMAL_MATRICES, {0.3f, 0.1f, 0, -0.1f, 0.2f, 0.1f, 0, -0.1f, 0.4f});
        sheet.XF(XF_TEX_MATRIX_INFO + 1, {From(Tex0, TexGenType::EmbossMap) | 5 << 15});
        sheet.SetOrder(0, {0x48});
        // This pass is there to leave a tangent and a binormal behind. The next one sends a normal
        // alone and covers the same cell, so its squares are what remains to be seen.
        squares(cell);
        sheet.Mosaic(cell, 2, {.tex_coords = 2, .normals = 1}, [&] { return AnyVertex(sheet); });
      });
  add("q is zero", From(Tex0) | STQ,
      [&](const Cell& cell)
      {
        // The third row is zero, and so is q. Then 0.502 / 2 = 0.251 gives 64, and 2.5 / 2 = 1.25
        // is cut to 1 and gives 255.
        sheet.XFFloats(MATRIX, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0});
        known(cell, {0.502f, 2.5f}, {64, 255, 255});  // halved, and no more than one
      });
  add("the source is no number", From(Tex0) | STQ,
      [&](const Cell& cell)
      {
        // The NaN counts as 1 before the matrix: s = 0.251 gives 64, and t = 0.501 gives 128. If
        // it went in as it is, it would spoil t too, as 0 * NaN is NaN.
        sheet.XFFloats(MATRIX, {0.251f, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
        known(cell, {std::numeric_limits<float>::quiet_NaN(), 0.501f}, {64, 128, 255});
      });
}

/// Shaders go on at the first post-matrix; the software renderer reads on into the lights.
void AddPostMatrixAtTheEnd(Sheet& sheet)
{
  sheet.UseTexGens(1);
  sheet.ShowCoordinate(0);
  sheet.AddPanel(
      "rows 63, 0 and 1", {},
      [&](const Cell& cell)
      {
        sheet.XFFloats(XF_POST_MATRICES + 4 * 63, {0, 1, 0, 0});
        sheet.XFFloats(XF_POST_MATRICES, {1, 0, 0, 0.25f, 0, 0, 0, 2});
        sheet.XF(XF_DUAL_TEXTURE, {1}).XF(XF_POST_MATRIX_INFO, {63});
        sheet.Mosaic(
            cell, 8, {.tex_coords = 1},
            [] {
              return FullVertex{.position = {0, 0, 0.5f}, .tex_coords = {{{0.502f, 0.252f}}}};
            });
        // Row 63 gives s = 0.252, row 0 gives t = 0.502 + 0.25 = 0.752 and row 1 gives q = 2.
        // Divided, 0.126 shows as 32 and 0.376 as 96.
        sheet.Know(cell.Centre(), {32, 96, 255});
      });
}
}  // namespace

std::vector<NamedScene> VertexScenes()
{
  return {
      {.name = "Lighting",
       .add_panels = AddLightings,
       .specialised_step = 9,
       .uber_sample_step = 21},
      {.name = "LightingPerPixel",
       .add_panels = AddLightings,
       .change_settings = [] { TestVideo::Set(GraphicsSettings::EnablePixelLighting, true); },
       .specialised_step = 13},
      {.name = "TexGens", .add_panels = AddTexGens, .uber_sample_step = 8},
      {.name = "PostMatrixAtTheEnd",
       .add_panels = AddPostMatrixAtTheEnd,
       .judge = Judge::OtherShaders},
  };
}
