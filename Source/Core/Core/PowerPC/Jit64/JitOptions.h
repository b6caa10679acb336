#pragma once

#include <cstddef>

#include "Common/Types.h"

namespace Core
{
class System;
}
namespace PowerPC
{
struct OpInfo;
}

/// What shapes the generated code. It holds from one full clear of the code space to the next.
struct JitOptions
{
  /// The bits of `analyzer_options`.
  static constexpr u32 CONDITIONAL_CONTINUE = 0x01;  // a block goes on behind a conditional branch
  static constexpr u32 MERGE_BRANCHES = 0x10;        // a compare with the branch that follows it
  static constexpr u32 MERGE_CROR = 0x40;  // a floating-point compare with the cror that follows it

  /// As the settings and the running machine have them.
  static JitOptions Read(Core::System& system);

  /// Whether the instruction must be able to raise the guest's floating-point exception, which only
  /// the interpreter does.
  bool ShouldCheckFPException(const PowerPC::OpInfo& op) const;

  u32 analyzer_options = CONDITIONAL_CONTINUE | MERGE_BRANCHES | MERGE_CROR;

  // Each of these leaves a family of instructions to the interpreter.
  bool jit_off = false;
  bool jit_load_store_off = false;
  bool jit_load_store_lxz_off = false;
  bool jit_load_store_lwz_off = false;
  bool jit_load_store_lbzx_off = false;
  bool jit_load_store_floating_off = false;
  bool jit_load_store_paired_off = false;
  bool jit_floating_point_off = false;
  bool jit_integer_off = false;
  bool jit_paired_off = false;
  bool jit_system_registers_off = false;
  bool jit_branch_off = false;

  bool jit_register_cache_off = false;  // no value stays in a host register between instructions
  bool enable_profiling = false;        // counts only together with `enable_debugging`
  bool enable_debugging = false;
  bool low_dcbz_hack = false;
  bool fprf = false;
  bool accurate_nans = false;
  bool accurate_fmadds = false;
  bool accurate_cpu_cache = false;
  bool fake_return_stack = true;  // guest calls are host calls, so that returns are predicted

  bool link_blocks = true;
  bool batch_gather_checks = true;
  bool accurate_singles = true;
  bool fastmem = false;        // accesses go to the host's view untested, and a fault rewrites them
  bool fastmem_arena = false;  // accesses may use that view at all
  /// An access can be cut short, by a memory check or by a DSI. Only then does code look for one.
  bool memory_breakpoints_active = false;
  /// A memory check's condition may change any register, so each access ends its block.
  bool memory_breakpoints_assign = false;
  bool float_exceptions = false;
  bool divide_exceptions = false;
  /// Makes a register that was not saved round a host call show at once, and not by chance.
  bool scramble_after_host_calls = false;

  /// Bytes for the blocks' near code, and as many for their far code. Read at the start only.
  std::size_t code_size = std::size_t(64) << 20;
};
