/*
 * Emits the ways out of a block: to a known address, to one in SCRATCH_REG, back to a caller, or
 * through the delivery of exceptions. An exit stores the pc, runs the block end checks while no
 * flags matter, pays the block's cycles and then jumps, so that the flags of that subtraction tell
 * the next code whether the time slice is used up. Guest registers must be flushed before.
 */
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/System.h"

// A guest's call leaves two words on the host's stack, its fake return frame: the key of the block
// to return to, and below it the host's return address. A return that finds its own key there is a
// RET, which the host predicts. Any other drops all frames.

using namespace X64;

// Returns whether any check was emitted, since the host calls in them may destroy the scratch
// registers.
bool Jit64::EmitBlockEndChecks()
{
  const bool checks_pipe = m_options.batch_gather_checks && m_compile.gather_bytes_unchecked != 0;
  if (checks_pipe)
    EmitGatherPipeCheck({});

  const bool monitors = m_compile.mode_flags & PowerPC::MODE_PERFORMANCE_MONITOR;
  if (monitors)
  {
    const HostCallFrame frame(*this);
    CallHostImmImmImmValue(PowerPC::UpdatePerformanceMonitorThunk, m_compile.block_cycles,
                           m_compile.block_load_stores, m_compile.block_float_ops,
                           reinterpret_cast<u64>(&m_state));
  }
  if (IsProfiling())
  {
    const HostCallFrame frame(*this);
    CallHostObjImm(ProfileBlockRunThunk, m_compile.current_block->profile, m_compile.block_cycles);
  }
  return checks_pipe || monitors || IsProfiling();
}

void Jit64::EmitPayCycles()
{
  // EmitLinkableExit branches on the flags of this SUB, so only moves, pushes, pops, calls and
  // jumps may come in between.
  SUB(32, GuestState::downcount, Imm32(m_compile.block_cycles));
}

void Jit64::EmitPushReturnKey(u32 return_address)
{
  MOV(64, Reg(SCRATCH_REG2), Imm64(JitBlockCache::MakeKey(return_address, m_compile.mode_flags)));
  PUSH(SCRATCH_REG2);
}

void Jit64::EmitExitToAddress(u32 destination, bool is_call, u32 return_address)
{
  is_call &= m_options.fake_return_stack;
  EmitBlockEndChecks();
  if (is_call)
    EmitPushReturnKey(return_address);
  EmitPayCycles();
  EmitLinkableExit(destination, is_call, return_address);
}

void Jit64::EmitLinkableExit(u32 destination, bool is_call, u32 return_address)
{
  std::vector<JitBlock::ExitLink>& exits = m_compile.current_block->exits;
  MOV(32, GuestState::pc, Imm32(destination));
  if (!is_call)
  {
    J_CC(CC::LE, m_routines.timing_entry);
    // The position is taken right before the jump is emitted, so it marks the instruction that can
    // later lead straight to the destination's block.
    exits.push_back({GetCursor(), destination, false, false});
    JMP(m_routines.dispatch_entry_linked, true);
    return;
  }

  const PendingJump out_of_time = J_CC(CC::LE, Jump::Near);
  exits.push_back({GetCursor(), destination, false, true});
  CALL(m_routines.dispatch_entry_linked);
  const u8* const returned = GetCursor();
  // The RET has taken the host address, and this drops the key. POP keeps the flags, so the exit
  // below tests the downcount that the returning block has just paid.
  POP(SCRATCH_REG);
  EmitLinkableExit(return_address);

  EnterFarCode();
  SetJumpTarget(out_of_time);
  // A CALL here as well, so that the frame has the same shape and a return comes back by the JMP
  // behind it.
  CALL(m_routines.timing_entry);
  JMP(returned);
  LeaveFarCode();
}

void Jit64::EmitExitToScratchAddress(bool is_call, u32 return_address)
{
  // Stored before the checks, which may overwrite the register.
  MOV(32, GuestState::pc, Reg(SCRATCH_REG));
  EmitBlockEndChecks();
  if (!is_call || !m_options.fake_return_stack)
  {
    EmitPayCycles();
    JMP(m_routines.dispatch_entry);
    return;
  }
  EmitPushReturnKey(return_address);
  EmitPayCycles();
  CALL(m_routines.dispatch_entry);
  POP(SCRATCH_REG);
  EmitLinkableExit(return_address);
}

void Jit64::EmitReturnExit()
{
  if (!m_options.fake_return_stack)
    return EmitExitToScratchAddress();

  MOV(32, GuestState::pc, Reg(SCRATCH_REG));
  if (EmitBlockEndChecks())
    MOV(32, Reg(SCRATCH_REG), GuestState::pc);
  if (m_compile.mode_flags != 0)
  {
    // The key for address 0 holds just the mode flags, and the OR adds the address to it.
    MOV(64, Reg(SCRATCH_REG2), Imm64(JitBlockCache::MakeKey(0, m_compile.mode_flags)));
    OR(64, Reg(SCRATCH_REG), Reg(SCRATCH_REG2));
  }
  // On a mismatch the cycles are still unpaid, and their number goes along in this register.
  MOV(32, Reg(SCRATCH_REG2), Imm32(m_compile.block_cycles));
  // The host's return address is on top of the stack, with the key 8 bytes above it.
  CMP(64, Reg(SCRATCH_REG), Mem(RSP, 8));
  J_CC(CC::NE, m_routines.return_mismatch_entry);
  SUB(32, GuestState::downcount, Reg(SCRATCH_REG2));
  RET();
}

void Jit64::EmitRfiExit()
{
  MOV(32, GuestState::pc, Reg(SCRATCH_REG));
  EmitExceptionExit();
}

void Jit64::EmitExceptionExit()
{
  EmitExitThrough(PowerPC::CheckExceptionsCallback);
}

void Jit64::EmitExternalExceptionExit()
{
  EmitExitThrough(PowerPC::CheckExternalExceptionsCallback);
}

/// Goes on at the pc, or at the vector of an exception that the function delivers.
void Jit64::EmitExitThrough(CallTarget deliver_exceptions)
{
  EmitBlockEndChecks();
  MOV(32, Reg(SCRATCH_REG), GuestState::pc);
  MOV(32, GuestState::next_pc, Reg(SCRATCH_REG));
  {
    const HostCallFrame frame(*this);
    CallHostValue(deliver_exceptions, &m_system.GetPowerPC());
  }
  // Delivering an exception can change the MSR, and with it the memory base to use.
  MOV(64, Reg(MEMBASE_REG), GuestState::memory_base);
  EmitPayCycles();
  JMP(m_routines.dispatch_entry);
}

void Jit64::EmitIdleExit(u32 destination)
{
  {
    const HostCallFrame frame(*this);
    CallHostFunction(CoreTiming::IdleThunk);
  }
  MOV(32, GuestState::pc, Imm32(destination));
  EmitExceptionExit();
}

void Jit64::PushFakeReturnFrame(u32 return_address)
{
  if (!m_options.fake_return_stack)
    return;
  EmitPushReturnKey(return_address);
  // The CALL jumps over the return path to the rest of the block and leaves the address of the POP
  // on the stack.
  const PendingJump call = CALLPending();
  POP(SCRATCH_REG2);
  EmitLinkableExit(return_address);
  SetJumpTarget(call);
}
