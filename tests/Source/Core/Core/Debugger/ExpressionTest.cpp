/*
 * Checks the expressions that serve as conditions of breakpoints. Most tests parse a text,
 * evaluate it against a guest's registers and memory, and compare the resulting double. They cover
 * arithmetic, grouping, assignment, the functions and the error messages, and at last a breakpoint
 * that stops only when its condition holds. NaN takes part as a value, so a matcher of its own
 * compares the results.
 */
#include "Core/Debugger/Expression.h"

#include <bit>
#include <cmath>
#include <limits>
#include <tuple>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "Source/Core/Core/DebuggedGuest.h"

using namespace PowerPC;

namespace
{
constexpr double INF = std::numeric_limits<double>::infinity();
const double NOT_A_NUMBER = std::nan("");

class Conditions : public testing::Test
{
protected:
  // A text that doesn't parse fails the test with its error and yields NaN, so the remaining cases
  // still run.
  double Evaluate(const std::string& text)
  {
    std::string error;
    std::optional<Expression> expression = Expression::Parse(text, &error);
    EXPECT_TRUE(expression) << text << ": " << error;
    const Core::CPUThreadGuard guard(guest.system);
    return expression ? expression->Evaluate(guest.system) : NOT_A_NUMBER;
  }

  DebuggedGuest guest;
};

MATCHER_P(IsSameNumber, expected, "")
{
  // NaN is unequal even to itself, so `==` alone would reject a NaN that was expected.
  return arg == expected || (std::isnan(arg) && std::isnan(double(expected)));
}
}  // namespace

TEST_F(Conditions, ComputeWithDoubles)
{
  // As a double this literal is rounded to 2 to the power of 63. The bit operations work on signed
  // 64-bit integers: NaN counts as 0, either infinity as the greatest integer, and 1e300 becomes
  // the least. Fractions are dropped, and a shift by 65 is one by 1.
  constexpr double MAX = 9223372036854775807.0;
  guest.state.ps[1].WritePs0(NOT_A_NUMBER);
  guest.state.ps[2].WritePs0(INF);
  // `&&` and `||` yield one of their operands rather than 1, so "2 && 3" is 3. NaN counts as true
  // for `&&` and `!`, but `||` goes on from it to its right side.
  struct
  {
    const char* text;
    double value;
  } const cases[] = {
      {"0x10 + 1.5e1 + .5", 31.5},
      {"7 / 2", 3.5},
      {"-7 % 4", -3},
      {"2 ** .5", std::sqrt(2.0)},
      {"!3 + !0", 1},
      {"~5", -6},
      {"~~5.9", 5},
      {"- - 3", 3},
      {"-1 >> 1", -1},
      {"1 << 65", 2},
      {"1 << 63", -MAX},
      {"f2 & 0xFF00", 0xFF00},
      {"-f2 | 0", MAX},
      {"f1 | 6", 6},
      {"1e300 | 0", -MAX},
      {"2 && 3", 3},
      {"0 && 3", 0},
      {"f1 && 3", 3},
      {"f1 || 3", 3},
      {"3 || f1", 3},
      {"0 || f1", NOT_A_NUMBER},
      {"0 || 0", 0},
      {"f1 == f1", 0},
      {"f1 != f1", 1},
      {"!f1", 0},
      {"1, 2", 2},
      {"\"text\"", NOT_A_NUMBER},
  };
  for (const auto& c : cases)
    EXPECT_THAT(Evaluate(c.text), IsSameNumber(c.value)) << c.text;
}

TEST_F(Conditions, GroupByTheirLevels)
{
  // From the tightest to the loosest. Unlike in C, all comparisons share a level and `^` binds
  // more loosely than `|`; `**` stands with the multiplications.
  const std::vector<std::vector<std::string>> levels = {{"**", "/", "*", "%"},
                                                        {"+", "-"},
                                                        {"<<", ">>"},
                                                        {"<", "<=", ">", ">=", "==", "!="},
                                                        {"&"},
                                                        {"|"},
                                                        {"^"},
                                                        {"&&"},
                                                        {"||"},
                                                        {"="},
                                                        {","}};
  for (std::size_t first = 0; first < levels.size(); ++first)
  {
    for (std::size_t second = 0; second < levels.size(); ++second)
    {
      for (const std::string& a : levels[first])
      {
        for (const std::string& b : levels[second])
        {
          // Operators of one level group from the left, except `=`. For "-" followed by "*" the
          // right pair goes first: 7 - (2 * 3) is 1, where the other grouping would give 15.
          const bool left = first < second || (first == second && a != "=");
          const std::string grouped =
              left ? fmt::format("(r3 {} r4) {} r5", a, b) : fmt::format("r3 {} (r4 {} r5)", a, b);
          const std::string plain = fmt::format("r3{}r4{}r5", a, b);
          for (const auto& [r3, r4, r5] : {std::tuple(7, 2, 3), std::tuple(0, 5, 1)})
          {
            const auto evaluate = [&, r3 = r3, r4 = r4, r5 = r5](const std::string& text)
            {
              // Set anew for each evaluation, because `=` may have changed them in the one before.
              guest.state.gpr[3] = u32(r3);
              guest.state.gpr[4] = u32(r4);
              guest.state.gpr[5] = u32(r5);
              return Evaluate(text);
            };
            EXPECT_THAT(evaluate(plain), IsSameNumber(evaluate(grouped))) << grouped;
          }
        }
      }
    }
  }
}

TEST_F(Conditions, ChangeOnlyWhatTheyAssign)
{
  // Turning this into a double and back may change its bits, so their survival shows that a
  // register which is merely read isn't written back.
  constexpr u64 SIGNALLING_NAN = 0x7FF0000000000001;
  PowerPCState& state = guest.state;
  state.ps[3] = {SIGNALLING_NAN, 5};
  state.gpr[31] = 0xFFFFFFFF;
  state.spr[SPR_CTR] = 0x80000000;
  state.spr[SPR_LR] = 8;
  state.SetXER(0xA0000000);
  state.pc = 0x80001234;
  // The comma drops f3. lr and spr8 are the same register and add 8 each, spr1 is XER, and msr is
  // 0.
  EXPECT_EQ(Evaluate("f3, r31 + ctr + lr + spr8 + spr1 + msr"),
            double(0xFFFFFFFF) + 0x80000000 + 16 + 0xA0000000);
  EXPECT_EQ(state.ps[3].ps0, SIGNALLING_NAN);
  EXPECT_EQ(state.gpr[31], 0xFFFFFFFF);

  // Within the expression a register keeps the full value assigned: lr sees the 0x100000010 given
  // to spr8, and adding 4 makes 0x100000014. Only the low 32 bits, 0x10, reach the guest, and pc
  // is not written back at all.
  EXPECT_EQ(Evaluate("r4 = r5 = -2, f3 = 1.5, spr8 = 0x100000010, lr + (pc = 4)"), 0x100000014);
  EXPECT_EQ(state.gpr[4], 0xFFFFFFFE);
  EXPECT_EQ(state.gpr[5], 0xFFFFFFFE);
  EXPECT_EQ(state.ps[3].ReadPs0(), 1.5);
  EXPECT_EQ(state.ps[3].ps1, 5u);
  EXPECT_EQ(state.spr[SPR_LR], 0x10u);
  EXPECT_EQ(state.pc, 0x80001234);

  // Assigning these must also update what the emulator derives from them, not just the stored
  // registers.
  Evaluate("msr = 0x30, spr25 = 0x20000");
  EXPECT_EQ(state.mode_flags, MODE_DATA_TRANSLATION | MODE_INSTRUCTION_TRANSLATION);
  EXPECT_EQ(state.page_table_base, 0x20000u);
  Evaluate("msr = 0");
}

TEST_F(Conditions, ReachMemory)
{
  guest.Write(0x4000, 0xC1FF8081);
  guest.Write(0x4004, 0);
  guest.Write(0x4010, 0x68690000);  // "hi"
  // The conversions keep the low bits of this: u8 gives 0xF0, and times 16 the low half is 0xFF00,
  // which s16 makes -256.
  guest.state.gpr[3] = 0x80000FF0;
  // Writes yield the value as stored, so write_u16 of r3 gives 0x0FF0. A wrong number of arguments
  // gives 0, as does streq with NaN for an address.
  struct
  {
    const char* text;
    double value;
  } const cases[] = {
      {"read_u8(0x4003)", 0x81},
      {"read_s8(0x4003)", s8(0x81)},
      {"read_u16(0x4002)", 0x8081},
      {"read_s16(0x4002)", s16(0x8081)},
      {"read_u32(0x4000)", 0xC1FF8081},
      {"read_s32(0x4000)", s32(0xC1FF8081)},
      {"read_f32(0x4000)", std::bit_cast<float>(0xC1FF8081)},
      {"read_f64(0x4000)", std::bit_cast<double>(0xC1FF808100000000)},
      {"read_u8(0x4000, 1)", 0},
      {"u8(r3)", 0xF0},  // of any guest pointer
      {"s8(r3)", -0x10},
      {"u16(r3)", 0x0FF0},
      {"s16(r3 * 16)", s16(0xFF00)},
      {"u32(-1)", 0xFFFFFFFF},
      {"s32(r3)", s32(0x80000FF0)},
      {"write_u8(r3, 0x5000), read_u8(0x5000)", 0xF0},
      {"write_u16(r3, 0x5000)", 0x0FF0},
      {"write_u32(-2, 0x5000), read_s32(0x5000)", -2},
      {"write_f32(0.1, 0x5000) == read_f32(0x5000)", 1},
      {"write_f64(0.1, 0x5000), read_f64(0x5000)", 0.1},
      {"streq(\"hi\", 0x4010)", 1},
      {"streq(0x4010, \"him\")", 0},
      {"streq(0x4010, 1 / 0 - 1 / 0)", 0},
      {"callstack(0x1000)", 1},
      {"callstack(0x1004)", 0},
      {"callstack(\"LR = 00001000\")", 1},
      {"callstack(\"nowhere\")", 0},
  };
  guest.state.gpr[1] = 0x6000;
  // The call stack names the call itself, one instruction before the return address, so 0x1000 is
  // found and 0x1004 is not.
  guest.state.spr[SPR_LR] = 0x1004;
  for (const auto& c : cases)
    EXPECT_EQ(Evaluate(c.text), c.value) << c.text;
}

TEST_F(Conditions, TellWhatIsWrong)
{
  // Characters are counted from 1, and a missing value is reported just behind the end: "r3 =="
  // has five characters and fails at 6. The two very long texts must be refused before the
  // parser's recursion uses up the stack.
  struct
  {
    std::string text;
    const char* error;
  } const cases[] = {
      {"", "expected a value at character 1"},
      {"r3 ==", "expected a value at character 6"},
      {"r3 == $5", "expected a value at character 7"},
      {"r3 r4", "expected an operator at character 4"},
      {"(r3 + 1", "expected \")\" at character 8"},
      {"r3 + r32", "unknown name \"r32\" at character 6"},
      {"foo (3)", "unknown function \"foo\" at character 1"},
      {"u8(1 2)", "expected \",\" or \")\" at character 6"},
      {"streq(3, \"abc)", "no end of the text that begins at character 10"},
      {"0x12345678123456781 == 1", "the number is out of range at character 1"},
      {std::string(100000, '('), "too deeply nested at character 201"},
      {std::string(100000, '-') + "1", "too deeply nested at character 400"},
  };
  for (const auto& c : cases)
  {
    std::string error;
    EXPECT_FALSE(Expression::Parse(c.text, &error));
    EXPECT_EQ(error, c.error);
  }
  // Long chains need no brackets to become deep: `+` grows the tree to the left and `=` to the
  // right. Both have to be refused as well.
  for (const char* const op : {"+1", "=1"})
  {
    std::string long_text = "1", error;
    for (int i = 0; i < 100000; ++i)
      long_text += op;
    EXPECT_FALSE(Expression::Parse(long_text, &error));
  }
}

TEST_F(Conditions, DecideWhetherABreakpointIsHit)
{
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x4BFFFFFC,  // b -4
  });
  std::string error;
  BreakPoints& breakpoints = guest.system.GetPowerPC().GetBreakPoints();
  breakpoints.Add(DebuggedGuest::CODE, true, false, Expression::Parse("r3 % 1000 == 999", &error));
  // The second run starts at a breakpoint whose condition still holds, with r3 at 999, and must go
  // on for another thousand rounds.
  for (const u32 stop : {999u, 1999u})
  {
    guest.Run();
    EXPECT_EQ(guest.state.gpr[3], stop);
  }
}
