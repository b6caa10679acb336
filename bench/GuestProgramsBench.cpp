// How long guest programs take in the emulated machine, as a ratio to qemu-ppc, which recompiles
// them. The goals in the machine `bat`: at most 1 for the recompiler and 40 for the interpreter. In
// `paged` 1.5 for the recompiler.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <stdexcept>

#include "Common/Files/FileUtil.h"
#include "guest/Qemu.h"
#include "guest/Run.h"

namespace
{
// Keeps the lowest time, since other work on the host can only add to it. Runs at least once, even
// if `runs` is 0.
template <typename Function>
double GetBestTime(int runs, Function run_and_time)
{
  double best = run_and_time();
  while (--runs > 0)
    best = std::min(best, run_and_time());
  return best;
}

// Times one program under qemu-ppc, then in four machines with the recompiler and again with the
// interpreter.
void Measure(const std::string& name)
{
  std::string elf;
  FileUtil::LoadFileContents(GUEST_PROGRAMS + name + "-long.elf", &elf);
  // Only a view, so `elf` has to outlive it.
  const std::span<const u8> image(reinterpret_cast<const u8*>(elf.data()), elf.size());
  const Guest::Program program = Guest::ReadProgram(image);

  std::string expected;
  const auto run_qemu = [&]
  {
    // The clock covers the whole call, whereas the emulated runs report their own seconds.
    const auto start = std::chrono::steady_clock::now();
    expected = Guest::RunUnderQemu(image);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  const double reference = GetBestTime(5, run_qemu);

  for (const bool recompiler : {true, false})
  {
    for (const std::string machine : {"real", "bat", "paged", "cached"})
    {
      const auto run = [&]
      {
        std::string output;
        const Guest::RunResult result =
            Guest::Run(program, {.machine = *Guest::ParseMachineKind(machine),
                                 .recompiler = recompiler,
                                 .write = [&](std::string_view text) { output += text; }});
        // A time counts only if the output matches that of qemu-ppc. The exception ends the whole
        // benchmark, and `main` returns 1.
        if (output != expected)
          throw std::runtime_error(name + " gives another result in the machine " + machine);
        return result.seconds;
      };
      // The interpreter runs once, being far slower: its goal is 40 where the recompiler's is 1.
      const double seconds = GetBestTime(recompiler ? 5 : 1, run);
      std::printf("%-8s %-12s %-8s %6.3f s, %6.2f times as long as qemu-ppc\n", name.c_str(),
                  recompiler ? "recompiler" : "interpreter", machine.c_str(), seconds,
                  seconds / reference);
      // Shows each result at once, even when the output goes to a pipe.
      std::fflush(stdout);
    }
  }
}
}  // namespace

int main()
{
  try
  {
    for (const char* const name : {"sha256", "switch", "sort", "fourier"})
      Measure(name);
  }
  catch (const std::exception& error)
  {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
