/*
 * Feeds single instruction words, written as raw numbers, to the interpreter and compares the
 * registers they leave with tables of expected values. The fixture works on the global system
 * instance, so registers carry over from one case to the next, and the loops first set again what
 * a case depends on. Where control goes is read from next_pc, because no test of the fixture lets
 * the CPU fetch from memory. The last test is different: it builds a machine of its own and steps
 * its CPU, so that the whole way into the exception handler is taken.
 */
#include "Core/PowerPC/Interpreter/Interpreter.h"

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "Source/Core/Core/TestMachine.h"

using namespace PowerPC;

// The results of integer, memory and floating-point instructions are held against qemu-ppc by the
// sweep of guest programs. Here stands what that cannot show.
class InterpreterTest : public testing::Test
{
protected:
  static constexpr u32 PC = 0x80001000;

  void SetUp() override
  {
    // The thread is marked as the CPU's before the processor state is touched, and TearDown()
    // removes the mark only after its own Shutdown().
    Core::SetCPUThreadFlag();
    system.GetPowerPC().Shutdown();
    state.pc = PC;
    state.next_pc = PC + 4;
  }
  void TearDown() override
  {
    system.GetPowerPC().Shutdown();
    Core::ClearCPUThreadFlag();
  }

  // The word is handed over directly, so nothing has to lie in memory at PC. The Branches test
  // relies on pc staying the same from case to case, as its targets are all given relative to PC.
  void Execute(u32 word) { interpreter.ExecuteInstruction(word); }

  // Members are initialised in the order of their declaration, and the two below are taken from
  // this one, so it has to stay first.
  Core::System& system = Core::System::GetInstance();
  Interpreter& interpreter = system.GetInterpreter();
  PowerPCState& state = system.GetPowerPC().GetState();
};

TEST_F(InterpreterTest, Branches)
{
  // Both targets have low bits set to show that a branch drops them: LR leads to 0x80002000 and
  // CTR_TARGET to 0x80003000, while the registers themselves keep all their bits.
  constexpr u32 LR = 0x80002003, CTR_TARGET = 0x80003002;
  constexpr u32 NOT_TAKEN = PC + 4;
  struct
  {
    const char* text;
    u32 word, ctr, cr;
    u32 next_pc, new_ctr, new_lr;
  } const cases[] = {
      {"b -4", 0x4BFFFFFC, 0, 0, PC - 4, 0, LR},
      {"bla 0x100", 0x48000103, 0, 0, 0x100, 0, PC + 4},
      {"bc 20,0,+8", 0x42800008, 7, 0, PC + 8, 7, LR},
      {"beq +8", 0x41820008, 0, 0x20000000, PC + 8, 0, LR},
      {"beq +8, other field", 0x41820008, 0, 0x02000000, NOT_TAKEN, 0, LR},
      {"bne cr6,+8", 0x409A0008, 0, 0, PC + 8, 0, LR},
      {"bdnz +8", 0x42000008, 2, 0, PC + 8, 1, LR},
      {"bdnz +8, last", 0x42000008, 1, 0, NOT_TAKEN, 0, LR},
      {"bdnz +8, wraps", 0x42000008, 0, 0, PC + 8, 0xFFFFFFFF, LR},
      {"bdz +8", 0x42400008, 1, 0, PC + 8, 0, LR},
      {"bdnzt eq,+8 counts though not taken", 0x41020008, 5, 0, NOT_TAKEN, 4, LR},
      {"bdnzt eq,+8", 0x41020008, 5, 0x20000000, PC + 8, 4, LR},
      {"beql +8 links though not taken", 0x41820009, 0, 0, NOT_TAKEN, 0, PC + 4},
      {"beqlrl links though not taken", 0x4D820021, 0, 0, NOT_TAKEN, 0, PC + 4},
      {"blrl goes to the old LR", 0x4E800021, 0, 0, LR & ~3, 0, PC + 4},
      {"bdnzlr", 0x4E000020, 1, 0, NOT_TAKEN, 0, LR},
      {"bctrl", 0x4E800421, CTR_TARGET, 0, CTR_TARGET & ~3, CTR_TARGET, PC + 4},
      {"bcctr that should count does not", 0x4E000420, CTR_TARGET, 0, CTR_TARGET & ~3, CTR_TARGET,
       LR},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    // A branch that is not taken leaves next_pc alone, so the target of the case before has to be
    // wiped out here.
    state.next_pc = PC + 4;
    state.spr[SPR_LR] = LR;
    state.spr[SPR_CTR] = c.ctr;
    state.cr.Unpack(c.cr);
    Execute(c.word);
    EXPECT_EQ(state.next_pc, c.next_pc);
    EXPECT_EQ(state.spr[SPR_CTR], c.new_ctr);
    EXPECT_EQ(state.spr[SPR_LR], c.new_lr);
  }
}

// Hits are kept apart by whether instruction translation was on, and are keyed by address,
// destination and instruction word. With a condition register of 0 the `beq` falls through twice,
// so its destination is PC + 4 and not PC + 8, and its count is 2. The `blr` runs once with
// recording and once without, and must count 1.
TEST_F(InterpreterTest, RecordsBranchesWhenAsked)
{
  constexpr u32 BEQ = 0x41820008, BLR = 0x4E800020;
  BranchRecorder& recorder = system.GetPowerPC().GetBranchRecorder();
  recorder.SetRecording(true);
  state.cr.Unpack(0);
  state.msr = MSR_IR;
  Execute(BEQ);
  Execute(BEQ);
  state.msr = 0;
  Execute(BLR);
  recorder.SetRecording(false);
  Execute(BLR);

  EXPECT_EQ(recorder.GetNotTaken(true), (BranchRecorder::Hits{{{PC, PC + 4, BEQ}, 2}}));
  EXPECT_EQ(recorder.GetTaken(false), (BranchRecorder::Hits{{{PC, 0, BLR}, 1}}));
  EXPECT_TRUE(recorder.GetTaken(true).empty() && recorder.GetNotTaken(false).empty());
}

// A division by zero gives 0 for a dividend that is not negative and all ones for a negative one,
// and 0x80000000 / -1 gives all ones too. Ordinary quotients are cut towards zero, as -7 / 2 = -3
// shows.
TEST_F(InterpreterTest, DividesWhereTheQuotientIsOpen)
{
  constexpr u32 DIVWO_RC = 0x7C642FD7, DIVWUO = 0x7C642F96;
  constexpr u32 OVERFLOW = 0xC0000000;
  struct
  {
    u32 word, a, b, quotient, xer;
  } const cases[] = {
      {DIVWO_RC, 5, 0, 0, OVERFLOW},
      {DIVWO_RC, u32(-5), 0, 0xFFFFFFFF, OVERFLOW},
      {DIVWO_RC, 0x80000000, 0xFFFFFFFF, 0xFFFFFFFF, OVERFLOW},
      {DIVWO_RC, u32(-7), 2, u32(-3), 0},
      {DIVWUO, 5, 0, 0, OVERFLOW},
  };
  for (const auto& c : cases)
  {
    // The summary overflow bit is sticky: left over from the case before, it would spoil the -7 /
    // 2 case, which expects an XER of 0.
    state.SetXER(0);
    state.gpr[4] = c.a;
    state.gpr[5] = c.b;
    Execute(c.word);
    EXPECT_EQ(state.gpr[3], c.quotient) << c.a << " / " << c.b;
    EXPECT_EQ(state.GetXER(), c.xer) << c.a << " / " << c.b;
    if (c.word == DIVWO_RC)
    {
      // No signed case has a positive quotient, so a choice between "less" and "equal" is enough
      // here. A new case with a positive one would need CR_GT.
      EXPECT_EQ(state.cr.GetField(0), (c.xer ? CR_SO : 0) | (s32(c.quotient) < 0 ? CR_LT : CR_EQ));
    }
  }
}

// Signed and unsigned conditions are told apart by -1 against 0: `twlt` traps, but `twllt` sees
// 0xFFFFFFFF and does not. Immediates are sign-extended, so 5 is not above 0xFFFFFFFF for
// `twlgti`. SRR0 must name the trapping instruction and not the next one.
TEST_F(InterpreterTest, TrapsAtTheInstructionItself)
{
  struct
  {
    const char* text;
    u32 word, a, b;
    bool trap;
  } const cases[] = {
      {"tw 31", 0x7FE42808, 1, 2, true},         {"tw 0", 0x7C042808, 1, 2, false},
      {"twlt", 0x7E042808, u32(-1), 0, true},    {"twllt", 0x7C442808, u32(-1), 0, false},
      {"twlgt", 0x7C242808, u32(-1), 0, true},   {"twgt", 0x7D042808, u32(-1), 0, false},
      {"twgti r4,-1", 0x0D04FFFF, 0, 0, true},   {"tweqi r4,-1", 0x0C84FFFF, u32(-1), 0, true},
      {"twlgti r4,-1", 0x0C24FFFF, 5, 0, false},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    state.pc = PC;
    state.next_pc = PC + 4;
    state.gpr[4] = c.a;
    state.gpr[5] = c.b;
    Execute(c.word);
    EXPECT_EQ(state.next_pc, c.trap ? 0x700 : PC + 4);
    if (c.trap)
    {
      EXPECT_EQ(state.spr[SPR_SRR0], PC);
      EXPECT_EQ(state.spr[SPR_SRR1], 0x00020000u);
    }
  }
}

TEST_F(InterpreterTest, RefusesTheUserWhatIsPrivileged)
{
  constexpr u32 MFSPR_R3 = 0x7C6002A6, MTSPR_R3 = 0x7C6003A6;
  // The instruction holds the two halves of the register number swapped. For 272 the low five bits
  // are 16 and the rest is 8, which gives 0x00100000 | 0x00004000, so `mfspr r3, 272` becomes
  // 0x7C7042A6.
  const auto spr = [](u32 number) { return (number & 31) << 16 | number >> 5 << 11; };
  struct
  {
    const char* text;
    u32 word;
    bool allowed;
  } const cases[] = {
      {"mflr", MFSPR_R3 | spr(SPR_LR), true},
      {"mtctr", MTSPR_R3 | spr(SPR_CTR), true},
      {"mfspr SPRG0", MFSPR_R3 | spr(272), false},
      {"mtspr SPRG0", MTSPR_R3 | spr(272), false},
      {"mtspr TBL", MTSPR_R3 | spr(SPR_TL_WRITE), false},
      {"rfi", 0x4C000064, false},
      {"mfmsr", 0x7C6000A6, false},
      {"mtmsr", 0x7C600124, false},
      {"mfsr", 0x7C6304A6, false},
      {"mfsrin", 0x7C602526, false},
      {"mtsr", 0x7C6301A4, false},
      {"mtsrin", 0x7C6021E4, false},
      {"tlbie", 0x7C002264, false},
      {"tlbsync", 0x7C00046C, false},
      {"dcbi", 0x7C0323AC, false},
      {"mfcr", 0x7C600026, true},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.text);
    state.pending_exceptions = 0;
    state.msr = MSR_PR;
    state.spr[SPR_SRR1] = 0;
    state.gpr[3] = 0x1234;
    Execute(c.word);
    EXPECT_EQ(state.pending_exceptions, c.allowed ? 0 : EXCEPTION_PROGRAM);
    EXPECT_EQ(state.spr[SPR_SRR1], c.allowed ? 0u : 0x00040000u);
    // A refused instruction must have had no effect. Allowed ones are exempt, since `mflr` and
    // `mfcr` do write r3.
    EXPECT_TRUE(c.allowed || (state.gpr[3] == 0x1234 && state.msr == MSR_PR));
  }
}

// The first case shows which bits come from SRR1, the second which ones stay from the old MSR. The
// two masks leave out 0x00040000, which is neither copied nor kept: it is cleared in both cases.
TEST_F(InterpreterTest, ReturnsFromInterrupts)
{
  struct
  {
    u32 msr, srr1, new_msr;
  } const cases[] = {{0, 0xFFFFFFFF, 0x87C0FFFF}, {0xFFFFBFFF, 0, 0x783B0000}};
  for (const auto& c : cases)
  {
    state.msr = c.msr;
    state.spr[SPR_SRR0] = 0x80004001;
    state.spr[SPR_SRR1] = c.srr1;
    Execute(0x4C000064);
    EXPECT_EQ(state.next_pc, 0x80004001);
    EXPECT_EQ(state.msr, c.new_msr);
  }
}

TEST_F(InterpreterTest, KeepsOfSpecialRegistersWhatTheHardwareKeeps)
{
  struct
  {
    const char* name;
    u32 number, old_value, written, read;
  } const cases[] = {
      {"XER", SPR_XER, 0, 0xE000FF85, 0xE000FF05},
      {"XER without its reserved bits", SPR_XER, 0, 0x1FFF0000, 0},
      {"PVR", SPR_PVR, 0x00083214, 5, 0x00083214},
      {"HID1", SPR_HID1, 0, 0xFFFFFFFF, 0xF8000000},
      {"HID2", SPR_HID2, 0, 0xFFFFFFFF, 0xF0FF0000},
      {"HID2 with errors", SPR_HID2, 0x05000000, 0, 0x05000000},
      {"IABR", 1010, 0, 0xFFFFFFFF, 0xFFFFFFFE},
      {"SPRG0", 272, 0, 0x12345678, 0x12345678},
      // The thermometer says 42; the threshold stands from bit 23 on.
      {"THRM1 above", 1020, 0, 43u << 23 | 5, 0xC0000000 | 43u << 23 | 5},
      {"THRM1 not above", 1020, 0, 42u << 23 | 5, 0x40000000 | 42u << 23 | 5},
      {"THRM1 below", 1020, 0, 41u << 23 | 1, 0xC0000000 | 41u << 23 | 1},
      {"THRM1 off", 1020, 0, 43u << 23 | 4, 43u << 23 | 4},
  };
  for (const auto& c : cases)
  {
    state.spr[c.number] = c.old_value;
    state.spr[1022] = 1;  // the thermometer's switch
    const u32 field = (c.number & 31) << 16 | c.number >> 5 << 11;
    state.gpr[3] = c.written;
    // The value goes in from r3 by `mtspr` and comes back into r4 by `mfspr`, so both directions
    // are covered; only old_value is put into the state directly. The two HID2 cases together show
    // that a write neither sets nor clears the error bits.
    Execute(0x7C6003A6 | field);
    Execute(0x7C8002A6 | field);
    EXPECT_EQ(state.gpr[4], c.read) << c.name;
  }
}

TEST(Interpreter, RefusesMisalignedFloatingPointAccesses)
{
  constexpr u32 CODE = 0x3000, ADDRESS = 0x4002;
  // With f1, 0(r5) and f1, r5, r0: lfs, lfdu, stfsu, stfd, lfsux, stfiwx
  for (const u32 word :
       {0xC0250000u, 0xCC250000u, 0xD4250000u, 0xD8250000u, 0x7C25046Eu, 0x7C2507AEu})
  {
    TestMachine machine;
    machine.system.GetMemory().WriteU32(word, CODE);
    machine.state.pc = machine.state.next_pc = CODE;
    // Without this bit the floating-point unavailable exception would come before the alignment
    // check. Data translation stays off, so ADDRESS is physical, and the indexed forms reach it
    // only while r0 is 0, as in a new machine.
    machine.state.msr = PowerPC::MSR_FP;
    machine.state.gpr[5] = ADDRESS;
    machine.system.GetCPU().Step();
    EXPECT_EQ(machine.state.pc, 0x600u) << std::hex << word;
    EXPECT_EQ(machine.state.spr[PowerPC::SPR_SRR0], CODE);
    EXPECT_EQ(machine.state.spr[PowerPC::SPR_DAR], ADDRESS);
  }
}
