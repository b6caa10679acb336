/*
 * Times a disabled log call and the reading of two settings, a number and a string, beside an
 * empty function call. The benchmarks register themselves, and `main` leaves running them to
 * `RunWithRatios`.
 */
#include "Common/Config/Setting.h"
#include "Common/Log.h"
#include "Ratio.h"

// What hot code calls at every turn must cost about as much as calling nothing.

[[gnu::noinline]] static void CallNothing()
{
  // Counts as a side effect; without it the compiler could drop the call even though it may not
  // inline it.
  asm volatile("");
}

static void EmptyCall(benchmark::State& state)
{
  for (auto _ : state)
    CallNothing();
}
BENCHMARK(EmptyCall);

static void LogWithItsTypeOff(benchmark::State& state)
{
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::SetTypeEnabled(LogType::Video, false);
  int value = 1;
  for (auto _ : state)
  {
    // Makes the compiler take `value` as unknown at each turn.
    benchmark::DoNotOptimize(value);
    LogError(LogType::Video, "value {} of {}", value, "all");
  }
}
BENCHMARK(LogWithItsTypeOff);

template <typename T>
static void GetCachedSetting(benchmark::State& state, const Config::Setting<T>& setting)
{
  for (auto _ : state)
    benchmark::DoNotOptimize(setting.Get());
}

static constinit const Config::Setting<int> NUMBER{{Config::SettingSystem::Main, "Bench", "Number"},
                                                   1};
static constinit const Config::Setting<std::string> TEXT{
    {Config::SettingSystem::Main, "Bench", "Text"}, "text"};
BENCHMARK_CAPTURE(GetCachedSetting, int, NUMBER);
BENCHMARK_CAPTURE(GetCachedSetting, text, TEXT);

int main(int argc, char** argv)
{
  return RunWithRatios(argc, argv);
}
