/*
 * Runs small assembled guests on the recompiler and checks what a comparison of results alone
 * would not show: the block cache, profiles, watches and breakpoints, interrupts, hooks and the
 * host's signals. The tests under EitherCore put the same image through the interpreter as well. A
 * test usually assembles an image, prepares the machine while the CPU stands, calls Run() and
 * reads the state. Many expected addresses are START plus four bytes for each instruction, where
 * `li32` counts as two and `stop` as three, so a change to a guest's text moves them. Watches and
 * hooks are removed again before their test ends.
 */
#include "Core/PowerPC/Jit64/Jit64.h"

#include <signal.h>
#include <atomic>
#include <random>

#include <gmock/gmock.h>

#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HLE/HLE.h"
#include "Core/HW/CPU.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Eventually.h"
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

using namespace PowerPC;

namespace
{
constexpr u32 BASE = AssembledGuest::BASE;
constexpr u32 START = AssembledGuest::START;
constexpr u32 DATA = AssembledGuest::DATA;

// Only for machines that were made with `.recompiler = true`: the cast is not checked.
Jit64& GetJit(const TestMachine& machine)
{
  return static_cast<Jit64&>(*machine.system.GetJitInterface().GetCore());
}

// Gives back a copy, so callers can still look at its exits after the cache has changed.
std::optional<JitBlock> FindBlock(const TestMachine& machine, u32 address)
{
  std::optional<JitBlock> found;
  GetJit(machine).GetBlockCache().ForEachBlock(
      [&](const JitBlock& block)
      {
        if (block.address == address)
          found = block;
      });
  return found;
}

void EnableDebugging(JitOptions& options)
{
  options.enable_debugging = options.enable_profiling = true;
}

TEST(Jit64, LinksBlocksUntilTheirCodeIsInvalidated)
{
  // Three instructions and 0x34 bytes of space put the label 1 at START + 0x40.
  constexpr u32 SECOND = START + 0x40;
  const std::string image = AssembleGuest("cmpwi r3, 0; beq 1f; trap; .space 0x34; 1: stop");
  const struct
  {
    // A line has 32 bytes and begins at a multiple of 32, so SECOND + 23 still hits the second
    // block's start. 0x81 lines from START - 0x1000 on reach to START + 0x20, which takes in the
    // first block but not the second. A count of 0 drops everything.
    u32 address, lines;
    bool first_stays, second_stays;
  } cases[] = {
      {START - 32, 1, true, true},  {SECOND + 23, 1, true, false},
      {START + 32, 2, true, false}, {START - 0x1000, 0x81, false, true},
      {SECOND + 32, 9, true, true}, {SECOND + 32, 0, false, false},
  };
  AssembledGuest guest(image, {.recompiler = true});
  for (const auto& c : cases)
  {
    SCOPED_TRACE(testing::Message() << std::hex << c.address << " " << c.lines);
    // The guest is the same for all cases: blocks that the last one dropped are compiled and
    // linked again by this run.
    guest.state.pc = START;
    guest.Run();
    EXPECT_TRUE(FindBlock(guest, START).value().exits.at(0).is_linked);

    const Core::CPUThreadGuard guard(guest.system);
    guest.system.GetJitInterface().InvalidateICacheLines(c.address, c.lines);
    const std::optional<JitBlock> first = FindBlock(guest, START);
    EXPECT_EQ(first.has_value(), c.first_stays);
    EXPECT_EQ(FindBlock(guest, SECOND).has_value(), c.second_stays);
    // A first block that stays must lose its link together with the second one, or it would jump
    // into code that is gone.
    EXPECT_TRUE(!first || first->exits[0].is_linked == c.second_stays);
    // A word of the bitmap covers 1024 bytes, one bit for each line of 32. The first block sets
    // bit 0, the second, 0x40 bytes further on, bit 2.
    EXPECT_EQ(GetJit(guest).GetBlockCache().CodeLineBitmap()[(START - BASE) >> 10],
              u32(c.first_stays) | u32(c.second_stays) << 2);
  }
}

// The guest writes a `blr` into FRAME through the block translation, maps the page and calls it
// there. START is reached by a block translation register, PAGE by the page table, so only the
// latter depends on the segment registers.
TEST(Jit64, ForgetsOnlyPagedCodeWhenTheTranslationChanges)
{
  AssembledGuest guest(AssembleGuest(R"(
      li32 r5, BASE + FRAME;  li32 r6, 0x4E800020;  stw r6, 0(r5)  # blr
      map;  lis r5, PAGE@h;  mtctr r5;  bctrl;  stop)"),
                       {.recompiler = true});
  const JitBlockCache::TableEntry* const table = GetJit(guest).GetBlockCache().GetTable();
  // The slot is found by the address alone and is not checked to belong to it, so the addresses
  // asked for must not share one.
  const auto is_known = [&](u32 address)
  { return table[address / 4 % JitBlockCache::TABLE_ENTRIES].code != nullptr; };
  guest.Run();
  EXPECT_TRUE(is_known(START) && is_known(AssembledGuest::PAGE));

  const Core::CPUThreadGuard guard(guest.system);
  guest.system.GetMMU().SegmentRegistersChanged();
  EXPECT_TRUE(is_known(START));
  EXPECT_FALSE(is_known(AssembledGuest::PAGE));
}

TEST(Jit64, RecordsBranchesAsTheInterpreterDoes)
{
  const std::string image = AssembleGuest(R"(
      li32 r4, low - BASE;  mtctr r4;  bctr  # where it can switch the translation off
    low:
      li r4, 5;  lis r5, DATA@h
    again:
      bl function;  li32 r6, function - BASE;  mtctr r6;  bctrl
      mtctr r4
    1:
      dcbf 0, r5;  addi r5, r5, 32;  bdnz 1b
      mfmsr r6;  xori r6, r6, 0x20;  mtmsr r6
      addic. r4, r4, -1;  bne again
      lis r31, 0x0C01;  stw r31, -0x1000(r31)
    end:
      b end
    function:
      cmpwi r4, 2;  beqlr;  mflr r6;  ori r6, r6, 1;  mtlr r6;  blr)");
  // The first run compiles the blocks with recording off, the second must record although they
  // exist already, and the third must add nothing. The guest switches instruction translation in
  // every round of its outer loop, so both sets fill up. When r4 is not 2, `function` returns
  // through a link register with its lowest bit set.
  const auto record = [&](bool recompiler)
  {
    AssembledGuest guest(image, {.recompiler = recompiler});
    PowerPCManager& power_pc = guest.system.GetPowerPC();
    BranchRecorder& recorder = power_pc.GetBranchRecorder();
    const u32 msr = guest.state.msr;
    // Only the second run counts.
    for (const bool recording : {false, true, false})
    {
      recorder.SetRecording(recording);
      guest.state.pc = START;
      // The guest has changed its MSR by the end of a run, so the value from before is put back.
      // OnMsrChanged() has to follow, as the write goes past the usual way.
      guest.state.msr = msr;
      power_pc.OnMsrChanged();
      guest.Run();
    }
    const BranchRecorder result = std::exchange(recorder, BranchRecorder(guest.system));
    return std::tuple(result.GetTaken(false), result.GetTaken(true), result.GetNotTaken(false),
                      result.GetNotTaken(true));
  };
  const auto expected = record(false);
  // Makes sure that something was recorded at all, since two empty records would be equal too.
  EXPECT_EQ(std::get<0>(expected).size(), 9u);
  EXPECT_EQ(record(true), expected);
}

TEST(Jit64, CountsWhatABlockCosts)
{
  // Five instructions stand before the loop.
  constexpr u32 LOOP = START + 20;
  AssembledGuest guest(AssembleGuest(R"(
      li r4, 1 << 6 | 11;  mtspr 952, r4  # PMC1 counts cycles, PMC2 accesses
      li r4, 10;  mtctr r4;  mtspr 954, r0
    loop:
      mulli r3, r3, 3;  lwz r4, 0(r2);  bdnz loop
      mtspr 952, r0;  stop)"),
                       {.recompiler = true, .adjust_recompiler = EnableDebugging});
  guest.Run();
  const BlockProfile& profile = *FindBlock(guest, LOOP).value().profile;
  EXPECT_EQ(profile.run_count, 10u);
  // Ten rounds of 3 cycles for `mulli` and 1 each for `lwz` and `bdnz`, and 2 more for the way out
  // of the loop, make 52.
  EXPECT_EQ(profile.cycles, 10u * (3 + 1 + 1) + 2);
  EXPECT_GT(profile.ticks, 0u);
  EXPECT_EQ(guest.state.spr[SPR_PMC2], 9u);  // the last round ends with the counters off
}

// The word 0x04000000 is no instruction, yet must cost a cycle like the `nop` and the `bdnz`
// around it. 240 rounds of 3 cycles are 720, and the time base advances once in 12 cycles, so it
// reads 60. The margin for the cycle counter leaves room for the instructions around the loop.
TEST(Jit64, TakesTheInterpretersTimeForWhatIsNoInstruction)
{
  const std::string image = AssembleGuest(R"(
      li r4, 1 << 6;  mtspr 952, r4  # PMC1 counts cycles
      li r4, 0;  mttbu r4;  mttbl r4;  li r4, 240;  mtctr r4
    1:
      nop;  .long 0x04000000;  bdnz 1b
      mfspr r3, 268;  stop)");
  for (const bool recompiler : {false, true})
  {
    AssembledGuest guest(image, {.recompiler = recompiler});
    guest.Run();
    EXPECT_EQ(guest.state.gpr[3], 240u * 3 / 12) << recompiler;
    EXPECT_NEAR(guest.state.spr[SPR_PMC1], 240 * 3, 20) << recompiler;
    guest.TakeAlerts();
  }
}

TEST(Jit64, StopsWhereADebuggerWantsItWithAllRegistersInPlace)
{
  constexpr u32 ADDE = START + 16, STORE = START + 24;
  const std::string image = AssembleGuest(R"(
    1:
      li r4, -1;  li r6, 1;  lis r5, DATA@h;  addic r4, r4, 1;  adde r3, r3, r6
      addi r7, r3, 1;  stwu r3, 8(r5);  b 1b)");
  AssembledGuest guest(image, {.recompiler = true, .adjust_recompiler = EnableDebugging});
  PowerPCManager& power_pc = guest.system.GetPowerPC();
  std::string error;

  // `addic` carries out of -1 + 1, so `adde` raises r3 by 2 in each round. r7 is r3 + 1 and
  // reaches 7 in the third round, where r3 is 6. The stop comes before the `stwu`, so r5 must
  // still be DATA.
  power_pc.GetMemoryBreakPoints().Add({.start_address = DATA + 8,
                                       .end_address = DATA + 8,
                                       .is_break_on_write = true,
                                       .break_on_hit = true,
                                       .condition = Expression::Parse("r7 == 7", &error)});
  guest.Run();
  EXPECT_EQ(guest.state.pc, STORE);
  EXPECT_EQ(guest.state.gpr[3], 6u);
  EXPECT_EQ(guest.state.gpr[5], DATA);

  // Into code that is compiled already.
  power_pc.GetBreakPoints().Add(ADDE, true, false,
                                Expression::Parse("(r6 = 10) && r3 > 20", &error));
  guest.Run();
  EXPECT_EQ(guest.state.pc, ADDE);
  EXPECT_EQ(guest.state.gpr[3], 6u + 11 + 11);
  // The carry of the `addic` just before must have reached the state, although the compiled code
  // may hold it elsewhere between two instructions.
  EXPECT_TRUE(guest.state.GetCarry());
  power_pc.GetDebugInterface().ClearAll(Core::CPUThreadGuard(guest.system));
}

// The page table entry lacks the referenced and changed bits, 0x180, which the constructor's own
// entry has. Dropping code has to translate the address, but this is no access by the guest, so
// the entry must read back as it was written.
TEST(Jit64, DropsCodeOfAPageWithoutMarkingThePage)
{
  constexpr u32 ENTRY = 0x30000, UNUSED = AssembledGuest::FRAME | 2;
  AssembledGuest guest(AssembleGuest("stop"), {.recompiler = true});
  Memory::MemoryManager& memory = guest.system.GetMemory();
  memory.WriteU32(0x80000000, ENTRY);
  memory.WriteU32(UNUSED, ENTRY + 4);
  guest.system.GetJitInterface().InvalidateICache(AssembledGuest::PAGE, 4, true);
  EXPECT_EQ(memory.ReadU32(ENTRY + 4), UNUSED);
}

// The guest clears the data translation bit, 0x10, and stores to the physical address, which the
// watch must be compared with as it stands.
TEST(Jit64, SeesWatchedMemoryWithoutTranslation)
{
  constexpr u32 STORE = START + 20;
  AssembledGuest guest(AssembleGuest(R"(
      lis r5, (DATA - BASE)@h;  mfmsr r6;  xori r6, r6, 0x10;  mtmsr r6
      li r3, 7;  stw r3, 0(r5);  stop)"),
                       {.recompiler = true});
  PowerPCManager& power_pc = guest.system.GetPowerPC();
  power_pc.GetMemoryBreakPoints().Add({.start_address = DATA - BASE,
                                       .end_address = DATA - BASE,
                                       .is_break_on_write = true,
                                       .break_on_hit = true});
  guest.Run();
  EXPECT_EQ(guest.state.pc, STORE);
  EXPECT_EQ(guest.state.gpr[3], 7u);
  power_pc.GetDebugInterface().ClearAll(Core::CPUThreadGuard(guest.system));
}

// Both words are set to 1, at 0x80007FFC and 0x80008000, and then both lines are cleared by
// `dcbz`. With the option on, the line below 0x80008000 must keep its 1, while the other is
// cleared in either case.
TEST(Jit64, SparesLowMemoryFromBlockZeroWhenAskedTo)
{
  const std::string image = AssembleGuest(R"(
      li32 r5, 0x80008000;  li r6, -4;  li r7, 1;  stwx r7, r5, r6;  stw r7, 0(r5)
      dcbz r5, r6;  dcbz 0, r5;  lwzx r3, r5, r6;  lwz r4, 0(r5);  stop)");
  for (const bool spares : {false, true})
  {
    AssembledGuest guest(image, {.recompiler = true, .adjust_recompiler = [=](JitOptions& options) {
                                   options.low_dcbz_hack = spares;
                                 }});
    guest.Run();
    EXPECT_EQ(guest.state.gpr[3], u32(spares));
    EXPECT_EQ(guest.state.gpr[4], 0u);
  }
}

TEST(Jit64, ServesAProgramThatBlocksItsSignals)
{
  sigset_t all, earlier;
  sigfillset(&all);
  // The signals are blocked before the machine exists, as a new thread inherits the mask of the
  // one that starts it. The inner block ends the machine before the mask is restored.
  pthread_sigmask(SIG_SETMASK, &all, &earlier);
  {
    AssembledGuest guest(AssembleGuest("lwz r5, 0(r2);  lwz r3, 0x2000(r5);  stop"),
                         {.recompiler = true});
    // The guest loads the register's base from memory, so the recompiler can't know while
    // compiling that the next load goes to hardware. The first read of the counting register gives
    // 0x0C000001.
    guest.system.GetMemory().WriteU32(0x0C000000, guest.state.gpr[2]);
    guest.Run();
    EXPECT_EQ(guest.state.gpr[3], 0x0C000001u);
  }
  pthread_sigmask(SIG_SETMASK, &earlier, nullptr);
}

TEST(Jit64, LosesNoStoreWhenTheFirstWatchIsSetWhileItRuns)
{
  constexpr u32 REGISTER = 0x0C003000, STORE = START + 8;
  AssembledGuest guest(AssembleGuest(R"(
    1:
      lwz r5, 0(r2);  addi r3, r3, 1;  stw r3, 0x3000(r5);  b 1b)"),
                       {.recompiler = true});
  std::atomic<u32> stored = 0;
  guest.system.GetMemory().GetMMIOMapping()->Register<u32>(
      REGISTER, nullptr,
      MMIO::ComplexWrite<u32>([&](Core::System&, u32, u32 value) { stored = value; }));
  guest.system.GetMemory().WriteU32(0x0C000000, guest.state.gpr[2]);

  CPU::CPUManager& cpu = guest.system.GetCPU();
  cpu.SetStepping(false);
  // After so many stores the loop surely runs as compiled code when the watch is added.
  ASSERT_TRUE(Eventually([&] { return stored >= 1000; }));
  MemoryBreakPoints& checks = guest.system.GetPowerPC().GetMemoryBreakPoints();
  {
    const auto update = checks.Add({.start_address = REGISTER,
                                    .end_address = REGISTER,
                                    .is_break_on_write = true,
                                    .break_on_hit = true});
    guest.Run();  // until the watch stops it, which the update must not be needed for
  }
  EXPECT_EQ(guest.state.pc, STORE);
  // The guest has raised r3 for the store that it was stopped at, and all earlier values have
  // arrived. A lost store would make the difference greater than 1.
  EXPECT_EQ(guest.state.gpr[3], stored + 1);
  checks.Clear();
}

// The watch covers the word at DATA + 8, and most of the conditions change a register and then
// turn out false, so the guest runs on with the new value. `adde` shows it: with r7 raised from 1
// to 6 and a carry of 1 it gives 13, and with XER cleared it gives 2. In the first case the saved
// link register 0x1234 stands for a call at 0x1230, so the guest stops before r3 is set.
TEST(EitherCore, EvaluatesAWatchsConditionOnTheRegistersAsTheyAre)
{
  const std::string image = AssembleGuest(R"(
      lis r5, DATA@h;  lfs f1, 0(r5);  li r1, 0
      addi r6, r5, 0x200;  li r4, 0x1234;  mtlr r5;  stw r4, 4(r6);  stw r6, 0x100(r5)
      addi r1, r5, 0x100;  li r7, 1;  li r8, -1;  addic r8, r8, 1;  mtctr r7
      stw r7, 8(r5);  adde r3, r7, r7;  fadd f2, f1, f1;  lwz r9, 8(r5);  add r9, r9, r7
      stwu r7, 8(r5);  addi r10, r5, 1;  mfctr r11;  stop)");
  const struct
  {
    const char* condition;
    u32 r3;
  } cases[] = {
      {"callstack(0x1230)", 0}, {"(r7 = r7 + 5) && 0", 13},          {"(r5 = r5 + 0x10) && 0", 3},
      {"(f1 = 1.1) && 0", 3},   {"(spr1 = 0) || (ctr = 9) && 0", 2},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.condition);
    std::string expected;
    for (const bool recompiler : {false, true})
    {
      AssembledGuest guest(image, {.recompiler = recompiler});
      std::string error;
      MemoryBreakPoints& checks = guest.system.GetPowerPC().GetMemoryBreakPoints();
      checks.Add({.start_address = DATA + 8,
                  .end_address = DATA + 11,
                  .is_break_on_read = true,
                  .is_break_on_write = true,
                  .break_on_hit = true,
                  .condition = Expression::Parse(c.condition, &error)});
      EXPECT_EQ(error, "");
      guest.Run();
      EXPECT_EQ(guest.state.gpr[3], c.r3);
      // The interpreter comes first in the loop, and its description is what the recompiler is
      // held against.
      if (!recompiler)
        expected = guest.Describe();
      EXPECT_EQ(guest.Describe(), expected);
      checks.Clear();
    }
  }
}

// The loads fill r29, r30 and r31 from DATA on, so the watch at DATA + 8 hits only with the third
// word, when r29, the base, could already be overwritten. Stopping must leave all three as they
// were, or the instruction could not be run again.
TEST(EitherCore, LeavesAllRegistersAloneWhenItStopsAtAWatch)
{
  // The assembler refuses a base among the loaded registers.
  const char* const accesses[] = {
      ".long 0xBBBD0000  # lmw r29, 0(r29)",
      ".long 0x7FBD64AA  # lswi r29, r29, 12",
      ".long 0x7FA0EC2A  # lswx r29, 0, r29",
      "stwcx. r4, r29, r5",
  };
  for (const char* access : accesses)
  {
    const std::string image = AssembleGuest(std::string(R"(
        lis r29, DATA@h;  li r30, 30;  li r31, 31;  li r4, 12;  mtxer r4;  li r5, 8
        lwarx r6, r29, r5;  cmpwi r4, 5;  li r7, 1
        )") + access + "\n mfcr r3;  mr r8, r31;  stop");
    ASSERT_FALSE(image.empty());
    std::string unwatched;
    // The run without a watch has to come first, as the other two must end in the same state after
    // they go on.
    for (const auto& [watched, recompiler] : {std::pair(false, false), {true, false}, {true, true}})
    {
      SCOPED_TRACE(std::string(access) + (recompiler ? ", recompiled" : ""));
      AssembledGuest guest(image, {.recompiler = recompiler, .adjust_recompiler = EnableDebugging});
      PowerPCManager& power_pc = guest.system.GetPowerPC();
      if (watched)
      {
        std::string error;
        power_pc.GetMemoryBreakPoints().Add({.start_address = DATA + 8,
                                             .end_address = DATA + 8,
                                             .is_break_on_read = true,
                                             .is_break_on_write = true,
                                             .break_on_hit = true,
                                             .condition = Expression::Parse("r7 == 1", &error)});
        guest.Run();
        // Nine instructions stand before the access.
        EXPECT_EQ(guest.state.pc, START + 9 * 4);
        EXPECT_THAT(std::span(guest.state.gpr).last(3), testing::ElementsAre(DATA, 30, 31));
        // 12 compared with 5 gives "greater"; a `stwcx.` that was stopped must not have replaced
        // it yet.
        EXPECT_EQ(guest.state.cr.Pack() >> 28, CR_GT);
      }
      guest.Run();
      power_pc.GetDebugInterface().ClearAll(Core::CPUThreadGuard(guest.system));
      if (!watched)
        unwatched = guest.Describe();
      EXPECT_EQ(guest.Describe(), unwatched);
    }
  }
}

// The guest loops forever, so only the event can end the run, and the tick count shows how late
// the stop comes: at most about 10 cycles.
TEST(EitherCore, StopsAtTheEventThatBreaks)
{
  const std::string image = AssembleGuest("1: addi r3, r3, 1;  b 1b");
  for (const bool recompiler : {false, true})
  {
    AssembledGuest guest(image, {.recompiler = recompiler});
    CoreTiming::CoreTimingManager& timing = guest.system.GetCoreTiming();
    {
      const Core::CPUThreadGuard guard(guest.system);
      const auto stop = [](Core::System& system, u64, s64) { system.GetCPU().Break(); };
      timing.ScheduleEvent(1000, timing.RegisterEvent("Break", stop));
    }
    guest.Run();
    EXPECT_NEAR(double(timing.GetTicks()), 1000, 10) << recompiler;
  }
}

// The guest makes two million calls and never returns from one, so nothing that the recompiler
// keeps on the host's stack for a call may pile up. A CTR of 0 shows that the loop was run to its
// end.
TEST(Jit64, KeepsToTheHostsStackWhenAnOverclockedGuestOnlyCalls)
{
  AssembledGuest guest(
      AssembleGuest("li32 r4, 2000000;  mtctr r4;  1: bl 2f;  trap;  2: bdnz 1b;  stop"),
      {.overclock = 1000, .recompiler = true});
  guest.Run();
  EXPECT_EQ(guest.state.spr[SPR_CTR], 0u);
}

TEST(Jit64, RunsAHookInThePlaceOfCodeThatItHasCompiled)
{
  // `bl`, `addi`, the three instructions of `stop` and 0x2C bytes of space make 0x40.
  constexpr u32 FUNCTION = START + 0x40;
  constexpr u32 LEAVE_CODE_HANDLER = 21;  // a hook that takes registers from the stack
  AssembledGuest guest(AssembleGuest("bl 1f; addi r3, r3, 1; stop; .space 0x2C; 1: li r3, 10; blr"),
                       {.recompiler = true});
  guest.Run();
  EXPECT_EQ(guest.state.gpr[3], 11u);

  const auto run_with_stack = [&]
  {
    guest.state.pc = START;
    guest.state.gpr[1] = DATA;
    guest.state.gpr[3] = 0;
    guest.Run();
    return guest.state.gpr[3];
  };
  // The hook finds its way back in this word of the stack, which leads to the `addi` behind the
  // call.
  guest.system.GetMemory().WriteU32(START + 4, DATA + 12);
  HLE::SetHook(FUNCTION, LEAVE_CODE_HANDLER);
  // The hook replaces `li r3, 10`, so only the `addi` counts and gives 1. The function is compiled
  // by then, so setting the hook has to take effect on existing code, and clearing it has to bring
  // back the 11.
  EXPECT_EQ(run_with_stack(), 1u);
  HLE::ClearHooks();
  EXPECT_EQ(run_with_stack(), 11u);
}

TEST(Jit64, TakesAnInterruptBehindAnInstructionThatIsKnownToRaiseThem)
{
  constexpr u32 BEHIND_STORE = START + 20;
  AssembledGuest guest(AssembleGuest(R"(
      li r3, 0;  lis r5, 0x0C00;  li r4, -1;  addic r4, r4, 1;  stw r4, 0x3000(r5)
      addic r3, r3, 1;  stop
    vector 0x500
      mfsrr0 r6;  stop)"),
                       {.recompiler = true});
  const auto interrupt = [&](Core::System& system, u32, u32)
  {
    guest.state.pending_exceptions |= EXCEPTION_EXTERNAL_INTERRUPT;
    // Tells the recompiler that the store which got here can raise interrupts, so that its code is
    // made again with a check behind it.
    system.GetJitInterface().CompileExceptionCheck(JitInterface::CHECK_AFTER_GATHER_PIPE_WRITE);
  };
  guest.system.GetMemory().GetMMIOMapping()->Register<u32>(0x0C003000, nullptr,
                                                           MMIO::ComplexWrite<u32>(interrupt));
  guest.Run();

  // The first run had external interrupts disabled and only served to make the store known. Its
  // interrupt is still pending and must go, or it would be taken at once when MSR_EE is set.
  guest.state.pending_exceptions = 0;
  guest.state.msr |= MSR_EE;
  guest.state.pc = START;
  guest.Run();
  EXPECT_EQ(guest.state.gpr[6], BEHIND_STORE);
  // The handler stopped the guest before `addic r3, r3, 1`. That instruction overwrites the carry,
  // so the carry of the earlier `addic` looks dead to the recompiler, yet the handler must find it
  // in the state.
  EXPECT_EQ(guest.state.gpr[3], 0u);
  EXPECT_TRUE(guest.state.GetCarry());
}

TEST(Jit64, SurvivesRandomWords)
{
  constexpr u32 WORDS = 0x1000, JUMPS = 800;
  // Each handler skips the instruction.
  const std::string image = AssembleGuest(R"(
      .irp address, 0x300, 0x600, 0x700, 0x800
        vector \address
          mfsrr0 r1;  addi r1, r1, 4;  mtsrr0 r1;  rfi
      .endr)");
  for (const u32 seed : {1u, 2u, 3u, 4u})
  {
    std::mt19937 random(seed);
    // The four seeds go through the four combinations of `mmu` and `fastmem`: 1 has neither, 2
    // only the first, 3 only the second and 4 both.
    AssembledGuest guest(
        image, {.mmu = seed % 2 == 0,
                .recompiler = true,
                .adjust_recompiler = [&](JitOptions& options) { options.fastmem = seed > 2; }});
    for (u32 i = 0; i < WORDS; ++i)
    {
      // Most words of opcode 31 are no instruction, and most instructions have that opcode.
      u32 word = u32(random());
      // One word in 16 stays as it came, be it a branch or no instruction at all. The rest are
      // drawn again until they are known instructions that don't branch, as branches would soon
      // lead out of the words.
      while (i % 16 != 0 && (!IsKnownInstruction(word) || GetOpInfo(word).type == OpType::Branch))
        word = i % 2 ? u32(random()) : (u32(random()) & 0x03FFFFFF) | 31 << 26;
      guest.system.GetMemory().WriteU32(word, START + 4 * i);
    }

    // Wherever the guest has got to, it is soon put back among the words.
    CoreTiming::CoreTimingManager& timing = guest.system.GetCoreTiming();
    u32 jumps = 0;
    // The callback schedules itself again and captures this pointer by reference, since the event
    // type exists only after the callback has been registered.
    CoreTiming::EventType* jump = nullptr;
    const auto put_back = [&](Core::System& system, u64, s64)
    {
      guest.TakeAlerts();
      // The MSR set below has no instruction translation, so the address has to be the physical
      // one.
      guest.state.pc = guest.state.next_pc = START - BASE + 4 * u32(random() % WORDS);
      guest.state.msr = MSR_FP | (random() % 4 ? MSR_DR : 0);
      guest.state.spr[SPR_GQR0 + random() % 8] = u32(random());
      // Three of four registers point into the data area, so that many loads and stores reach
      // memory instead of ending in an exception.
      for (u32& gpr : guest.state.gpr)
        gpr = random() % 4 ? DATA - BASE + u32(random() % 0x1000) : u32(random());
      system.GetPowerPC().OnMsrChanged();
      if (++jumps == JUMPS)
        system.GetCPU().Break();
      timing.ScheduleEvent(20, jump);
    };
    {
      const Core::CPUThreadGuard guard(guest.system);
      jump = timing.RegisterEvent("PutBack", put_back);
      timing.ScheduleEvent(0, jump);
    }
    guest.Run();
    EXPECT_EQ(jumps, JUMPS);
    guest.TakeAlerts();
  }
}

// The pool begins at an odd address, so the first aligned place is region[16], and 47 bytes hold
// just two entries of 16. Asking again for a known constant must give the copy that exists, with
// the last argument choosing the element; a new copy would not fit and would raise an alert.
TEST(ConstantPool, CopiesEachConstantOnce)
{
  static constexpr u32 FIRST[] = {1, 2, 3}, SECOND[] = {4, 5, 6, 7};
  alignas(16) u8 region[48];
  AlertRecorder alerts;
  ConstantPool pool;
  pool.Reset(std::span(region).subspan(1));

  EXPECT_EQ(pool.GetConstant(FIRST, 4, 3, 0), &region[16]);
  EXPECT_EQ(pool.GetConstant(SECOND, 4, 4, 0), &region[32]);
  EXPECT_EQ(*static_cast<const u32*>(pool.GetConstant(FIRST, 4, 3, 2)), 3u);
  EXPECT_EQ(alerts.Take(), "");
  // A known address with another count is an error, as is a new address when both places are
  // taken.
  pool.GetConstant(FIRST, 4, 2, 0);
  EXPECT_THAT(alerts.Take(), testing::HasSubstr("incorrect size"));
  pool.GetConstant(&FIRST[1], 4, 1, 0);
  EXPECT_THAT(alerts.Take(), testing::HasSubstr("run out of space"));
}

// The write comes from the test's own code and not from a compiled block, so the recompiler's
// fault handler must not swallow it. GoogleTest runs the crash in a child process, and the empty
// pattern accepts whatever it prints.
TEST(Jit64DeathTest, LeavesOtherFaultsToEndTheProcess)
{
  const auto crash = []
  {
    const TestMachine machine({.recompiler = true});
    *static_cast<volatile u8*>(machine.system.GetMemory().GetPhysicalBase() + 0x0C000000) = 1;
  };
  EXPECT_DEATH(crash(), "");
}
}  // namespace
