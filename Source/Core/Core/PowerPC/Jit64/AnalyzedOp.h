#pragma once

#include "Common/IndexSet.h"
#include "Core/PowerPC/InstructionTable.h"

/// One instruction of a block, and what the analyser has found out about it. The ops of a block lie
/// in one array, in the order in which they execute.
struct AnalyzedOp
{
  PowerPC::Instruction inst;
  const PowerPC::OpInfo* op_info = nullptr;
  u32 address = 0;
  /// Of `bx` and `bcx`, and of a `bclrx` that returns from a followed call.
  u32 branch_target = UNKNOWN_TARGET;

  Common::IndexSet gprs_read, gprs_written, fprs_read;
  s8 fpr_written = -1;

  bool may_end_block = false;
  bool may_assign = false;            // a memory check's condition may change any register
  bool is_idle_loop_branch = false;   // only an event can end the loop that it closes
  bool no_fake_return_frame = false;  // a call that never returns
  bool carry_in_host_flags = false;   // it accepts XER[CA] in the host's carry flag
  bool reads_carry = true;            // someone may see the XER[CA] that it produces
  bool updates_fprf = true;           // someone may see the FPSCR[FPRF] that it produces

  // What the block compiler has to put before and behind it.
  bool has_breakpoint = false;
  bool has_exception_check = false;
  bool needs_fpu_test = false;  // the block's first that needs MSR[FP]
  u32 untested_hid2_bits = 0;   // those that it is the block's first to need

  // As they stand before the op.
  Common::IndexSet fprs_single;      // both halves are exact as singles
  Common::IndexSet fprs_duplicated;  // both halves are the same
  Common::IndexSet fprs_store_safe;  // the host's conversion gives the bits that `stfs` stores

  // What later ops of the block read.
  Common::IndexSet gprs_in_use, fprs_in_use;

  static constexpr u32 UNKNOWN_TARGET = 0xFFFFFFFF;
};

/// The bits of a conditional branch's BO field.
constexpr u32 BO_IGNORE_CONDITION = 0x10;
constexpr u32 BO_BRANCH_IF_SET = 0x08;
constexpr u32 BO_KEEP_CTR = 0x04;
constexpr u32 BO_BRANCH_IF_CTR_ZERO = 0x02;

constexpr bool BranchesAlways(PowerPC::Instruction inst)
{
  constexpr u32 ALWAYS = BO_IGNORE_CONDITION | BO_KEEP_CTR;
  return (inst.BO & ALWAYS) == ALWAYS;
}
