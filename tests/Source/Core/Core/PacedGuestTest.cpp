#include <chrono>
#include <optional>
#include <thread>

#include <gtest/gtest.h>

#include "Common/Threads/AutoResetEvent.h"
#include "Core/CoreTiming.h"
#include "Core/HW/MMIO.h"
#include "Core/HW/ProcessorInterface.h"
#include "Source/Core/Core/DebuggedGuest.h"

using Core::CPUThreadGuard;

namespace
{
/// A guest as games are: mapped at 0x80000000, and interrupted at the end of each frame, which
/// waits until somebody stops the CPU. An interrupt adds one to r4 and starts the program anew.
class PacedGuest : public DebuggedGuest
{
public:
  static constexpr u32 START = 0x80000000 | CODE;
  static constexpr u32 FRAME_REGISTER = 0x8C00F000;  // in r5: a write to it ends a frame, too

  PacedGuest(bool recompiler, std::initializer_list<u32> code)
      : DebuggedGuest({.recompiler = recompiler})
  {
    const CPUThreadGuard guard(system);
    Load(code);
    SetTranslation(true);
    state.msr |= PowerPC::MSR_EE;
    state.pc = state.next_pc = START;
    state.gpr[5] = FRAME_REGISTER;
    state.gpr[6] = START;
    Write(0x500, 0x38840001);  // addi r4, r4, 1
    Write(0x504, 0x7CDA03A6);  // mtsrr0 r6
    Write(0x508, 0x4C000064);  // rfi

    system.GetProcessorInterface().m_interrupt_mask = FRAME_INTERRUPT;
    system.GetMemory().GetMMIOMapping()->Register<u32>(
        FRAME_REGISTER & 0x0FFFFFFF, nullptr,
        MMIO::ComplexWrite<u32>([this](Core::System&, u32, u32) { EndFrame(); }));
  }

  ~PacedGuest() { system.GetCPU().SetStepping(true); }

  /// Ends a frame every 100,000 ticks.
  void StartClock()
  {
    const CPUThreadGuard guard(system);
    CoreTiming::CoreTimingManager& timing = system.GetCoreTiming();
    m_clock = timing.RegisterEvent("Frame",
                                   [this, &timing](Core::System&, u64, s64)
                                   {
                                     timing.ScheduleEvent(FRAME_TICKS, m_clock);
                                     EndFrame();
                                   });
    timing.ScheduleEvent(FRAME_TICKS, m_clock);
  }

  Common::AutoResetEvent frame_ends;

private:
  static constexpr s64 FRAME_TICKS = 100'000;
  static constexpr u32 FRAME_INTERRUPT = HW::ProcessorInterfaceUnit::INTERRUPT_PIXEL_FINISH;

  void EndFrame()
  {
    frame_ends.Set();
    while (!system.GetCPU().IsStepping())
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    system.GetProcessorInterface().SetInterrupt(FRAME_INTERRUPT, true);
  }

  CoreTiming::EventType* m_clock = nullptr;
};

/// The parameter: with the recompiler.
class PacedGuestOnEitherCore : public testing::TestWithParam<bool>
{
};
INSTANTIATE_TEST_SUITE_P(, PacedGuestOnEitherCore, testing::Bool(),
                         [](const auto& info)
                         { return info.param ? "Recompiler" : "Interpreter"; });
}  // namespace

TEST_P(PacedGuestOnEitherCore, ShowsItsProgramToWhoeverPausesIt)
{
  constexpr u32 LOOP = 0x48000000, END_FRAME = 0x90650000;  // b .;  stw r3, 0(r5)
  for (const bool by_clock : {true, false})
  {
    SCOPED_TRACE(by_clock ? "an event ends the frame" : "the guest ends the frame");
    const u32 first_word = by_clock ? LOOP : END_FRAME;
    PacedGuest guest(GetParam(), {first_word, LOOP});
    if (by_clock)
      guest.StartClock();
    guest.system.GetCPU().SetStepping(false);
    for (u32 frame = 0; frame < 5; ++frame)
    {
      guest.frame_ends.Wait();
      const CPUThreadGuard guard(guest.system);
      EXPECT_EQ(guest.state.pc & ~4u, PacedGuest::START);
      EXPECT_EQ(guest.system.GetMMU().HostReadU32(guard, PacedGuest::START), first_word);
      EXPECT_EQ(guest.state.gpr[4], frame) << "no interrupt is lost";
    }
  }
}

TEST_P(PacedGuestOnEitherCore, RunsToAnAddressUnderALiveView)
{
  constexpr u32 TARGET = PacedGuest::START + 8;
  PacedGuest guest(GetParam(), {
                                   0x2C040003,  // cmpwi r4, 3
                                   0x4180FFFC,  // blt -4
                                   0x48000000,  // b .
                               });
  guest.StartClock();
  CPU::CPUManager& cpu = guest.system.GetCPU();
  guest.system.GetPowerPC().GetDebugInterface().RunToAddress(TARGET);
  for (int frame = 0; frame < 10 && !cpu.IsStepping();)
  {
    if (!guest.frame_ends.WaitFor(std::chrono::milliseconds(1)))
      continue;
    const CPUThreadGuard guard(guest.system);
    ++frame;
  }
  EXPECT_TRUE(cpu.IsStepping());
  cpu.SetStepping(true);  // waits until it stands
  EXPECT_EQ(guest.state.pc, TARGET);

  // It stops there once, and not at all when something else has stopped the guest before.
  PowerPC::BreakPoints& breakpoints = guest.system.GetPowerPC().GetBreakPoints();
  EXPECT_FALSE(breakpoints.IsAddressBreakPoint(TARGET));
  for (const bool paused : {false, true})
  {
    breakpoints.SetTemporary(TARGET + 4);
    cpu.SetStepping(false);
    std::optional<CPUThreadGuard> guard;
    if (paused)
      guard.emplace(guest.system);
    EXPECT_TRUE(breakpoints.IsAddressBreakPoint(TARGET + 4));
    cpu.Break();
    EXPECT_FALSE(breakpoints.IsAddressBreakPoint(TARGET + 4));
  }
}
