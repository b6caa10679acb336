// What becomes of a pixel behind the combiners: depth, blending, and the bounding box.
#include <fmt/core.h>

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "video/TestVideo.h"
#include "video/scenes/Scenes.h"

namespace
{
// One bit each, of BP_PE_CONTROL (0x40) and of BP_GEN_MODE (0x80000). Both are handed to `BP` as
// the mask as well as the value, so that the other bits of the register keep what they held.
constexpr u32 EARLY_DEPTH = 1 << 6, FROZEN_DEPTH = 1 << 19;
/// One step of six bits, widened to eight.
constexpr int SIX_BIT_STEP = 5;

// Asks the registers as they stand at the call, so the scene's format has to be in them before its
// panels are added. This lets AddBlendFactors serve a scene with alpha and one without.
bool HasAlpha()
{
  return bpmem.pe_control.pixel_format == PixelFormat::RGBA6_Z24;
}

/// What a pixel of this colour reads as.
Colour Stored(Colour colour)
{
  // Only the alpha follows the format: {62, 33, 194, 207} stays so with RGBA6_Z24 and becomes {62,
  // 33, 194, 255} otherwise. Nothing is cut to six bits here, so the panel's tolerance has to
  // cover that.
  return {colour.r, colour.g, colour.b, HasAlpha() ? colour.a : u8(255)};
}

/// One that the EFB can hold: shaders cut a colour to six bits before it is blended, the software
/// renderer after.
Colour AnyStorableColour(Sheet& sheet)
{
  const u32 bits = sheet.AnyColour().ToARGB();
  // Each byte keeps its upper six bits and repeats the upper two of them below: 0xB7 becomes 0xB4
  // | 2 = 0xB6. The second mask drops what the shift brings in from the neighbouring byte.
  return Colour::FromARGB(HasAlpha() ? (bits & 0xFCFCFCFC) | (bits >> 6 & 0x03030303) : bits);
}

// The stripes vary what is already in the EFB and the mosaic varies what is drawn over it, so one
// panel tries many pairs of colours.
void DrawOverStripes(Sheet& sheet, const Cell& cell)
{
  // The width has to be a multiple of four, or the last stripe would run past the cell's edge.
  for (int x = cell.left; x < cell.right; x += 4)
    sheet.Fill({x, cell.top, x + 4, cell.bottom}, AnyStorableColour(sheet));
  sheet.Mosaic(cell, 2, {},
               [&] {
                 return FullVertex{.position = {0, 0, 0.5f}, .colours = {AnyStorableColour(sheet)}};
               });
}

// Takes the raw register value. Nothing is declared with `Know`, so such a panel says only whether
// two renderers agree, and a tolerance of 0 lets them differ by nothing.
void AddBlendMode(Sheet& sheet, u32 mode, int tolerance, u32 constant_alpha = 0)
{
  sheet.AddPanel(fmt::format("blend mode {:#x}", mode), {.colour = tolerance},
                 [&](const Cell& cell)
                 {
                   // The constant alpha is written even when it is 0, so that one from an earlier
                   // panel can't linger.
                   sheet.BP(BP_BLEND_MODE, mode).BP(BP_CONSTANT_ALPHA, constant_alpha);
                   DrawOverStripes(sheet, cell);
                 });
}

void AddBlendFactors(Sheet& sheet)
{
  // A shader that blends by itself has only six bits of the source's alpha.
  const int tolerance = HasAlpha() ? SIX_BIT_STEP : 4;
  sheet.AddPanel("a quarter over blue", {.colour = HasAlpha() ? SIX_BIT_STEP : 2},
                 [&](const Cell& cell)
                 {
                   sheet.Fill(cell, {0, 0, 255, 255});
                   sheet.Blend(SrcBlendFactor::SrcAlpha, DstBlendFactor::InvSrcAlpha);
                   sheet.Quad(cell, {243, 130, 16, 65});
                   // With an alpha of 65 / 255, red is 243 * 65 / 255 = 62, green 130 * 65 / 255 =
                   // 33, and blue 16 * 65 / 255 + 190 = 194. The alpha is blended by the same
                   // factors: 65 * 65 / 255 + 190 = 207.
                   sheet.Know(cell.Centre(), Stored({62, 33, 194, 207}));
                 });
  // The lower three bits are the destination's factor and the upper three the source's, which puts
  // them at bits 5 and 8 of the register. 37 is 4 and 5, source alpha and its inverse, and gives
  // the mode 0x4B9.
  for (u32 factors = 0; factors < 64; ++factors)
  {
    // Factors 4 and 5 are the source's alpha and its inverse. Halving maps both to 2, on the
    // source's side in the first test and on the destination's in the second.
    const bool by_source_alpha = factors / 16 == 2 || factors % 8 / 2 == 2;
    AddBlendMode(sheet, 0x19 | factors << 5, by_source_alpha || HasAlpha() ? tolerance : 2);
  }
  AddBlendMode(sheet, 0x819, 0);  // subtracts
}

void AddLogicOperations(Sheet& sheet)
{
  sheet.AddPanel("exclusive or", {},
                 [&](const Cell& cell)
                 {
                   sheet.Fill(cell, {0x0F, 0xFF, 0x33});
                   sheet.Logic(LogicOp::Xor).Quad(cell, {0xFF, 0x81, 0x55});
                   // Bit by bit: 0x0F ^ 0xFF = 0xF0, 0xFF ^ 0x81 = 0x7E and 0x33 ^ 0x55 = 0x66.
                   sheet.Know(cell.Centre(), {0xF0, 0x7E, 0x66});
                 });
  // The operation sits in bits 12 to 15 and bit 1 turns it on, so 6, the exclusive or, gives
  // 0x601A.
  for (u32 op = 0; op < 16; ++op)
    AddBlendMode(sheet, 0x1A | op << 12, 0);
}

void AddDestinationAlphas(Sheet& sheet)
{
  // Bit 8 turns the constant on and the low byte is its value. 0xA2 survives storage in six bits
  // unchanged: 0xA0 from the upper six, and 2 from the upper two repeated. TRANSLUCENT is blending
  // with source factor 4 and destination factor 5, without the two write bits, 0x18.
  constexpr u32 CONSTANT = 0x100 | 0xA2, TRANSLUCENT = 0x4A1;
  sheet.AddPanel("blends by one alpha and stores another", {.colour = SIX_BIT_STEP},
                 [&](const Cell& cell)
                 {
                   sheet.Fill(cell, {0, 0, 255, 255});
                   sheet.BP(BP_BLEND_MODE, TRANSLUCENT | 0x18).BP(BP_CONSTANT_ALPHA, CONSTANT);
                   sheet.Quad(cell, {243, 130, 16, 65});
                   // The colours are those of a blend by the drawn alpha of 65. Had the constant
                   // taken part in the blend, red would be 243 * 162 / 255 = 154. Only the stored
                   // alpha is the constant.
                   sheet.Know(cell.Centre(), {62, 33, 194, 0xA2});
                 });
  AddBlendMode(sheet, 0x0018, 0, CONSTANT);
  AddBlendMode(sheet, 0x0008, 0, CONSTANT);  // alpha is not written
  AddBlendMode(sheet, 0x0010, 0);            // colour is not
  AddBlendMode(sheet, 0x0819, 0, CONSTANT);  // subtracts
  AddBlendMode(sheet, 0x501A, 0, CONSTANT);  // the logic operation that does nothing
  AddBlendMode(sheet, 0x601A, 0);            // exclusive or
  // Factors 6 and 7, the destination's alpha and its inverse: the blend needs the old alpha while
  // the constant replaces it.
  AddBlendMode(sheet, 0x06F9, SIX_BIT_STEP, CONSTANT);
}

// The outcome depends on the pixel's place, and so on which way rows are counted. That is why the
// scene is judged only on hosts that count them from the top.
void AddDither(Sheet& sheet)
{
  sheet.BP(BP_BLEND_MODE, 0x1C);
  sheet.AddPanel(
      "dither", {},
      [&](const Cell& cell)
      {
        sheet.Mosaic(cell, 2, {},
                     [&] {
                       return FullVertex{.position = {0, 0, 0.5f}, .colours = {sheet.AnyColour()}};
                     });
        // Drawn after the mosaic, whose corner it covers, so that these pixels have a known
        // colour.
        sheet.Quad({cell.left, cell.top, cell.left + 2, cell.top + 2}, {1, 2, 3, 255});
        sheet.Know({cell.left, cell.top}, {0, 0, 0, 255});
        // The values fit an offset by position, added before the cut to six bits: 0 at the corner,
        // 2 here and 3 below the corner. Here 1, 2, 3 become 3, 4, 5, which are cut to 0, 4, 4.
        sheet.Know({cell.left + 1, cell.top}, {0, 4, 4, 255});
        sheet.Know({cell.left, cell.top + 1}, {4, 4, 4, 255});
      });
}

void AddSixteenBitColours(Sheet& sheet)
{
  AddBlendMode(sheet, 0x018, 0);
  // Five bits widen to eight in steps of 8 or 9, for example from 24 to 33, hence the tolerance of
  // 9.
  AddBlendMode(sheet, 0x259, 9);  // a product, which may fall into the next step of five bits
}

// Drawing takes depths as a fraction of the farthest one, while `Know` takes the guest's whole
// numbers. This leads from the second to the first.
float DepthOf(u32 value)
{
  return float(value) / float(Scene::FARTHEST);
}

void AddDepthFunctions(Sheet& sheet)
{
  // The ninth round repeats Less with depth writes off, to show that a pixel can pass and still
  // leave the old depth.
  for (u32 i = 0; i <= 8; ++i)
  {
    const CompareMode function = i < 8 ? CompareMode(i) : CompareMode::Less;
    sheet.AddPanel(
        fmt::format("depth function {}", i), {},
        [&](const Cell& cell)
        {
          const auto strip = [&](int side) {
            return Cell{cell.left + 4 * side, cell.top, cell.left + 4 * side + 4, cell.top + 9};
          };
          // Only two draws of the very same shape are sure to have equal depths.
          sheet.DepthTest(CompareMode::Always);
          for (int side = 0; side < 3; ++side)
            sheet.Quad(strip(side), {0, 0, 0}, DepthOf(0x654320));
          sheet.DepthTest(function, i < 8);
          for (int side = 0; side < 3; ++side)
          {
            // The strips are nearer than what is there (0x654310), equal to it (0x654320) and
            // farther (0x654330).
            const u32 depth = 0x654310 + 16 * side;
            // A function's number is a set of three bits: less, equal, greater, from the lowest.
            // LEqual is 3, binary 011, so strips 0 and 1 pass and strip 2 does not.
            const bool passes = u32(function) >> side & 1;
            sheet.Quad(strip(side), {255}, DepthOf(depth));
            sheet.Know(strip(side).Centre(), {u8(passes ? 255 : 0)},
                       passes && i < 8 ? depth : 0x654320);
          }
        });
  }
}

void AddEarlyAndLateDepth(Sheet& sheet)
{
  // The reference is 0x80, the first comparison is 4, greater, and the second is 7, always, with
  // both required. An alpha of 195 passes and one of 65 fails.
  constexpr u32 ABOVE_HALF = 0x3C0080;
  constexpr Colour PASSES = {255, 130, 0, 195}, FAILS = {0, 255, 0, 65};
  // The expected colours follow from a background of {32, 65, 97, 130}. Adding PASSES gives 255
  // (held at the top), 195 and 97; the exclusive or gives 255 ^ 32 = 223, 130 ^ 65 = 195, 97, and
  // 195 ^ 130 = 65 for alpha.
  const struct
  {
    const char* label;
    bool early, blends;
    Colour where_it_passes = PASSES;
    bool exclusive_or = false;
  } cases[] = {{"early", true, false},
               {"late", false, false},
               {"early and blended", true, true, {255, 195, 97}},
               {"early, with a logic operation", true, false, {223, 195, 97, 65}, true}};
  for (const auto& c : cases)
  {
    sheet.AddPanel(
        c.label, {.colour = c.blends ? SIX_BIT_STEP : 0},
        [&](const Cell& cell)
        {
          sheet.BP(BP_PE_CONTROL, c.early ? EARLY_DEPTH : 0, EARLY_DEPTH);
          sheet.DepthTest(CompareMode::LEqual).BP(BP_ALPHA_TEST, ABOVE_HALF);
          if (c.blends)
            sheet.Blend(SrcBlendFactor::One, DstBlendFactor::One);
          if (c.exclusive_or)
            sheet.Logic(LogicOp::Xor);
          const auto [x, y] = cell.Centre();
          // Three quadrants take three ways: the first passes both tests, the second is near
          // enough but fails the alpha test, and the third has the alpha but lies behind the
          // background. The pixels checked below touch the cell's centre, one in each quadrant.
          sheet.Quad({cell.left, cell.top, x, y}, PASSES, 0.25f);
          sheet.Quad({x, cell.top, cell.right, y}, FAILS, 0.25f);
          sheet.Quad({cell.left, y, x, cell.bottom}, PASSES, 0.9f);

          sheet.Know({x - 1, y - 1}, c.where_it_passes, 0x400000);
          // An early test writes the depth before the alpha test drops the pixel, so only the
          // depth changes. A late one leaves both as they were.
          sheet.Know({x, y - 1}, Sheet::BACKGROUND, c.early ? 0x400000 : Sheet::BACKGROUND_DEPTH);
          sheet.Know({x - 1, y}, Sheet::BACKGROUND, Sheet::BACKGROUND_DEPTH);
        });
  }
}

/// Its depth changes by so much from pixel to pixel.
void DrawSlope(Sheet& sheet, const Cell& cell, int along_x, int along_y,
               Colour colour = {255, 255, 255})
{
  const auto corner = [&](int x, int y)
  {
    return Scene::Vertex{Scene::At(float(cell.left + x), float(cell.top + y),
                                   DepthOf(0x500000 + along_x * x + along_y * y)),
                         colour};
  };
  // The legs of 64 reach well beyond a cell of 16, so that no slanted edge crosses it. Callers
  // have to set the scissor first, or the triangle covers neighbouring panels.
  sheet.Draw(GXPrimitive::Triangles, {corner(0, 0), corner(64, 0), corner(0, 64)});
}

/// Narrows from the cell's lower edge to the horizon, which is its upper one.
void DrawRoad(Sheet& sheet, const Cell& cell, Colour colour)
{
  constexpr float below_eye = 187, near = 188, far = 20'000;
  // Half the width is 8, centred at left + 8, and the vertical centre is the cell's upper edge,
  // which puts the horizon there. The near edge is at 187 / 188 of the 16 rows below it; the tip,
  // at 187 / 19999, is almost on the horizon.
  sheet.XFFloats(XF_VIEWPORT, {8, -16, Scene::FARTHEST, 342 + 8 + float(cell.left),
                               342 + float(cell.top), Scene::FARTHEST});
  sheet.Perspective(1, far);
  sheet.Draw(GXPrimitive::Triangles, {{{-near, -below_eye, -near}, colour},
                                      {{0, -below_eye, 1 - far}, colour},
                                      {{near, -below_eye, -near}, colour}});
}

// From here on a draw takes its depth from the plane of the triangle before it, so the surface has
// to be drawn first. Culling is lifted because the caller may have culled that surface, and what
// follows must still be seen.
void FreezeDepth(Sheet& sheet)
{
  sheet.Cull(CullMode::None).BP(BP_GEN_MODE, FROZEN_DEPTH, FROZEN_DEPTH);
}

// The demand is for the gentle slope and the other tolerance for the steep ones, where 600 is
// about a tenth of a pixel's change of 5600. AddPlanesAndBoxes passes 12, one pixel's change along
// x, and 2000, about a third of a pixel on the steep slope.
void AddDepthPlanes(Sheet& sheet, Demand demand = {}, int steep_tolerance = 600)
{
  constexpr Colour RED = {255, 0, 0};
  sheet.DepthTest(CompareMode::LEqual);
  // So gently that it matters little where in a pixel a renderer takes the depth.
  sheet.AddPanel("a slope", demand,
                 [&](const Cell& cell)
                 {
                   sheet.Scissor(cell);
                   DrawSlope(sheet, cell, 12, -8);
                   // Taken at the pixel's middle: 12 * 10.5 - 8 * 2.5 = 106.
                   sheet.Know({cell.left + 10, cell.top + 2}, {255, 255, 255}, 0x500000 + 106);
                 });
  // The expected depth is the same for both: a triangle that is culled whole still leaves its
  // plane behind.
  for (const CullMode cull : {CullMode::None, CullMode::All})
  {
    sheet.AddPanel("frozen", demand,
                   [&](const Cell& cell)
                   {
                     sheet.Scissor(cell).Cull(cull);
                     DrawSlope(sheet, cell, 12, -8);
                     FreezeDepth(sheet);
                     // The quad's own depth of 0.9 must not show up in the result, which is the
                     // slope's.
                     sheet.DepthTest(CompareMode::Always).Quad(cell, RED, 0.9f);
                     sheet.Know({cell.left + 10, cell.top + 2}, RED, 0x500000 + 106);
                   });
  }

  // What lies in the plane of a steep surface is not hidden by it. The renderers take the depth in
  // different places of a pixel.
  const auto add_decal = [&](const char* label, auto draw)
  {
    sheet.AddPanel(label, {.depth = steep_tolerance, .slanted_edges = true},
                   [&](const Cell& cell)
                   {
                     // The usual background is nearer than parts of these surfaces, which would
                     // then fail the depth test.
                     sheet.Fill(cell, Sheet::BACKGROUND, Scene::FARTHEST);
                     sheet.Scissor(cell);
                     draw(cell, Colour{});
                     FreezeDepth(sheet);
                     draw(cell, RED);
                     sheet.Know(cell.Centre(), RED);
                   });
  };
  for (const auto& [along_x, along_y] : {std::pair{-5600, 0}, {0, -5600}, {2800, 2800}})
  {
    add_decal("a decal on a steep slope", [&](const Cell& cell, Colour colour)
              { DrawSlope(sheet, cell, along_x, along_y, colour); });
  }
  add_decal("a decal on a road",
            [&](const Cell& cell, Colour colour) { DrawRoad(sheet, cell, colour); });
}

void AddDepths(Sheet& sheet)
{
  AddEarlyAndLateDepth(sheet);
  AddDepthPlanes(sheet);
}

void AddBoundingBoxes(Sheet& sheet)
{
  sheet.BP(BP_ALPHA_TEST, 0x3C0080);
  const struct
  {
    const char* label;
    Cell drawn;
    int wall = 14;  // it hides the columns from here on
    bool early = true, updates_depth = true;
  } cases[] = {
      {"a box", {3, 5, 10, 8}},
      {"a box", {2, 4, 13, 16}},
      {"a box", {7, 7, 8, 8}},
      {"a box behind a wall", {2, 4, 13, 16}, 8},
      {"a box behind a wall, without depth writes", {2, 4, 13, 16}, 8, true, false},
      {"a box behind a wall, tested late", {2, 4, 13, 16}, 8, false, false},
  };
  for (const auto& c : cases)
  {
    sheet.AddPanel(c.label, {},
                   [&](const Cell& cell)
                   {
                     // The bounds are positions within the panel; right and bottom are one past
                     // the last pixel.
                     const auto [left, top, right, bottom] = c.drawn;
                     // At depth 0 nothing drawn later is nearer, so the columns behind the wall
                     // must not widen the box.
                     sheet.Fill({cell.left + c.wall, cell.top, cell.right, cell.bottom}, {}, 0);
                     sheet.BP(BP_PE_CONTROL, c.early ? EARLY_DEPTH : 0, EARLY_DEPTH);
                     sheet.DepthTest(CompareMode::LEqual, c.updates_depth);
                     // An empty box, turned inside out: the lower bounds at 1023 and the upper at
                     // 0, so that the first pixel counted sets all four.
                     for (u32 i = 0; i < BoundingBox::VALUE_COUNT; ++i)
                       g_bounding_box->Set(i, i % 2 == 0 ? 1023 : 0);
                     g_bounding_box->Enable();
                     sheet.Quad(cell, {0, 255, 0, 0}, 0.6f);  // fails the alpha test
                     sheet.Quad({cell.left + left, top, cell.left + right, bottom});
                     g_bounding_box->Disable();

                     // It grows by blocks of 2 x 2.
                     const int seen_right = std::min(right, c.wall);
                     // In the order left, right, top, bottom, with the last two inclusive in their
                     // direction. {3, 5, 10, 8} gives 2, 9, 4, 7; {2, 4, 13, 16} behind a wall at
                     // 8 gives 2, 7, 4, 15. Rounding before adding `cell.left` needs that to be
                     // even.
                     const s32 box[] = {cell.left + (left & ~1), cell.left + ((seen_right - 1) | 1),
                                        top & ~1, (bottom - 1) | 1};
                     for (u32 i = 0; i < BoundingBox::VALUE_COUNT; ++i)
                       sheet.CurrentPanel().readings.push_back({g_bounding_box->Get(i), box[i]});
                   });
  }
}

void AddPlanesAndBoxes(Sheet& sheet)
{
  // A peek reads any one of the pixels that stand for the guest's.
  AddDepthPlanes(sheet, {.depth = 12}, 2000);
  AddBoundingBoxes(sheet);
}

// The boxes are wanted because this scene adds those panels too. Their expected bounds stay in the
// guest's pixels, whatever the scale.
void ScaleUp()
{
  TestVideo::Set(GraphicsSettings::InternalResolution, 2);
  TestVideo::Set(GraphicsSettings::BBoxEnable, true);
}
}  // namespace

// FindScene looks these names up for the trials on weaker hosts, so a renamed scene has to be
// renamed there as well.
std::vector<NamedScene> OutputScenes()
{
  using enum PixelFormat;
  return {
      {.name = "Blending", .add_panels = AddBlendFactors, .specialised_step = 5},
      {.name = "BlendingWithAlpha",
       .add_panels = AddBlendFactors,
       .format = RGBA6_Z24,
       .specialised_step = 7},
      {.name = "LogicOperations", .add_panels = AddLogicOperations},
      {.name = "DestinationAlpha",
       .add_panels = AddDestinationAlphas,
       .format = RGBA6_Z24,
       .uber_sample_step = 8},
      {.name = "Dither",
       .add_panels = AddDither,
       .format = RGBA6_Z24,
       .judge = Judge::SoftwareFromTheTop,
       .uber_sample_step = 1},
      {.name = "SixteenBitColours",
       .add_panels = AddSixteenBitColours,
       .format = RGB565_Z16,
       .judge = Judge::OtherShaders},
      {.name = "DepthFunctions", .add_panels = AddDepthFunctions},
      {.name = "Depth", .add_panels = AddDepths, .format = RGBA6_Z24, .uber_sample_step = 6},
      {.name = "DepthFromShaders",
       .add_panels = AddDepths,
       .change_settings = [] { TestVideo::Set(GraphicsSettings::FastDepthCalc, false); },
       .format = RGBA6_Z24},
      {.name = "BoundingBox",
       .add_panels = AddBoundingBoxes,
       .change_settings = [] { TestVideo::Set(GraphicsSettings::BBoxEnable, true); },
       .uber_sample_step = 3},
      {.name = "TwiceTheSize", .add_panels = AddPlanesAndBoxes, .change_settings = ScaleUp},
  };
}
