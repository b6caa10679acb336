/*
 * Runs one floating-point instruction at a time in the interpreter and compares registers, FPSCR
 * and memory with an answer found in another way. For pairs that is the scalar instruction run on
 * each half; elsewhere it is a table, the host's own conversion or a reference in long double.
 * FloatingPoint works on the global system and the host's float mode, so it has to clean up after
 * itself, while QuantizedTransfers has a TestMachine of its own. The random operands come from
 * fixed seeds, so a failing case can be repeated.
 */
#include "Core/PowerPC/Interpreter/FloatingPoint.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include <gtest/gtest.h>

#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/PowerPC.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;

// The scalar instructions are held against qemu-ppc by the sweep of guest programs. Here stands
// what that processor does not have or does differently.

constexpr double INF = std::numeric_limits<double>::infinity();
// Bit 29 is the lowest fraction bit that a single keeps of a double, so the payloads of both NaNs
// survive rounding to single.
const double QUIET_NAN = std::bit_cast<double>(0x7FF8000020000000);
const double SIGNALLING_NAN = std::bit_cast<double>(0xFFF4000040000000);

/// An instruction of the registers 2, 3 and 4 for A, B and C with the result in 1.
constexpr u32 Encode(u32 opcode, u32 extended)
{
  return opcode << 26 | 1 << 21 | 2 << 16 | 3 << 11 | 4 << 6 | extended << 1;
}

constexpr u32 WithoutC(u32 opcode, u32 extended)
{
  // A ten-bit extended opcode reaches into the place of C, so only those bits of C go that the
  // opcode does not use. For 72 the shifted opcode is 0x90: its bit 0x80 lies within C and stays,
  // while the 0x100 of register 4 is cleared.
  return Encode(opcode, extended) & ~(31u << 6 & ~(extended << 1));
}

class FloatingPoint : public testing::Test
{
protected:
  void SetUp() override
  {
    Core::SetCPUThreadFlag();
    system.GetPowerPC().Shutdown();
  }
  void TearDown() override
  {
    // Puts the host's float mode back, so that a rounding mode set by a test does not reach the
    // arithmetic of later ones.
    Common::SetHostFloatMode(0, false);
    system.GetPowerPC().Shutdown();
    Core::ClearCPUThreadFlag();
  }

  // A write to the FPSCR field alone does not tell anyone of a new rounding mode, so
  // RoundingModeUpdated has to follow it.
  void SetFpscr(u32 value)
  {
    state.fpscr = value;
    RoundingModeUpdated(state);
  }
  void Execute(u32 word) { interpreter.ExecuteInstruction(word); }

  Core::System& system = Core::System::GetInstance();
  Interpreter& interpreter = system.GetInterpreter();
  PowerPCState& state = system.GetPowerPC().GetState();
};

TEST_F(FloatingPoint, DoesWithPairsWhatItDoesWithSingles)
{
  constexpr int OWN = -1;
  struct
  {
    const char* text;
    u32 paired, scalar;
    int c_half = OWN;  // of which half both multipliers are
  } const cases[] = {
      {"ps_add", Encode(4, 21), Encode(59, 21)},
      {"ps_sub", Encode(4, 20), Encode(59, 20)},
      {"ps_div", Encode(4, 18), Encode(59, 18)},
      {"ps_mul", Encode(4, 25), Encode(59, 25)},
      {"ps_muls0", Encode(4, 12), Encode(59, 25), 0},
      {"ps_muls1", Encode(4, 13), Encode(59, 25), 1},
      {"ps_madd", Encode(4, 29), Encode(59, 29)},
      {"ps_madds0", Encode(4, 14), Encode(59, 29), 0},
      {"ps_madds1", Encode(4, 15), Encode(59, 29), 1},
      {"ps_msub", Encode(4, 28), Encode(59, 28)},
      {"ps_nmadd", Encode(4, 31), Encode(59, 31)},
      {"ps_nmsub", Encode(4, 30), Encode(59, 30)},
      {"ps_res", Encode(4, 24), Encode(59, 24)},
      {"ps_rsqrte", Encode(4, 26), Encode(63, 26)},
      {"ps_sel", Encode(4, 23), Encode(63, 23)},
      {"ps_mr", WithoutC(4, 72), WithoutC(63, 72)},
      {"ps_neg", WithoutC(4, 40), WithoutC(63, 40)},
      {"ps_abs", WithoutC(4, 264), WithoutC(63, 264)},
      {"ps_nabs", WithoutC(4, 136), WithoutC(63, 136)},
  };
  const double values[] = {
      0.0,   -0.0,         1.0,          -1.5,           INF,       -INF,      0x1p-149,
      3.0,   0x1p-126,     0x1.fffffep0, 0x1.fffffep127, QUIET_NAN, 0x1.8p-60, 1e-30,
      -7e20, 0x1.000002p0, -0x1.8p-127,  SIGNALLING_NAN};
  std::mt19937 random(1);
  const auto pick = [&] { return std::bit_cast<u64>(values[random() % std::size(values)]); };

  // The 19 cases take turns, which gives each of them over 5000 rounds. The loop ends with the
  // first round that fails, so one mistake does not print thousands of messages.
  for (u32 i = 0; i < 100000 && !HasFailure(); ++i)
  {
    const auto& c = cases[i % std::size(cases)];
    const u32 rounding = random() & 3;
    PairedSingle in[3];
    for (PairedSingle& operand : in)
      operand = {pick(), pick()};

    // Enabled exceptions keep a scalar's target as it was, but never a pair's.
    SetFpscr(FPSCR_VE | FPSCR_ZE | rounding);
    std::copy_n(in, 3, &state.ps[2]);
    Execute(c.paired);
    const PairedSingle result = state.ps[1];
    const u32 fpscr = state.fpscr;

    u32 exceptions = 0, first_class = 0;
    for (int half = 0; half < 2; ++half)
    {
      // The scalar runs have the same rounding but no enabled exceptions. They therefore write
      // their target even for an invalid operation, as the pair does, and can serve as the
      // expected value.
      SetFpscr(rounding);
      for (int operand = 0; operand < 3; ++operand)
      {
        // Operand 2 is C. For ps_muls1 both scalar runs take its ps1, whereas A and B come from
        // the half being computed.
        const int from = operand == 2 && c.c_half != OWN ? c.c_half : half;
        state.ps[2 + operand].ps0 = from ? in[operand].ps1 : in[operand].ps0;
      }
      Execute(c.scalar);
      u64 expected = state.ps[1].ps0;
      if (c.scalar == Encode(63, 26))  // a double, where pairs have singles
        expected =
            std::bit_cast<u64>(double(RoundToSingle(state, std::bit_cast<double>(expected))));
      EXPECT_EQ(half ? result.ps1 : result.ps0, expected) << c.text << ", half " << half;
      // The pair reports the exceptions of both halves together, but the result's class of the
      // first half only.
      exceptions |= state.fpscr & (FPSCR_EXCEPTIONS | FPSCR_FX | FPSCR_VX);
      if (half == 0)
        first_class = state.fpscr & 0x1F000;
    }
    EXPECT_EQ(fpscr & (FPSCR_EXCEPTIONS | FPSCR_FX | FPSCR_VX), exceptions) << c.text;
    EXPECT_EQ(fpscr & 0x1F000, first_class) << c.text;
  }
}

TEST_F(FloatingPoint, ComparesHalves)
{
  constexpr u32 FCMPU = 0xFC021800, FCMPO = 0xFC021840;
  struct
  {
    const char* text;
    u32 paired, scalar;
    bool second;
  } const cases[] = {
      {"ps_cmpu0", 0x10021800, FCMPU, false},
      {"ps_cmpo0", 0x10021840, FCMPO, false},
      {"ps_cmpu1", 0x10021880, FCMPU, true},
      {"ps_cmpo1", 0x100218C0, FCMPO, true},
  };
  const double values[] = {0.0, -0.0, 1.0, -1.5, INF, QUIET_NAN, SIGNALLING_NAN};
  for (const auto& c : cases)
  {
    for (const u32 fpscr : {0u, FPSCR_VE})
    {
      for (const double a : values)
      {
        for (const double b : values)
        {
          SCOPED_TRACE(testing::Message() << c.text << " " << a << ", " << b);
          state.fpscr = fpscr;
          // The half that should not be read holds 5 in both operands. These compare as equal, so
          // reading the wrong half shows up whenever a and b do not.
          state.ps[2].WritePs0(c.second ? 5 : a);
          state.ps[2].WritePs1(c.second ? a : 5);
          state.ps[3].WritePs0(c.second ? 5 : b);
          state.ps[3].WritePs1(c.second ? b : 5);
          Execute(c.paired);
          const u32 result = state.fpscr, field = state.cr.GetField(0);
          state.fpscr = fpscr;
          state.ps[2].WritePs0(a);
          state.ps[3].WritePs0(b);
          Execute(c.scalar);
          EXPECT_EQ(result, state.fpscr);
          EXPECT_EQ(field, state.cr.GetField(0));
        }
      }
    }
  }
}

TEST_F(FloatingPoint, CombinesHalves)
{
  // With A, B and the target in one register, ps_merge10 swaps its halves: 1, 2 becomes 2, 1. If
  // ps0 were written before the old one was read, the result would be 2, 2.
  constexpr u32 SAME_REGISTERS = 4u << 26 | 2 << 21 | 2 << 16 | 2 << 11;
  struct
  {
    const char* text;
    u32 word, target;
    double ps0, ps1;
  } const cases[] = {
      {"ps_sum0", Encode(4, 10), 1, 5, 8},
      {"ps_sum1", Encode(4, 11), 1, 7, 5},
      {"ps_merge00", WithoutC(4, 528), 1, 1, 3},
      {"ps_merge01", WithoutC(4, 560), 1, 1, 4},
      {"ps_merge10", WithoutC(4, 592), 1, 2, 3},
      {"ps_merge11", WithoutC(4, 624), 1, 2, 4},
      {"ps_merge10 of one register", SAME_REGISTERS | 592 << 1, 2, 2, 1},
  };
  for (const auto& c : cases)
  {
    for (u32 i = 0; i < 3; ++i)
    {
      // Registers 2, 3 and 4 hold the pairs (1, 2), (3, 4) and (7, 8). ps_sum0 thus gives 1 + 4 =
      // 5 beside C's 8, and ps_sum1 gives C's 7 beside the 5.
      state.ps[2 + i].WritePs0(std::array{1, 3, 7}[i]);
      state.ps[2 + i].WritePs1(std::array{2, 4, 8}[i]);
    }
    Execute(c.word);
    EXPECT_EQ(state.ps[c.target].ReadPs0(), c.ps0) << c.text;
    EXPECT_EQ(state.ps[c.target].ReadPs1(), c.ps1) << c.text;
  }

  // The class that stays in the FPSCR is that of the sum.
  state.ps[2].WritePs0(-INF);
  // The sum is now -INF + 4 and lands in ps1, while ps0 takes the 7 of C, so a class taken from
  // ps0 would differ.
  Execute(Encode(4, 11));
  EXPECT_EQ(state.fpscr & 0x1F000, 0x09000u);
}

TEST_F(FloatingPoint, HasResultsOfItsOwn)
{
  // OLD is what the target holds beforehand. Where a case expects it, the instruction must not
  // have written its result.
  constexpr u64 OLD = 0x4045000000000000, POSITIVE_INF = 0x7FF0000000000000;
  constexpr u64 DEFAULT_NAN = 0x7FF8000000000000;
  constexpr u32 FADD = Encode(63, 21), FDIV = Encode(63, 18), FMADD = Encode(63, 29);
  constexpr u32 FMULS = Encode(59, 25), FRES = Encode(59, 24), FRSQRTE = Encode(63, 26);
  constexpr u32 FRSP = WithoutC(63, 12), FCTIW = WithoutC(63, 14), FCTIWZ = WithoutC(63, 15);
  constexpr u32 FX = FPSCR_FX, FEX = FPSCR_FEX, VX = FPSCR_VX, VE = FPSCR_VE, ZE = FPSCR_ZE;
  // Rounding this NaN to 25 bits like a number would carry out of the fraction and the exponent
  // into the sign, and the NaN would be lost.
  const double all_ones = std::bit_cast<double>(0x7FFFFFFFFFFFFFFF);
  struct
  {
    const char* text;
    u32 word, fpscr;
    // The multiplications take A and C and leave B at 0; instructions with one operand take B.
    double a, b, c;
    u64 result;
    u32 new_fpscr;  // without the result's class
  } const cases[] = {
      {"fadd inf, -inf", FADD, 0, INF, -INF, 0, DEFAULT_NAN, FX | VX | FPSCR_VXISI},
      {"fadd inf, -inf, enabled", FADD, VE, INF, -INF, 0, OLD, FX | FEX | VX | FPSCR_VXISI | VE},
      {"fdiv inf, 0", FDIV, 0, INF, 0, 0, POSITIVE_INF, FX | FPSCR_ZX},
      {"fdiv 1, 0, enabled", FDIV, ZE, 1, 0, 0, OLD, FX | FEX | FPSCR_ZX | ZE},
      {"fmadd inf * 0 + NaN", FMADD, 0, INF, QUIET_NAN, 0, 0x7FF8000020000000, 0},
      {"fmuls takes 25 bits", FMULS, 0, 3, 0, 0x1.00000004p0, 0x4008000000000000, 0},
      {"fmuls rounds them", FMULS, 0, 3, 0, 0x1.0000008p0, 0x4008000020000000, 0},
      {"fmuls of a NaN full of ones", FMULS, 0, 1, 0, all_ones, 0x7FFFFFFFE0000000, 0},
      {"fmuls of its opposite", FMULS, 0, 1, 0, -all_ones, 0xFFFFFFFFE0000000, 0},
      {"fres 0", FRES, 0, 0, 0, 0, POSITIVE_INF, FX | FPSCR_ZX},
      {"fres 0, enabled", FRES, ZE, 0, 0, 0, OLD, FX | FEX | FPSCR_ZX | ZE},
      {"frsqrte -0", FRSQRTE, 0, 0, -0.0, 0, 0xFFF0000000000000, FX | FPSCR_ZX},
      {"frsqrte -1", FRSQRTE, 0, 0, -1, 0, DEFAULT_NAN, FX | VX | FPSCR_VXSQRT},
      {"frsqrte -1, enabled", FRSQRTE, VE, 0, -1, 0, OLD, FX | FEX | VX | FPSCR_VXSQRT | VE},
      {"frsp 2^-130", FRSP, 0, 0, 0x1p-130, 0, 0x37D0000000000000, 0},
      {"frsp 2^-130 without denormals", FRSP, FPSCR_NI, 0, 0x1p-130, 0, 0,
       FX | FPSCR_XX | FPSCR_FI | FPSCR_NI},
      {"fctiw -0.25", FCTIW, 0, 0, -0.25, 0, 0xFFF8000100000000, FX | FPSCR_XX | FPSCR_FI},
      {"fctiw 1.5", FCTIW, 0, 0, 1.5, 0, 0xFFF8000000000002, FX | FPSCR_XX | FPSCR_FI | FPSCR_FR},
      {"fctiw too much", FCTIW, 0, 0, 2147483647.5, 0, 0xFFF800007FFFFFFF, FX | VX | FPSCR_VXCVI},
      {"fctiwz NaN", FCTIWZ, 0, 0, QUIET_NAN, 0, 0xFFF8000080000000, FX | VX | FPSCR_VXCVI},
      {"fctiwz NaN, enabled", FCTIWZ, VE, 0, QUIET_NAN, 0, OLD, FX | FEX | VX | FPSCR_VXCVI | VE},
      {"mffs", WithoutC(63, 583), 0x20000002, 0, 0, 0, 0xFFF8000020000002, 0x20000002},
      {"mtfsb1 20", 0xFE80004C, 0, 0, 0, 0, OLD, 0},
      {"mtfsb1 4", 0xFC80004C, 0, 0, 0, 0, OLD, FX | 0x08000000},
  };
  // In "fmuls rounds them" C is 1 + 2^-25 and goes up to 1 + 2^-24 before the multiplication.
  // Three times that is 3 + 3 * 2^-24, which as a single is 3 + 2^-22, the expected
  // 0x4008000020000000. With C unrounded the result would be 3.
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    SetFpscr(c.fpscr);
    state.ps[1] = {OLD, OLD};
    state.ps[2].WritePs0(c.a);
    state.ps[3].WritePs0(c.b);
    state.ps[4].WritePs0(c.c);
    Execute(c.word);
    EXPECT_EQ(state.ps[1].ps0, c.result);
    // A single result is written to both halves. The other instructions leave ps1 alone, so OLD
    // must still be there.
    const bool is_single = c.word >> 26 == 59 || c.word == FRSP;
    EXPECT_EQ(state.ps[1].ps1, is_single ? c.result : OLD);
    EXPECT_EQ(state.fpscr & ~0x1F000, c.new_fpscr);
  }

  // An enabled exception reaches the guest when the MSR lets it.
  state.msr = 0x900;
  // Clears what the cases above may have left pending, so that the exception seen below is that of
  // the division.
  state.pending_exceptions = 0;
  SetFpscr(ZE);
  state.ps[2].WritePs0(1);
  state.ps[3].WritePs0(0);
  Execute(FDIV);
  EXPECT_EQ(state.pending_exceptions, EXCEPTION_PROGRAM);
  EXPECT_EQ(state.spr[SPR_SRR1], 0x00100000u);
}

TEST_F(FloatingPoint, ConvertsBetweenRegistersAndMemory)
{
  // The counter has 64 bits because a u32 could never exceed the limit and the loop would not end.
  // The odd step changes the low bits too and still gives about a million samples over the whole
  // range.
  for (u64 single = 0; single <= 0xFFFFFFFF; single += 4093)
  {
    const float value = std::bit_cast<float>(u32(single));
    const u64 wide = ConvertSingleBitsToDouble(u32(single));
    // The host may turn a signalling NaN into a quiet one, so NaNs are not compared with its
    // conversion. The way back still checks each of their bits.
    ASSERT_TRUE(std::isnan(value) || wide == std::bit_cast<u64>(double(value))) << single;
    ASSERT_EQ(ConvertDoubleToSingleBits(wide), single);
  }
  EXPECT_EQ(ConvertSingleBitsToDouble(0x7F800001), 0x7FF0000020000000u);
  // 2^-150 is too small even for a denormal, and its bits are merely moved: the top two of
  // 0x3690000000000000 are kept, the next three dropped and the thirty after them taken, which
  // gives 0x34800000.
  EXPECT_EQ(ConvertDoubleToSingleBits(std::bit_cast<u64>(0x1p-150)), 0x34800000u);
  // Flushing keeps the sign, so -2^-127 becomes -0, while 2^-126, the smallest normal single,
  // passes unchanged.
  EXPECT_EQ(ConvertDoubleToSingleBitsFlushing(std::bit_cast<u64>(-0x1p-127)), 0x80000000u);
  EXPECT_EQ(ConvertDoubleToSingleBitsFlushing(std::bit_cast<u64>(0x1p-126)), 0x00800000u);
}

class QuantizedTransfers : public testing::Test
{
protected:
  static constexpr u32 DATA = 0x00100000;
  static constexpr u32 U8 = 4, U16 = 5, S8 = 6, S16 = 7;
  static constexpr u32 PSQ_L = 0xE0240000, PSQ_ST = 0xF0240000;  // f1,0(r4),0,qr0
  // Added to either instruction, this moves one value instead of two; a load then sets the second
  // half to 1.
  static constexpr u32 SINGLE = 0x8000;

  void SetUp() override { state.spr[SPR_HID2] = 0xA0000000; }

  /// Both ways have the type and the scale field.
  void SetQuantization(u32 type, u32 scale)
  {
    state.spr[SPR_GQR0] = scale << 24 | type << 16 | scale << 8 | type;
  }
  void Execute(u32 word, u32 address)
  {
    state.gpr[4] = address;
    machine.system.GetInterpreter().ExecuteInstruction(word);
  }

  // The scale is a signed number of six bits: 31 stays 31, 32 means -32 and 63 means -1. Loads
  // divide by two to this power and stores multiply by it.
  static int GetExponent(u32 scale) { return scale < 32 ? int(scale) : int(scale) - 64; }

  TestMachine machine;
  // Declared after the machine, so the guard is released before the machine goes.
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  Memory::MemoryManager& memory = machine.system.GetMemory();
};

TEST_F(QuantizedTransfers, LoadEveryInteger)
{
  // Lays out the halfwords 0 to 0xFFFF in order, so that the one at DATA + 2 * i holds i.
  for (u32 i = 0; i < 0x10000; i += 2)
    memory.WriteU32(i << 16 | (i + 1), DATA + 2 * i);
  for (u32 scale = 0; scale < 64; ++scale)
  {
    const double factor = std::ldexp(1.0, -GetExponent(scale));
    for (const u32 type : {U8, U16, S8, S16})
    {
      SetQuantization(type, scale);
      const bool bytes = type == U8 || type == S8;
      const auto convert = [&](u32 value) -> double
      {
        switch (type)
        {
          case S8:
            return s8(value) * factor;
          case S16:
            return s16(value) * factor;
          default:
            return value * factor;
        }
      };
      // The multiples of 255 have every value in each of their bytes.
      for (u32 i = bytes ? 0xFF : 0; i < 0x10000; i += bytes ? 0xFF : 2)
      {
        Execute(PSQ_L, DATA + 2 * i);
        // For i = 0x1FE the two bytes are 1 and 0xFE; for halfwords, i = 4 loads 4 and 5.
        const double first = bytes ? i >> 8 : i, second = bytes ? i & 0xFF : i + 1;
        ASSERT_EQ(state.ps[1].ReadPs0(), convert(u32(first))) << i << " type " << type;
        ASSERT_EQ(state.ps[1].ReadPs1(), convert(u32(second))) << i << " type " << type;
      }
      Execute(PSQ_L | SINGLE, DATA + 2 * 0xFEDC);
      EXPECT_EQ(state.ps[1].ReadPs0(), convert(bytes ? 0xFE : 0xFEDC));
      EXPECT_EQ(state.ps[1].ReadPs1(), 1.0);
    }
  }
}

TEST_F(QuantizedTransfers, StoreTheNearestThatFits)
{
  std::vector<double> values = {0.0,     -0.0,    0.5,     0.999,   254.9,     255.5, 300.7,
                                -5,      127.99,  -128.99, -129,    32767.5,   32768, -32768.5,
                                65535.5, 65536,   INF,     -INF,    QUIET_NAN, 1e300, 0x1p-149,
                                0.1,     -0x1p-3, 1 / 3.0, 0x1p127, -0x1p127};
  std::mt19937 random(1);
  // The exponents from -48 to 15 spread the numbers so that small and large scales alike meet some
  // that fit and some that do not.
  for (u32 i = 0; i < 400; ++i)
    values.push_back(std::ldexp(double(s32(random())), int(random() % 64) - 48));

  const auto quantize = [](double value, u32 scale, u32 type) -> u32
  {
    if (std::isnan(value))
      return 0;
    const bool bytes = type == U8 || type == S8, is_signed = type == S8 || type == S16;
    const long double largest = (bytes ? 0xFF : 0xFFFF) >> is_signed;
    const long double smallest = is_signed ? -largest - 1 : 0;
    // The value becomes a single first, as the store starts from one. It is clamped before the
    // cast to an integer, which infinities and large numbers would not survive: at scale 0, 300.7
    // is stored as 255 in a U8 and -129 as -128 in an S8.
    const long double scaled = std::ldexp((long double)(float(value)), GetExponent(scale));
    return u32(s32(std::trunc(std::clamp(scaled, smallest, largest)))) & (bytes ? 0xFF : 0xFFFF);
  };
  for (u32 scale = 0; scale < 64; ++scale)
  {
    for (const u32 type : {U8, U16, S8, S16})
    {
      SetQuantization(type, scale);
      const u32 bits = type == U8 || type == S8 ? 8 : 16;
      for (std::size_t i = 0; i < values.size(); ++i)
      {
        const double first = values[i], second = values[(i + 1) % values.size()];
        state.ps[1].WritePs0(first);
        state.ps[1].WritePs1(second);
        // The pattern shows that a store touches only its own bytes. A pair of the bytes 1 and 2
        // leaves 0x01025555.
        memory.WriteU32(0x55555555, DATA);
        Execute(PSQ_ST, DATA);
        const u32 pair = quantize(first, scale, type) << bits | quantize(second, scale, type);
        ASSERT_EQ(memory.ReadU32(DATA), bits == 16 ? pair : pair << 16 | 0x5555)
            << first << ", " << second << " scale " << scale << " type " << type;
        memory.WriteU32(0x55555555, DATA);
        Execute(PSQ_ST | SINGLE, DATA);
        ASSERT_EQ(memory.ReadU32(DATA),
                  quantize(first, scale, type) << (32 - bits) | 0x55555555 >> bits);
      }
    }
  }
}

TEST_F(QuantizedTransfers, TakeSinglesAsTheyAre)
{
  // Type 0 stands for singles, for which the scale of 5 must have no effect.
  SetQuantization(0, 5);
  state.ps[1] = {std::bit_cast<u64>(-0x1p-127), 0x7FF0000020000000};
  Execute(PSQ_ST, DATA);
  EXPECT_EQ(memory.ReadU32(DATA), 0x80000000u);  // there are no denormals
  EXPECT_EQ(memory.ReadU32(DATA + 4), 0x7F800001u);
  memory.WriteU32(1, DATA);
  Execute(PSQ_L, DATA);
  // A load keeps the denormal that a store would have flushed: the word 1 is 2^-149.
  EXPECT_EQ(state.ps[1].ReadPs0(), 0x1p-149);
  EXPECT_EQ(state.ps[1].ps1, 0x7FF0000020000000u);
  Execute(PSQ_L | SINGLE, DATA + 4);
  EXPECT_EQ(state.ps[1].ps0, 0x7FF0000020000000u);
  EXPECT_EQ(state.ps[1].ReadPs1(), 1.0);

  SetQuantization(2, 0);  // no such type
  Execute(PSQ_ST, DATA);
  // The store of an unknown type must leave the 1 written above, and the load clears both halves;
  // each of them raises an alert.
  EXPECT_EQ(memory.ReadU32(DATA), 1u);
  EXPECT_NE(machine.TakeAlerts(), "");
  Execute(PSQ_L, DATA);
  EXPECT_EQ(state.ps[1].ps0 | state.ps[1].ps1, 0u);
  EXPECT_NE(machine.TakeAlerts().find("PS dequantize - unknown type to read"), std::string::npos);
}
