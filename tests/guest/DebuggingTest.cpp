/*
 * Runs compiled guest programs under the debugger and compares what it reports with what is known
 * from outside: the output of the program, the same program built for the host, and the listings
 * of the compiler's tools. Guest::Run calls a debug callback at each stop, and the callback
 * inspects the machine and sets the breakpoints that decide where the next stop will be. Symbols
 * have to be loaded for this, as functions and variables are found by name.
 */
#include <map>
#include <set>

#include <gtest/gtest.h>

#include "Common/Text.h"
#include "Core/Core.h"
#include "Core/Debugger/Callstack.h"
#include "Core/Debugger/FunctionAnalysis.h"
#include "Core/Debugger/GuestMemoryAccessors.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"
#include "guest/CommandOutput.h"
#include "guest/Run.h"

namespace
{
using Common::Symbol;
using Core::CPUThreadGuard;

Guest::Program ReadGuestProgram(const std::string& name)
{
  return Guest::ReadProgramFile(GUEST_PROGRAMS + name + ".elf");
}

/// Goes through a session with the debugger, one step at each stop.
class Session
{
public:
  // The count of stops picks the step. It is raised in the switch itself, so inside a case `stops`
  // is one more than the label. Each step prepares the stop that the following one expects.
  void operator()(const CPUThreadGuard& guard)
  {
    Core::System& system = guard.GetSystem();
    PowerPC::PowerPCManager& power_pc = system.GetPowerPC();
    PowerPC::BreakPoints& breakpoints = power_pc.GetBreakPoints();
    PowerPC::MemoryBreakPoints& checks = power_pc.GetMemoryBreakPoints();
    const PowerPC::PowerPCState& state = power_pc.GetState();
    const PPCSymbolDatabase& symbols = power_pc.GetSymbolDatabase();
    const u32 finish_lap = symbols.FindSymbol("finish_lap")->address;
    const u32 best_time = symbols.FindSymbol("best_time")->address;
    std::string error;

    switch (stops++)
    {
      case 0:
        EXPECT_EQ(symbols.DescribeAddress(state.pc), "_start");
        // The condition lets laps 1, 2, 4 and 5 pass, so the next two stops are laps 3 and 6. The
        // call stack has to contain the caller, so the condition also exercises functions in
        // expressions.
        breakpoints.Add(finish_lap, true, false,
                        Expression::Parse("r3 % 3 == 0 && callstack(\"race\")", &error));
        break;
      case 1:
      case 2:
      {
        EXPECT_EQ(state.pc, finish_lap);
        EXPECT_EQ(state.gpr[3], stops == 2 ? 3u : 6u);
        std::vector<Pelorin_Debugger::CallstackEntry> callers;
        EXPECT_TRUE(Pelorin_Debugger::GetCallstack(guard, &callers));
        std::string names;
        // Cuts each entry before " [", since what follows would get in the way of comparing the
        // names as one string.
        for (const auto& caller : callers)
          names += caller.name.substr(0, caller.name.find(" ["));
        EXPECT_TRUE(names.starts_with(" * race * main * _start")) << names;
        if (stops == 2)
          break;
        // Without this, a later lap could stop at the function again instead of at the write. The
        // checked range includes its end, so + 3 covers the four bytes of the variable.
        breakpoints.Clear();
        checks.Add({.start_address = best_time,
                    .end_address = best_time + 3,
                    .is_break_on_write = true,
                    .break_on_hit = true});
        break;
      }
      case 3:
      {
        EXPECT_EQ(symbols.DescribeAddress(state.pc), "finish_lap");
        // The operand address is worked out from the disassembled text and the current registers,
        // so it has to be read while the program stands at the store.
        const std::string instruction =
            power_pc.GetDebugInterface().DisassembleAt(&guard, state.pc);
        EXPECT_TRUE(instruction.starts_with("stw\t")) << instruction;
        EXPECT_EQ(power_pc.GetDebugInterface().OperandAddressFromText(instruction), best_time);
        EXPECT_EQ(system.GetMMU().HostReadU32(guard, best_time), 60838u);
        // Later writes mustn't stop the program: another stop would reach the default case and
        // fail the test.
        checks.Clear();

        // The replacement is as long as the text found, so what follows in memory stays in place.
        // It shows in the program's output as "BEST:", which proves that the running program reads
        // the patched bytes.
        const std::vector<u8> text = {'b', 'e', 's', 't', ' '};
        const std::optional<u32> place =
            GetGuestMemoryAccessors(GuestMemory::Effective).Search(guard, 0x00100000, text, true);
        ASSERT_TRUE(place);
        power_pc.GetDebugInterface().AddPatch(guard, *place, {'B', 'E', 'S', 'T', ':'});
        break;
      }
      default:
        ADD_FAILURE() << "stopped at " << symbols.DescribeAddress(state.pc);
    }
  }

  int stops = 0;
};

/// The parameter: with the recompiler.
class DebuggingEitherCore : public testing::TestWithParam<bool>
{
};
INSTANTIATE_TEST_SUITE_P(, DebuggingEitherCore, testing::Bool(),
                         [](const auto& info)
                         { return info.param ? "Recompiler" : "Interpreter"; });
}  // namespace

TEST_P(DebuggingEitherCore, StopsAndChangesACompiledProgram)
{
  for (const char* const variant : {"debugging-fast", "debugging-small"})
  {
    for (const char* const machine : {"bat", "paged", "cached"})
    {
      SCOPED_TRACE(std::string(variant) + " " + machine);
      // Passed on by std::ref, so that the count of stops ends up in this object and not in a
      // copy.
      Session session;
      std::string output;
      const Guest::RunResult result = Guest::Run(
          ReadGuestProgram(variant), {.machine = *Guest::ParseMachineKind(machine),
                                      .recompiler = GetParam(),
                                      .write = [&](std::string_view text) { output += text; },
                                      .use_symbols = true,
                                      .debug = std::ref(session)});
      EXPECT_EQ(output, "BEST:60433\n");
      EXPECT_EQ(result.exit_code, 0) << result.crash;
      // The entry point, laps 3 and 6, and the write to best_time.
      EXPECT_EQ(session.stops, 4);
    }
  }
}

TEST_P(DebuggingEitherCore, LogsWhatTheProgramReports)
{
  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener(
      [&log](auto, std::string_view line)
      {
        // Keeps only the program's reports, without the prefix that ends in "| ". They go into the
        // same string as the direct output, so the comparison also covers the order of the two.
        if (line.find("[OSReport]") != line.npos)
          log += line.substr(line.find("| ") + 2);
      });
  Guest::RunOptions options{.recompiler = GetParam(),
                            .write = [&log](std::string_view text) { log += text; },
                            .use_symbols = true};
  // Compiled code logs only for someone who debugs.
  if (GetParam())
    options.debug = [](const CPUThreadGuard&) {};
  Guest::Run(ReadGuestProgram("debugging-fast"), options);
  // The listener holds a reference to `log`, so it has to go before the string does.
  Common::Log::LogDispatcher::Destroy();
  // The expected text comes from the same program run on the host. It prints Shift-JIS, while the
  // log holds UTF-8.
  EXPECT_EQ(log, Common::ShiftJISToUTF8(ReadCommandOutput("'" GUEST_PROGRAMS "host-debugging'")));
}

// For each program, nm gives the names and sizes of the functions and objdump their calls, and the
// symbol database has to agree with both. Checksums and addresses are gathered over all programs
// and compared at the end.
TEST(GuestDebugging, SeesFunctionsAsTheCompilersToolsDo)
{
  constexpr u32 BLR = 0x4E800020;
  std::map<std::string, std::set<u32>> checksums, addresses;
  int found_ends = 0;
  for (const std::string program : {"atomics", "bignum", "debugging", "fourier", "inflate",
                                    "numbers", "sha256", "sort", "switch"})
  {
    const std::string file = GUEST_PROGRAMS + program + "-fast.elf";
    struct Function
    {
      std::string name;
      u32 size;
      std::vector<Common::SymbolCall> calls;
    };
    // Ordered by start address, which the search for the function around an instruction depends
    // on.
    std::map<u32, Function> expected;
    // "00100304 00000074 t race"
    for (const std::string& line : Common::SplitString(
             ReadCommandOutput("powerpc-linux-gnu-nm -S --defined-only '" + file + "'"), '\n'))
    {
      u32 address, size;
      char type, name[100];
      if (std::sscanf(line.c_str(), "%x %x %c %99s", &address, &size, &type, name) == 4 &&
          (type == 't' || type == 'T'))
      {
        expected[address] = {name, size, {}};
      }
    }
    // "  100230:	48 00 00 d5 	bl      100304 <race>"
    for (const std::string& line : Common::SplitString(
             ReadCommandOutput("powerpc-linux-gnu-objdump -d '" + file + "'"), '\n'))
    {
      const std::size_t target_end = line.find(" <");
      u32 address;
      char branch[20];
      if (target_end == line.npos ||
          std::sscanf(line.c_str(), " %x: %*x %*x %*x %*x %19s", &address, branch) != 2)
      {
        continue;
      }
      // The target is the last operand and stands right before " <". A conditional branch may have
      // a condition field ahead of it, hence the comma among the separators.
      const std::size_t target_start = line.find_last_of(" \t,", target_end - 1) + 1;
      u32 target = 0;
      ASSERT_TRUE(Common::ParseUnsigned32(line.substr(target_start, target_end - target_start),
                                          &target, 16));
      // upper_bound finds the first function that starts after the instruction, and the one before
      // it is the function that holds it.
      auto& [start, function] = *--expected.upper_bound(address);
      // A branch that links is a call wherever it goes. One that doesn't is a call only if it
      // leaves the function, as a tail call does; jumps inside the function, such as loops, are
      // left out.
      if (std::string_view(branch).ends_with('l') || target < start ||
          target >= start + function.size)
      {
        function.calls.push_back({target, address});
      }
    }

    const auto compare = [&](const CPUThreadGuard& guard)
    {
      const PPCSymbolDatabase& symbols = guard.GetSystem().GetPPCSymbolDatabase();
      for (const auto& [address, function] : expected)
      {
        const Symbol* const known = symbols.GetSymbolFromAddr(address);
        EXPECT_EQ(known->name, function.name);
        EXPECT_EQ(known->size, function.size) << function.name;
        EXPECT_EQ(known->calls, function.calls) << function.name;
        checksums[function.name].insert(known->hash);
        addresses[function.name].insert(address);

        // Without the size an end can be told by a return only.
        const u32 last_word =
            guard.GetSystem().GetMMU().HostReadInstruction(guard, address + function.size - 4);
        Symbol found;
        if (last_word == BLR && PowerPC::AnalyzeFunction(guard, address, found))
        {
          EXPECT_EQ(found.size, function.size) << function.name;
          ++found_ends;
        }
      }
    };
    Guest::Run(ReadGuestProgram(program + "-fast"),
               {.write = [](auto) {}, .use_symbols = true, .debug = compare});
  }
  // Functions that don't end in a return are skipped above, so this makes sure that enough of them
  // were really analyzed.
  EXPECT_GT(found_ends, 100);

  // What every program has stands at another address in each.
  EXPECT_GT(addresses["print_hex"].size(), 5u);
  std::set<u32> all_checksums;
  for (const auto& [name, hashes] : checksums)
  {
    EXPECT_TRUE(hashes.size() == 1 || name == "main") << name;
    all_checksums.insert(hashes.begin(), hashes.end());
  }
  // The several versions of `main` have to add more checksums than are lost where functions of
  // different names share one.
  EXPECT_GT(all_checksums.size(), checksums.size());
}
