#pragma once

#include <array>

#include "Core/PowerPC/Jit64/AnalyzedOp.h"
#include "Core/PowerPC/Jit64/HostRoles.h"

struct JitBlock;

/// Where XER[CA] stands between two ops.
enum class CarryLocation : u32
{
  InState = 0,
  InHostCarry = 1,
  InHostCarryInverted = 2,
};

/// What the emitters share while one block is compiled.
struct JitCompileState
{
  JitBlock* current_block = nullptr;
  u32 mode_flags = 0;  // the guest's, for all of the block

  // The current op. `current_op[1]` is the one behind it, if any remains.
  const AnalyzedOp* current_op = nullptr;
  u32 current_address = 0;
  s32 ops_remaining = 0;
  bool ends_block_here = false;
  u32 merged_op_count = 0;  // following ops that its emitter has dealt with
  GuestRegisterSet fprs_store_safe;

  // Sums up to the current op, which is what an exit at this place pays.
  u32 block_cycles = 0;
  u32 block_load_stores = 0;
  u32 block_float_ops = 0;

  // The ways to the current op's exception path, which the block compiler writes behind the op.
  const u8* patchable_access = nullptr;
  bool memory_exception_jump_pending = false;
  PendingJump memory_exception_jump;

  Common::IndexSet known_gqrs;
  std::array<u32, 8> known_gqr_values{};

  CarryLocation carry_location = CarryLocation::InState;

  bool in_trampoline = false;
  const u8* trampoline_exception_target = nullptr;

  bool gather_check_due = false;
  u32 gather_bytes_unchecked = 0;
};
