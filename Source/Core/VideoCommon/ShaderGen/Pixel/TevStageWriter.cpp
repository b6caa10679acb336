/*
 * Turns a UID into shader text that runs the combiner stages one after another, with the choices
 * made here and not in the shader. WriteTevStages declares the variables, then the fixed-point
 * coordinates, then the indirect texels that the stages share, and calls WriteStage for each
 * stage. A stage finds its texture coordinate, fetches its sources, copies its inputs and then
 * runs the colour and the alpha combiner, each step reading what the steps before it stored. The
 * shader's variables carry the state between stages, so one that a stage doesn't write keeps the
 * value of an earlier stage.
 */
#include "VideoCommon/ShaderGen/Pixel/TevStageWriter.h"

#include <algorithm>

#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/ShaderGen/Pixel/TextureSampling.h"
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"

namespace
{
using DriverBugTable::Bug;
using Uid = pixel_shader_uid_data;

/// Registers hold 11 bits with a sign; everything else is 0 to 255.
constexpr std::string_view VARIABLES = R"(
  int4 c0 = color[1], c1 = color[2], c2 = color[3], prev = color[0];
  int4 rastemp = int4(0), rawtextemp = int4(0), textemp = int4(0), konsttemp = int4(0);
  int3 comp16 = int3(1, 256, 0), comp24 = int3(1, 256, 256*256);
  int alphabump = 0;
  int3 tevcoord = int3(0, 0, 0);
  int2 wrappedcoord = int2(0, 0), tempcoord = int2(0, 0);
  int4 tevin_a = int4(0), tevin_b = int4(0), tevin_c = int4(0), tevin_d = int4(0);

)";

// Indexed by the register's field, so the order must be that of the enumerators. Each entry has
// three components, because the alpha input follows it inside an `int4`.
constexpr Common::EnumMap<std::string_view, TevColorArg::Zero> COLOR_INPUTS{"prev.rgb",
                                                                            "prev.aaa",
                                                                            "c0.rgb",
                                                                            "c0.aaa",
                                                                            "c1.rgb",
                                                                            "c1.aaa",
                                                                            "c2.rgb",
                                                                            "c2.aaa",
                                                                            "textemp.rgb",
                                                                            "textemp.aaa",
                                                                            "rastemp.rgb",
                                                                            "rastemp.aaa",
                                                                            "int3(255,255,255)",
                                                                            "int3(128,128,128)",
                                                                            "konsttemp.rgb",
                                                                            "int3(0,0,0)"};

// Scalars, which become the fourth component beside an entry of the table above.
constexpr Common::EnumMap<std::string_view, TevAlphaArg::Zero> ALPHA_INPUTS{
    "prev.a", "c0.a", "c1.a", "c2.a", "textemp.a", "rastemp.a", "konsttemp.a", "0"};

// A combiner's destination. The input tables name the same variables, which is how one stage's
// result reaches the next.
constexpr Common::EnumMap<std::string_view, TevOutput::Color2> REGISTERS{"prev", "c0", "c1", "c2"};

/// The hardware has no channels 2 to 4; a shader that asks for one doesn't compile.
constexpr Common::EnumMap<std::string_view, RasColorChan::Zero> RASTERIZED_COLORS{
    "iround(col0 * 255.0)",
    "iround(col1 * 255.0)",
    "ERROR13",
    "ERROR14",
    "ERROR15",
    "(int4(1, 1, 1, 1) * alphabump)",
    "(int4(1, 1, 1, 1) * (alphabump | (alphabump >> 5)))",
    "int4(0, 0, 0, 0)"};

// The position of a letter is the selector's value, for swizzles and for konst channels alike.
constexpr std::string_view CHANNELS = "rgba";

/// Two bits for each channel.
std::string Swizzle(u32 selectors)
{
  // The lowest two bits choose the first component. 0x1B holds 3, 2, 1 and 0 from the bottom up
  // and gives "abgr"; 0xE4 gives "rgba".
  return {CHANNELS[selectors & 3], CHANNELS[selectors >> 2 & 3], CHANNELS[selectors >> 4 & 3],
          CHANNELS[selectors >> 6 & 3]};
}

/// A fraction, or one channel of a konst colour.
std::string KonstScalar(u32 selection)
{
  if (selection < KONST_FRACTIONS.size())
    return std::to_string(KONST_FRACTIONS[selection]);
  // What lies between the fractions and 16 has no scalar meaning. KonstColor takes 12 to 15 for
  // itself before it comes here.
  if (selection < 16)
    return "0";
  // From 16 on, the low two bits choose the constant and the rest the channel: 22 gives k[2].g,
  // since 22 / 4 - 4 is 1. The selection must not exceed 31, or the index leaves CHANNELS.
  return fmt::format("k[{}].{}", selection % 4, CHANNELS[selection / 4 - 4]);
}

std::string KonstColor(u32 selection)
{
  // These four are whole colours, so 13 gives k[1].rgb. Any other selection is one scalar, which
  // `int3` repeats in all three channels.
  if (selection >= 12 && selection < 16)
    return fmt::format("k[{}].rgb", selection % 4);
  return fmt::format("int3({})", KonstScalar(selection));
}

/// A coordinate that no texgen makes is the first.
u32 ExistingCoordinate(const Uid& uid, u32 coordinate)
{
  // With no texgens at all this still answers 0, which is why WriteTevStages declares
  // `fixpoint_uv0` in that case too.
  return coordinate < uid.texgen_count ? coordinate : 0;
}

void WriteIndirectLookups(ShaderCode& out, const Uid& uid)
{
  // Stages refer to these texels by the name `iindtex<i>`, so a lookup that a stage uses must have
  // its bit set in `indirect_stages_used`, or the name is undeclared.
  for (u32 i = 0; i < std::min<u32>(uid.indirect_stage_count, MAX_INDIRECT_STAGES); ++i)
  {
    if (!(uid.indirect_stages_used >> i & 1))
      continue;
    // One vector holds the scales of two lookups: lookup 3 reads cindscale[1].zw.
    out.Write("\ttempcoord = fixpoint_uv{} >> cindscale[{}].{};\n",
              ExistingCoordinate(uid, uid.IndirectTexCoord(i)), i / 2, i % 2 ? "zw" : "xy");
    out.Write("\tint3 iindtex{0} = sampleTextureWrapper({1}u, tempcoord, layer).abg;\n", i,
              uid.IndirectTexMap(i));
  }
}

void WriteIndirectScale(ShaderCode& out, u32 n, u32 row)
{
  // The shift count lies in the matrix's w: a positive one shifts right, a negative one left by
  // its magnitude, so -2 doubles twice. It takes a branch, as shading languages don't define
  // shifts by negative counts. Where the driver gets the negation wrong inside an expression, the
  // negated count gets a variable of its own.
  const bool negate_apart = DriverBugTable::HasBug(Bug::BrokenBitwiseNegation);
  if (negate_apart)
    out.Write("\tint indtexmtx_w_inverse_{} = -cindmtx[{}].w;\n", n, row);
  out.Write("\tif (cindmtx[{}].w >= 0) indtevtrans{} >>= cindmtx[{}].w;\n", row, n, row);
  if (negate_apart)
    out.Write("\telse indtevtrans{} <<= indtexmtx_w_inverse_{};\n", n, n);
  else
    out.Write("\telse indtevtrans{} <<= (-cindmtx[{}].w);\n", n, row);
}

/// Declares `indtevtrans<n>` as the product of the indirect texel and the stage's matrix.
void WriteIndirectProduct(ShaderCode& out, const Uid& uid, u32 n)
{
  const Uid::Stage& stage = uid.stages[n];
  const TevStageIndirect indirect = stage.Indirect();
  // Each matrix fills two rows: index 1 starts at row 0, index 2 at row 2. Index 0 means no matrix
  // and would wrap around here, so WriteIndirectOffset must keep it out.
  const u32 row = 2 * (indirect.matrix_index - 1);

  out.Write("\tint3 iindtevcrd{} = iindtex{} >> {};\n", n, indirect.indirect_stage,
            BumpAlphaBits(indirect.format));
  // The bias goes only to the components whose flags ask for it: -128 centres full bytes around
  // zero, while the shorter formats get 1.
  if (indirect.bias != 0)
  {
    const int bias = IndirectBias(indirect.format);
    out.Write("\tiindtevcrd{} += int3({}, {}, {});\n", n, indirect.bias_s ? bias : 0,
              indirect.bias_t ? bias : 0, indirect.bias_u ? bias : 0);
  }

  switch (indirect.matrix_id)
  {
    case IndMtxId::Indirect:
      // One dot product for each row of the matrix gives the s and the t offset.
      out.Write(
          "\tint2 indtevtrans{0} = int2(idot(cindmtx[{1}].xyz, iindtevcrd{0}), "
          "idot(cindmtx[{2}].xyz, iindtevcrd{0})) >> 3;\n",
          n, row, row + 1);
      break;
    case IndMtxId::S:
    case IndMtxId::T:
      // These kinds scale the stage's own coordinate by one component of the texel, so they need a
      // texgen. Without one the UID is reported, and coordinate 0 keeps the shader compilable.
      if (stage.texcoord >= uid.texgen_count)
        AlertInvalidUid("has_tex_coord", "WriteStage");
      out.Write("\tint2 indtevtrans{0} = int2(fixpoint_uv{1} * iindtevcrd{0}.{2}) >> 8;\n", n,
                ExistingCoordinate(uid, stage.texcoord),
                indirect.matrix_id == IndMtxId::S ? "xx" : "yy");
      break;
    default:
      // The offset is declared even here, because the caller's text adds it unconditionally. Zero
      // needs no scaling, hence the early return.
      out.Write("\tint2 indtevtrans{} = int2(0, 0);\n", n);
      AlertInvalidUid("false", "WriteStage");
      return;
  }
  WriteIndirectScale(out, n, row);
}

void WriteIndirectOffset(ShaderCode& out, const Uid& uid, u32 n)
{
  const TevStageIndirect indirect = uid.stages[n].Indirect();
  const bool has_lookup = indirect.indirect_stage < uid.indirect_stage_count;

  if (has_lookup && indirect.bump_alpha != IndTexBumpAlpha::Off)
  {
    // With three bits of bump alpha the shift is 5: a texel of 22 becomes 704, and the mask keeps
    // 192, which comes from its low three bits. The mask leaves the top five bits of a byte. When
    // nothing is written, `alphabump` stays as an earlier stage left it.
    out.Write("\talphabump = (iindtex{}.{} << {}) & 248;\n", indirect.indirect_stage,
              "xyz"[u32(indirect.bump_alpha.Value()) - 1], BumpAlphaShift(indirect.format));
  }
  if (has_lookup && indirect.matrix_index != 0)
  {
    WriteIndirectProduct(out, uid, n);
    return;
  }
  out.Write("\tint2 indtevtrans{} = int2(0, 0);\n", n);
  if (has_lookup && indirect.matrix_id != IndMtxId::Indirect)
    AlertInvalidUid("tevind.matrix_id == IndMtxId::Indirect", "WriteStage");
}

void WriteWrappedCoordinate(ShaderCode& out, u32 coordinate, char axis, IndTexWrap wrap)
{
  if (wrap == IndTexWrap::Off)
  {
    out.Write("\twrappedcoord.{0} = fixpoint_uv{1}.{0};\n", axis, coordinate);
  }
  else if (wrap < IndTexWrap::Wrap0)
  {
    // The coordinate is in 1/128 of a texel, so the mask spans the wrap size times 128. A wrap
    // value of 3 means 64 texels and a mask of 8191.
    out.Write("\twrappedcoord.{0} = fixpoint_uv{1}.{0} & (({2}<<7) - 1);\n", axis, coordinate,
              512 >> u32(wrap));
  }
  else
  {
    // The regular coordinate drops out, and only the indirect offset counts on this axis.
    out.Write("\twrappedcoord.{} = 0;\n", axis);
  }
}

void WriteTextureCoordinate(ShaderCode& out, const Uid& uid, u32 n)
{
  const TevStageIndirect indirect = uid.stages[n].Indirect();
  const u32 coordinate = ExistingCoordinate(uid, uid.stages[n].texcoord);

  WriteIndirectOffset(out, uid, n);
  WriteWrappedCoordinate(out, coordinate, 'x', indirect.wrap_s);
  WriteWrappedCoordinate(out, coordinate, 'y', indirect.wrap_t);
  // Adding builds on the `tevcoord` of the stage before. That is why a stage writes its coordinate
  // even if it samples no texture: a later stage may continue from it.
  out.Write("\ttevcoord.xy {} wrappedcoord + indtevtrans{};\n", indirect.add_previous ? "+=" : "=",
            n);
  // The hardware's coordinates have 24 bits.
  out.Append("\ttevcoord.xy = (tevcoord.xy << 8) >> 8;\n");
}

/// The rasterised colour, the texel and the constant, as far as the stage reads them.
void WriteSources(ShaderCode& out, const Uid& uid, const Uid::Stage& stage)
{
  if (stage.ReadsRasterizedColor())
  {
    // Two of the channels read `alphabump`, so the indirect offset of this stage must have been
    // written first.
    out.Write("\trastemp = {}.{};\n", RASTERIZED_COLORS[stage.ras_channel],
              Swizzle(stage.ras_swizzle));
  }

  // This test comes first: without texgens the texel is zero, whether or not the stage enables a
  // texture. A disabled texture otherwise reads as 255.
  if (uid.texgen_count == 0)
  {
    out.Append("\ttextemp = int4(0, 0, 0, 0);\n");
  }
  else if (!stage.texture_enabled)
  {
    out.Append("\ttextemp = int4(255, 255, 255, 255);\n");
  }
  else
  {
    // The texel is kept unswizzled as well, since the code after the stages wants it as it was
    // sampled.
    out.Write("\trawtextemp = sampleTextureWrapper({}u, tevcoord.xy, layer);\n", u32(stage.texmap));
    out.Write("\ttextemp = rawtextemp.{};\n", Swizzle(stage.tex_swizzle));
  }

  if (stage.ReadsKonst())
  {
    out.Write("\tkonsttemp = int4({}, {});\n", KonstColor(stage.konst_color_sel),
              KonstScalar(stage.konst_alpha_sel));
  }
}

/// Only d sees all the bits of a register.
void WriteInputs(ShaderCode& out, TevColorCombiner color, TevAlphaCombiner alpha)
{
  // Both forms give the same values. The first avoids `&` between vectors of four, which some
  // drivers get wrong.
  const bool mask_apart = DriverBugTable::HasBug(Bug::BrokenVectorBitwiseAnd);
  const auto write_byte = [&](char input, TevColorArg rgb, TevAlphaArg a)
  {
    if (mask_apart)
    {
      out.Write("\ttevin_{} = int4({} & 255, {} & 255);\n", input, COLOR_INPUTS[rgb],
                ALPHA_INPUTS[a]);
    }
    else
    {
      out.Write("\ttevin_{} = int4({}, {})&int4(255, 255, 255, 255);\n", input, COLOR_INPUTS[rgb],
                ALPHA_INPUTS[a]);
    }
  };
  // The mask makes a, b and c wrap around: a register of -1 is read as 255, and one of 256 as 0.
  write_byte('a', color.a, alpha.a);
  write_byte('b', color.b, alpha.b);
  write_byte('c', color.c, alpha.c);
  out.Write("\ttevin_d = int4({}, {});\n", COLOR_INPUTS[color.d], ALPHA_INPUTS[alpha.d]);
}

/// (d + bias +- lerp(a, b, c)) * scale. The hardware stretches c to 0..256, and scales the
/// interpolation before it rounds it, which keeps its low bits.
void WriteTevRegular(ShaderCode& out, std::string_view channels, TevBias bias, TevOp op,
                     TevScale scale)
{
  // Indexed by the bias, which must not be Compare here, as there is no fourth entry.
  // WriteCombiner sends that value to WriteTevCompare.
  constexpr std::string_view BIASES[] = {"", " + 128", " - 128"};
  constexpr std::string_view SHIFTS[] = {"", " << 1", " << 2", ""};
  const bool halve = scale == TevScale::Divide2;
  const std::string_view shift = SHIFTS[u32(scale)];
  // Halving has no rounding term, because its shift comes last and covers the whole sum, d
  // included.
  const std::string_view rounding = halve ? "" : op == TevOp::Add ? " + 128" : " + 127";

  out.Write("(((tevin_d.{}{}){}) {} ", channels, BIASES[u32(bias)], shift,
            op == TevOp::Add ? '+' : '-');
  // The stretch makes c = 255 yield exactly b: with a = 0 and b = 255 the product is 255 * 256,
  // and adding 128 and shifting gives 255. Without it the result would be 254.
  out.Write(
      "(((((tevin_a.{0}<<8) + (tevin_b.{0}-tevin_a.{0})*(tevin_c.{0}+(tevin_c.{0}>>7))){1}){2})"
      ">>8)){3}",
      channels, shift, rounding, halve ? " >> 1" : "");
}

/// d + (a > b ? c : 0), or with ==. But for the last kind, an alpha combiner compares colours too.
void WriteTevCompare(ShaderCode& out, std::string_view channels, TevComparison comparison,
                     bool equal)
{
  out.Write("tevin_d.{0} + tevin_c.{0} * ", channels);
  const std::string_view relation = equal ? "==" : ">";
  switch (comparison)
  {
    case TevComparison::R8:
      out.Write("int(tevin_a.r {} tevin_b.r)", relation);
      break;
    case TevComparison::GR16:
    case TevComparison::BGR24:
      // The dot product packs channels into one number with red lowest: under `comp16`, red 5 and
      // green 1 make 261. This works because a and b are already masked to bytes.
      out.Write("int(idot(tevin_a.rgb, {0}) {1} idot(tevin_b.rgb, {0}))",
                comparison == TevComparison::GR16 ? "comp16" : "comp24", relation);
      break;
    case TevComparison::RGB8_A8:
      out.Write("int4({}(tevin_a, tevin_b)).{}", equal ? "equal" : "greaterThan", channels);
      break;
  }
}

template <typename Combiner>
void WriteCombiner(ShaderCode& out, Combiner combiner, std::string_view channels)
{
  out.Write("\t{}.{} = clamp(", REGISTERS[combiner.dest], channels);
  // This bias marks a comparison, which has a kind and a relation in place of an operation and a
  // scale.
  if (combiner.bias == TevBias::Compare)
    WriteTevCompare(out, channels, combiner.comparison, combiner.compare_equal);
  else
    WriteTevRegular(out, channels, combiner.bias, combiner.op, combiner.scale);
  // Without the clamp a result keeps the signed 11 bits of a register, so negative values and
  // those above 255 live on for a later stage's d.
  out.Append(combiner.clamp ? ", 0, 255);\n" : ", -1024, 1023);\n");
}

void WriteStage(ShaderCode& out, const Uid& uid, u32 n)
{
  const Uid::Stage& stage = uid.stages[n];
  out.Write("\n\t// TEV stage {}\n", n);
  WriteTextureCoordinate(out, uid, n);
  WriteSources(out, uid, stage);
  // All inputs are copied before either combiner writes. Otherwise a colour result stored in
  // `prev` could change what the alpha combiner compares.
  WriteInputs(out, stage.Color(), stage.Alpha());
  WriteCombiner(out, stage.Color(), "rgb");
  WriteCombiner(out, stage.Alpha(), "a");
}
}  // namespace

void WriteTevStages(ShaderCode& out, const Uid& uid)
{
  out.Append(VARIABLES);
  if (uid.texgen_count == 0)
    out.Append("\tint2 fixpoint_uv0 = int2(0, 0);\n\n");
  WriteFixedPointCoordinates(out, "frag_input.", uid.texgen_count);
  // Comes after the coordinates, which the lookups read, and before the first stage that uses a
  // lookup.
  WriteIndirectLookups(out, uid);

  // The field is the index of the last stage and not a count, so at least one stage is written.
  for (u32 n = 0; n <= uid.last_tev_stage; ++n)
    WriteStage(out, uid, n);

  // The result is what the last stage computed, wherever it stored it.
  const Uid::Stage& last = uid.stages[uid.last_tev_stage];
  // Colour and alpha may come from different registers.
  out.Write("\n\tprev = int4({}.rgb, {}.a);\n", REGISTERS[last.Color().dest],
            REGISTERS[last.Alpha().dest]);
}
