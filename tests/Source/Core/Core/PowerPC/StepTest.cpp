/*
 * Executes hand-assembled guest instructions and checks the registers, memory and alerts that they
 * leave. The fixture brings up a machine under a CPU guard; Step writes a word at PC, points the
 * state there and steps the interpreter once, so successive steps share one address and pass
 * results on through registers and memory. Tests set registers directly, and a table row has to
 * reset what the row before it may have left. An alert that a test doesn't take fails it when the
 * machine goes down. The RunLoop tests use a DebuggedGuest and let it run by itself instead.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Core/Config/MainSettings.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/Debugger/Callstack.h"
#include "Core/HLE/HLE.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/StaticRecompHooks.h"
#include "Source/Core/Core/DebuggedGuest.h"

using namespace PowerPC;

/// Executes single instructions in a machine that is up, without translation.
class StepTest : public testing::Test
{
protected:
  static constexpr u32 PC = 0x1000;
  static constexpr u32 DATA = 0x4000;
  // Without this bit dcbz raises an alignment exception, so SetUp sets it for the tests that clear
  // blocks.
  static constexpr u32 HID0_CACHE = 0x00004000;
  static constexpr u32 HID2_ALL = 0xB0000000;  // paired singles, quantized accesses, locked cache

  // Only MSR_FP is set, so translation is off and addresses are physical. r1 becomes 0x5000, the
  // stack for the tests of hooks and stack walking.
  void SetUp() override
  {
    state.msr = MSR_FP;
    state.spr[SPR_HID0] = HID0_CACHE;
    state.spr[SPR_HID2] = HID2_ALL;
    state.gpr[1] = DATA + 0x1000;
  }

  // Goes through the memory manager and not the MMU, so addresses stay physical even after
  // TranslateData.
  void Put(u32 address, std::initializer_list<u32> words)
  {
    for (const u32 word : words)
    {
      memory.WriteU32(word, address);
      address += 4;
    }
  }

  /// 0x80000000 shows the memory to loads and stores.
  void TranslateData()
  {
    // Maps 256 MB to physical 0: 0x1FFF is the length mask 0x7FF shifted left by two, plus both
    // valid bits. The 2 in the lower half permits reads and writes.
    state.spr[SPR_DBAT0U] = 0x80001FFF;
    state.spr[SPR_DBAT0U + 1] = 2;
    // Registers written directly skip the work of mtspr and mtmsr, so the table and whatever
    // depends on the MSR are refreshed by hand. MSR_IR stays clear, and Step goes on fetching from
    // physical PC.
    machine.system.GetMMU().RebuildDataBATTable();
    state.msr |= MSR_DR;
    machine.system.GetPowerPC().OnMsrChanged();
  }

  void Step(u32 word)
  {
    Put(PC, {word});
    state.pc = PC;
    interpreter.SingleStep();
  }

  // The members below are initialized from the machine, so it has to be declared first.
  // Destruction runs backwards and releases the guard before the machine stops.
  TestMachine machine;
  Core::CPUThreadGuard guard{machine.system};
  PowerPCState& state = machine.state;
  Memory::MemoryManager& memory = machine.system.GetMemory();
  Interpreter& interpreter = machine.system.GetInterpreter();
};

TEST_F(StepTest, DeliversExceptionsAtTheInstructionThatRaisesThem)
{
  constexpr u32 PROGRAM = 0x700, ALIGNMENT = 0x600, NO_FPU = 0x800, DSI = 0x300, CALL = 0xC00;
  constexpr u32 ILLEGAL = 0x80000, PRIVILEGED = 0x40000, TRAP = 0x20000;
  struct
  {
    const char* text;
    u32 word, r4;
    u32 msr, hid0, hid2;
    // Bits that SRR1 gains over the old MSR. In this table only program exceptions have one:
    // ps_add with MSR_FP (0x2000) gives 0x2000 | 0x80000 = 0x82000.
    u32 vector, cause;
  } const cases[] = {
      {"ps_add", 0x1022182A, 0, MSR_FP, 0, 0x80000000, PROGRAM, ILLEGAL},
      {"psq_l", 0xE0240000, DATA, MSR_FP, 0, 0x20000000, PROGRAM, ILLEGAL},
      {"dcbz_l", 0x100027EC, DATA, 0, HID0_CACHE, 0xA0000000, PROGRAM, ILLEGAL},
      {"dcbz_l without any paired singles", 0x100027EC, DATA, 0, HID0_CACHE, 0, PROGRAM, ILLEGAL},
      {"fadd", 0xFC22182A, 0, 0, 0, HID2_ALL, NO_FPU, 0},
      {"ps_add", 0x1022182A, 0, 0, 0, HID2_ALL, NO_FPU, 0},
      {"lfs", 0xC0240000, DATA, 0, 0, 0, NO_FPU, 0},
      {"mcrfs", 0xFC800080, 0, 0, 0, 0, NO_FPU, 0},
      {"lmw", 0xBBE40000, DATA + 2, 0, 0, 0, ALIGNMENT, 0},
      {"stmw", 0xBFE40000, DATA, MSR_LE, 0, 0, ALIGNMENT, 0},
      {"lswi", 0x7C6404AA, DATA, MSR_LE, 0, 0, ALIGNMENT, 0},
      {"lwarx", 0x7C602028, DATA + 1, 0, 0, 0, ALIGNMENT, 0},
      {"stwcx.", 0x7C60212D, DATA + 1, 0, 0, 0, ALIGNMENT, 0},
      {"dcbz without a cache", 0x7C0027EC, DATA, 0, 0, 0, ALIGNMENT, 0},
      {"eciwx", 0x7C60226C, DATA, 0, 0, 0, DSI, 0},
      {"mfmsr", 0x7C6000A6, 0, MSR_PR, 0, 0, PROGRAM, PRIVILEGED},
      {"rfi", 0x4C000064, 0, MSR_PR, 0, 0, PROGRAM, PRIVILEGED},
      {"twi 31", 0x0FE00000, 0, 0, 0, 0, PROGRAM, TRAP},
      {"sc", 0x44000002, 0, 0, 0, 0, CALL, 0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    state.msr = c.msr;
    state.spr[SPR_HID0] = c.hid0;
    state.spr[SPR_HID2] = c.hid2;
    // Cleared so that a value from the previous row can't satisfy the checks; lwarx and stwcx.,
    // for example, expect the same DAR.
    state.spr[SPR_SRR1] = 0;
    state.spr[SPR_DAR] = 0;
    // r3 is the target of lswi, lwarx, eciwx and mfmsr, so a changed value means that the
    // instruction took effect despite its exception.
    state.gpr[3] = 0x1234;
    state.gpr[4] = c.r4;
    Step(c.word);
    EXPECT_EQ(state.pc, c.vector);
    EXPECT_EQ(state.pending_exceptions, 0u);
    // A system call resumes behind itself, at 0x1004. The others save their own address, 0x1000.
    EXPECT_EQ(state.spr[SPR_SRR0], c.vector == CALL ? PC + 4 : PC);
    EXPECT_EQ(state.spr[SPR_SRR1], c.msr | c.cause);
    EXPECT_EQ(state.gpr[3], 0x1234u);
    if (c.vector == ALIGNMENT || c.vector == DSI)
    {
      EXPECT_EQ(state.spr[SPR_DAR], c.r4);
    }
  }
}

TEST_F(StepTest, GoesOnAfterWordsThatAreNoInstruction)
{
  Step(0);
  EXPECT_EQ(state.pc, PC + 4);
  EXPECT_EQ(machine.TakeAlerts(), "");

  Step(0x04000000);
  EXPECT_EQ(state.pc, PC + 4);
  EXPECT_THAT(machine.TakeAlerts(),
              testing::HasSubstr("IntCPU: Unknown instruction 04000000 at PC = 00001000"));

  StaticRecompRuntime runtime{.dump_enabled = true};
  // The global points to a local object, so it is reset right after the one step that needs it.
  g_static_recomp_runtime = &runtime;
  testing::internal::CaptureStderr();
  Step(0x04000000);
  g_static_recomp_runtime = nullptr;
  // The step raises the same alert as before. It has to be taken here, or the machine's destructor
  // would fail the test.
  machine.TakeAlerts();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::AllOf(testing::HasSubstr("instruction pc=0x00001000 opcode=0x04000000"),
                             testing::HasSubstr("code* 0x00001000: 0x04000000\n")));
}

TEST_F(StepTest, StoresConditionallyOnlyWhereReserved)
{
  constexpr u32 LWARX_R3_R4 = 0x7C602028, STWCX_R5_R6 = 0x7CA0312D;
  Put(DATA, {1, 2});
  state.cr.Unpack(0);
  // Sets the summary overflow bit, which stwcx. copies to CR0. CR_SO is therefore expected whether
  // the store succeeds or not.
  state.SetXER(0x80000000);
  state.gpr[4] = DATA;
  state.gpr[5] = 7;

  Step(LWARX_R3_R4);
  state.gpr[6] = DATA + 4;
  // The reservation is for DATA, so a store to DATA + 4 fails and the word there stays 2.
  Step(STWCX_R5_R6);
  EXPECT_EQ(state.cr.GetField(0), CR_SO);
  EXPECT_EQ(memory.ReadU32(DATA + 4), 2u);

  state.gpr[6] = DATA;
  // The failed attempt has left the reservation in place, so this store succeeds. It also uses the
  // reservation up, which is why the 8 below is not stored.
  Step(STWCX_R5_R6);
  EXPECT_EQ(state.cr.GetField(0), CR_EQ | CR_SO);
  EXPECT_EQ(memory.ReadU32(DATA), 7u);

  state.gpr[5] = 8;
  Step(STWCX_R5_R6);
  EXPECT_EQ(state.cr.GetField(0), CR_SO);
  EXPECT_EQ(memory.ReadU32(DATA), 7u);
}

TEST_F(StepTest, TouchesNoMemoryForAnEmptyString)
{
  // There is nothing at this address, so that an access would raise an alert.
  state.gpr[4] = 0x60000001;
  // Both instructions take their byte count from the low bits of XER, so 0 means an empty string.
  state.SetXER(0);
  Step(0x7C60252A);  // stswx r3,0,r4
  Step(0x7C60242A);  // lswx r3,0,r4
  EXPECT_EQ(state.pc, PC + 4);
}

TEST_F(StepTest, ClearsCacheBlocks)
{
  constexpr u32 DCBZ_R4 = 0x7C0027EC, DCBZ_L_R4 = 0x100027EC;
  struct
  {
    u32 word, address;
    bool hack, cleared;
  } const cases[] = {
      {DCBZ_R4, 0x80007FE4, false, true},
      {DCBZ_R4, 0x80007FE4, true, false},
      {DCBZ_L_R4, 0x80007FE4, true, true},
      {DCBZ_R4, 0x80008004, true, true},
  };
  // The hack depends on the effective address, so the blocks have to be reached through
  // 0x80000000.
  TranslateData();
  for (const auto& c : cases)
  {
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::LowDCBZHack, c.hack);
    // Drops the upper address bits and the offset in the 32-byte block: 0x80007FE4 becomes 0x7FE0.
    const u32 block = c.address & 0x01FFFFE0;
    // Marks the first and last word of the block and the first word behind it, which has to
    // survive in every case.
    Put(block, {1, 0, 0, 0, 0, 0, 0, 1, 1});
    state.gpr[4] = c.address;
    Step(c.word);
    EXPECT_EQ(memory.ReadU32(block), !c.cleared);
    EXPECT_EQ(memory.ReadU32(block + 28), !c.cleared);
    EXPECT_EQ(memory.ReadU32(block + 32), 1u);
  }
  // The setting is not part of the machine, so it is turned off again for later tests.
  Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::LowDCBZHack, false);
}

TEST_F(StepTest, MovesBlocksToTheLockedCache)
{
  // 0x10 selects the direction from memory to cache and 0x02 starts the transfer. The length bits
  // are left at 0.
  constexpr u32 MTSPR_DMAL_R4 = 0x7C9BE3A6, LOAD_AND_TRIGGER = 0x12;
  constexpr u32 ALL = 128 * 32;  // what a length of 0 stands for
  Put(DATA, {0x01020304});
  // The first word ends the 4096 bytes and the second lies just behind them. A transfer that is
  // too long would put 9 at cache[4096].
  Put(DATA + ALL - 4, {0x05060708, 0x090A0B0C});
  state.spr[SPR_DMAU] = DATA;
  state.gpr[4] = 0xE0000000 | LOAD_AND_TRIGGER;
  Step(MTSPR_DMAL_R4);
  const u8* const cache = memory.GetL1Cache().data;
  EXPECT_EQ(cache[0], 1);
  EXPECT_EQ(cache[ALL - 1], 8);
  EXPECT_EQ(cache[ALL], 0);
  // The trigger bit reads back as 0 once the transfer is done; the direction bit stays.
  EXPECT_EQ(state.spr[SPR_DMAL], 0xE0000010u);
}

TEST_F(StepTest, LetsWaitingExceptionsComeWithTheMSR)
{
  constexpr u32 MTMSR_R3 = 0x7C600124;
  constexpr u32 FPSCR_FEX = 0x40000000, MSR_FE0 = 0x800;
  struct
  {
    const char* what;
    u32 pending, fpscr, new_msr;
    // An interrupt that mtmsr lets in comes after it, so SRR0 is PC + 4. The floating-point
    // exception is charged to mtmsr itself and saves PC. Both save the new MSR in SRR1.
    u32 pc, srr0, srr1, left;
  } const cases[] = {
      {"still closed", EXCEPTION_DECREMENTER, 0, 0, PC + 4, 0, 0, EXCEPTION_DECREMENTER},
      {"open", EXCEPTION_DECREMENTER, 0, MSR_EE, 0x900, PC + 4, MSR_EE, 0},
      {"a floating-point exception", 0, FPSCR_FEX, MSR_FE0, 0x700, PC, MSR_FE0 | 0x00100000, 0},
      {"one that is not wanted", 0, FPSCR_FEX, 0, PC + 4, 0, 0, 0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    state.msr = 0;
    state.spr[SPR_SRR0] = state.spr[SPR_SRR1] = 0;
    state.pending_exceptions = c.pending;
    state.fpscr = c.fpscr;
    state.gpr[3] = c.new_msr;
    Step(MTMSR_R3);
    EXPECT_EQ(state.pc, c.pc);
    EXPECT_EQ(state.spr[SPR_SRR0], c.srr0);
    EXPECT_EQ(state.spr[SPR_SRR1], c.srr1);
    EXPECT_EQ(state.pending_exceptions, c.left);
  }
}

TEST_F(StepTest, ReachesSegmentsAndClocks)
{
  state.msr = 0;
  state.gpr[3] = 0x00123456;
  state.gpr[4] = 0x9ABCDEF0;  // segment 9
  // The top four bits of r4 choose the segment: 0x9ABCDEF0 >> 28 is 9. The immediate forms mfsr
  // and mtsr must reach the same register.
  Step(0x7C6021E4);           // mtsrin r3,r4
  Step(0x7CA904A6);           // mfsr r5,9
  EXPECT_EQ(state.gpr[5], 0x00123456u);
  Step(0x7C8901A4);  // mtsr 9,r4
  Step(0x7CA02526);  // mfsrin r5,r4
  EXPECT_EQ(state.gpr[5], 0x9ABCDEF0u);

  // A fixed time base makes both halves predictable. The override is global and is withdrawn
  // before anything else runs.
  g_time_base_override = {true, 0x1122334455667788};
  Step(0x7C6C42E6);  // mftb r3
  Step(0x7C8D42E6);  // mftbu r4
  g_time_base_override = {};
  EXPECT_EQ(state.gpr[3], 0x55667788u);
  EXPECT_EQ(state.gpr[4], 0x11223344u);

  Step(0x7C6C43A6);  // mttb r3, by the number that only reads it
  EXPECT_EQ(machine.TakeAlerts(), "Illegal Write to TL/TU\n");
  state.gpr[3] = 0x0C008020;
  Step(0x7C79E3A6);  // mtspr WPAR, r3
  EXPECT_THAT(machine.TakeAlerts(),
              testing::HasSubstr("Gather pipe changed to unexpected address 0c008020 @ PC 00001000"
                                 "\n\n  Condition: ppc_state.spr[SPR_WPAR] == "
                                 "GPFifo::GATHER_PIPE_PHYSICAL_ADDRESS\n"));

  // The decrementer interrupts when the guest takes it below zero, too.
  const auto set_decrementer = [&](u32 value)
  {
    // The MSR is 0 here, so the exception stays pending and can be returned instead of being
    // delivered. Clearing it first keeps the previous call out of the result.
    state.pending_exceptions = 0;
    state.gpr[3] = value;
    Step(0x7C7603A6);  // mtdec r3
    return state.pending_exceptions;
  };
  EXPECT_EQ(set_decrementer(0x10), 0u);
  // Only a top bit that goes from 0 to 1 counts: from 0x10 to 0x80000000 it does, from there to
  // 0x80000001 it was already set.
  EXPECT_EQ(set_decrementer(0x80000000), EXCEPTION_DECREMENTER);
  EXPECT_EQ(set_decrementer(0x80000001), 0u);
  Step(0x7CB602A6);  // mfdec r5
  EXPECT_EQ(state.gpr[5], 0x80000001u);
}

TEST_F(StepTest, ReplacesGuestCodeByHooks)
{
  constexpr u32 RETURN_TRAMPOLINE = 21;
  // The hook loads its frame from r1 + 8 on: r1, the pc, LR and CR, then two doublewords for each
  // floating-point register, beginning with ps0 and ps1 of register 0.
  Put(state.gpr[1] + 8, {0x5000, 0x2000, 0x3000, 0x12345678, 0x3FF00000, 0, 0x40000000, 1});
  HLE::SetHook(PC, RETURN_TRAMPOLINE);
  // This word raises an alert when it executes, so the test would fail if the hook only ran in
  // front of it.
  Step(0x04000000);  // must not execute
  HLE::ClearHooks();
  EXPECT_EQ(state.pc, 0x2000u);
  EXPECT_EQ(state.gpr[1], 0x5000u);
  EXPECT_EQ(state.spr[SPR_LR], 0x3000u);
  EXPECT_EQ(state.cr.Pack(), 0x12345678u);
  EXPECT_EQ(state.ps[0].ps0, 0x3FF0000000000000u);
  EXPECT_EQ(state.ps[0].ps1, 0x4000000000000001u);

  EXPECT_EQ(
      HLE::LookupHook(machine.system.GetPPCSymbolDatabase(), PC, HLE::CPUCore::Interpreter).type,
      HLE::HookType::None);
  HLE::Execute(guard, PC, 23);
  EXPECT_EQ(machine.TakeAlerts(), "HLE system tried to call an undefined HLE function 23.\n");
}

TEST_F(StepTest, CountsTheFirstRunsOfTheCheatCodeHandler)
{
  constexpr u32 CODE_HANDLER = 20;
  constexpr u32 STATUS = 0x1800, MODULE = 0x30C8;
  struct
  {
    // The count goes from 0xD01F1BAD up to 0xD01F1BB2 and stays there; any other status, such as
    // 0, starts it. The hook remembers the module between steps, so the order of the rows matters:
    // rows five and six differ only in what came before.
    u32 module, status, new_status;
  } const cases[] = {
      {0, 0, 0xD01F1BAE},
      {0, 0xD01F1BAD, 0xD01F1BAE},
      {0, 0xD01F1BB1, 0xD01F1BB2},
      {0, 0xD01F1BB2, 0xD01F1BB2},
      {0x80100000, 0xD01F1BB2, 0xD01F1BAE},  // another module: counts anew
      {0x80100000, 0xD01F1BB2, 0xD01F1BB2},
      {0, 0xD01F1BB2, 0xD01F1BAE},
  };
  TranslateData();
  HLE::SetHook(PC, CODE_HANDLER);
  for (const auto& c : cases)
  {
    Put(MODULE, {c.module});
    Put(STATUS, {c.status});
    state.gpr[3] = 0;
    // r3 was 0, so the 1 shows that this hook lets the replaced instruction run, unlike the
    // trampoline above.
    Step(0x38600001);  // li r3, 1: executes after the hook
    EXPECT_EQ(memory.ReadU32(STATUS), c.new_status);
    EXPECT_EQ(state.gpr[3], 1u);
  }
  HLE::ClearHooks();
}

TEST_F(StepTest, WalksTheStack)
{
  const u32 stack = state.gpr[1];
  const auto walk = [&]
  {
    std::vector<u32> calls;
    Pelorin_Debugger::WalkStack(guard, [&](u32 address) { calls.push_back(address); });
    return calls;
  };

  // A frame holds the address of its caller's frame and, four bytes on, a return address. The walk
  // starts with the caller's frame at stack + 16, so the 0 at stack + 4 is not reported, and it
  // ends at 0xFFFFFFFC.
  Put(stack, {stack + 16, 0, 0, 0, stack + 32, 0x1111, 0, 0, 0xFFFFFFFC, 0x2222});
  EXPECT_EQ(walk(), (std::vector<u32>{0x1111, 0x2222}));

  // Such a chain has no end, so the walk has to stop by its limit of 20 frames.
  Put(stack, {stack, 0x3333});  // a frame that is its own caller
  EXPECT_EQ(walk(), std::vector<u32>(20, 0x3333));

  std::vector<Pelorin_Debugger::CallstackEntry> entries;
  state.spr[SPR_LR] = 0;
  EXPECT_FALSE(Pelorin_Debugger::GetCallstack(guard, &entries));
  EXPECT_EQ(entries.at(0).name, "(error: LR=0)");

  entries.clear();
  Put(stack, {0xFFFFFFFC});
  // The entry shows the call and not the return address: 0x2004 - 4 = 0x2000.
  state.spr[SPR_LR] = 0x2004;
  EXPECT_TRUE(Pelorin_Debugger::GetCallstack(guard, &entries));
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].name, " *  ---  [ LR = 00002000 ]\n");
  EXPECT_EQ(entries[0].address, 0x2000u);
}

TEST(RunLoop, PausesAtThePanicItself)
{
  constexpr u32 UNKNOWN = 0x04000000, READ_NOWHERE = 0x80640000;  // lwz r3, 0(r4)
  for (const u32 word : {UNKNOWN, READ_NOWHERE})
  {
    DebuggedGuest guest({.pause_on_panic = true});
    // The branch leads back to the failing word, so a guest that didn't pause at once would raise
    // the alert again.
    guest.Load({word, 0x4BFFFFFC});  // b -4
    guest.state.gpr[4] = 0x20000000;
    guest.Run();
    const std::string alerts = guest.TakeAlerts();
    EXPECT_EQ(alerts.find(" PC "), alerts.rfind(" PC ")) << "one alert";
  }
}

TEST(RunLoop, CountsCyclesInEmptyMemory)
{
  constexpr u32 WORDS = 1000;
  DebuggedGuest guest;
  guest.Load({});
  // Zero words are passed over one by one, so the guest reaches this breakpoint after 1000 of
  // them, and they must have taken at least 1000 ticks.
  guest.system.GetPowerPC().GetBreakPoints().Add(DebuggedGuest::CODE + 4 * WORDS);
  const s64 start = guest.system.GetCoreTiming().GetTicks();
  guest.Run();
  EXPECT_EQ(guest.state.pc, DebuggedGuest::CODE + 4 * WORDS);
  EXPECT_GE(guest.system.GetCoreTiming().GetTicks() - start, WORDS);
}
