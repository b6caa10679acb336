/*
 * Runs one filter over the same input in C++ and as a DSP program, interpreted and recompiled.
 * `Filter` is both the reference for the time and the source of the expected samples. The machine
 * must be started first, because the DSP takes its program from the machine's RAM.
 */
#include <algorithm>
#include <random>

#include "Common/Swap.h"
#include "Core/Core.h"
#include "Core/HW/DSPLLE/LowLevelDSP.h"
#include "Core/HW/Memmap.h"
#include "Core/Machine.h"
#include "Core/System.h"
#include "Ratio.h"
#include "Source/Core/Core/DSP/Programs.h"

// A filter of 32 taps on the audio DSP, beside the same filter in scalar C++.

using DataRAM = std::array<u16, DSP::DRAM_SIZE>;

static DataRAM MakeInput()
{
  DataRAM data{};
  std::mt19937 random(1);
  // Samples come first, then the taps, which are shifted down to -2048 to 2047 to keep the sums
  // smaller. The fixed seed gives every benchmark the same data.
  for (u32 i = 0; i < FILTER_TAPS + FILTER_TAP_COUNT; ++i)
    data[i] = u16(s16(random()) >> (i < FILTER_TAPS ? 0 : 4));
  return data;
}

__attribute__((noinline, optimize("no-tree-vectorize"))) static void Filter(u16* data)
{
  for (u32 i = 0; i < FILTER_OUTPUT_COUNT; ++i)
  {
    s64 sum = 0;
    for (u32 k = 0; k < FILTER_TAP_COUNT; ++k)
      sum += s16(data[i + k]) * s16(data[FILTER_TAPS + k]);
    // Rounds halves to the even neighbour: 0x4000, a half, gives 0, and 0xC000, one and a half,
    // gives 2.
    const s64 rounded = (sum + 0x3FFF + (sum >> 15 & 1)) >> 15;
    data[FILTER_OUTPUT + i] = u16(rounded < -0x8000  ? -0x8000
                                  : rounded > 0x7FFF ? 0x7FFF
                                                     : rounded);
  }
}

static void PlainFilter(benchmark::State& state)
{
  DataRAM data = MakeInput();
  for (auto _ : state)
  {
    Filter(data.data());
    benchmark::DoNotOptimize(data);
  }
}
BENCHMARK(PlainFilter);

static void FilterOnDSP(benchmark::State& state, bool recompiler)
{
  Core::System& system = Core::System::GetInstance();
  u8* const ram = system.GetMemory().GetRAM().data;
  for (std::size_t i = 0; i < std::size(FILTER_PROGRAM); ++i)
    Common::WriteBigEndian<u16>(ram + 2 * i, FILTER_PROGRAM[i]);

  const auto dsp = std::make_unique<DSP::LowLevelDSP>(system, recompiler);
  u16* const dram = dsp->GetCore().g_dsp.dram;
  DataRAM expected = MakeInput();
  // Must come before `Filter`, which writes its output into the same array.
  std::ranges::copy(expected, dram);
  Filter(expected.data());

  dsp->LoadCode(0, 0, sizeof(FILTER_PROGRAM));
  for (auto _ : state)
  {
    dsp->StartAt(0);
    dsp->Run(1000000);
  }
  // Compares the whole data RAM, so a stray write fails too.
  if (!std::equal(expected.begin(), expected.end(), dram))
    state.SkipWithError("the samples are wrong");
}
BENCHMARK_CAPTURE(FilterOnDSP, Interpreter, false);
BENCHMARK_CAPTURE(FilterOnDSP, Recompiler, true);

int main(int argc, char** argv)
{
  Core::System& system = Core::System::GetInstance();
  if (!Core::StartMachine(system))
    return 1;
  int result;
  {
    // The block releases the guard before the machine is stopped.
    const Core::CPUThreadGuard guard(system);
    result = RunWithRatios(argc, argv);
  }
  Core::StopMachine(system);
  return result;
}
