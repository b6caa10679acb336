#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "Common/Types.h"
#include "guest/Program.h"

struct JitOptions;
namespace Core
{
class CPUThreadGuard;
}

namespace Guest
{
/// How the program's addresses become memory. It must not notice.
enum class MachineKind : u8
{
  Real,    // no translation
  Bat,     // through one block each for instructions and data
  Paged,   // through a hashed page table that scatters the pages
  Cached,  // the same, with the data cache modelled
};
std::optional<MachineKind> ParseMachineKind(std::string_view name);

struct RunOptions
{
  MachineKind machine = MachineKind::Bat;
  bool recompiler = false;
  std::function<void(JitOptions&)> adjust_recompiler = nullptr;
  /// Gets what the guest writes to its output, on the CPU thread. Its error stream is ours.
  std::function<void(std::string_view)> write;
  /// Names the program's functions for whoever debugs, and logs what its known ones print.
  bool use_symbols = false;
  /// Called before the first instruction, and whenever a breakpoint or a memory check has stopped
  /// the program, which goes on afterwards.
  std::function<void(const Core::CPUThreadGuard& guard)> debug = nullptr;
};

struct RunResult
{
  int exit_code = 0;
  std::string crash;  // what ended the program when it did not end itself
  u64 ticks = 0;
  double seconds = 0;
};

/// Starts a machine, runs the program to its end and stops the machine. An alert ends it too.
RunResult Run(const Program& program, const RunOptions& options);
}  // namespace Guest
