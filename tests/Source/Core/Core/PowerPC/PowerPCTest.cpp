/*
 * Checks how pending exceptions change the program counter and the machine state, how performance
 * counters raise theirs, and how the guest's rounding mode reaches the host. The first two tests
 * fill the shared PowerPCState by hand, call one step of the manager or a free function and
 * compare the registers. The last uses a state of its own, but changes the floating-point mode of
 * the running thread and has to restore it.
 */
#include "Core/PowerPC/PowerPC.h"

#include <xmmintrin.h>

#include <gtest/gtest.h>

#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/System.h"

using namespace PowerPC;

// The state belongs to the one System of the process, so it is reset on both sides of each test.
class Exceptions : public testing::Test
{
protected:
  void SetUp() override { power_pc.Shutdown(); }
  void TearDown() override { power_pc.Shutdown(); }

  PowerPCManager& power_pc = Core::System::GetInstance().GetPowerPC();
  PowerPCState& state = power_pc.GetState();
};

// One call delivers at most one exception, and left holds what must still be pending. SRR0 gets
// NEXT where the instruction counts as done and PC where it has to run again. The bit 0x200 goes
// to no vector: it is cleared, and takes a pending 0x008 with it.
TEST_F(Exceptions, AreDeliveredInTheirOrder)
{
  constexpr u32 PC = 0x80001000;
  constexpr u32 NEXT = 0x80002000;
  // Interrupts, floating point, machine checks, translation; and the same without interrupts.
  constexpr u32 MSR = 0x0000B032;
  constexpr u32 CLOSED = 0x00003032;
  constexpr u32 OLD_SRR1 = 0x00020000;

  struct
  {
    u32 pending, msr;
    u32 pc, srr0, srr1, new_msr, left;
  } const cases[] = {
      // Each one alone
      {0x010, MSR, 0x400, NEXT, 0x4000B032, 0x1000, 0},
      {0x080, MSR, 0x700, PC, 0x0002B032, 0x1000, 0},  // the cause stays in SRR1
      {0x002, MSR, 0xC00, NEXT, 0x0000B032, 0x1000, 0},
      {0x040, MSR, 0x800, PC, 0x0000B032, 0x1000, 0},
      {0x200, MSR, PC, 0, OLD_SRR1, MSR, 0},
      {0x008, MSR, 0x300, PC, 0x0000B032, 0x1000, 0},
      {0x020, MSR, 0x600, PC, 0x0000B032, 0x1000, 0},
      {0x004, MSR, 0x500, NEXT, 0x0000B032, 0x1000, 0},
      {0x100, MSR, 0xF00, NEXT, 0x0000B032, 0x1000, 0},
      {0x001, MSR, 0x900, NEXT, 0x0000B032, 0x1000, 0},
      // Neighbours in the order
      {0x090, MSR, 0x400, NEXT, 0x4000B032, 0x1000, 0x080},
      {0x082, MSR, 0x700, PC, 0x0002B032, 0x1000, 0x002},
      {0x042, MSR, 0xC00, NEXT, 0x0000B032, 0x1000, 0x040},
      {0x240, MSR, 0x800, PC, 0x0000B032, 0x1000, 0x200},
      {0x208, MSR, PC, 0, OLD_SRR1, MSR, 0},
      {0x028, MSR, 0x300, PC, 0x0000B032, 0x1000, 0x020},
      {0x024, MSR, 0x600, PC, 0x0000B032, 0x1000, 0x004},
      {0x104, MSR, 0x500, NEXT, 0x0000B032, 0x1000, 0x100},
      {0x101, MSR, 0xF00, NEXT, 0x0000B032, 0x1000, 0x001},
      // Interrupts wait for MSR[EE]; the others do not.
      {0x105, CLOSED, PC, 0, OLD_SRR1, CLOSED, 0x105},
      {0x00D, CLOSED, 0x300, PC, 0x00003032, 0x1000, 0x005},
      // Which bits of the MSR survive, and LE from ILE
      {0x002, 0xFFFFFFFF, 0xC00, NEXT, 0x87C0FFFF, 0xFFFB10C9, 0},
      {0x002, 0xFFFEFFFF, 0xC00, NEXT, 0x87C0FFFF, 0xFFFA10C8, 0},
      {0, MSR, PC, 0, OLD_SRR1, MSR, 0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(testing::Message() << std::hex << c.pending << " with MSR " << c.msr);
    state.pc = PC;
    state.next_pc = NEXT;
    state.msr = c.msr;
    state.spr[SPR_SRR0] = 0;
    state.spr[SPR_SRR1] = OLD_SRR1;
    state.pending_exceptions = c.pending;
    power_pc.CheckExceptions();

    EXPECT_EQ(state.pc, c.pc);
    // Without a delivery next_pc must stay as it was; otherwise both counters point to the vector.
    EXPECT_EQ(state.next_pc, c.pc == PC ? NEXT : c.pc);
    EXPECT_EQ(state.spr[SPR_SRR0], c.srr0);
    EXPECT_EQ(state.spr[SPR_SRR1], c.srr1);
    // Delivery clears the bits 0x0004EF36 and then copies ILE into LE, so 0x0000B032 becomes
    // 0x1000.
    EXPECT_EQ(state.msr, c.new_msr);
    EXPECT_EQ(state.pending_exceptions, c.left);
  }
}

// Each counter starts one below the sign bit, so any addition turns it negative: 0x7FFFFFFF + 5 is
// 0x80000004. PMC1 has its own enable bit, 0x8000, and the others share 0x4000.
TEST_F(Exceptions, ComeFromPerformanceCountersThatTurnNegative)
{
  struct
  {
    const char* what;
    u32 mmcr0, mmcr1;
    int counter;
    u32 added;
    bool raised;
  } const cases[] = {
      {"PMC1 counts cycles", 0x8000 | 1 << 6, 0, SPR_PMC1, 5, true},
      {"PMC1 without its enable bit", 0x4000 | 1 << 6, 0, SPR_PMC1, 5, false},
      {"PMC2 counts loads and stores", 0x4000 | 11, 0, SPR_PMC2, 3, true},
      {"PMC3 counts floating point", 0x4000, 11u << 27, SPR_PMC3, 2, true},
      {"PMC4 counts cycles", 0x4000, 1 << 22, SPR_PMC4, 5, true},
      {"PMC4 without its enable bit", 0x8000, 1 << 22, SPR_PMC4, 5, false},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    // Clears the counter and the pending exception of the case before, which would otherwise count
    // here too.
    power_pc.Shutdown();
    state.spr[SPR_MMCR0] = c.mmcr0;
    state.spr[SPR_MMCR1] = c.mmcr1;
    state.spr[c.counter] = 0x7FFFFFFF;
    EXPECT_EQ(power_pc.UpdatePerfMonitorFlag(), MODE_PERFORMANCE_MONITOR);
    // The arguments are cycles, loads and stores, and floating-point instructions, so the amount
    // added shows which one was counted.
    UpdatePerformanceMonitor(5, 3, 2, state);
    EXPECT_EQ(state.spr[c.counter], 0x7FFFFFFF + c.added);
    EXPECT_EQ(state.pending_exceptions, c.raised ? EXCEPTION_PERFORMANCE_MONITOR : 0);
  }
}

TEST(RoundingMode, ReachesTheHost)
{
  Core::SetCPUThreadFlag();
  PowerPCState state;
  // The low two bits of FPSCR choose the rounding, and 2 means towards positive infinity.
  state.fpscr = 2;
  RoundingModeUpdated(state);
  // Read before the mode is reset, and compared only afterwards, so that a failure cannot leave
  // the thread rounding upwards.
  const u32 host_mode = _MM_GET_ROUNDING_MODE();
  Common::SetHostFloatMode(0, false);
  Core::ClearCPUThreadFlag();
  EXPECT_EQ(host_mode, u32(_MM_ROUND_UP));
}
