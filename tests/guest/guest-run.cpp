// Runs a PowerPC Linux program in the emulated machine, as qemu-ppc would: its output comes here,
// and its exit code is ours.

#include <cstdio>
#include <exception>
#include <string_view>

#include <fmt/core.h>

#include "guest/Run.h"

namespace
{
constexpr int FAILED = 125;

int ShowUsage()
{
  fmt::print(stderr,
             "usage: guest-run [--machine real|bat|paged|cached] [--core interpreter] [--time] "
             "FILE.elf\n"
             "Runs a static 32-bit big-endian ELF that uses the system calls write, exit and brk,\n"
             "for instance one from\n"
             "  powerpc-linux-gnu-gcc -O2 -mcpu=750 -static -nostdlib -ffreestanding "
             "-Wl,-Ttext-segment=0x00100000\n");
  return FAILED;
}
}  // namespace

int main(int argc, char** argv)
{
  Guest::RunOptions options;
  options.write = [](std::string_view text)
  {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  };
  bool show_time = false;
  const char* file = nullptr;
  for (int i = 1; i < argc; ++i)
  {
    const std::string_view argument = argv[i];
    const std::string_view value = i + 1 < argc ? argv[i + 1] : "";
    if (argument == "--machine" && Guest::ParseMachineKind(value))
      options.machine = *Guest::ParseMachineKind(argv[++i]);
    else if (argument == "--core" && value == "interpreter")
      ++i;
    else if (argument == "--time")
      show_time = true;
    else if (!argument.starts_with("-") && !file)
      file = argv[i];
    else
      return ShowUsage();
  }
  if (!file)
    return ShowUsage();

  try
  {
    const Guest::RunResult result = Guest::Run(Guest::ReadProgramFile(file), options);
    if (!result.crash.empty())
      fmt::print(stderr, "guest-run: {}\n", result.crash);
    if (show_time)
    {
      fmt::print(stderr, "{} cycles in {:.3f} s: {:.0f} a second\n", result.ticks, result.seconds,
                 double(result.ticks) / result.seconds);
    }
    return result.exit_code;
  }
  catch (const std::exception& error)
  {
    fmt::print(stderr, "guest-run: {}: {}\n", file, error.what());
    return FAILED;
  }
}
