/*
 * Checks breakpoints and memory checks on short guest programs: where the CPU stops, what has
 * executed by then, and what is logged. Most tests load code, set breakpoints and call `Run`,
 * which returns when the CPU stands; the registers then tell how far it got. Others query the two
 * lists directly. The last two edit breakpoints from other threads while a CPU runs or machines
 * come and go.
 */
#include "Core/Debugger/BreakPoints.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/JitInterface.h"
#include "Source/Core/Core/DebuggedGuest.h"
#include "Source/Core/Core/PowerPC/ListeningCore.h"

using namespace PowerPC;

namespace
{
constexpr u32 CODE = DebuggedGuest::CODE;
constexpr u32 LOOP = 0x48000000;  // b .

class Breakpoints : public testing::Test
{
protected:
  // Declared first, since the two references below are taken from it.
  DebuggedGuest guest;
  BreakPoints& breakpoints = guest.system.GetPowerPC().GetBreakPoints();
  MemoryBreakPoints& checks = guest.system.GetPowerPC().GetMemoryBreakPoints();
};

// Both ends are included, so equal addresses watch a single byte.
MemoryBreakPoint Watch(u32 first, u32 last, bool read, bool write)
{
  return {.start_address = first,
          .end_address = last,
          .is_break_on_read = read,
          .is_break_on_write = write,
          .break_on_hit = true};
}
}  // namespace

TEST_F(Breakpoints, StopInFrontOfTheInstructionEachTime)
{
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x4BFFFFFC,  // b -4
  });
  breakpoints.Add(CODE);
  // The first run stops before anything has executed, with r3 at 0. Each later one must get past
  // the breakpoint it stands on and go once round the loop, which gives 1 and then 2.
  for (u32 round = 0; round < 3; ++round)
  {
    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE);
    EXPECT_EQ(guest.state.gpr[3], round);
  }
  breakpoints.SetEnabled(CODE, false);
  // A temporary breakpoint is gone once it has been hit.
  breakpoints.SetTemporary(CODE + 4);
  guest.Run();
  EXPECT_EQ(guest.state.pc, CODE + 4);
  EXPECT_FALSE(breakpoints.IsAddressBreakPoint(CODE + 4));
}

// The handler is a lone rfi, which returns to where the interrupt came. Were the interrupt taken
// before the addi, the return would lead to the breakpoint again with r3 unchanged, and the guest
// would never get on.
TEST_F(Breakpoints, LetTheInstructionExecuteBeforeAnInterrupt)
{
  constexpr u32 DECREMENTER_VECTOR = 0x900, RFI = 0x4C000064;
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x4BFFFFFC,  // b -4
  });
  guest.Write(DECREMENTER_VECTOR, RFI);
  guest.state.msr = MSR_EE;
  breakpoints.Add(CODE);
  for (u32 round = 0; round < 3; ++round)
  {
    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE);
    EXPECT_EQ(guest.state.gpr[3], round);
    guest.state.pending_exceptions = EXCEPTION_DECREMENTER;
  }
  // The last round leaves an interrupt pending that no run has taken.
  guest.state.pending_exceptions = 0;
}

TEST_F(Breakpoints, DoNotStopWhoHasSteppedOntoThem)
{
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x38630001,  // addi r3, r3, 1
      0x4BFFFFF8,  // b -8
  });
  breakpoints.Add(CODE);
  breakpoints.Add(CODE + 4);
  guest.Run();
  // The step executes the first addi and ends on the second breakpoint. The next run must not stop
  // there again but go round to CODE, by which time r3 is 2.
  guest.system.GetCPU().Step();
  EXPECT_EQ(guest.state.pc, CODE + 4);
  guest.Run();
  EXPECT_EQ(guest.state.pc, CODE);
  EXPECT_EQ(guest.state.gpr[3], 2u);
}

TEST_F(Breakpoints, AreOneForEachAddress)
{
  breakpoints.Add(0x1000);
  breakpoints.Add(0x2000);
  EXPECT_TRUE(breakpoints.SetEnabled(0x1000, false));
  EXPECT_FALSE(breakpoints.SetEnabled(0x3000, false));
  // Adding at a known address replaces the options but leaves the breakpoint disabled, and the
  // list doesn't grow.
  breakpoints.Add(0x1000, false, true, std::nullopt);
  ASSERT_EQ(breakpoints.GetBreakPoints().size(), 2u);
  const BreakPoint first = breakpoints.GetBreakPoints()[0];
  EXPECT_TRUE(first.address == 0x1000 && !first.is_enabled && first.log_on_hit);
  EXPECT_FALSE(first.break_on_hit);

  // Toggling removes the disabled breakpoint, and toggling again adds a new one, which is enabled.
  EXPECT_FALSE(breakpoints.Toggle(0x1000));
  EXPECT_TRUE(breakpoints.Toggle(0x1000));
  EXPECT_TRUE(breakpoints.GetBreakPoint(0x1000)->is_enabled);
  EXPECT_FALSE(breakpoints.Remove(0x3000));

  // The temporary breakpoint is kept apart from the lasting one at the same address: Remove takes
  // only the latter, Clear both.
  breakpoints.SetTemporary(0x1000);
  EXPECT_TRUE(breakpoints.Remove(0x1000));
  EXPECT_TRUE(breakpoints.IsAddressBreakPoint(0x1000));
  breakpoints.Clear();
  EXPECT_FALSE(breakpoints.IsAddressBreakPoint(0x1000) || breakpoints.IsAddressBreakPoint(0x2000));
}

TEST_F(Breakpoints, WatchedInstructionsExecuteOnceWhenTheCPUGoesOn)
{
  constexpr u32 DATA = 0x4000, STACK = 0x5000;
  for (const bool translated : {false, true})
  {
    SCOPED_TRACE(translated ? "translated" : "real");
    guest.Load({
        0x80640000,  // lwz r3, 0(r4)
        0x9421FFF0,  // stwu r1, -16(r1)
        LOOP,
    });
    guest.SetTranslation(translated);
    guest.Write(DATA, 0x12345678);
    // The first pass has left the old stack pointer here, so it is cleared for the second.
    guest.Write(STACK - 16, 0);
    guest.state.gpr[1] = STACK;
    guest.state.gpr[3] = 0;
    guest.state.gpr[4] = DATA;
    // Neither check begins where its access does. The load covers DATA to DATA + 3 and touches the
    // check with its last byte; the store covers STACK - 16 to STACK - 13, and its check begins
    // below that.
    checks.Add(Watch(DATA + 3, DATA + 3, true, false));
    checks.Add(Watch(STACK - 20, STACK - 14, false, true));
    breakpoints.Add(CODE + 8);

    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE);
    EXPECT_EQ(guest.state.gpr[3], 0u);
    guest.Run();
    // The load has now executed, once. The stwu has done neither of its two jobs: memory and r1
    // are as before.
    EXPECT_EQ(guest.state.pc, CODE + 4);
    EXPECT_EQ(guest.state.gpr[3], 0x12345678u);
    EXPECT_EQ(guest.state.gpr[1], STACK);
    EXPECT_EQ(guest.Read(STACK - 16), 0u);
    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE + 8);
    EXPECT_EQ(guest.state.gpr[1], STACK - 16);
    EXPECT_EQ(guest.Read(STACK - 16), STACK);
    EXPECT_EQ(guest.state.pending_exceptions, 0u);
    // Going on from a stop repeats the access, which must not count as a second hit.
    for (const MemoryBreakPoint& check : checks.GetMemoryBreakPoints())
      EXPECT_EQ(check.hit_count, 1u) << check.start_address;
    checks.Clear();
  }
}

TEST_F(Breakpoints, StopTransfersOfManyRegistersWithoutAnAlert)
{
  constexpr u32 DATA = 0x4000;
  for (const u32 transfer : {
           0x7FC444AAu,  // lswi r30, r4, 8
           0x7FC42C2Au,  // lswx r30, r4, r5
           0xBBC40000u,  // lmw r30, 0(r4)
       })
  {
    guest.Load({transfer, LOOP});
    guest.Write(DATA, 1);
    guest.Write(DATA + 4, 2);
    guest.state.gpr[4] = DATA;
    // lswx takes its length from the low bits of XER. With 8 bytes it fills r30 and r31, as the
    // other two do.
    guest.state.SetXER(8);
    // Only the second word is watched, yet the stop has to come in front of the whole instruction.
    // In later rounds this replaces the check with the same start.
    checks.Add(Watch(DATA + 4, DATA + 4, true, false));
    breakpoints.Add(CODE + 4);
    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE);
    EXPECT_EQ(guest.TakeAlerts(), "");
    guest.Run();
    EXPECT_EQ(guest.state.pc, CODE + 4);
    EXPECT_EQ(guest.state.gpr[30], 1u);
    EXPECT_EQ(guest.state.gpr[31], 2u);
  }
}

TEST_F(Breakpoints, NoCheckHidesAnother)
{
  constexpr u32 DATA = 0x4000;
  MemoryBreakPoint disabled = Watch(DATA, DATA, true, true);
  disabled.is_enabled = false;
  checks.Add(std::move(disabled));
  checks.Add(Watch(DATA - 0x10, DATA + 0x10, false, true));
  // The disabled check covers the address and the next one is for writes only, so a read passes.
  EXPECT_FALSE(checks.IsStopping(0, DATA, false, 4, CODE));
  checks.Add(Watch(DATA + 3, DATA + 0x20, true, false));
  // A read of four bytes reaches DATA + 3, where the new check begins; one of two bytes ends at
  // DATA + 1.
  EXPECT_TRUE(checks.IsStopping(0, DATA, false, 4, CODE));
  EXPECT_TRUE(checks.IsStopping(0, DATA, true, 1, CODE));
  EXPECT_FALSE(checks.IsStopping(0, DATA, false, 2, CODE));

  // The same start replaces, and stays as disabled as it was.
  checks.Add(Watch(DATA, DATA + 2, true, true));
  ASSERT_EQ(checks.GetMemoryBreakPoints().size(), 3u);
  EXPECT_FALSE(checks.GetMemoryBreakPoint(DATA + 1)->is_enabled);
  EXPECT_EQ(checks.GetMemoryBreakPoint(DATA + 1)->hit_count, 0u);
  // Remove goes by the start of a check, and none starts here, while the lookups above accept an
  // address inside one.
  EXPECT_FALSE(checks.Remove(DATA + 1).IsNeeded());
  EXPECT_TRUE(checks.Remove(DATA).IsNeeded());
  // The bytes from DATA + 0x11 to DATA + 0x14 lie behind the check for writes, which ends at DATA
  // + 0x10.
  EXPECT_EQ(checks.GetMemoryBreakPoint(DATA + 0x11, 4)->start_address, DATA + 3);
}

TEST_F(Breakpoints, LogWithoutStopping)
{
  guest.Load({
      0x90640000,  // stw r3, 0(r4)
      LOOP,
  });
  guest.state.gpr[3] = 5;
  guest.state.gpr[4] = 0x4000;
  breakpoints.Add(CODE, false, true, std::nullopt);
  // The other two only log, so this one has to end the run.
  breakpoints.Add(CODE + 4);
  MemoryBreakPoint check = Watch(0x4000, 0x4003, true, true);
  check.log_on_hit = true;
  check.break_on_hit = false;
  checks.Add(std::move(check));

  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener([&log](auto, std::string_view line)
                                          { log += line.substr(line.find("]: ") + 3); });
  guest.Run();
  // The listener refers to the local string and must go before it.
  Common::Log::LogDispatcher::Destroy();
  EXPECT_EQ(guest.state.pc, CODE + 4);
  // The ten values are r3 to r12. The memory check is logged with the address of the instruction,
  // the size, the value and the address written.
  EXPECT_EQ(log,
            "BP 00003000  --- (00000005 00004000 00000000 00000000 00000000 00000000 00000000 "
            "00000000 00000000 00000000) LR=00000000\n"
            "MBP 00003000 ( --- ) Write32 5 at 00004000 ( --- )\n");
}

TEST_F(Breakpoints, AreEditedWhileTheGuestRuns)
{
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x90640000,  // stw r3, 0(r4)
      0x4BFFFFF8,  // b -8
  });
  guest.state.gpr[4] = 0x4000;
  // Compiled code belongs to the CPU thread; the thread checker sees who else touches this.
  std::string heard;
  JitInterface& jit = guest.system.GetJitInterface();
  jit.SetCore(std::make_unique<ListeningCore>(heard));
  CPU::CPUManager& cpu = guest.system.GetCPU();
  std::atomic<int> editors = 3;
  std::vector<std::jthread> threads;
  const auto edit = [&](auto change)
  {
    threads.emplace_back(
        [&editors, change]
        {
          for (int i = 0; i < 300; ++i)
            change(i);
          // Counted down when a thread is done, which ends the loop below.
          --editors;
        });
  };
  edit(
      [&](int i)
      {
        // The edits go round the three instructions of the loop, so that they hit code which is
        // just being executed.
        breakpoints.Toggle(CODE + u32(i % 3) * 4);
        breakpoints.Add(CODE + 4, false, false, std::nullopt);
        breakpoints.SetTemporary(CODE + 8);
      });
  edit(
      [&](int i)
      {
        breakpoints.Remove(CODE + u32(i % 2) * 4);
        if (i % 50 == 0)
          breakpoints.Clear();
        cpu.Break();
      });
  edit(
      [&](int i)
      {
        if (i % 10 == 0)
          checks.Add(Watch(0x4000, 0x4003, false, true));
        else if (i % 10 == 5)
          checks.Remove(0x4000);
        // This editor holds the CPU thread while it breaks; the one above calls Break without
        // that.
        const Core::CPUThreadGuard guard(guest.system);
        cpu.Break();
      });
  // Breakpoints and editors keep stopping the CPU, so it is set going again until the last editor
  // is done.
  while (editors != 0)
    cpu.SetStepping(false);
  // Joins the threads, so that nobody edits during what follows.
  threads.clear();
  checks.Clear();
  breakpoints.Clear();

  // Waits until the CPU stands; only then may r3 be read.
  cpu.SetStepping(true);
  const u32 count = guest.state.gpr[3];
  breakpoints.Add(CODE);
  guest.Run();
  EXPECT_EQ(guest.state.pc, CODE);
  // Wherever in the loop the CPU stood, it passes the addi at most once before it comes to CODE.
  EXPECT_LE(guest.state.gpr[3], count + 1);
  EXPECT_TRUE(heard.ends_with("3000+4 forced")) << heard.substr(heard.size() - 40);
  // The core writes to the local string, but the guest outlives this test body, so the core is
  // removed here.
  jit.SetCore(nullptr);
}

TEST(BreakpointsBetweenMachines, MayBeEdited)
{
  BreakPoints& breakpoints = Core::System::GetInstance().GetPowerPC().GetBreakPoints();
  // Lives longer than each machine below; on leaving the test, its destructor asks it to stop and
  // joins it. The edits thus fall before, during and after a machine's life.
  const std::jthread editor(
      [&](const std::stop_token& stop)
      {
        // Slower than the CPU thread, which has to take in each change.
        for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(50)))
          breakpoints.Toggle(0x5000);
      });
  for (int i = 0; i < 5; ++i)
  {
    DebuggedGuest guest;
    guest.Load({LOOP});
    guest.system.GetCPU().SetStepping(false);
  }
}
