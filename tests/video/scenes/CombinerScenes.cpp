// The texture environment and the fog behind it, mostly in random states.
#include <bit>

#include <fmt/core.h>

#include "video/scenes/Scenes.h"

namespace
{
// Both users index it with a literal 5, Below(5) and i % 5, so a function added here has to be
// added there too.
constexpr FogType FOG_FUNCTIONS[] = {FogType::Linear, FogType::Exp, FogType::ExpSq,
                                     FogType::BackwardsExp, FogType::BackwardsExpSq};
constexpr int COORDINATE_SCALE = 32;

/// The density runs from about 0 to about 1 over the depths.
void SetFog(Sheet& sheet, FogType function, bool orthographic)
{
  // The registers for A and C take the upper 20 bits of a float, without the last 12 bits of its
  // mantissa: 1.0f is 0x3F800000 and becomes 0x3F800.
  const auto upper_bits = [](float value) { return std::bit_cast<u32>(value) >> 12; };
  sheet.BP(BP_FOG_A,
           upper_bits(orthographic ? sheet.Between(0.6f, 1.3f) : sheet.Between(0.3f, 0.5f)));
  // As a 24-bit fraction the magnitude lies between 0.75 and 0.875. The shift of 1 halves the
  // depth, so the difference of the two stays above zero even at the far end.
  sheet.BP(BP_FOG_B_MAGNITUDE, 0xC00000 + sheet.Below(0x200000)).BP(BP_FOG_B_SHIFT, 1);
  // The float fills bits 0 to 19, which leaves bit 20 to the projection and the bits above it to
  // the function. With perspective, A over B is already about 0.34 to 0.67 at depth 0, and the
  // extra 0.45 takes most of that away.
  sheet.BP(BP_FOG_C, upper_bits(sheet.Between(-0.1f, 0.1f) + (orthographic ? 0 : 0.45f)) |
                         orthographic << 20 | u32(function) << 21);
  sheet.BP(BP_FOG_COLOR, sheet.Below(1 << 24));
}

/// Writes valid registers, and steers away from states whose result is all black or all white.
class RandomState
{
public:
  /// With `shaders_only` it also writes what the software renderer computes otherwise.
  RandomState(Sheet& sheet, u32 texgens, bool shaders_only)
      : m_sheet(sheet), m_texgens(texgens), m_shaders_only(shaders_only)
  {
  }

  // The lookups come before the stages, because AnyIndirect picks among the m_lookups that
  // WriteIndirectLookups has drawn. The stages go in ascending order, because each reads the
  // result that m_last names.
  void Write()
  {
    WriteColours();
    WriteIndirectLookups();
    const u32 stages = 1 + m_sheet.Below(m_sheet.OneIn(2) ? 4 : MAX_TEV_STAGES);
    m_sheet.SetStageCount(stages);
    for (u32 stage = 0; stage < stages; ++stage)
      WriteStage(stage);
    if (m_sheet.OneIn(3))
      WriteAlphaTest();
    if (m_texgens > 0 && m_sheet.OneIn(4))
      WriteDepthTexture();
  }

private:
  void WriteColours()
  {
    for (u32 i = 0; i < 4; ++i)
    {
      const Colour konst = m_sheet.AnyColour();
      m_sheet.TevColour(i, {konst.r, konst.g, konst.b, konst.a}, true);
      std::array<int, 4> colour;
      for (int& value : colour)
        value = m_sheet.OneIn(8) ? int(m_sheet.Below(2048)) - 1024 : int(m_sheet.Below(256));
      m_sheet.TevColour(i, colour);
    }
    for (u32 i = 0; i < MAX_TEV_STAGES / 2; ++i)
    {
      TevKonstSelect select{m_sheet.Below(16)};
      select.even_color = AnyKonst(12);
      select.odd_color = AnyKonst(12);
      select.even_alpha = AnyKonst(16);
      select.odd_alpha = AnyKonst(16);
      m_sheet.BP(u8(BP_KONST_SELECT + i), select.hex);
    }
  }

  // One time in four it gives 0 to 7, otherwise first_colour to 31. With 12 for colours, 8 to 11
  // never come up, and with 16 for alpha, 8 to 15.
  u32 AnyKonst(u32 first_colour)
  {
    return m_sheet.OneIn(4) ? m_sheet.Below(8) : first_colour + m_sheet.Below(32 - first_colour);
  }

  void WriteIndirectLookups()
  {
    m_lookups = m_texgens > 0 ? m_sheet.Below(MAX_INDIRECT_STAGES + 1) : 0;
    m_sheet.BP(BP_GEN_MODE, m_lookups << 16, 7 << 16);
    m_sheet.BP(BP_INDIRECT_REFERENCE, m_sheet.Below(1 << 24));
    // The mask keeps two bits of every four, so none of the four fields in a register exceeds 3.
    for (u32 i = 0; i < 2; ++i)
      m_sheet.BP(u8(BP_INDIRECT_SCALES + i), m_sheet.Below(1 << 16) & 0x3333);
    for (u32 matrix = 0; matrix < 3; ++matrix)
    {
      // The scale is split over the three columns of its matrix, two bits in each from the lowest
      // up: 18 is binary 010010 and gives 2, 0 and 1.
      const u32 scale = 11 + m_sheet.Below(8);
      for (u32 column = 0; column < 3; ++column)
      {
        m_sheet.BP(u8(BP_INDIRECT_MATRICES + 3 * matrix + column),
                   m_sheet.Below(1 << 22) | (scale >> 2 * column & 3) << 22);
      }
    }
  }

  TevStageIndirect AnyIndirect()
  {
    if (m_lookups == 0 || m_sheet.OneIn(2))
      return {};
    TevStageIndirect indirect{m_sheet.Below(1 << 21)};
    indirect.indirect_stage = m_sheet.Below(m_lookups);
    // Without a matrix the identifier has to be 0. With one it is 0 to 2, as 3 is not valid, and
    // the wraps likewise stop at 6.
    indirect.matrix_id = IndMtxId(indirect.matrix_index == 0 ? 0 : m_sheet.Below(3));
    indirect.wrap_s = IndTexWrap(m_sheet.Below(7));
    indirect.wrap_t = IndTexWrap(m_sheet.Below(7));
    // The software renderer rounds a negative product with the coordinate towards zero.
    if (indirect.matrix_id != IndMtxId::Indirect && indirect.format == IndTexFormat::ITF_8 &&
        !m_shaders_only)
    {
      indirect.bias = 0;
    }
    return indirect;
  }

  RasColorChan AnyRasChannel(bool selects_bump)
  {
    // Where a stage selects no bump alpha, shaders keep the last one.
    if ((selects_bump || m_shaders_only) && m_sheet.OneIn(2))
      return m_sheet.OneIn(2) ? RasColorChan::AlphaBump : RasColorChan::NormalizedAlphaBump;
    return m_sheet.OneIn(12) ? RasColorChan::Zero : RasColorChan(m_sheet.Below(2));
  }

  /// Half of the inputs are those that differ from square to square. One of them is the result of
  /// the stage before, so that a fault in any stage reaches the picture.
  template <typename Combiner, typename Arg>
  Combiner AnyCombiner(const std::array<Arg, 2>& texel, const std::array<Arg, 2>& ras, Arg last,
                       bool may_read_texel)
  {
    const auto input = [&]
    {
      const u32 kind = m_sheet.Below(4), half = m_sheet.OneIn(4);
      const Arg arg = kind == 0   ? texel[half]
                      : kind == 1 ? ras[half]
                                  : Arg(m_sheet.Below(u32(Arg::Zero) + 1));
      // Kinds 2 and 3 can draw a texel as well, so the check looks at the argument and not at the
      // kind.
      return !may_read_texel && (arg == texel[0] || arg == texel[1]) ? ras[0] : arg;
    };
    Combiner combiner{m_sheet.Below(1 << 24)};
    std::array inputs = {input(), input(), input(), m_sheet.OneIn(2) ? input() : Arg::Zero};
    // The last result lands on any of the four inputs, even on the Zero meant for d. The scale
    // below therefore goes by combiner.d and not by what was drawn for it.
    inputs[m_sheet.Below(4)] = last;
    combiner.a = inputs[0];
    combiner.b = inputs[1];
    combiner.c = inputs[2];
    combiner.d = inputs[3];
    // Half of the combiners become a plain blend of a and b, plus d. The blend alone stays within
    // the range of its inputs, but with d added it could saturate: 200 + 200 would end as 255, and
    // halved it is 200.
    if (m_sheet.OneIn(2))
    {
      combiner.bias = TevBias::Zero;
      combiner.op = TevOp::Add;
      combiner.scale = combiner.d == Arg::Zero ? TevScale::Scale1 : TevScale::Divide2;
    }
    return combiner;
  }

  void WriteStage(u32 stage)
  {
    TevStageIndirect indirect = AnyIndirect();
    // The software renderer would add to the coordinate of the pixel before.
    if (stage == 0 && !m_shaders_only)
      indirect.add_previous = false;
    TevStageOrder order{m_sheet.Below(64)};
    // These matrices are multiplied by the coordinate, which must then be one that is generated.
    // They occur only with lookups, and lookups only with m_texgens above 0, so Below never gets 0
    // here.
    if (indirect.matrix_id != IndMtxId::Indirect)
      order.texcoord = m_sheet.Below(m_texgens);
    // A depth texture needs a texel from some stage.
    order.texture_enabled = m_texgens > 0 && (stage == 0 || !m_sheet.OneIn(3));
    order.ras_channel = AnyRasChannel(indirect.bump_alpha != IndTexBumpAlpha::Off);
    const bool may_read_texel = order.texture_enabled || m_shaders_only;

    using C = TevColorArg;
    using A = TevAlphaArg;
    // The arguments of a colour go in pairs, the colour and the alpha of each register, so
    // destination 2 is argument 4. Those of an alpha have one entry for each register, and the
    // destination serves as it is.
    const auto colour = AnyCombiner<TevColorCombiner, C>(
        {C::TexColor, C::TexAlpha}, {C::RasColor, C::RasAlpha},
        stage == 0 ? C::RasColor : C(2 * u32(m_last.color.dest.Value())), may_read_texel);
    auto alpha = AnyCombiner<TevAlphaCombiner, A>(
        {A::TexAlpha, A::TexAlpha}, {A::RasAlpha, A::RasAlpha},
        stage == 0 ? A::RasAlpha : A(m_last.alpha.dest.Value()), may_read_texel);
    // The software renderer's difference is mostly one lower.
    if (alpha.bias != TevBias::Compare && !m_shaders_only)
      alpha.op = TevOp::Add;

    m_last = {colour, alpha};
    m_sheet.SetOrder(stage, order);
    m_sheet.BP(u8(BP_TEV_INDIRECT + stage), indirect.hex);
    m_sheet.BP(u8(BP_TEV_COMBINERS + 2 * stage), colour.hex);
    m_sheet.BP(u8(BP_TEV_COMBINERS + 2 * stage + 1), alpha.hex);
  }

  void WriteAlphaTest() { m_sheet.BP(BP_ALPHA_TEST, m_sheet.Below(1 << 24)); }

  void WriteDepthTexture()
  {
    m_sheet.BP(BP_DEPTH_TEXTURE_BIAS, m_sheet.Below(1 << 24));
    // The format is 0 to 2 in the two low bits. The operation above them is 1 or 2 and never 0,
    // which would leave the depth texture without effect.
    m_sheet.BP(BP_DEPTH_TEXTURE_MODE, m_sheet.Below(3) | 4 << m_sheet.Below(2));
  }

  Sheet& m_sheet;
  const u32 m_texgens;
  const bool m_shaders_only;
  u32 m_lookups = 0;
  TevCombiners m_last{};
};

/// Powers of two, which hosts sample exactly as long as they neither filter nor mirror: on the edge
/// between two mirrored texels they may take either.
void LoadNoiseTextures(Sheet& sheet)
{
  for (u32 unit = 0; unit < NUM_TEXTURE_UNITS; ++unit)
  {
    sheet.LoadTexture(unit, {sheet.AnyPicture(16 << unit % 3, 32 >> unit % 2)});
    // The units repeat in both directions, except that unit 2 clamps s and unit 5 clamps t. The
    // filter bits stay zero.
    sheet.BP(TextureUnitRegister(BP_TEX_MODE0, unit), (unit != 2) | (unit != 5) << 2);
  }
  for (u32 i = 0; i < 2 * MAX_TEXGENS; ++i)
    sheet.BP(u8(BP_TEXCOORD_SCALES + i), COORDINATE_SCALE - 1);
}

// Coordinates run from 0 to 1.5, or 48 texels at the scale of 32, so they pass the edges of the
// textures that are 16 or 32 texels wide or high, and the wrap modes matter.
void DrawRandomSquares(Sheet& sheet, const Cell& cell, u32 texgens)
{
  // In the middle of one of the 128 steps of a texel.
  const auto coordinate = [&]
  { return (float(sheet.Below(128 * 48)) + 0.5f) / (128 * COORDINATE_SCALE); };
  sheet.Mosaic(cell, 2, {.tex_coords = texgens},
               [&]
               {
                 FullVertex vertex{.position = {0, 0, sheet.Between(0.01f, 0.99f)},
                                   .colours = {sheet.AnyColour(), sheet.AnyColour()}};
                 for (auto& st : vertex.tex_coords)
                   st = {coordinate(), coordinate()};
                 return vertex;
               });
}

// A scene's add_panels gets the sheet alone, so whatever differs between the scenes has to be a
// template parameter.
template <u32 texgens, u32 count, bool shaders_only = false>
void AddRandomStates(Sheet& sheet)
{
  LoadNoiseTextures(sheet);
  sheet.UseTexGens(texgens);
  sheet.UseTwoColours();
  // The squares get random depths, and another comparison could hide some of them.
  sheet.DepthTest(CompareMode::Always);
  for (u32 i = 0; i < count; ++i)
  {
    sheet.AddPanel("a random state", {},
                   [&](const Cell& cell)
                   {
                     RandomState(sheet, texgens, shaders_only).Write();
                     // In six bits its rounding would hide too much.
                     if (bpmem.pe_control.pixel_format == PixelFormat::RGB8_Z24 && sheet.OneIn(6))
                     {
                       SetFog(sheet, FOG_FUNCTIONS[sheet.Below(5)], sheet.OneIn(2));
                       sheet.CurrentPanel().demand.colour = 1;
                     }
                     DrawRandomSquares(sheet, cell, texgens);
                   });
  }
}

void AddKnownStates(Sheet& sheet)
{
  sheet.AddPanel("scaling up rounds after the shift", {},
                 [&](const Cell& cell)
                 {
                   // 4 x (colour x 128 / 256)
                   sheet.BP(BP_TEV_COMBINERS, 0x28FADF).Quad(cell, {0, 1, 100});
                   // The factor 128 counts as 129: 100 x 129 x 4 = 51600, plus 128 for rounding,
                   // over 256 is 202. Rounding before the scale would give 50 x 4 = 200, and 4
                   // instead of 2 for the input 1.
                   sheet.Know(cell.Centre(), {0, 2, 202});
                 });

  sheet.AddPanel("a bump alpha has five bits", {},
                 [&](const Cell& cell)
                 {
                   sheet.Texture(Picture(4, 4, {0, 0, 0, 0xED})).BP(BP_GEN_MODE, 1 << 16, 7 << 16);
                   TevStageIndirect indirect;
                   indirect.format = IndTexFormat::ITF_5;
                   indirect.bump_alpha = IndTexBumpAlpha::S;
                   sheet.BP(BP_TEV_INDIRECT, indirect.hex).BP(BP_TEV_COMBINERS, 0x08FFFA);
                   sheet.SetOrder(0, {u32(RasColorChan::NormalizedAlphaBump) << 7});
                   sheet.Quad(cell);
                   // The five-bit format leaves the low three bits of 0xED, binary 101, to the
                   // bump alpha. Moved to the top they are 0xA0, and normalising repeats them at
                   // the bottom, which makes 0xA5.
                   sheet.Know(cell.Centre(), {0xA5, 0xA5, 0xA5});
                 });
}

void AddFogs(Sheet& sheet)
{
  sheet.UseTwoColours();
  sheet.AddPanel("half way", {.colour = 1},
                 [&](const Cell& cell)
                 {
                   // Linear orthographic fog with an A of 1 and a C of 0 has the depth itself as
                   // its density, here 0.5. Half of (0, 200, 100) and half of the fog's (200, 0,
                   // 100) make 100 in each channel.
                   sheet.BP(BP_FOG_A, 0x3F800).BP(BP_FOG_C, 0x500000).BP(BP_FOG_COLOR, 0xC80064);
                   sheet.Quad(cell, {0, 200, 100}, 0.5f);
                   sheet.Know(cell.Centre(), {100, 100, 100});
                 });
  // Forty to a row, so that the correction for the range is met at every distance from the centre.
  for (u32 i = 0; i < 40; ++i)
  {
    sheet.AddPanel(fmt::format("fog {}", i), {.colour = i % 3 == 0 ? 2 : 1},
                   [&](const Cell& cell)
                   {
                     // Functions and projections repeat after ten panels, and together with the
                     // correction on every third panel after thirty, so the forty meet each
                     // combination.
                     SetFog(sheet, FOG_FUNCTIONS[i % 5], i % 2);
                     sheet.BP(BP_FOG_RANGE, (342 + 300) | (i % 3 == 0) << 10);
                     // Each register holds two 12-bit values that are 4 apart, and each pair lies
                     // 8 above the one before: 0x50, 0x54, 0x58 and so on up to 0x74.
                     for (u32 pair = 0; pair < 5; ++pair)
                       sheet.BP(u8(BP_FOG_RANGE + 1 + pair), 0x050054 + pair * 0x008008);
                     DrawRandomSquares(sheet, cell, 0);
                   });
  }
}
}  // namespace

std::vector<NamedScene> CombinerScenes()
{
  return {
      {.name = "KnownCombiners", .add_panels = AddKnownStates},
      {.name = "RandomCombiners",
       .add_panels = AddRandomStates<3, 240>,
       .specialised_step = 30,
       .uber_sample_step = 120},
      {.name = "RandomCombinersWithAlpha",
       .add_panels = AddRandomStates<8, 120>,
       .format = PixelFormat::RGBA6_Z24,
       .specialised_step = 30,
       .uber_sample_step = 120},
      {.name = "RandomCombinersBeyondSoftware",
       .add_panels = AddRandomStates<3, 4, true>,
       .judge = Judge::OtherShaders},
      {.name = "Fog", .add_panels = AddFogs, .specialised_step = 9},
  };
}
