/*
 * Writes short PowerPC programs into guest memory and checks what function analysis makes of them.
 * The first test analyses each program of a table from its first instruction, then takes checksums
 * straight from memory. The second adds symbols to the guest's database, by analysis and by hand,
 * and follows one entry as its size, name and type change.
 */
#include "Core/Debugger/FunctionAnalysis.h"

#include <gtest/gtest.h>

#include "Source/Core/Core/DebuggedGuest.h"

using Common::Symbol;

// Whole programs are held against what the compiler's tools say of them; see the guest's tests.
TEST(FunctionAnalysis, FindsTheEnd)
{
  constexpr u32 CODE = DebuggedGuest::CODE;
  // Branch distances count from the branch itself. BEQ_12 at CODE goes to CODE + 12, past the
  // return at CODE + 8, so that program must go on to the return at CODE + 16 and measure 20
  // bytes.
  constexpr u32 BLR = 0x4E800020, NOP = 0x60000000, BCTR = 0x4E800420, ILLEGAL = 0;
  constexpr u32 BEQ_12 = 0x4182000C, B_8 = 0x48000008, BL_8 = 0x48000009, B_MINUS_4 = 0x4BFFFFFC;
  struct
  {
    const char* name;
    std::initializer_list<u32> code;
    u32 max_size;
    u32 size;  // 0: no function
    u32 flags;
    // Target first, then the address of the branch. A plain branch out of the function counts too:
    // B_8 under a limit of 8 bytes gives {CODE + 8, CODE}.
    std::vector<Common::SymbolCall> calls;
  } const cases[] = {
      {"one return", {BLR}, 0, 4, Symbol::LEAF | Symbol::STRAIGHT, {}},
      {"jumps past a return", {BEQ_12, NOP, BLR, NOP, BLR}, 0, 20, Symbol::LEAF, {}},
      {"a plain jump doesn't count", {B_8, BLR, BLR}, 0, 8, Symbol::LEAF | Symbol::STRAIGHT, {}},
      {"calls", {BL_8, NOP, BLR}, 0, 12, Symbol::STRAIGHT, {{CODE + 8, CODE}}},
      {"leaves backwards", {B_MINUS_4, BLR}, 0, 8, Symbol::STRAIGHT, {{CODE - 4, CODE}}},
      {"calls by register", {BCTR, BLR}, 0, 8, Symbol::INDIRECT_CALLS | Symbol::STRAIGHT, {}},
      {"ends by its size", {NOP, NOP, BLR}, 8, 8, Symbol::LEAF | Symbol::STRAIGHT, {}},
      {"leaves its size", {B_8, NOP, BLR}, 8, 8, Symbol::STRAIGHT, {{CODE + 8, CODE}}},
      {"runs into nothing", {NOP, ILLEGAL}, 0, 0, 0, {}},
  };
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard(guest.system);
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.name);
    guest.Load(c.code);
    Symbol symbol;
    ASSERT_EQ(PowerPC::AnalyzeFunction(guard, CODE, symbol, c.max_size), c.size != 0);
    if (c.size == 0)
      continue;
    EXPECT_EQ(symbol.name, "zz_00003000_");
    EXPECT_EQ(symbol.size, c.size);
    EXPECT_EQ(symbol.flags, c.flags);
    EXPECT_EQ(symbol.calls, c.calls);
  }
  // An end below the start gives 0. The end is the last instruction, not one past it, so CODE to
  // CODE takes one word, with operand bits masked out: 0x4E800020 becomes 0x4C000020.
  EXPECT_EQ(PowerPC::ComputeCodeChecksum(guard, CODE + 4, CODE), 0u);
  guest.Load({BLR});
  EXPECT_EQ(PowerPC::ComputeCodeChecksum(guard, CODE, CODE), 0x4C000020u);
  for (u32 i = 0; i < 40000; ++i)
    guest.Write(CODE + 4 * i, NOP);
  Symbol endless;
  EXPECT_FALSE(PowerPC::AnalyzeFunction(guard, CODE, endless));
}

TEST(FunctionAnalysis, FillsTheSymbols)
{
  constexpr u32 CODE = DebuggedGuest::CODE;
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard(guest.system);
  PPCSymbolDatabase& symbols = guest.system.GetPPCSymbolDatabase();
  guest.Load({0x60000000, 0x4E800020, 0x4E800020});
  EXPECT_EQ(symbols.GetSymbolFromAddr(CODE), nullptr);
  const Symbol* const function = symbols.AddFunction(guard, CODE);
  ASSERT_NE(function, nullptr);
  EXPECT_EQ(symbols.AddFunction(guard, CODE), nullptr);
  EXPECT_EQ(symbols.AddFunction(guard, 0x4000), nullptr);
  EXPECT_EQ(symbols.GetSymbolFromAddr(CODE + 7), function);
  EXPECT_EQ(symbols.GetSymbolFromAddr(CODE + 8), nullptr);
  EXPECT_EQ(symbols.GetSymbolFromAddr(CODE - 1), nullptr);
  EXPECT_EQ(symbols.DescribeAddress(CODE + 8), " --- ");

  // Adding at a known address changes the entry in place: the pointer from AddFunction stays good
  // while the range grows from 8 to 12 bytes.
  symbols.AddKnownSymbol(guard, CODE, 12, "Draw(int, int)", Symbol::Type::Function);
  EXPECT_EQ(symbols.GetSymbolFromAddr(CODE + 8), function);
  EXPECT_EQ(function->function_name, "Draw");
  EXPECT_EQ(symbols.FindSymbol("Draw(int, int)"), function);
  EXPECT_EQ(Common::StripFunctionName("int main(void)"), "int");

  const u32 hash = function->hash;
  EXPECT_EQ(symbols.FindByChecksum(hash), std::set{function});
  // Turning the entry into data must also take it out of the checksum lookup.
  symbols.AddKnownSymbol(guard, CODE, 12, "table", Symbol::Type::Data);
  EXPECT_TRUE(symbols.FindByChecksum(hash).empty());
  symbols.Clear(guard);
}
