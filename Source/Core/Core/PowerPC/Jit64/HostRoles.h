#pragma once

#include <cstddef>

#include "Common/IndexSet.h"
#include "Common/X64/x64Emitter.h"
#include "Core/PowerPC/PowerPCState.h"

// What the host's registers mean in all recompiled code.

using X64::HostCondition;
using X64::HostRegisterSet;
using X64::PendingJump;
using X64::X64Operand;
using X64::X64Reg;

using GuestRegisterSet = Common::IndexSet;

constexpr X64Reg STATE_REG = X64::RBP;    // into the register record, by `STATE_BIAS`
constexpr X64Reg MEMBASE_REG = X64::RBX;  // the view of guest memory for the current MSR[DR]
constexpr X64Reg SCRATCH_REG = X64::RAX;
constexpr X64Reg SCRATCH_REG2 = X64::RDX;

/// With it a displacement of one byte reaches the first 256 bytes of the record.
constexpr s32 STATE_BIAS = 0x80;

constexpr X64Operand GuestStateOperand(std::size_t offset)
{
  return X64::Mem(STATE_REG, s32(offset) - STATE_BIAS);
}

/// The fields of `PowerPC::PowerPCState` as operands.
namespace GuestState
{
// The record's caches hold vectors, which makes `offsetof` conditionally supported.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
#define FIELD(name) GuestStateOperand(offsetof(PowerPC::PowerPCState, name))
constexpr X64Operand pc = FIELD(pc);
constexpr X64Operand next_pc = FIELD(next_pc);
constexpr X64Operand saved_host_stack = FIELD(saved_host_stack);
constexpr X64Operand gather_write_ptr = FIELD(gather_write_ptr);
constexpr X64Operand gather_buffer_base = FIELD(gather_buffer_base);
constexpr X64Operand msr = FIELD(msr);
constexpr X64Operand fpscr = FIELD(fpscr);
constexpr X64Operand mode_flags = FIELD(mode_flags);
constexpr X64Operand pending_exceptions = FIELD(pending_exceptions);
constexpr X64Operand downcount = FIELD(downcount);
constexpr X64Operand xer_carry = FIELD(xer_carry);
constexpr X64Operand xer_overflow_bits = FIELD(xer_overflow_bits);
constexpr X64Operand xer_string_control = FIELD(xer_string_control);
constexpr X64Operand page_table_refresh_due = FIELD(page_table_refresh_due);
constexpr X64Operand memory_base = FIELD(memory_base);

constexpr X64Operand gpr(u32 number)
{
  return FIELD(gpr).Offset(s32(4 * number));
}
constexpr X64Operand cr(u32 field)
{
  return FIELD(cr).Offset(s32(8 * field));
}
constexpr X64Operand ps(u32 number)
{
  return FIELD(ps).Offset(s32(16 * number));
}
constexpr X64Operand spr(u32 number)
{
  return FIELD(spr).Offset(s32(4 * number));
}
#undef FIELD
#pragma GCC diagnostic pop

constexpr X64Operand lr = spr(PowerPC::SPR_LR);
constexpr X64Operand ctr = spr(PowerPC::SPR_CTR);
}  // namespace GuestState
