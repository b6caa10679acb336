/*
 * Times a guest read through the MMU, and the scheduling and running of an event, against a plain
 * big-endian load from RAM. The benchmarks rely on main, which starts the machine, registers the
 * event and switches on address translation before any of them runs. The plain load is registered
 * first, so it is the unit of the printed ratios.
 */
#include "Common/Swap.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HW/Memmap.h"
#include "Core/Machine.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "Ratio.h"

// What the guest does all the time, beside the plain load that a read of its memory comes down to.

static Core::System& GetSystem()
{
  return Core::System::GetInstance();
}

static void PlainBigEndianLoad(benchmark::State& state)
{
  const u8* const ram = GetSystem().GetMemory().GetRAM().data;
  u32 address = 0x3000;
  for (auto _ : state)
  {
    // Hides the address from the optimiser, which could otherwise move the load out of the loop.
    benchmark::DoNotOptimize(address);
    benchmark::DoNotOptimize(Common::ReadBigEndian<u32>(ram + address));
  }
}
BENCHMARK(PlainBigEndianLoad);

static CoreTiming::EventType* s_event;
static s64 s_event_runs = 0;

static void ScheduleAndRunEvent(benchmark::State& state)
{
  CoreTiming::CoreTimingManager& timing = GetSystem().GetCoreTiming();
  // The library may call this function several times with growing iteration counts, so each call
  // counts from zero.
  s_event_runs = 0;
  for (auto _ : state)
  {
    timing.ScheduleEvent(0, s_event);
    timing.Advance();
  }
  if (s_event_runs != state.iterations())
    state.SkipWithError("an event has not run");
}
BENCHMARK(ScheduleAndRunEvent);

static void ReadU32ThroughBAT(benchmark::State& state)
{
  PowerPC::MMU& mmu = GetSystem().GetMMU();
  // The block that main maps turns this into physical 0x3000, the word that PlainBigEndianLoad
  // reads.
  u32 address = 0x80003000;
  for (auto _ : state)
  {
    benchmark::DoNotOptimize(address);
    benchmark::DoNotOptimize(mmu.ReadU32(address));
  }
}
BENCHMARK(ReadU32ThroughBAT);

int main(int argc, char** argv)
{
  Core::System& system = GetSystem();
  if (!Core::StartMachine(system))
    return 1;
  s_event = system.GetCoreTiming().RegisterEvent("Bench",
                                                 [](Core::System&, u64, s64) { ++s_event_runs; });
  int result;
  {
    const Core::CPUThreadGuard guard(system);
    PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
    state.spr[PowerPC::SPR_DBAT0U] = 0x80001FFF;  // 256 MiB
    state.spr[PowerPC::SPR_DBAT0U + 1] = 0x00000002;
    // The registers were written directly, so the lookup table must be rebuilt from them.
    system.GetMMU().RebuildDataBATTable();
    state.msr = PowerPC::MSR_DR;
    system.GetPowerPC().OnMsrChanged();
    result = RunWithRatios(argc, argv);
  }
  Core::StopMachine(system);
  return result;
}
