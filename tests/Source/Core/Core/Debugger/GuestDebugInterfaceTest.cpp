/*
 * Drives the debugger's view of a guest: text and colours for memory, the address an instruction
 * accesses, running to an address, moving the PC, and breakpoints, watches and patches. The
 * fixture gives each test its own DebuggedGuest and the debug interface of that guest's PowerPC.
 * Some tests only inspect memory and symbols under a CPUThreadGuard, while two let the guest run
 * and wait for it to stop.
 */
#include "Core/Debugger/GuestDebugInterface.h"

#include <gtest/gtest.h>

#include "Core/HW/DSP.h"
#include "Source/Core/Core/DebuggedGuest.h"

namespace
{
constexpr u32 CODE = DebuggedGuest::CODE;

class DebugInterface : public testing::Test
{
protected:
  DebuggedGuest guest;
  GuestDebugInterface& debug = guest.system.GetPowerPC().GetDebugInterface();
};
}  // namespace

TEST_F(DebugInterface, ShowsMemory)
{
  const Core::CPUThreadGuard guard(guest.system);
  guest.Load({0x38600001, 0x04000000, 0x07FFFFFF});
  EXPECT_EQ(debug.DisassembleAt(&guard, CODE), "li\tr3, 1");
  EXPECT_TRUE(debug.DisassembleAt(&guard, CODE + 4).ends_with(" (hle)"));
  EXPECT_FALSE(debug.DisassembleAt(&guard, CODE).ends_with(" (hle)"));
  EXPECT_EQ(debug.DisassembleAt(&guard, 0x80000000), "(No RAM here)");
  EXPECT_EQ(debug.DisassembleAt(nullptr, CODE), "<unknown>");

  // Words are put together big-endian, so a byte at offset 2 shows up third: 0000AB00.
  guest.system.GetDSP().GetAuxiliaryRAM()[2] = 0xAB;
  EXPECT_EQ(debug.RawMemoryText(guard, 0, CODE), "38600001");
  EXPECT_EQ(debug.RawMemoryText(guard, 0, 0x80000000), "--------");
  EXPECT_EQ(debug.RawMemoryText(guard, 1, 0), "0000AB00 (ARAM)");
  EXPECT_EQ(debug.RawMemoryText(guard, 2, 0), "00000000 (ARAM)");
}

TEST_F(DebugInterface, ColoursFunctions)
{
  using enum Common::Symbol::Type;
  const Core::CPUThreadGuard guard(guest.system);
  PPCSymbolDatabase& symbols = guest.system.GetPPCSymbolDatabase();
  EXPECT_EQ(debug.ColourAt(&guard, CODE), 0xFFFFFFu);
  symbols.AddKnownSymbol(guard, CODE, 8, "first", Function);
  symbols.AddKnownSymbol(guard, CODE + 8, 8, "second", Function);
  symbols.AddKnownSymbol(guard, CODE + 16, 8, "table", Data);
  // Neighbouring functions get different colours, and data has one of its own. The ranges end at
  // CODE + 24, which is white again like an address without a symbol.
  EXPECT_EQ(debug.ColourAt(&guard, CODE + 4), 0xD0FFFFu);
  EXPECT_EQ(debug.ColourAt(&guard, CODE + 8), 0xFFD0D0u);
  EXPECT_EQ(debug.ColourAt(&guard, CODE + 16), 0xEEEEFFu);
  EXPECT_EQ(debug.ColourAt(&guard, CODE + 24), 0xFFFFFFu);
  EXPECT_EQ(debug.ColourAt(&guard, 0x80000000), 0xEEEEEEu);
  EXPECT_EQ(debug.ColourAt(nullptr, CODE), 0xFFFFFFu);
  EXPECT_EQ(debug.DescribeAddress(CODE + 12), "second");
  symbols.Clear(guard);
}

TEST_F(DebugInterface, FindsWhatAnInstructionAccesses)
{
  // Each register holds a value that tells its number, so a result shows which ones were added. r4
  // + r5 is 0x80004000 + 0x80005000, which wraps to 0x9000. As a base, r0 counts as zero and not
  // as its 0x80000000; as an index it counts in full, so r4 + r0 gives 0x4000.
  for (u32 i = 0; i < 32; ++i)
    guest.state.gpr[i] = 0x80000000 + i * 0x1000;
  struct
  {
    const char* text;
    std::optional<u32> address;
  } const cases[] = {
      {"r3, 0x0010 (sp)", 0x80001010},
      {"lwz\tr3, 0x0010 (r31)", 0x8001F010},
      {"f1, -0x0008 (r4)", 0x80003FF8},
      {"f1, 0x0008 (rtoc)", 0x80002008},
      {"p1, 0x0008(r4), 0, qr2", 0x80004008},
      {"p1, r4, r5, 0, qr2", 0x00009000},
      {"r3, 0 (r0)", 0},
      {"r3, 0x1234 (r0)", 0x1234},
      {"r3, r4, r5", 0x00009000},
      {"r3, r0, r5", 0x80005000},
      {"r3, r4, r0", 0x00004000},
      {"r3", std::nullopt},
      {"r3, r4", std::nullopt},
      {"r3, 0x0010 (r32)", std::nullopt},
      {"r3, ", std::nullopt},
  };
  for (const auto& c : cases)
    EXPECT_EQ(debug.OperandAddressFromText(c.text), c.address) << c.text;
}

TEST_F(DebugInterface, RunsToAnAddress)
{
  // Three additions to r3 and a branch back to CODE. The stops come before the target executes, so
  // r3 is 1 at CODE + 4, 2 at CODE + 8 and 3 back at CODE. The last run starts on a breakpoint and
  // must still get away from it.
  guest.Load({0x38630001, 0x38630001, 0x38630001, 0x4BFFFFF4});
  guest.system.GetPowerPC().GetBreakPoints().Add(CODE + 8, false, false, std::nullopt);
  for (const u32 target : {CODE + 4, CODE + 8, CODE})
  {
    debug.RunToAddress(target);
    ASSERT_TRUE(Eventually([&] { return guest.system.GetCPU().IsStepping(); }));
    guest.system.GetCPU().SetStepping(true);
    EXPECT_EQ(debug.ReadPc(), target);
  }
  EXPECT_EQ(guest.state.gpr[3], 3u);
  EXPECT_FALSE(debug.HasBreakpointAt(CODE + 4));
}

TEST_F(DebugInterface, MovesThePCAlsoForAnInterrupt)
{
  constexpr u32 DECREMENTER_VECTOR = 0x900, TARGET = 0x5000;
  guest.Load({0x48000000});
  // An old next_pc that WritePc has to replace as well. The pending interrupt is taken before
  // TARGET executes and saves where to resume in SRR0; CODE + 4 there would send the guest back to
  // the old place.
  guest.state.next_pc = CODE + 4;
  guest.state.msr = PowerPC::MSR_EE;
  guest.state.pending_exceptions = PowerPC::EXCEPTION_DECREMENTER;
  guest.Write(DECREMENTER_VECTOR, 0x48000000);
  debug.AddBreakpointAt(DECREMENTER_VECTOR);
  debug.WritePc(TARGET);
  guest.Run();
  EXPECT_EQ(debug.ReadPc(), DECREMENTER_VECTOR);
  EXPECT_EQ(guest.state.spr[PowerPC::SPR_SRR0], TARGET);
}

TEST_F(DebugInterface, ForgetsEverythingAtOnce)
{
  debug.AddWatch(0x4000, "score");
  debug.ToggleBreakpointAt(CODE);
  debug.ToggleMemoryCheckAt(0x4000, true, true, false);
  debug.ToggleMemoryCheckAt(0x5000, true, true, false);
  debug.ToggleMemoryCheckAt(0x5000, true, true, false);
  // Four bytes from 0x3FFE reach 0x4001 and so touch the check at 0x4000. The one at 0x5000 was
  // toggled twice and is gone.
  EXPECT_TRUE(debug.HasMemoryCheckAt(0x3FFE, 4));
  EXPECT_FALSE(debug.HasMemoryCheckAt(0x5000, 4));
  const Core::CPUThreadGuard guard(guest.system);
  debug.AddPatch(guard, 0x4000, 5);
  EXPECT_EQ(debug.ReadWord(guard, 0x4000), 5u);
  debug.ClearAll(guard);
  EXPECT_EQ(debug.ReadWord(guard, 0x4000), 0u);
  EXPECT_FALSE(debug.HasBreakpointAt(CODE) || debug.HasMemoryCheckAt(0x4000, 1));
  EXPECT_TRUE(debug.AllWatches().empty() && debug.AllPatches().empty());
}
