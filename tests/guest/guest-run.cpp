// Runs a PowerPC Linux program in the emulated machine, as qemu-ppc would: its output comes here,
// and its exit code is ours.

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "Common/Text.h"
#include "Core/Core.h"
#include "Core/Debugger/Callstack.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "guest/Run.h"

namespace
{
// Returned for wrong usage and for exceptions. A guest that itself exits with 125 can be told
// apart only by the text on stderr.
constexpr int FAILED = 125;

int ShowUsage()
{
  fmt::print(
      stderr,
      "usage: guest-run [--machine real|bat|paged|cached] [--core interpreter|recompiler]\n"
      "                 [--time] [--symbols] [--break ADDRESS|NAME [--if CONDITION]]... FILE.elf\n"
      "Runs a static 32-bit big-endian ELF that uses the system calls write, exit and brk,\n"
      "for instance one from\n"
      "  powerpc-linux-gnu-gcc -O2 -mcpu=750 -static -nostdlib -ffreestanding "
      "-Wl,-Ttext-segment=0x00100000\n"
      "--symbols names the program's functions, and logs what OSReport and its like print.\n"
      "--break shows registers, callers and code each time before the instruction there\n"
      "executes; with --if only when the condition is not 0, for instance \"r3 == 5\".\n");
  return FAILED;
}

/// A stop that the user wants.
struct Stop
{
  std::string_view place;
  std::string_view condition;
};

/// An address in hexadecimal or a function's name.
u32 FindPlace(const Guest::Program& program, std::string_view place)
{
  // Names come first, so a function called "add" wins over the address 0xadd.
  const auto it = std::ranges::find(program.symbols, place, &Guest::Program::Symbol::name);
  if (it != program.symbols.end())
    return it->address;
  u32 address = 0;
  // The number is read in base 16 even without a prefix: "100000" means 0x00100000.
  if (!Common::ParseUnsigned32(std::string(place), &address, 16))
    throw std::runtime_error(fmt::format("no function and no address: {}", place));
  return address;
}

void AddStop(PowerPC::BreakPoints& breakpoints, const Guest::Program& program, const Stop& stop)
{
  std::optional<Expression> condition;
  // Without --if the optional stays empty and the stop has no condition. A condition that can't be
  // parsed throws, which main reports before the guest has started.
  if (!stop.condition.empty())
  {
    std::string error;
    condition = Expression::Parse(stop.condition, &error);
    if (!condition)
      throw std::runtime_error(fmt::format("{}: {}", stop.condition, error));
  }
  breakpoints.Add(FindPlace(program, stop.place), true, false, std::move(condition));
}

// Prints to stderr, so that stdout carries nothing but the guest's own output.
void ShowStop(const Core::CPUThreadGuard& guard)
{
  constexpr u32 LINES_AROUND = 4;
  const PowerPC::PowerPCState& state = guard.GetSystem().GetPowerPC().GetState();
  const GuestDebugInterface& debug = guard.GetSystem().GetPowerPC().GetDebugInterface();

  fmt::print(stderr, "\n{:08x} {}\n", state.pc, debug.DescribeAddress(state.pc));
  for (u32 i = 0; i < 32; ++i)
    fmt::print(stderr, "r{:<2} {:08x}{}", i, state.gpr[i], i % 8 == 7 ? "\n" : "  ");
  fmt::print(stderr, "lr  {:08x}  ctr {:08x}  cr  {:08x}  xer {:08x}\n", state.spr[PowerPC::SPR_LR],
             state.spr[PowerPC::SPR_CTR], state.cr.Pack(), state.GetXER());

  std::vector<Pelorin_Debugger::CallstackEntry> callers;
  Pelorin_Debugger::GetCallstack(guard, &callers);
  for (const auto& caller : callers)
    fmt::print(stderr, "{}", caller.name);

  for (u32 i = 0; i <= 2 * LINES_AROUND; ++i)
  {
    // For the lines before pc, i - LINES_AROUND wraps around as unsigned, and the sum wraps back:
    // i = 0 gives pc - 16. The loop thus shows nine instructions with the current one in the
    // middle.
    const u32 address = state.pc + 4 * (i - LINES_AROUND);
    fmt::print(stderr, "{} {:08x}  {}\n", address == state.pc ? "=>" : "  ", address,
               debug.DisassembleAt(&guard, address));
  }
}
}  // namespace

int main(int argc, char** argv)
{
  Guest::RunOptions options;
  options.write = [](std::string_view text)
  {
    // The size is passed along because guest output may contain zero bytes. Flushing after each
    // piece keeps it in step with the register dumps on stderr.
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  };
  bool show_time = false;
  std::vector<Stop> stops;
  const char* file = nullptr;
  for (int i = 1; i < argc; ++i)
  {
    const std::string_view argument = argv[i];
    // Only a look ahead: the branches that use the value step over it with ++i. After the last
    // argument it is empty, so --core, --break and --if then end at the usage text. An --if
    // belongs to the latest --break and is refused before the first one.
    const std::string_view value = i + 1 < argc ? argv[i + 1] : "";
    if (argument == "--machine" && Guest::ParseMachineKind(value))
      options.machine = *Guest::ParseMachineKind(argv[++i]);
    else if (argument == "--core" && (value == "interpreter" || value == "recompiler"))
      options.recompiler = std::string_view(argv[++i]) == "recompiler";
    else if (argument == "--symbols")
      options.use_symbols = true;
    else if (argument == "--break" && !value.empty())
      stops.push_back({.place = argv[++i], .condition = {}});
    else if (argument == "--if" && !value.empty() && !stops.empty())
      stops.back().condition = argv[++i];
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
    const Guest::Program program = Guest::ReadProgramFile(file);
    if (options.use_symbols)
      Common::Log::LogDispatcher::Create();
    // The stops are set before Guest::Run, so a wrong name or condition ends everything before the
    // guest prints a byte.
    PowerPC::BreakPoints& breakpoints = Core::System::GetInstance().GetPowerPC().GetBreakPoints();
    for (const Stop& stop : stops)
      AddStop(breakpoints, program, stop);
    if (!stops.empty())
    {
      // The first call shows nothing, because exchange returns the initial false; every later call
      // shows the machine. The flag lives inside the closure, which is why the lambda is mutable.
      // Without stops the callback isn't set here at all.
      options.debug = [started = false](const Core::CPUThreadGuard& guard) mutable
      {
        if (std::exchange(started, true))
          ShowStop(guard);
      };
    }

    const Guest::RunResult result = Guest::Run(program, options);
    // A crash only adds this message; the exit code still comes from the result.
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
