/*
 * Checks that the system container is built once, even when two threads ask for it together, and
 * that a process can exit while it is alive or its guest runs. The scenarios end in std::exit, so
 * they run as death tests and report their result by the exit code.
 */
#include "Core/System.h"

#include <cstdlib>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/CPU.h"
#include "Core/HW/Memmap.h"
#include "Core/IOS/Kernel.h"
#include "Core/Machine.h"
#include "Core/PowerPC/PowerPC.h"
#include "VideoCommon/VideoEvents.h"

// The whole life of the container is that of a process, so each test has a process of its own.
class SystemProcess : public testing::Test
{
protected:
  // This style starts the test program anew for the child, so no earlier test has built the
  // container there.
  void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

static std::unique_ptr<Common::HookBase> s_hook;  // destroyed after the container

static void BuildFromTwoThreadsAndExit()
{
  Core::System* seen[2] = {};
  {
    // Both threads are joined at the end of this block, before their results are compared.
    std::jthread first([&] { seen[0] = &Core::System::GetInstance(); });
    std::jthread second([&] { seen[1] = &Core::System::GetInstance(); });
  }
  if (seen[0] != seen[1] || seen[0]->GetAudioOutputStream() || seen[0]->IsAudioStreamRunning())
    std::exit(1);

  int calls = 0;
  s_hook = seen[0]->GetVideoEvents().frame_end.AddHook([&calls] { ++calls; });
  seen[0]->GetVideoEvents().frame_end.Trigger();
  std::exit(calls == 1 ? 0 : 2);
}

TEST_F(SystemProcess, IsBuiltOnceAndLeavesCleanly)
{
  EXPECT_EXIT(BuildFromTwoThreadsAndExit(), testing::ExitedWithCode(0), "");
}

static void ExitWhileTheGuestRuns()
{
  Core::System& system = Core::System::GetInstance();
  if (!Core::StartMachine(system, {.wii = true}))
    std::exit(1);
  {
    const Core::CPUThreadGuard guard(system);
    constexpr u32 CODE = 0x1000, LOOP = 0x48000000;  // b .
    system.GetMemory().WriteU32(LOOP, CODE);
    PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
    state.pc = state.next_pc = CODE;

    CoreTiming::CoreTimingManager& timing = system.GetCoreTiming();
    auto* const event = timing.RegisterEvent("IOS", [](Core::System&, u64, s64) {});
    system.SetIOS(std::make_unique<IOS::HLE::EmulationKernel>(system, event, false));
    // Lies 2^40 cycles ahead, so the event is still waiting when the process exits.
    timing.ScheduleEvent(s64(1) << 40, event);
  }
  system.GetCPU().SetStepping(false);
  std::exit(0);
}

TEST_F(SystemProcess, TakesARunningMachineWithIt)
{
  EXPECT_EXIT(ExitWhileTheGuestRuns(), testing::ExitedWithCode(0), "");
}
