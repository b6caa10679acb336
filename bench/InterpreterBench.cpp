// How long guest programs take in the emulated machine, as a ratio to qemu-ppc, which recompiles
// them. The goal is at most 40.

#include <chrono>
#include <cstdio>
#include <exception>

#include "Common/FileUtil.h"
#include "guest/Qemu.h"
#include "guest/Run.h"

// Any exception, such as one from running a program, ends main with 1.
int main()
{
  try
  {
    for (const char* const program : {"sha256", "switch"})
    {
      std::string elf;
      FileUtil::LoadFileContents(std::string(GUEST_PROGRAMS) + program + "-long.elf", &elf);
      // The span only borrows the bytes, so elf has to live through the qemu run and all four
      // machines.
      const std::span<const u8> image(reinterpret_cast<const u8*>(elf.data()), elf.size());
      // The reference is timed around the whole call, while the machine's time is the one that
      // Guest::Run reports in its result.
      const auto start = std::chrono::steady_clock::now();
      const std::string expected = Guest::RunUnderQemu(image);
      const double reference =
          std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
      for (const char* const machine : {"real", "bat", "paged", "cached"})
      {
        std::string output;
        const Guest::RunResult result = Guest::Run(
            Guest::ReadProgram(image), {.machine = *Guest::ParseMachineKind(machine),
                                        .write = [&](std::string_view text) { output += text; }});
        // A time counts only beside the right output. The first difference ends the program,
        // leaving the remaining machines unmeasured.
        if (output != expected)
        {
          std::fprintf(stderr, "%s gives another result in the machine %s\n", program, machine);
          return 1;
        }
        // With 0.25 s under qemu-ppc, 8 s here print as 32.0.
        std::printf("%-8s %-8s %6.3f s, %5.1f times as long as qemu-ppc\n", program, machine,
                    result.seconds, result.seconds / reference);
      }
    }
  }
  catch (const std::exception& error)
  {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
