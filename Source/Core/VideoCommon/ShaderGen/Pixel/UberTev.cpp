/*
 * Writes the source text of shader code that works out the texture environment at run time: each
 * stage's settings are decoded from register words in the shader, so one shader serves many
 * configurations. `WriteTevFunctions` puts out the helpers, and `WriteTevLoop` the code in `main`
 * that calls them once or more per stage. The pieces share names only through the emitted text,
 * such as `s`, `ss`, `tevcoord` and `lit_colors_0`, so their order matters. Within a stage, the
 * coordinate comes first, then the texel, the colour combiner and the alpha combiner. `s` and
 * `tevcoord` outlive a stage and carry its results to the next.
 */
#include "VideoCommon/ShaderGen/Pixel/UberTev.h"

#include "VideoCommon/Registers/PixelRegisters.h"
#include "VideoCommon/Registers/TevRegisters.h"
#include "VideoCommon/Registers/TextureRegisters.h"
#include "VideoCommon/ShaderGen/Pixel/TevStageWriter.h"
#include "VideoCommon/ShaderGen/Pixel/TextureSampling.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"
#include "VideoCommon/ShaderGen/Shared/Lighting.h"

namespace UberShader
{
namespace
{

// This text goes through `Append`, so its braces are single, unlike those in the text for `Write`.
// `Wrap` gets its mask by shifting: mode 1 keeps 0x7fff and mode 5 keeps 0x7ff. `tevCompare` joins
// channels by weight: with op 2, A = (5, 1, 9) counts as 5 + 256 = 261 and beats B = (200, 0, 0).
// That needs channels of 0 to 255, or one would spill into the next, so the callers mask them
// first.
constexpr std::string_view STATE = R"(
struct State {
  int4 Reg[4];
  int4 RawTexColor;
  int4 TexColor;
  int AlphaBump;
};

struct StageState {
  uint stage;
  uint order;
  uint cc;
  uint ac;
};

int Wrap(int coord, uint mode) {
  if (mode == 0u) // ITW_OFF
    return coord;
  if (mode < 6u) // ITW_256 to ITW_16
    return coord & (0xfffe >> mode);
  return 0; // ITW_0
}

// The comparisons of one number made of one, two or three channels. The low bit of op asks for
// equality.
bool tevCompare(uint op, int3 color_A, int3 color_B) {
  int3 weights = int3(1, op >= 2u ? 256 : 0, op >= 4u ? 65536 : 0);
  int A = idot(color_A, weights);
  int B = idot(color_B, weights);
  return (op & 1u) != 0u ? A == B : A > B;
}

)";

/// A tree of conditions over the coordinates from `first` up to but not including `end`.
std::string CoordinateTree(u32 first, u32 end)
{
  // A range of one ends the recursion. An empty range would never reach this and would recurse
  // without end, so the caller needs at least one texgen.
  if (end - first == 1)
    return fmt::format("fixpoint_uv{}", first);
  // Rounding up gives the left half the extra coordinate and leaves neither half empty. Three
  // coordinates split at 2: `(index < 2u ? (index < 1u ? fixpoint_uv0 : fixpoint_uv1) :
  // fixpoint_uv2)`.
  const u32 middle = (first + end + 1) / 2;
  return fmt::format("(index < {}u ? {} : {})", middle, CoordinateTree(first, middle),
                     CoordinateTree(middle, end));
}

/// Defines `getTexCoord(index)`. Indexing an array by a variable would take it out of registers.
void WriteCoordinateSelection(ShaderCode& out, APIType api, u32 texgens)
{
  // The index comes from a register field and may exceed the number of texgens, so it is brought
  // into range before the selection. With two texgens, index 5 becomes 0. The parameter list is
  // left open here for the loop below to fill.
  out.Write(R"(
// A coordinate that no texgen makes is the first.
uint selectTexCoordIndex(uint index) {{
  return index < {}u ? index : 0u;
}}

int2 selectTexCoord(uint index)",
            texgens);
  for (u32 i = 0; i < texgens; ++i)
    out.Write(", int2 fixpoint_uv{}", i);
  out.Append(") {\n");
  // Direct3D gets a switch and the others nested conditions; both give the same result. Coordinate
  // 0 has no case of its own, as the default returns it.
  if (api == APIType::D3D)
  {
    out.Append("  switch (index) {\n");
    for (u32 i = 1; i < texgens; ++i)
      out.Write("  case {}u:\n    return fixpoint_uv{};\n", i, i);
    out.Append("  default:\n    return fixpoint_uv0;\n  }\n");
  }
  else
  {
    out.Write("  return {};\n", CoordinateTree(0, texgens));
  }

  // A macro lets callers pass just an index while the coordinates are handed over as arguments. It
  // names the `fixpoint_uv` variables, so it can be used only where these are in scope, which is
  // inside `main` and not in the helper functions.
  out.Append("}\n\n#define getTexCoord(index) selectTexCoord(selectTexCoordIndex(index)");
  for (u32 i = 0; i < texgens; ++i)
    out.Write(", fixpoint_uv{}", i);
  out.Append(")\n");
}

void WriteSampleTextureWrapper(ShaderCode& out, HostShaderFlags host)
{
  out.Append("\nint4 sampleTextureWrapper(uint texmap, int2 uv, int layer) {\n");
  // With dynamic indexing the sampler is picked straight by `texmap`. Otherwise each call below
  // names its sampler with a constant.
  if (host.has_dynamic_sampler_indexing)
  {
    out.Append("  return sampleTexture(texmap, samp[texmap], uv, layer);\n}\n");
    return;
  }
  // The default label shares the body of case 0, so every path through the function returns a
  // value.
  out.Append("  switch (texmap) {\n  default:\n");
  for (u32 i = 0; i < NUM_TEXTURE_UNITS; ++i)
    out.Write("  case {0}u: return sampleTexture({0}u, samp[{0}u], uv, layer);\n", i);
  out.Append("  }\n}\n");
}

/// Defines `tevLerp` + `size` for the type "int" + `size`.
void WriteTevLerp(ShaderCode& out, std::string_view size)
{
  // Widening C lets 255 select B in full: A = 0, B = 255, C = 255 gives 255 * 256 = 65280, and
  // 65280 >> 8 = 255. With D = 10 and no bias the result is 265, which is left for the caller to
  // clamp. Rounding adds 128, or 127 when the term is subtracted. `Divide2` skips the rounding and
  // halves the sum at the end, so the same inputs give 265 >> 1 = 132.
  out.Write(R"(// TEV's Linear Interpolate, plus bias, add/subtract and scale
int{0} tevLerp{0}(int{0} A, int{0} B, int{0} C, int{0} D, uint bias, bool op, uint scale) {{
  C += C >> 7; // from 0..255 to 0..256
  if (bias == {1:s})
    D += 128;
  else if (bias == {2:s})
    D -= 128;

  int{0} mixed = (A << 8) + (B - A)*C;
  if (scale != {3:s}) {{
    mixed = (mixed << scale) + (op ? 127 : 128);
    D = D << scale;
  }}
  int{0} result = op ? D - (mixed >> 8) : D + (mixed >> 8);
  return scale == {3:s} ? result >> 1 : result;
}}

)",
            size, TevBias::AddHalf, TevBias::SubHalf, TevScale::Divide2);
}

void WriteSwizzle(ShaderCode& out)
{
  // A swap table is spread over two register words: table `s` has red and green in word 2s, and
  // blue and alpha in word 2s + 1. Each field is the index of the source channel, so one channel
  // may feed several outputs.
  constexpr std::string_view RED_GREEN = "bpmem_tevksel(s * 2u)";
  constexpr std::string_view BLUE_ALPHA = "bpmem_tevksel(s * 2u + 1u)";
  out.Write(R"(int4 Swizzle(uint s, int4 color) {{
  int4 ret;
  ret.r = color[{}];
  ret.g = color[{}];
  ret.b = color[{}];
  ret.a = color[{}];
  return ret;
}}

)",
            BitfieldExtractExpr(&TevKonstSelect::swap_rb, RED_GREEN),
            BitfieldExtractExpr(&TevKonstSelect::swap_ga, RED_GREEN),
            BitfieldExtractExpr(&TevKonstSelect::swap_rb, BLUE_ALPHA),
            BitfieldExtractExpr(&TevKonstSelect::swap_ga, BLUE_ALPHA));
}

void WriteSourceFunctions(ShaderCode& out)
{
  // `AlphaBump` is whatever the latest stage with a bump selection left in the state, which may be
  // an earlier stage than this one. It has only its top five bits set; the normalized form copies
  // the upper ones down to fill the gap, so 0xf8 becomes 0xff and 0x80 becomes 0x84. The swap
  // table applies to the two lighting channels but not to the bump values.
  out.Write(R"(int4 getRasColor(State s, StageState ss, float4 colors_0, float4 colors_1) {{
  uint ras = {};
  if (ras < 2u) // Lighting Channel 0 or 1
    return Swizzle({}, iround(((ras == 0u) ? colors_0 : colors_1) * 255.0));
  if (ras == {:s})
    return int4(s.AlphaBump);
  if (ras == {:s})
    return int4(s.AlphaBump | s.AlphaBump >> 5);
  return int4(0, 0, 0, 0);
}}

)",
            BitfieldExtractExpr(&TevStageOrder::ras_channel, "ss.order"),
            BitfieldExtractExpr(&TevAlphaCombiner::ras_swap, "ss.ac"), RasColorChan::AlphaBump,
            RasColorChan::NormalizedAlphaBump);

  // One word serves two stages, so stage 5 reads the odd fields of word 2. Colour and alpha have
  // selectors of their own and may come from different entries of `konstLookup`.
  out.Write(R"(int4 getKonstColor(State s, StageState ss) {{
  uint tevksel = bpmem_tevksel(ss.stage>>1);
  if ((ss.stage & 1u) == 0u)
    return int4(konstLookup[{}].rgb, konstLookup[{}].a);
  return int4(konstLookup[{}].rgb, konstLookup[{}].a);
}}

)",
            BitfieldExtractExpr(&TevKonstSelect::even_color, "tevksel"),
            BitfieldExtractExpr(&TevKonstSelect::even_alpha, "tevksel"),
            BitfieldExtractExpr(&TevKonstSelect::odd_color, "tevksel"),
            BitfieldExtractExpr(&TevKonstSelect::odd_alpha, "tevksel"));
}

void WriteInputFunctions(ShaderCode& out)
{
  // The position of an entry is the value of its `TevColorArg`, so the order must follow that
  // enum. Each entry returns, so no case runs into the next, and `colors_0` and `colors_1` in the
  // text are the parameters of the function written below.
  static constexpr Common::EnumMap<std::string_view, TevColorArg::Zero> COLORS{
      "return s.Reg[0].rgb;",
      "return s.Reg[0].aaa;",
      "return s.Reg[1].rgb;",
      "return s.Reg[1].aaa;",
      "return s.Reg[2].rgb;",
      "return s.Reg[2].aaa;",
      "return s.Reg[3].rgb;",
      "return s.Reg[3].aaa;",
      "return s.TexColor.rgb;",
      "return s.TexColor.aaa;",
      "return getRasColor(s, ss, colors_0, colors_1).rgb;",
      "return getRasColor(s, ss, colors_0, colors_1).aaa;",
      "return int3(255, 255, 255);",
      "return int3(128, 128, 128);",
      "return getKonstColor(s, ss).rgb;",
      "return int3(0, 0, 0);"};
  // Alpha inputs have a shorter list in an order of their own, so a colour argument's number can't
  // be used here.
  static constexpr Common::EnumMap<std::string_view, TevAlphaArg::Zero> ALPHAS{
      "return s.Reg[0].a;",
      "return s.Reg[1].a;",
      "return s.Reg[2].a;",
      "return s.Reg[3].a;",
      "return s.TexColor.a;",
      "return getRasColor(s, ss, colors_0, colors_1).a;",
      "return getKonstColor(s, ss).a;",
      "return 0;"};
  static constexpr Common::EnumMap<std::string_view, TevOutput::Color2> REGISTERS{
      "return s.Reg[0];", "return s.Reg[1];", "return s.Reg[2];", "return s.Reg[3];"};

  out.Append(
      "int3 selectColorInput(State s, StageState ss, float4 colors_0, float4 colors_1, uint index) "
      "{\n");
  WriteSwitch(out, "index", COLORS, 2);
  out.Append(
      "}\n\nint selectAlphaInput(State s, StageState ss, float4 colors_0, float4 colors_1, uint "
      "index) {\n");
  WriteSwitch(out, "index", ALPHAS, 2);
  out.Append("}\n\nint4 getTevReg(in State s, uint index) {\n");
  WriteSwitch(out, "index", REGISTERS, 2);
  out.Append("}\n\n");
}

/// Declares `lit_colors_0` and `lit_colors_1`.
void WriteRasterizedColors(ShaderCode& out, HostShaderFlags host)
{
  // The lit colours begin as copies, so the combiners can read the same two names whether or not
  // lighting is done per pixel.
  out.Append("  float4 lit_colors_0 = colors_0;\n  float4 lit_colors_1 = colors_1;\n");
  if (!host.per_pixel_lighting)
    return;
  // Interpolating between vertices doesn't keep a normal at length one, so it is normalized again
  // for each pixel.
  out.Append("  float3 lit_normal = normalize(Normal.xyz);\n  float3 lit_pos = WorldPos.xyz;\n");
  WriteUberLightingLoop(
      out, {"lit_pos", "lit_normal", "colors_0", "colors_1", "lit_colors_0", "lit_colors_1"});
}

/// Declares `indcoord`, and takes the bump alpha from it. The lookup has a coordinate of its own.
void WriteIndirectLookup(ShaderCode& out)
{
  // Each `cindscale` vector holds the shifts of two lookups, so lookup 3 uses `cindscale[1].zw`.
  // The `.abg` order puts the texel's alpha in x, blue in y and green in z, and the later steps
  // count on that.
  out.Write(R"(
        uint iref = bpmem_iref(bt);
        int2 lookup_uv = getTexCoord(bitfieldExtract(iref, 0, 3));
        lookup_uv = lookup_uv >> ((bt & 1u) == 0u ? cindscale[bt >> 1].xy : cindscale[bt >> 1].zw);
        int3 indcoord = sampleTextureWrapper(bitfieldExtract(iref, 8, 3), lookup_uv, layer).abg;

        int bump_bits = 0, bump_shift = 0, bias_value = 0;
        switch ({}) {{
)",
            BitfieldExtractExpr(&TevStageIndirect::format, "tevind"));
  // The shifts and the bias come from shared functions while this text is written; only the choice
  // among the formats is left to the shader.
  for (const IndTexFormat format :
       {IndTexFormat::ITF_8, IndTexFormat::ITF_5, IndTexFormat::ITF_4, IndTexFormat::ITF_3})
  {
    out.Write("        case {:s}: bump_bits = {}; bump_shift = {}; bias_value = {}; break;\n",
              format, BumpAlphaBits(format), BumpAlphaShift(format), IndirectBias(format));
  }
  // The bump alpha has to be taken first, while `indcoord` still holds the plain texel; the last
  // line shifts and biases it. A selector of 0 keeps the bump alpha of an earlier stage, and 1 to
  // 3 pick alpha, blue or green. A component whose bias bit is 0 gets no bias.
  out.Write(R"(        }}
        uint bs = {};
        if (bs != 0u)
          s.AlphaBump = (indcoord[bs - 1u] << bump_shift) & 0xf8;
        indcoord = (indcoord >> bump_bits) + bias_value * int3({}, {}, {});
)",
            BitfieldExtractExpr(&TevStageIndirect::bump_alpha, "tevind"),
            BitfieldExtractExpr(&TevStageIndirect::bias_s, "tevind"),
            BitfieldExtractExpr(&TevStageIndirect::bias_t, "tevind"),
            BitfieldExtractExpr(&TevStageIndirect::bias_u, "tevind"));
}

void WriteIndirectProduct(ShaderCode& out)
{
  // Matrix index 0 leaves the offset at zero, although the lookup may still have set the bump
  // alpha. Each matrix takes two rows, so index 3 uses rows 4 and 5, and the first row's w holds
  // the shift for both. A negative shift goes left: -2 multiplies by four. The mask of 31 keeps
  // the count below the width of an int, beyond which GLSL leaves the result undefined.
  out.Write(R"(
        uint matrix_index = {};
        if (matrix_index != 0u) {{
          uint mtxidx = 2u * (matrix_index - 1u);
          switch ({}) {{
          case {:s}:
            indtevtrans = int2(idot(cindmtx[mtxidx].xyz, indcoord),
                               idot(cindmtx[mtxidx + 1u].xyz, indcoord)) >> 3;
            break;
          case {:s}:
            indtevtrans = (fixedPoint_uv * indcoord.xx) >> 8;
            break;
          case {:s}:
            indtevtrans = (fixedPoint_uv * indcoord.yy) >> 8;
            break;
          }}
          int shift = cindmtx[mtxidx].w;
          if (shift >= 0)
            indtevtrans = indtevtrans >> shift;
          else
            indtevtrans = indtevtrans << ((-shift) & 31);
        }}
)",
            BitfieldExtractExpr(&TevStageIndirect::matrix_index, "tevind"),
            BitfieldExtractExpr(&TevStageIndirect::matrix_id, "tevind"), IndMtxId::Indirect,
            IndMtxId::S, IndMtxId::T);
}

void WriteTextureCoordinate(ShaderCode& out)
{
  // The two blocks opened here are closed by the last text of this function, so the two writers in
  // between must put out balanced braces. An indirect reference of 0 skips both of them, and the
  // offset stays zero.
  out.Write(R"(
    int2 fixedPoint_uv = getTexCoord({});
    uint tevind = bpmem_tevind(stage);
    if (tevind != 0u) {{
      uint bt = {};
      int2 indtevtrans = int2(0, 0);
      if (bpmem_iref(bt) != 0u) {{)",
            BitfieldExtractExpr(&TevStageOrder::texcoord, "ss.order"),
            BitfieldExtractExpr(&TevStageIndirect::indirect_stage, "tevind"));
  WriteIndirectLookup(out);
  WriteIndirectProduct(out);
  // `tevcoord` is declared outside the loop, so the addition builds on what the previous stage
  // left, even if that one sampled nothing. A stage whose indirect word is 0 replaces it with its
  // plain coordinate, without wrapping. The shift pair also restores the sign: 0x800000 becomes
  // -0x800000.
  out.Write(R"(      }}

      int2 wrapped_coord = int2(Wrap(fixedPoint_uv.x, {}), Wrap(fixedPoint_uv.y, {}));
      if ((tevind & {}u) != 0u) // add previous tevcoord
        tevcoord.xy += wrapped_coord + indtevtrans;
      else
        tevcoord.xy = wrapped_coord + indtevtrans;
      tevcoord.xy = (tevcoord.xy << 8) >> 8; // the hardware's coordinates have 24 bits
    }} else {{
      tevcoord.xy = fixedPoint_uv;
    }}
)",
            BitfieldExtractExpr(&TevStageIndirect::wrap_s, "tevind"),
            BitfieldExtractExpr(&TevStageIndirect::wrap_t, "tevind"),
            BitfieldMask(&TevStageIndirect::add_previous));
}

void WriteTexel(ShaderCode& out)
{
  // A stage without a texture sees 255 in every channel, but `RawTexColor` keeps the texel of the
  // latest stage that sampled one, since it is read after the loop. It is stored before the
  // swizzle.
  out.Write(R"(
    if ((ss.order & {}u) != 0u) {{ // texture enabled
      s.RawTexColor = sampleTextureWrapper({}, tevcoord.xy, layer);
      s.TexColor = Swizzle({}, s.RawTexColor);
    }} else {{
      s.TexColor = int4(255, 255, 255, 255);
    }}
)",
            BitfieldMask(&TevStageOrder::texture_enabled),
            BitfieldExtractExpr(&TevStageOrder::texmap, "ss.order"),
            BitfieldExtractExpr(&TevAlphaCombiner::tex_swap, "ss.ac"));
}

/// Declares the fields of a combiner's register as `name` + "_a" and so on.
template <typename Combiner>
void WriteCombinerFields(ShaderCode& out, std::string_view name, std::string_view word)
{
  // Both combiners name their fields alike, so one template serves them. The comparison number
  // reuses the scale and the operation bit, for example scale 2 with op 1 gives 5, and it has
  // meaning only where the bias is `Compare`.
  out.Write(R"(
    uint {0}_a = {1};
    uint {0}_b = {2};
    uint {0}_c = {3};
    uint {0}_d = {4};
    uint {0}_bias = {5};
    bool {0}_op = bool({6});
    bool {0}_clamp = bool({7});
    uint {0}_scale = {8};
    uint {0}_dest = {9};
    uint {0}_compare_op = {0}_scale << 1 | uint({0}_op);
)",
            name, BitfieldExtractExpr(&Combiner::a, word), BitfieldExtractExpr(&Combiner::b, word),
            BitfieldExtractExpr(&Combiner::c, word), BitfieldExtractExpr(&Combiner::d, word),
            BitfieldExtractExpr(&Combiner::bias, word), BitfieldExtractExpr(&Combiner::op, word),
            BitfieldExtractExpr(&Combiner::clamp, word),
            BitfieldExtractExpr(&Combiner::scale, word),
            BitfieldExtractExpr(&Combiner::dest, word));
}

void WriteColorCombiner(ShaderCode& out)
{
  // Only rgb is stored, so the register's alpha is still the old one when the alpha combiner reads
  // it.
  static constexpr Common::EnumMap<std::string_view, TevOutput::Color2> STORES{
      "s.Reg[0].rgb = color;", "s.Reg[1].rgb = color;", "s.Reg[2].rgb = color;",
      "s.Reg[3].rgb = color;"};

  WriteCombinerFields<TevColorCombiner>(out, "color", "ss.cc");
  // Registers hold -1024 to 1023, but A, B and C take part with their low 8 bits: -1 becomes 255
  // and 256 becomes 0. D keeps its sign and range. Comparisons 0 to 5 give one answer for all
  // three channels, while 6 and 7 decide for each channel by itself; where the answer is false,
  // the result is D alone. A comparison applies neither bias nor scale.
  out.Write(R"(
    int3 color_A = selectColorInput(s, ss, lit_colors_0, lit_colors_1, color_a) & int3(255, 255, 255);
    int3 color_B = selectColorInput(s, ss, lit_colors_0, lit_colors_1, color_b) & int3(255, 255, 255);
    int3 color_C = selectColorInput(s, ss, lit_colors_0, lit_colors_1, color_c) & int3(255, 255, 255);
    int3 color_D = selectColorInput(s, ss, lit_colors_0, lit_colors_1, color_d); // 10 bits and a sign

    int3 color;
    if (color_bias != {:s})
      color = tevLerp3(color_A, color_B, color_C, color_D, color_bias, color_op, color_scale);
    else if (color_compare_op == 6u)
      color = color_D + color_C * int3(greaterThan(color_A, color_B));
    else if (color_compare_op == 7u)
      color = color_D + color_C * int3(equal(color_A, color_B));
    else
      color = color_D + color_C * int(tevCompare(color_compare_op, color_A, color_B));
    color = color_clamp ? clamp(color, 0, 255) : clamp(color, -1024, 1023);
)",
            TevBias::Compare);
  WriteSwitch(out, "color_dest", STORES, 4);
}

void WriteAlphaCombiner(ShaderCode& out)
{
  static constexpr Common::EnumMap<std::string_view, TevOutput::Color2> STORES{
      "s.Reg[0].a = alpha;", "s.Reg[1].a = alpha;", "s.Reg[2].a = alpha;", "s.Reg[3].a = alpha;"};

  WriteCombinerFields<TevAlphaCombiner>(out, "alpha", "ss.ac");
  // This text uses `color_A` and `color_B`, so it must follow the colour combiner in the same
  // scope. Comparisons 0 to 5 look at those two instead of the alpha inputs, which then stay 0 and
  // are not fetched.
  out.Write(R"(
    int alpha_A = 0;
    int alpha_B = 0;
    if (alpha_bias != {0:s} || alpha_compare_op > 5u) {{
      alpha_A = selectAlphaInput(s, ss, lit_colors_0, lit_colors_1, alpha_a) & 255;
      alpha_B = selectAlphaInput(s, ss, lit_colors_0, lit_colors_1, alpha_b) & 255;
    }}
    int alpha_C = selectAlphaInput(s, ss, lit_colors_0, lit_colors_1, alpha_c) & 255;
    int alpha_D = selectAlphaInput(s, ss, lit_colors_0, lit_colors_1, alpha_d);

    int alpha;
    if (alpha_bias != {0:s})
      alpha = tevLerp(alpha_A, alpha_B, alpha_C, alpha_D, alpha_bias, alpha_op, alpha_scale);
    else if (alpha_compare_op == 6u)
      alpha = alpha_D + alpha_C * int(alpha_A > alpha_B);
    else if (alpha_compare_op == 7u)
      alpha = alpha_D + alpha_C * int(alpha_A == alpha_B);
    else // the stage's colours are compared
      alpha = alpha_D + alpha_C * int(tevCompare(alpha_compare_op, color_A, color_B));
    alpha = alpha_clamp ? clamp(alpha, 0, 255) : clamp(alpha, -1024, 1023);
)",
            TevBias::Compare);
  WriteSwitch(out, "alpha_dest", STORES, 4);
}
}  // namespace

void WriteTevFunctions(ShaderCode& out, APIType api, HostShaderFlags host, u32 texgens)
{
  // Without texgens there is no coordinate to choose from, and `getTexCoord` stays undefined.
  // `WriteTevLoop` leaves out its uses under the same condition, so both functions must get the
  // same count.
  if (texgens != 0)
    WriteCoordinateSelection(out, api, texgens);
  WriteSampleTextureWrapper(out, host);
  // The structs have to come before the functions that take them as parameters.
  out.Append(STATE);
  WriteTevLerp(out, "");
  WriteTevLerp(out, "3");
  WriteSwizzle(out);
  WriteSourceFunctions(out);
  WriteInputFunctions(out);
}

void WriteTevLoop(ShaderCode& out, HostShaderFlags host, u32 texgens)
{
  // The lighting is the same for every stage, so it is worked out once before the loop.
  WriteRasterizedColors(out, host);
  WriteFixedPointCoordinates(out, "", texgens);
  // The bound is the last stage's number, not a count, so a value of 0 still runs one stage. The
  // four registers start from the `color` constants, and the rest of the state from 0 because a
  // stage may read it before any has set it. Each order word holds two stages; the odd one sits 12
  // bits higher and is shifted down, so the same field positions fit both.
  out.Write(R"(
  int3 tevcoord = int3(0, 0, 0);
  State s;
  s.TexColor = int4(0, 0, 0, 0);
  s.RawTexColor = int4(0, 0, 0, 0);
  s.AlphaBump = 0;
  s.Reg[0] = color[0];
  s.Reg[1] = color[1];
  s.Reg[2] = color[2];
  s.Reg[3] = color[3];

  // Main tev loop
  uint last_stage = {};
  for (uint stage = 0u; stage <= last_stage; stage++) {{
    StageState ss;
    ss.stage = stage;
    ss.cc = bpmem_combiners(stage).x;
    ss.ac = bpmem_combiners(stage).y;
    ss.order = bpmem_tevorder(stage>>1);
    if ((stage & 1u) == 1u)
      ss.order = ss.order >> 12;
)",
            BitfieldExtractExpr(&GenMode::last_tev_stage, "bpmem_genmode"));

  // Without a texgen every texel is 0.
  if (texgens != 0)
  {
    WriteTextureCoordinate(out);
    WriteTexel(out);
  }
  // Colour must come before alpha: its inputs can include a register's alpha, which the alpha
  // combiner may overwrite in this very stage.
  WriteColorCombiner(out);
  WriteAlphaCombiner(out);

  // The result is taken from wherever the last stage wrote, and its colour and alpha may have gone
  // to different registers. An unclamped value wraps to 8 bits here: 256 becomes 0 and -1 becomes
  // 255.
  out.Write(R"(  }} // Main TEV loop

  int4 prev;
  prev.rgb = getTevReg(s, {}).rgb;
  prev.a = getTevReg(s, {}).a;
  prev &= 255;
)",
            BitfieldExtractExpr(&TevColorCombiner::dest, "bpmem_combiners(last_stage).x"),
            BitfieldExtractExpr(&TevAlphaCombiner::dest, "bpmem_combiners(last_stage).y"));
}
}  // namespace UberShader
