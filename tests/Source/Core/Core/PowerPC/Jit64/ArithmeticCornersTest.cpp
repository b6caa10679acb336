/*
 * Runs short pieces of assembly on the interpreter and on the recompiler and demands the same
 * final description of the machine, so that no expected results have to be written down. A piece
 * is put behind the prologue, which loads its operands from memory and jumps to `case`, and a
 * `stop` is added at the end. The recompiler has to agree twice, once with the host's own
 * processor features and once with a default set. The divisor constants are checked apart from
 * this, against fixed numbers.
 */
#include <gtest/gtest.h>

#include "Common/CPUInfo.h"
#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Jit64/DivisorMagic.h"
#include "Core/PowerPC/Jit64/JitOptions.h"
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

namespace
{
// Gives every case these registers, whose values the recompiler cannot know:
//   r10 0, r11 1, r12 0x7FFFFFFF, r13 0x80000000
//   f10 1, f11 infinity, f12 a NaN of all ones, f13 a NaN with only its lowest bit,
//   f14 1 + 2^-12, f15 2^-80, f16 a third; each with 2 in ps1
constexpr std::string_view PROLOGUE = R"(
        li32 r9, values;  lwz r10, 0(r9);  lwz r11, 4(r9);  lwz r12, 8(r9);  lwz r13, 12(r9)
        lfd f9, 16(r9)
        .irp n, 10, 11, 12, 13, 14, 15, 16
          lfd f\n, 8 * \n - 56(r9);  ps_merge00 f\n, f\n, f9
        .endr
        isync;  li32 r9, case;  mtctr r9;  bctr
      values:
        .long 0, 1, 0x7FFFFFFF, 0x80000000
        .quad 0x4000000000000000, 0x3FF0000000000000, 0x7FF0000000000000, 0xFFFFFFFFFFFFFFFF
        .quad 0x7FF0000000000001, 0x3FF0010000000000, 0x3AF0000000000000, 0x3FD5555555555555
      case:
)";

// The name becomes part of the test's name, so it has to be unique and made of letters, digits and
// underscores.
struct Corner
{
  const char* name;
  const char* source;
};

// GoogleTest finds this function by the type of its argument, and PrintToStringParamName() uses it
// to name the tests. Without it the raw bytes of the struct would be printed, which make no valid
// name.
void PrintTo(const Corner& corner, std::ostream* out)
{
  *out << corner.name;
}

// AssembledGuest::Describe() shows neither the condition register nor the FPSCR, so a case has to
// bring them into a register. Hence the branches over `li r3, 1`, where a wrong condition leaves a
// 1 behind, and the `mffs` after `fres`. In the summary overflow case wrong branches add 1, 2, 4
// or 8 to r3, which tells them apart.
const Corner CORNERS[] = {
    {"CarryOfASumWithZeroSurvivesItsOverflowBit", R"(
        li r4, 0;  subfco r5, r4, r11;  adde r3, r11, r11;  addco r5, r4, r11;  adde r6, r11, r11)"},
    {"TheMostNegativeNumberNegatedIsNegative", "neg. r4, r13;  blt 1f;  li r3, 1;  1:"},
    {"ACountOfZerosIsPositiveAfterAnOverflow",
     "addo r5, r12, r11;  cntlzw. r4, r11;  bgt 1f;  li r3, 1;  1:"},
    {"KnownOperandsWhereTheHostTakesNoImmediate", R"(
        li r4, 0x70;  li r5, 0
        cntlzw r3, r4;  divwo r6, r5, r4;  rlwnm r7, r4, r4, 0, 31;  rlwimi r8, r4, 4, 0, 31)"},
    {"RecordOfARegisterThatStaysInMemory", "rlwimi. r13, r13, 0, 3, 9;  blt 1f;  li r3, 1;  1:"},
    {"MergedBranchesOnSummaryOverflow", R"(
        li r4, -1
        cmpwi r13, 0;  bns 1f;  ori r3, r3, 1
     1: cmpwi r4, 0;  bns 1f;  ori r3, r3, 2
     1: addo. r5, r13, r13;  bso 1f;  ori r3, r3, 4
     1: cmpwi r4, -1;  bso 1f;  ori r3, r3, 8
     1:)"},
    {"MergedBranchesLinkWhenNotTaken", R"(
        cmpwi r11, 0;  bltl .;  mflr r3;  li r4, 1;  cmpwi r4, 0;  bltlrl;  mflr r5)"},

    {"AMultiplierThatIsANaNStaysOne",
     "fmuls f1, f10, f12;  fmuls f2, f10, f13;  ps_mul f3, f10, f13"},
    {"DoublesKeepPs1", R"(
        .irp n, 1, 2, 3, 4, 5, 6, 7
          ps_merge00 f\n, f14, f14
        .endr
        fadd f1, f10, f16;  fneg f2, f10;  fmul f3, f12, f10;  fmadd f4, f10, f12, f10
        fctiwz f5, f10;  frsqrte f6, f16;  fabs f7, f11)"},
    {"InfinityMinusInfinityIsThePositiveNaN", R"(
        fneg f4, f11;  fsub f1, f11, f11;  fadds f2, f11, f4;  ps_sub f3, f11, f11)"},
    {"TheNaNOfAMultiplyAddComesFromAnOperandThatItReplaces", R"(
        fmr f1, f10;  fmadd f1, f1, f13, f12;  fnmadd f13, f10, f13, f10)"},
    {"AnEstimateTellsItsClass", "fres f1, f10;  mffs f2"},
    {"ASingleSumIsRoundedOnce", R"(
        ps_merge00 f14, f14, f14;  ps_neg f5, f15;  ps_merge00 f6, f5, f15;  ps_merge00 f7, f15, f5
        fmadds f1, f14, f14, f15;  fmsubs f2, f14, f14, f5
        ps_madd f3, f14, f14, f6;  ps_nmsub f4, f14, f14, f6;  ps_madds1 f8, f14, f14, f7)"},
    {"ANegatedSingleIsRoundedBeforeItIsNegated", R"(
        mtfsfi 7, 2;  fnmadds f1, f10, f10, f16;  ps_nmsub f2, f10, f10, f16;  mtfsfi 7, 0)"},
};

class ArithmeticCorners : public testing::TestWithParam<Corner>
{
};

TEST_P(ArithmeticCorners, EndAsInTheInterpreter)
{
  const std::string image = AssembleGuest(std::string(PROLOGUE) + GetParam().source + "\nstop");
  // A new guest is built for each run, so nothing that one core leaves behind can reach the other.
  const auto run = [&](const Core::MachineOptions& options)
  {
    AssembledGuest guest(image, options);
    guest.Run();
    return guest.Describe();
  };
  // Registers are compared bit by bit, so a NaN with another payload or a sum that is rounded
  // twice counts as a difference. The recompiler therefore runs with these three options on.
  const auto accurate = [](JitOptions& o) { o.fprf = o.accurate_nans = o.accurate_fmadds = true; };

  const std::string expected = run({});
  // The list holds copies made before the loop starts, so replacing the global cpu_info inside
  // does not change what the second round uses.
  for (const Common::CPUInfo& processor : {cpu_info, Common::CPUInfo()})
  {
    const Common::ScopedCPUInfo host(processor);
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::UseFMA, true);
    EXPECT_EQ(run({.recompiler = true, .adjust_recompiler = accurate}), expected)
        << processor.Describe();
  }
}

INSTANTIATE_TEST_SUITE_P(, ArithmeticCorners, testing::ValuesIn(CORNERS),
                         testing::PrintToStringParamName());

// The quotient is the dividend times the multiplier, shifted right by 32 and then by shift: 9 *
// 0xAAAAAAAB >> 32 is 6, and 6 >> 1 is 3. For 7 the multiplier is rounded down, so the dividend
// has to be raised by one first: 7 * 0x92492492 >> 34 would be 0, but 8 * 0x92492492 >> 34 is 1.
TEST(DivisorMagic, IsWhatCompilersUse)
{
  const struct
  {
    u32 divisor, multiplier;
    int shift;
    bool no_increment;
  } unsigned_cases[] = {{3, 0xAAAAAAAB, 1, true},
                        {7, 0x92492492, 2, false},
                        {1000, 0x10624DD3, 6, true},
                        {0xFFFFFFFF, 0x80000001, 31, true}};
  for (const auto& c : unsigned_cases)
  {
    const UnsignedDivisorMagic magic = ComputeUnsignedDivisorMagic(c.divisor);
    EXPECT_EQ(std::tuple(magic.multiplier, int(magic.shift), magic.no_increment),
              std::tuple(c.multiplier, c.shift, c.no_increment))
        << c.divisor;
  }

  // The multiplier counts as signed. For 7 it is negative, so the dividend must be added to the
  // upper half of the product: for 7 / 7 that half is -3, -3 + 7 = 4, and 4 >> 2 = 1.
  const struct
  {
    s32 divisor;
    u32 multiplier;
    int shift;
  } signed_cases[] = {{3, 0x55555556, 0},  {7, 0x92492493, 2},  {-3, 0x55555555, 1},
                      {-5, 0x99999999, 1}, {-7, 0x6DB6DB6D, 2}, {0x7FFFFFFF, 0x40000001, 29}};
  for (const auto& c : signed_cases)
  {
    const SignedDivisorMagic magic = ComputeSignedDivisorMagic(c.divisor);
    EXPECT_EQ(std::pair(u32(magic.multiplier), int(magic.shift)), std::pair(c.multiplier, c.shift))
        << c.divisor;
  }
}
}  // namespace
