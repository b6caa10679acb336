/*
 * Starts and stops the machine around a CPU core that executes no instructions, so that just the
 * life cycle is tested. The core counts its starts, stops and time slices; the tests wait on the
 * slices to know that the CPU thread is really running. They check that nothing survives from one
 * machine to the next, that a failed start is undone and that stopping works from a running state.
 * Registers and memory are touched under a guard that holds the CPU.
 */
#include "Core/Machine.h"

#include <atomic>
#include <new>
#include <thread>

#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/CPU.h"
#include "Core/HW/DSP.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/HW/TimerUnit.h"
#include "Core/PowerPC/CPUCoreBase.h"
#include "Source/Core/Core/TestMachine.h"

/// Lets time pass and executes nothing.
class IdlingCore final : public CPUCoreBase
{
public:
  explicit IdlingCore(Core::System& system) : m_system(system) {}

  void Init() override
  {
    // Throws before counting, so a failed start doesn't show in starts.
    if (fails_to_start)
      throw std::bad_alloc();
    ++starts;
  }
  void Shutdown() override { ++stops; }
  void ClearCache() override {}
  // Returns as soon as the CPU leaves the running state, which lets its thread pause or stop.
  void Run() override
  {
    while (m_system.GetCPU().GetState() == CPU::State::Running)
      SingleStep();
  }
  void SingleStep() override
  {
    m_system.GetCoreTiming().Advance();
    // Marks the slice as used up, so that the next Advance takes its cycles as passed and events
    // come due.
    m_system.GetPowerPC().GetState().downcount = 0;
    ++slices;
    // Wakes a test that waits for the number to change.
    slices.notify_all();
  }
  const char* GetName() const override { return "Idling"; }

  bool fails_to_start = false;
  int starts = 0, stops = 0;
  std::atomic<int> slices = 0;

private:
  Core::System& m_system;
};

TEST(Machine, StartsAnewEachTime)
{
  Core::System& system = Core::System::GetInstance();
  IdlingCore core(system);
  for (const bool wii : {false, true, false})
  {
    SCOPED_TRACE(wii ? "Wii" : "GameCube");
    TestMachine machine({.wii = wii, .cpu_core = &core});
    EXPECT_EQ(Core::GetState(system), Core::State::Paused);
    EXPECT_TRUE(system.GetCPU().IsStepping());
    // A second start is refused while the machine is up.
    EXPECT_FALSE(Core::StartMachine(system));
    {
      const Core::CPUThreadGuard guard(system);
      Memory::MemoryManager& memory = system.GetMemory();
      EXPECT_EQ(machine.state.spr[PowerPC::SPR_PVR], wii ? 0x00087102u : 0x00083214u);
      EXPECT_EQ(memory.GetExtraRAM().data != nullptr, wii);
      // The round before wrote 1 here and to gpr[3]. Neither may show in a new machine.
      EXPECT_EQ(memory.ReadU32(0x3000), 0u);
      EXPECT_EQ(machine.state.gpr[3], 0u);
      EXPECT_EQ(system.GetCoreTiming().GetTicks(), 0);
      memory.WriteU32(1, 0x3000);
      machine.state.gpr[3] = 1;

      // Both come as events while the CPU runs.
      machine.state.spr[PowerPC::SPR_DEC] = 1000;
      system.GetTimerUnit().OnDecrementerWrite();
      // The closing brace gives up the guard, without which the CPU couldn't run below.
      system.GetDSP().ScheduleDSPInterrupt(0x80);
    }
    const int slices = core.slices;
    system.GetCPU().SetStepping(false);
    // wait returns when the number is no longer now, so the loop ends after at least five slices.
    for (int now = slices; now < slices + 5; now = core.slices)
      core.slices.wait(now);
    EXPECT_EQ(Core::GetState(system), Core::State::Running);
    system.GetCPU().SetStepping(true);

    const Core::CPUThreadGuard guard(system);
    // The decrementer has gone one below zero. Its exception stays pending because the core never
    // takes one.
    EXPECT_EQ(machine.state.spr[PowerPC::SPR_DEC], 0xFFFFFFFF);
    EXPECT_EQ(machine.state.pending_exceptions, PowerPC::EXCEPTION_DECREMENTER);
    EXPECT_EQ(system.GetProcessorInterface().m_interrupt_cause,
              HW::ProcessorInterfaceUnit::INTERRUPT_DSP);
  }
  EXPECT_EQ(core.starts, 3);
  EXPECT_EQ(core.stops, 3);
  EXPECT_EQ(Core::GetState(system), Core::State::Uninitialized);
}

TEST(Machine, StartsAfterAFailedStart)
{
  Core::System& system = Core::System::GetInstance();
  IdlingCore core(system);
  core.fails_to_start = true;
  EXPECT_FALSE(Core::StartMachine(system, {.cpu_core = &core}));
  EXPECT_EQ(Core::GetState(system), Core::State::Uninitialized);
  // The failed start has to give back the memory it set up.
  EXPECT_EQ(system.GetMemory().GetRAM().data, nullptr);
  core.fails_to_start = false;
  TestMachine machine({.cpu_core = &core});
}

TEST(Machine, StopsWhileItRuns)
{
  Core::System& system = Core::System::GetInstance();
  IdlingCore core(system);
  TestMachine machine({.cpu_core = &core});
  system.GetCPU().SetStepping(false);
  // Returns after the first slice. The machine is then destroyed while running, and before the
  // core, which was declared earlier.
  core.slices.wait(0);
}

TEST(Machine, DoesNotStartUnderTheCallersOwnPause)
{
  Core::System& system = Core::System::GetInstance();
  IdlingCore core(system);
  for (const bool was_up : {false, true})
  {
    // The first round has no machine to stop, the second has one.
    ASSERT_TRUE(!was_up || Core::StartMachine(system, {.cpu_core = &core}));
    const Core::CPUThreadGuard guard(system);
    Core::StopMachine(system);
    // The guard outlives StopMachine, and a new CPU thread would run in spite of it, so the start
    // is refused until it is gone.
    ASSERT_FALSE(Core::StartMachine(system, {.cpu_core = &core}));
  }
  const TestMachine afterwards({.cpu_core = &core});
}
