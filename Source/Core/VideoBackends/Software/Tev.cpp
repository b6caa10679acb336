/*
 * Computes the colour of one pixel from textures, rasterized colours and constants, and sends it
 * on to the EFB if it passes its tests. Draw samples the indirect textures, then runs the stages
 * in order; each stage writes to ColorRegs, from which later stages and the final output read. The
 * constructor fills tables of pointers to registers and constants, so choosing an input is a
 * lookup. LoadKonstColors must have run for the batch, and the position, colours, coordinates and
 * LODs must be set before Draw.
 */
#include "VideoBackends/Software/Tev.h"

#include "Common/Alert.h"
#include "Core/System.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/Fog.h"
#include "VideoBackends/Software/SWBoundingBox.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW
{
namespace
{
// The order matters: colours are indexed by it, and some code counts down from ALPHA.
enum Component : u32
{
  RED,
  GREEN,
  BLUE,
  ALPHA,
};

// Named objects rather than literals, because the input tables store their addresses.
constexpr s16 ZERO = 0, HALF = 128, ONE = 255;
constexpr auto FRACTIONS = []
{
  std::array<s16, KONST_FRACTIONS.size()> fractions;
  std::ranges::copy(KONST_FRACTIONS, fractions.begin());
  return fractions;
}();

std::array<s16, 4> ApplySwapTable(const RGBA& color, u32 table)
{
  const std::array<u32, 4> from = bpmem.SwapTable(table);
  // Each output names its source: a table of 0, 0, 0, 3 spreads red over the colour and keeps
  // alpha.
  return {color[from[RED]], color[from[GREEN]], color[from[BLUE]], color[from[ALPHA]]};
}

s32 ApplyIndirectWrap(s32 coord, IndTexWrap wrap)
{
  if (wrap == IndTexWrap::Off)
    return coord;
  // The mode with value 1 keeps the low fifteen bits, 0x7FFF, and each further mode halves that
  // range.
  if (wrap < IndTexWrap::Wrap0)
    return coord & (0xFFFF >> u32(wrap));
  // Modes beyond Wrap0 draw a warning and then act like it.
  if (wrap != IndTexWrap::Wrap0)
    Common::ShowWarning(LogType::Video, "Invalid indirect wrap mode {}", wrap);
  return 0;
}

/// What the selected matrix makes of the three coordinates that an indirect texel holds.
TexCoord IndirectOffset(TevStageIndirect indirect, const std::array<s32, 3>& stu, TexCoord coord)
{
  // Index 0 means no matrix and must not get here, since 1 is the first.
  const IndirectMatrix& matrix = bpmem.indirect_matrices[indirect.matrix_index - 1];
  TexCoord offset;
  if (indirect.matrix_id == IndMtxId::Indirect)
  {
    const auto& [c0, c1, c2] = matrix.columns;
    // With an upper row of 512, 0, 0 and s = 8 the sum is 4096, which makes an offset of 512. A
    // shift of 2 then leaves 128.
    offset = {(c0.upper * stu[0] + c1.upper * stu[1] + c2.upper * stu[2]) >> 3,
              (c0.lower * stu[0] + c1.lower * stu[1] + c2.lower * stu[2]) >> 3};
  }
  else
  {
    // The comparison serves as an index: s for one kind of matrix, t for the other.
    const s32 factor = stu[indirect.matrix_id == IndMtxId::T];
    // Here the offset grows with the coordinate itself: 1000 with a factor of 64 gives 250.
    offset = {coord.s * factor / 256, coord.t * factor / 256};
  }

  const s32 shift = matrix.Shift();
  // A negative shift enlarges: -3 multiplies the offset by 8. It is negated first because shifting
  // by a negative amount is undefined.
  const auto scale = [shift](s32 value) { return shift >= 0 ? value >> shift : value << -shift; };
  return {scale(offset.s), scale(offset.t)};
}

bool PassesAlphaTest(u8 alpha)
{
  const AlphaTest test = bpmem.alpha_test;
  const bool first = Compare(test.compare0, alpha, test.ref0);
  const bool second = Compare(test.compare1, alpha, test.ref1);
  switch (test.logic)
  {
    case AlphaTestOp::And:
      return first && second;
    case AlphaTestOp::Or:
      return first || second;
    case AlphaTestOp::Xor:
      return first != second;
    // Passes when both comparisons agree, even if both fail.
    default:
      return first == second;
  }
}

bool PassesLateDepthTest(s32 x, s32 y, s32 depth)
{
  // Input is counted before the test and output after it, so the difference is the number of
  // rejected pixels.
  CountQuadPixel(PerfQueryType::LateDepthInput);
  if (!DepthTest(x, y, u32(depth)))
    return false;
  CountQuadPixel(PerfQueryType::LateDepthOutput);
  return true;
}

/// (d + bias +- lerp(a, b, c)) * scale.
s32 CombineByInterpolation(auto combiner, const auto& in, u32 component)
{
  static constexpr std::array<s32, 4> BIAS = {0, 128, -128, 0};
  // Halving cannot be a left shift, so Divide2 has 0 here and is applied to the finished sum.
  static constexpr std::array<s32, 4> LEFT_SHIFT = {0, 1, 2, 0};
  const bool halves = combiner.scale == TevScale::Divide2;
  const bool subtracts = combiner.op == TevOp::Sub;
  const s32 shift = LEFT_SHIFT[u32(combiner.scale.Value())];

  // Stretches 0 to 255 into 0 to 256, so that c = 255 gives exactly b.
  const s32 c = in.c + (in.c >> 7);
  const s32 rounding = halves ? 0 : subtracts ? 127 : 128;
  // With a = 100, b = 200 and c = 128, c becomes 129 and the sum 127 * 100 + 129 * 200 = 38500.
  // Adding 128 and dropping the fraction gives 150. When subtracting, 127 is added instead: a
  // colour gets -150, alpha -151.
  const s32 lerp = (((256 - c) * in.a + c * in.b) << shift) + rounding;
  // Alpha is negated before it loses its fraction, and so comes out one lower.
  const s32 term = !subtracts ? lerp >> 8 : component == ALPHA ? -lerp >> 8 : -(lerp >> 8);
  // The bias is scaled along with d: at a scale of 2, d = 10 with a bias of 128 adds 276.
  return (((in.d + BIAS[u32(combiner.bias.Value())]) << shift) + term) >> halves;
}

/// d + (a > b ? c : 0), or the same for a == b. Also alpha may compare the colours' inputs.
s32 CombineByCompare(auto combiner, const auto& inputs, u32 component)
{
  u32 a = inputs[component].a, b = inputs[component].b;
  // With RGB8_A8 each component compares its own inputs; otherwise all of them share one
  // comparison of the colours' inputs.
  if (const TevComparison width = combiner.comparison; width != TevComparison::RGB8_A8)
  {
    // Width 0 keeps 0xFF, which is red alone; 1 adds green above it, and 2 adds blue at the top.
    const u32 mask = 0xFFFFFF >> (16 - 8 * u32(width));
    a = (inputs[BLUE].a << 16 | inputs[GREEN].a << 8 | inputs[RED].a) & mask;
    b = (inputs[BLUE].b << 16 | inputs[GREEN].b << 8 | inputs[RED].b) & mask;
  }
  const bool holds = combiner.compare_equal ? a == b : a > b;
  return inputs[component].d + (holds ? inputs[component].c : 0);
}
}  // namespace

Tev::Tev()
{
  const auto rgb = [](const StageColor& c) { return std::array{&c[RED], &c[GREEN], &c[BLUE]}; };
  // Takes a reference and keeps its address, so it must not be given a temporary.
  const auto thrice = [](const s16& value) { return std::array{&value, &value, &value}; };

  // The order sets the input numbers. Source 4, TexelColor, becomes colour inputs 8 for its colour
  // and 9 for its alpha, and alpha input 4.
  const std::array sources = {&ColorRegs[0], &ColorRegs[1], &ColorRegs[2],
                              &ColorRegs[3], &TexelColor,   &RasterColor};
  for (u32 i = 0; i < sources.size(); ++i)
  {
    ColorInputTable[2 * i] = rgb(*sources[i]);
    ColorInputTable[2 * i + 1] = thrice((*sources[i])[ALPHA]);
    AlphaInputTable[i] = &(*sources[i])[ALPHA];
  }
  ColorInputTable[u32(TevColorArg::One)] = thrice(ONE);
  ColorInputTable[u32(TevColorArg::Half)] = thrice(HALF);
  ColorInputTable[u32(TevColorArg::Konst)] = rgb(KonstColor);
  ColorInputTable[u32(TevColorArg::Zero)] = thrice(ZERO);
  AlphaInputTable[u32(TevAlphaArg::Konst)] = &KonstColor[ALPHA];
  AlphaInputTable[u32(TevAlphaArg::Zero)] = &ZERO;

  // The tables hold addresses, so values that change later are seen without filling them again.
  for (u32 i = 0; i < FRACTIONS.size(); ++i)
    KonstTable[i].fill(&FRACTIONS[i]);
  for (u32 i = 0; i < KonstColors.size(); ++i)
  {
    const StageColor& konst = KonstColors[i];
    // Entries 8 to 11 read as zero, and 12 to 15 are whole colours whose alpha is zero. From 16
    // on, one component fills the entry: green of colour 2 is 16 + 4 + 2 = 22.
    KonstTable[8 + i].fill(&ZERO);
    KonstTable[12 + i] = {&konst[RED], &konst[GREEN], &konst[BLUE], &ZERO};
    for (u32 component = RED; component <= ALPHA; ++component)
      KonstTable[16 + 4 * component + i].fill(&konst[component]);
  }
}

void Tev::LoadKonstColors()
{
  const PSBlock& constants = Core::System::GetInstance().GetPixelShaderManager().constants;
  for (u32 i = 0; i < 4; ++i)
  {
    // Kept apart from ColorRegs, which the stages overwrite, so that every pixel can start from
    // the same values.
    std::ranges::copy(constants.color[i], InitialColorRegs[i].begin());
    std::ranges::copy(constants.k[i], KonstColors[i].begin());
  }
}

void Tev::Draw()
{
  // A position outside the EFB raises an alert and draws nothing.
  if (!VERIFY(LogType::Video, Position[0] >= 0 && Position[0] < s32(EFB_WIDTH)) ||
      !VERIFY(LogType::Video, Position[1] >= 0 && Position[1] < s32(EFB_HEIGHT)))
  {
    return;
  }
  ++g_video_statistics.tev_pixels_in;
  auto [x, y, depth] = Position;

  // Undoes what the stages of the last pixel left behind.
  ColorRegs = InitialColorRegs;
  // Has to precede the stages, which take their offsets from these texels.
  SampleIndirectTextures();
  // The register holds the last stage's number, not a count, so 0 still runs one stage.
  for (u32 stage = 0; stage <= bpmem.genMode.last_tev_stage; ++stage)
    RunStage(stage);

  RGBA color = GetOutputColor();
  if (!PassesAlphaTest(color[ALPHA]))
    return;
  // Fog and the late depth test both work with the replaced depth, so this comes before them.
  if (bpmem.depth_texture.op != DepthTexOp::Disabled)
    depth = ApplyDepthTexture(depth);
  if (bpmem.fog.c.function != FogType::Off)
    color = ApplyFog(color, x, depth);
  // Comes after the alpha test, so pixels rejected there never reach the depth buffer by this
  // path.
  if (bpmem.TestsDepthLate() && !PassesLateDepthTest(x, y, depth))
    return;

  // The hardware's box grows by whole 2 x 2 blocks.
  SWBoundingBox::Update(u16(x & ~1), u16(x | 1), u16(y & ~1), u16(y | 1));
  // From here on the pixel has passed every test in this method.
  ++g_video_statistics.tev_pixels_out;
  CountQuadPixel(PerfQueryType::BlendInput);
  WriteTevOutput(x, y, color[RED] << 24 | color[GREEN] << 16 | color[BLUE] << 8 | color[ALPHA]);
}

TexCoord Tev::GetTexCoord(u32 index) const
{
  // A number beyond the generated coordinates falls back on the first.
  return TexCoords[index < bpmem.genMode.numtexgens ? index : 0];
}

void Tev::SampleIndirectTextures()
{
  // Limited because the register's count may exceed the stages there are.
  const u32 count = std::min<u32>(bpmem.genMode.indirect_stage_count, MAX_INDIRECT_STAGES);
  for (u32 i = 0; i < count; ++i)
  {
    const TexCoord coord = GetTexCoord(bpmem.indirect_reference.TexCoord(i));
    // Two stages share a register: stage 3 uses the odd half of number 1.
    const IndirectScale scale = bpmem.indirect_scales[i / 2];
    const TexCoord scaled = i % 2 == 0 ? TexCoord{coord.s >> scale.even_s, coord.t >> scale.even_t}
                                       : TexCoord{coord.s >> scale.odd_s, coord.t >> scale.odd_t};
    IndirectTexels[i] =
        TextureSampler::SampleTexture(scaled, IndirectLods[i], bpmem.indirect_reference.TexMap(i));
  }
}

void Tev::RunStage(u32 stage)
{
  const TevStageOrder order = bpmem.StageOrder(stage);
  const TevCombiners combiners = bpmem.combiners[stage];

  // Runs even without a texture, because the raster colour may need the bump alpha and the next
  // stage may add to this coordinate.
  Indirect(stage, GetTexCoord(order.texcoord));
  // A stage without a texture leaves TexelColor and RawTexel as an earlier one set them.
  if (order.texture_enabled)
    SampleStageTexture(stage);
  SelectKonstColor(stage);
  SelectRasterColor(order.ras_channel, combiners.alpha.ras_swap);

  // All inputs are read before anything is combined. Otherwise a result written to a register
  // could reach the components that follow in the same stage.
  const StageInputs inputs = GatherInputs(combiners);
  for (u32 component = RED; component <= BLUE; ++component)
    Combine(combiners.color, inputs, component);
  Combine(combiners.alpha, inputs, ALPHA);
}

/// Sets the stage's coordinate and bump alpha.
void Tev::Indirect(u32 stage, TexCoord coord)
{
  const TevStageIndirect indirect = bpmem.tev_indirect[stage];
  const RGBA& texel = IndirectTexels[indirect.indirect_stage];

  // Alpha, blue and green hold s, t and u in their top bits, and a bump alpha in the others.
  static constexpr std::array<u32, 4> BUMP_BITS = {0, 3, 4, 5};
  const u32 bump_bits = BUMP_BITS[u32(indirect.format.Value())];
  const u32 bump_choice = u32(indirect.bump_alpha.Value());
  // Choice 1 takes alpha, 2 blue and 3 green.
  const u8 bump = bump_choice == 0 ? 0 : texel[ALPHA + 1 - bump_choice];
  // The bump bits move to the top of the byte: with 3 bits, 0x05 becomes 0xA0. The format without
  // spare bits uses the upper five of the component instead.
  BumpAlpha = u8(bump_bits == 0 ? bump & 0xF8 : bump << (8 - bump_bits));

  TexCoord offset;
  if (indirect.matrix_index == 0)
  {
    ASSERT(LogType::Video, indirect.matrix_id == IndMtxId::Indirect);
  }
  else if (indirect.matrix_id > IndMtxId::T)
  {
    Common::ShowWarning(LogType::Video, "Invalid indirect matrix ID {}", indirect.matrix_id);
    // Leaves the stage coordinate as the previous stage set it.
    return;
  }
  else
  {
    const s32 bias = indirect.format == IndTexFormat::ITF_8 ? -128 : 1;
    std::array<s32, 3> stu;
    for (u32 i = 0; i < 3; ++i)
      stu[i] = (texel[ALPHA - i] >> bump_bits) + (indirect.bias >> i & 1 ? bias : 0);
    offset = IndirectOffset(indirect, stu, coord);
  }

  const TexCoord base = indirect.add_previous ? StageTexCoord : TexCoord{};
  // The wrap applies to the plain coordinate, not to the offset, which is added as unsigned so
  // that an overflow wraps round.
  StageTexCoord =
      TexCoord::From24Bits(u32(base.s + ApplyIndirectWrap(coord.s, indirect.wrap_s)) + offset.s,
                           u32(base.t + ApplyIndirectWrap(coord.t, indirect.wrap_t)) + offset.t);
}

void Tev::SampleStageTexture(u32 stage)
{
  // Without any generated coordinates nothing is sampled, and the stage sees zeros.
  RawTexel = {};
  if (bpmem.genMode.numtexgens > 0)
  {
    RawTexel = TextureSampler::SampleTexture(StageTexCoord, TextureLods[stage],
                                             bpmem.StageOrder(stage).texmap);
  }
  // The raw texel is kept as well, because the depth texture reads it unswapped.
  TexelColor = ApplySwapTable(RawTexel, bpmem.combiners[stage].alpha.tex_swap);
}

void Tev::SelectKonstColor(u32 stage)
{
  const auto& color = KonstTable[bpmem.KonstColorSelect(stage)];
  const auto& alpha = KonstTable[bpmem.KonstAlphaSelect(stage)];
  // Colour and alpha may come from different entries; alpha uses the fourth pointer of its own.
  KonstColor = {*color[RED], *color[GREEN], *color[BLUE], *alpha[ALPHA]};
}

void Tev::SelectRasterColor(RasColorChan channel, u32 swap_table)
{
  switch (channel)
  {
    case RasColorChan::Color0:
    case RasColorChan::Color1:
      RasterColor = ApplySwapTable(ChannelColors[u32(channel)], swap_table);
      break;
    case RasColorChan::AlphaBump:
      RasterColor.fill(BumpAlpha);
      break;
    case RasColorChan::NormalizedAlphaBump:
      // Repeats the top three bits at the bottom, so 0xF8 becomes 0xFF and the full range is
      // reached.
      RasterColor.fill(BumpAlpha | BumpAlpha >> 5);
      break;
    default:
      Common::ShowWarning(LogType::Video, "Invalid ras color channel: {}", channel);
      [[fallthrough]];
    case RasColorChan::Zero:
      RasterColor.fill(0);
  }
}

Tev::StageInputs Tev::GatherInputs(const TevCombiners& combiners) const
{
  // Only d has all eleven bits of a register.
  const auto gather = [](auto combiner, auto read)
  {
    // Inputs a, b and c keep eight bits, so a register of -1 reads as 255 and 256 as 0. For d the
    // shifts extend the sign of bit 10, giving -1024 to 1023.
    return Inputs{u8(read(u32(combiner.a.Value()))), u8(read(u32(combiner.b.Value()))),
                  u8(read(u32(combiner.c.Value()))),
                  s16(s16(read(u32(combiner.d.Value())) << 5) >> 5)};
  };
  const auto color = [&](u32 component) {
    return gather(combiners.color, [&](u32 input) { return *ColorInputTable[input][component]; });
  };
  return {color(RED), color(GREEN), color(BLUE),
          gather(combiners.alpha, [&](u32 input) { return *AlphaInputTable[input]; })};
}

template <typename Combiner>
void Tev::Combine(Combiner combiner, const StageInputs& inputs, u32 component)
{
  // Compare is stored as a bias, so the bias field also chooses the kind of operation.
  const s32 result = combiner.bias == TevBias::Compare
                         ? CombineByCompare(combiner, inputs, component)
                         : CombineByInterpolation(combiner, inputs[component], component);
  // A result of 300 becomes 255 with the clamp and stays 300 without it; 1500 stops at 1023.
  ColorRegs[u32(combiner.dest.Value())][component] =
      s16(combiner.clamp ? std::clamp(result, 0, 255) : std::clamp(result, -1024, 1023));
}

/// From wherever the last stage has put it.
RGBA Tev::GetOutputColor() const
{
  // Colour and alpha may have gone to different registers. The casts keep the low eight bits, so
  // an unclamped 256 comes out as 0 and -1 as 255.
  const TevCombiners& last = bpmem.combiners[bpmem.genMode.last_tev_stage];
  const StageColor& color = ColorRegs[u32(last.color.dest.Value())];
  const StageColor& alpha = ColorRegs[u32(last.alpha.dest.Value())];
  return {u8(color[RED]), u8(color[GREEN]), u8(color[BLUE]), u8(alpha[ALPHA])};
}

s32 Tev::ApplyDepthTexture(s32 depth) const
{
  const DepthTextureMode mode = bpmem.depth_texture;
  u32 result = bpmem.depth_texture_bias;
  switch (mode.format)
  {
    case DepthTexFormat::U8:
      result += RawTexel[ALPHA];
      break;
    case DepthTexFormat::U16:
      // Alpha is the high byte and red the low one: 0x12 and 0x34 make 0x1234.
      result += RawTexel[ALPHA] << 8 | RawTexel[RED];
      break;
    case DepthTexFormat::U24:
      result += RawTexel[RED] << 16 | RawTexel[GREEN] << 8 | RawTexel[BLUE];
      break;
    // An invalid format adds nothing to the bias.
    default:
      Common::ShowWarning(LogType::Video, "Invalid ztex format {}", mode.format);
  }
  // Any other operation replaces the pixel's depth instead of adding to it.
  if (mode.op == DepthTexOp::Add)
    result += u32(depth);
  // Drops the bits that a sum has beyond the range of depths.
  return s32(result & MAX_DEPTH);
}
}  // namespace SW
