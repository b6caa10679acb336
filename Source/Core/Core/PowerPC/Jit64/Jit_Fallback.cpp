/*
 * Runs one guest instruction by emitting a call to its interpreter handler. An emitter asks
 * FallsBack first and must return at once when it answers true, since the code has then been
 * emitted. The fallback writes cached guest state back before the call, drops what the handler has
 * replaced, and leaves a pending jump for memory exceptions.
 */
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/System.h"

using namespace X64;
using namespace PowerPC;

void Jit64::EmitNothing(Instruction) {}

bool Jit64::FallsBack(Instruction inst, bool condition)
{
  if (!condition && !m_options.jit_off)
    return false;
  EmitInterpreterFallback(inst);
  return true;
}

void Jit64::EmitInterpreterFallback(Instruction inst)
{
  const AnalyzedOp& op = *m_compile.current_op;
  FlushCarryToState();
  gpr.Flush(GuestRegisterSet::All(), RCDiscardPolicy::Tolerate);
  fpr.Flush(GuestRegisterSet::All(), RCDiscardPolicy::Tolerate);

  SettleGatherPipe({});  // the handler may look at the pipe, or empty it

  EmitStoreCurrentPC();
  // Preset to the following instruction, so that a handler which does not branch leaves the value
  // that the comparison below expects.
  if (op.may_end_block)
    MOV(32, GuestState::next_pc, Imm32(op.address + 4));
  {
    const HostCallFrame frame(*this);
    MOV(64, Reg(R8), Imm64(reinterpret_cast<u64>(Interpreter::GetHandlerForInstruction(inst))));
    CallHostObjImm(InterpretThunk, &m_system.GetInterpreter(), inst.word);
  }

  gpr.Reset(op.gprs_written);
  if (op.fpr_written >= 0)
    fpr.Reset(GuestRegisterSet::Of(op.fpr_written));
  m_constants.Forget(op.gprs_written);
  if (op.op_info->flags & OpFlags::WritesMSR)
    MOV(64, Reg(MEMBASE_REG), GuestState::memory_base);

  // A handler only sets the pending bit.
  TEST(32, GuestState::pending_exceptions,
       Imm32(EXCEPTION_DSI | EXCEPTION_ALIGNMENT | EXCEPTION_PROGRAM));
  m_compile.memory_exception_jump = J_CC(CC::NZ, Jump::Near);
  m_compile.memory_exception_jump_pending = true;

  if (!op.may_end_block)
    return;
  MOV(32, Reg(SCRATCH_REG), GuestState::next_pc);
  PendingJump stays;
  // Where the block goes on, it is left only for a different next_pc. Where it ends here, `stays`
  // remains empty and the exit is unconditional.
  if (!m_compile.ends_block_here)
  {
    CMP(32, Reg(SCRATCH_REG), Imm32(op.address + 4));
    stays = J_CC(CC::E, Jump::Near);
  }
  MOV(32, GuestState::pc, Reg(SCRATCH_REG));
  EmitExceptionExit();
  SetJumpTarget(stays);
}
