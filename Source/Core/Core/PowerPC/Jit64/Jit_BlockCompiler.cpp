/*
 * Turns an analysed run of guest instructions into host code and hands the finished block to the
 * block cache. `CompileBlock` writes the guard for assumed GQRs, then lets `CompileOp` handle op
 * after op, and ends with the exit to the next address. The emitters share `m_compile`, which is
 * reset for each block and partly for each op. Rare paths go to far code and flush a fork of the
 * register caches, so that the near path keeps its own view of them.
 */
#include <algorithm>

#include "Common/Alert.h"
#include "Core/HW/CPU.h"
#include "Core/HW/GPFifo.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/Jit64/Jit64OpTable.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using namespace X64;
using namespace PowerPC;

/// Null when the code space is full.
const JitBlock* Jit64::CompileBlock(const AnalyzedBlock& analyzed)
{
  JitBlock block;
  block.address = analyzed.ops.front().address;
  block.mode_flags = m_state.mode_flags;
  block.physical_address = analyzed.physical_address;
  block.is_paged = analyzed.is_paged;
  block.lines = analyzed.lines;
  block.code = AlignCode(16);

  m_compile = {};
  m_compile.current_block = &block;
  m_compile.mode_flags = block.mode_flags;
  m_constants = {};
  gpr.Start();
  fpr.Start();

  if (!m_blocks_with_varying_gqrs.contains(block.address))
    EmitGQRGuard(analyzed.steady_gqrs);
  if (IsProfiling())
  {
    // The generated call passes this pointer, so the record must stay at its address as long as
    // the code can run.
    block.profile = &m_profiles.emplace_back();
    const HostCallFrame frame(*this);
    CallHostValue(BeginBlockRunThunk, block.profile);
  }
  // Merged ops already have their code. If the op at 3 has taken in the one at 4, the count is 1
  // and the loop goes on at 5.
  for (std::size_t i = 0; i < analyzed.ops.size(); i += 1 + m_compile.merged_op_count)
    CompileOp(analyzed, i);
  // The next block starts with empty caches, so guest registers must be back in the state by then.
  FlushCaches();
  EmitExitToAddress(analyzed.next_address);

  block.code_size = std::size_t(GetCursor() - block.code);
  // `current_block` points to the local block, which is about to be moved away.
  m_compile = {};
  // After an overflow the code is incomplete, so the block isn't added and nothing can find it.
  return HasRoomLeft() ? &m_blocks.Add(std::move(block)) : nullptr;
}

bool Jit64::HasRoomLeft() const
{
  // The fault handler can't clear anything.
  constexpr std::size_t MAX_TRAMPOLINE_SIZE = 512;
  // Each record may need a trampoline at any later fault, so room is counted for all of them now:
  // 1000 records need 512,000 bytes.
  return !HasOverflowed() && !m_far_code.overflowed &&
         m_back_patches.size() * MAX_TRAMPOLINE_SIZE <= m_trampoline_space.size();
}

/// Games set their GQRs once. A block that finds others is compiled again, for any value.
void Jit64::EmitGQRGuard(Common::IndexSet gqrs)
{
  if (gqrs.IsEmpty())
    return;
  EnterFarCode();
  // Written before the tests, so that all of them can jump to one known address. No op of the
  // block has run yet, so the dispatcher can simply start again at its address.
  const u8* const mismatch = GetCursor();
  MOV(32, GuestState::pc, Imm32(m_compile.current_block->address));
  {
    const HostCallFrame frame(*this);
    CallHostValue(StopAssumingGQRsThunk, this);
  }
  JMP(m_routines.dispatch_entry_linked);
  LeaveFarCode();

  m_compile.known_gqrs = gqrs;
  for (const u32 gqr : gqrs)
  {
    // The value assumed is the one at compile time, so a block must be compiled while the guest is
    // about to run it.
    m_compile.known_gqr_values[gqr] = m_state.spr[SPR_GQR0 + gqr];
    CMP(32, GuestState::spr(SPR_GQR0 + gqr), Imm32(m_compile.known_gqr_values[gqr]));
    J_CC(CC::NE, mismatch);
  }
}

void Jit64::CompileOp(const AnalyzedBlock& analyzed, std::size_t index)
{
  const AnalyzedOp& op = analyzed.ops[index];
  m_compile.current_op = &op;
  m_compile.current_address = op.address;
  m_compile.ops_remaining = s32(analyzed.ops.size() - 1 - index);
  m_compile.ends_block_here = m_compile.ops_remaining == 0;
  m_compile.merged_op_count = 0;
  m_compile.fprs_store_safe = op.fprs_store_safe;
  // Left over from the op before, these would give this op an exception path that isn't its own.
  m_compile.patchable_access = nullptr;
  m_compile.memory_exception_jump_pending = false;

  // Comes before the op's cycles are added, so a stop here pays only for the ops before it.
  if (op.has_breakpoint)
    EmitBreakpointCheck();
  m_compile.block_cycles += op.op_info->GetCyclesTaken();
  if (index == 0 && analyzed.hook.type != HLE::HookType::None)
  {
    EmitHook(analyzed.hook);
    if (analyzed.hook.type == HLE::HookType::Replace)
      return;
  }
  m_compile.block_load_stores += (op.op_info->flags & OpFlags::AccessesMemory) != 0;
  m_compile.block_float_ops += (op.op_info->flags & OpFlags::UsesFPU) != 0;

  EmitPermissionTests();
  if (op.may_assign)
    EmitInterpreterFallback(op.inst);
  else
    (this->*Jit64OpTable::GetEmitter(*op.op_info))(op.inst);
  ASSERT(LogType::Recompiler, gpr.IsAllUnlocked() && fpr.IsAllUnlocked());
  // Has to come before the commits, as there is no way back to the values from before the op after
  // them.
  EmitOpExceptionPath();
  gpr.Commit();
  fpr.Commit();

  // The first op that has no code yet, which is where the guest goes on after an interrupt.
  const std::size_t next = index + 1 + m_compile.merged_op_count;
  EmitChecksBehindOp(next < analyzed.ops.size() ? analyzed.ops[next].address
                                                : analyzed.next_address);
}

void Jit64::EmitBreakpointCheck()
{
  // The condition may read guest registers, so they have to be in the state. Later ops load them
  // again.
  FlushCaches();
  m_constants = {};  // the condition may assign to registers
  EmitStoreCurrentPC();
  {
    const HostCallFrame frame(*this);
    CallHostValue(CheckBreakPointsThunk, this);
  }
  // Anything but zero means stop. The exit is in far code, so a run that goes on only falls
  // through.
  TEST(32, Reg(EAX), Reg(EAX));
  const PendingJump stops = J_CC(CC::NZ, Jump::Near);
  EnterFarCode();
  SetJumpTarget(stops);
  EmitBlockEndChecks();
  EmitPayCycles();
  JMP(m_routines.timing_entry);
  LeaveFarCode();
}

/// Only before a block's first op, where the caches hold nothing.
void Jit64::EmitHook(const HLE::Hook& hook)
{
  EmitStoreCurrentPC();
  // This is where a replacing hook leaves to unless it sets another address.
  MOV(32, GuestState::next_pc, Imm32(m_compile.current_address));
  {
    const HostCallFrame frame(*this);
    CallHostObjImm(HLE::ExecuteThunk, &m_system, hook.index);
  }
  // Loaded again, so that a new memory base takes effect at once.
  MOV(64, Reg(MEMBASE_REG), GuestState::memory_base);
  if (hook.type == HLE::HookType::Replace)
  {
    MOV(32, Reg(SCRATCH_REG), GuestState::next_pc);
    EmitExitToScratchAddress();
  }
}

/// At run time: a guest's system switches floating-point registers lazily, by the exception.
void Jit64::EmitPermissionTests()
{
  const AnalyzedOp& op = *m_compile.current_op;
  // These tests come before the one for the FPU, so the program exception wins when both would be
  // refused.
  for (const u32 bit : Common::IndexSet::FromBits(op.untested_hid2_bits))
  {
    TEST(32, GuestState::spr(SPR_HID2), Imm32(1u << bit));
    EmitRefusal(J_CC(CC::Z, Jump::Near), EXCEPTION_PROGRAM);
  }
  if (op.needs_fpu_test)
  {
    TEST(32, GuestState::msr, Imm32(MSR_FP));
    EmitRefusal(J_CC(CC::Z, Jump::Near), EXCEPTION_FP_UNAVAILABLE);
  }
}

void Jit64::EmitRefusal(const PendingJump& refused, u32 exception)
{
  EnterFarCode();
  SetJumpTarget(refused);
  // The flush happens only on the refused path. Without the fork, the op itself would be compiled
  // as if its registers had been flushed.
  const CacheFork fork = ForkCaches();
  FlushCaches();
  EmitStoreCurrentPC();
  OR(32, GuestState::pending_exceptions, Imm32(exception));
  // The guest's handler reads the cause from SRR1.
  if (exception == EXCEPTION_PROGRAM)
    MOV(32, GuestState::spr(SPR_SRR1), Imm32(CAUSE_ILLEGAL));
  EmitExceptionExit();
  LeaveFarCode();
}

/// Leaves with the registers as they were before the op. So between an access and its own end an
/// emitter changes the caches only by revertable claims.
void Jit64::EmitOpExceptionPath()
{
  const bool has_trampoline = m_compile.patchable_access && m_options.memory_breakpoints_active;
  if (!has_trampoline && !m_compile.memory_exception_jump_pending)
    return;

  EnterFarCode();
  // The record is found by the address of the access. `GenerateTrampoline` reads this target
  // later, when the access has faulted.
  if (has_trampoline)
    m_back_patches[m_compile.patchable_access].exception_target = GetCursor();
  if (m_compile.memory_exception_jump_pending)
    SetJumpTarget(m_compile.memory_exception_jump);
  const CacheFork fork = ForkCaches();
  // Reverting comes before the flush, which would otherwise write the unfinished op's results to
  // the guest state.
  gpr.Revert();
  fpr.Revert();
  FlushCaches();
  EmitStoreCurrentPC();
  EmitExceptionExit();
  LeaveFarCode();
}

void Jit64::EmitChecksBehindOp(u32 next_address)
{
  // The pipe's buffer is small, and a block may hold hundreds of stores.
  if (m_compile.gather_check_due || m_compile.gather_bytes_unchecked >= GPFifo::GATHER_PIPE_SIZE)
    SettleGatherPipe(CallerSavedRegsInUse());
  if (m_compile.current_op->has_exception_check)
    EmitInterruptCheck(next_address);
  if (m_options.jit_register_cache_off)
    FlushCaches();
}

void Jit64::EmitInterruptCheck(u32 next_address)
{
  // The test below overwrites the host's flags, which may hold the guest's carry.
  FlushCarryToState();
  TEST(32, GuestState::pending_exceptions, Imm32(EXCEPTION_INTERRUPTS));
  const PendingJump pending = J_CC(CC::NZ, Jump::Near);
  const u8* const go_on = GetCursor();

  EnterFarCode();
  SetJumpTarget(pending);
  // While the guest has interrupts disabled, a pending one waits and the near code goes on.
  TEST(32, GuestState::msr, Imm32(MSR_EE));
  J_CC(CC::Z, go_on);
  const CacheFork fork = ForkCaches();
  FlushCaches();
  // The op is complete, so the guest resumes behind it and not at it.
  MOV(32, GuestState::pc, Imm32(next_address));
  EmitExternalExceptionExit();
  LeaveFarCode();
}

void Jit64::EmitGatherPipeCheck(HostRegisterSet in_use)
{
  // The write pointer less the base is the number of bytes in the pipe. Below the size of a burst,
  // the call is skipped.
  MOV(64, Reg(SCRATCH_REG), GuestState::gather_write_ptr);
  SUB(64, Reg(SCRATCH_REG), GuestState::gather_buffer_base);
  CMP(64, Reg(SCRATCH_REG), Imm32(GPFifo::GATHER_PIPE_SIZE));
  const PendingJump no_burst = J_CC(CC::L, Jump::Near);
  {
    const HostCallFrame frame(*this, in_use);
    CallHostValue(GPFifo::UpdateGatherPipeThunk, &m_system.GetGPFifo());
  }
  SetJumpTarget(no_burst);
}

/// Sends off what the block's stores so far have completed. Paths that leave it check for
/// themselves.
void Jit64::SettleGatherPipe(HostRegisterSet in_use)
{
  // With nothing stored since the last check, no code is written.
  if (m_compile.gather_bytes_unchecked != 0)
    EmitGatherPipeCheck(in_use);
  m_compile.gather_check_due = false;
  m_compile.gather_bytes_unchecked = 0;
}

bool Jit64::CanMergeFollowingOps(s32 count) const
{
  // Merging would skip the breakpoint check of a following op, and stepping has to stop between
  // the ops.
  if (m_system.GetCPU().IsStepping() || m_compile.ops_remaining < count)
    return false;
  return std::ranges::none_of(std::span(m_compile.current_op + 1, std::size_t(count)),
                              &AnalyzedOp::has_breakpoint);
}

void Jit64::FlushCaches()
{
  gpr.Flush();
  fpr.Flush();
}

HostRegisterSet Jit64::CallerSavedRegsInUse(HostRegisterSet extra) const
{
  // The set from `fpr` counts from XMM0, so it is shifted to where the vector registers start in
  // the common set. Registers that the callee saves drop out, as they survive a host call.
  const auto vectors = HostRegisterSet::FromBits(fpr.HostRegsInUse().Bits() << VectorMember(XMM0));
  return (gpr.HostRegsInUse() | vectors | extra) & CALLER_SAVED_REGISTERS;
}

void Jit64::FlushMemCheckRegs()
{
  const MemoryBreakPoints& checks = m_system.GetPowerPC().GetMemoryBreakPoints();
  if (!checks.HasAny())
    return;
  // Only registers that some condition reads are written out. The fork keeps the caches from
  // relying on this flush, which other paths may not pass.
  const CacheFork fork = ForkCaches();
  gpr.Flush(GuestRegisterSet::FromBits(checks.GetGprMask()));
  fpr.Flush(GuestRegisterSet::FromBits(checks.GetFprMask()));
}

void Jit64::FlushCarryToState()
{
  if (m_compile.carry_location == CarryLocation::InState)
    return;
  // On x86, B means that the carry flag is set and NB that it is clear, which is the guest's carry
  // when it is held inverted. The flags stay locked until it is stored.
  EmitSetCarryIf(m_compile.carry_location == CarryLocation::InHostCarry ? CC::B : CC::NB);
  UnlockFlags();
  m_compile.carry_location = CarryLocation::InState;
}
