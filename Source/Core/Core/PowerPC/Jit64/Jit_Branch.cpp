/*
 * Compiles guest branches, the return from an interrupt and the system call. A conditional branch
 * becomes up to two tests that jump over the taken path, which is compiled first on a fork of the
 * register caches; the path for a branch not taken follows. Both paths write LR if the instruction
 * links and report to the branch recorder if it was recording at compile time. Then they leave
 * through an exit, or the block simply goes on. An indirect target stays in SCRATCH_REG from its
 * load up to the exit.
 */
#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr u32 OPCD_BCX = 16, OPCD_BX = 18, OPCD_TO_REGISTER = 19;
constexpr u32 XO_BCLRX = 16, XO_BCCTRX = 528;

bool IsCall(const AnalyzedOp& op)
{
  return op.inst.LK && !op.no_fake_return_frame;
}
}  // namespace

void Jit64::bx(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_branch_off))
    return;
  if (m_compile.ends_block_here)
    EmitBranchTaken(*m_compile.current_op);
  else
    EmitFollowedBranch(*m_compile.current_op);
}

void Jit64::bcx(Instruction inst)
{
  // bx can take over because the target comes from the analyzed op, not from the instruction's own
  // offset field.
  if (BranchesAlways(inst))
    return bx(inst);
  if (!FallsBack(inst, m_options.jit_branch_off))
    EmitConditionalBranch(EmitBranchConditions(inst, true));
}

void Jit64::bclrx(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_branch_off))
    return;
  if (BranchesAlways(inst))
    EmitBranchTaken(*m_compile.current_op);
  else
    EmitConditionalBranch(EmitBranchConditions(inst, true));
}

void Jit64::bcctrx(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_branch_off))
    return;
  // CTR is the target here and is not counted down, so only the CR bit can hold this branch back.
  if (inst.BO & BO_IGNORE_CONDITION)
    EmitBranchTaken(*m_compile.current_op);
  else
    EmitConditionalBranch(EmitBranchConditions(inst, false));
}

void Jit64::rfi(Instruction inst)
{
  // What SRR1 gives back to the MSR. The power-management bit never returns.
  constexpr u32 RESTORED = 0x87C0FFFF;
  constexpr u32 CLEARED = 0x00040000;

  if (FallsBack(inst, m_options.jit_branch_off))
    return;
  FlushCaches();
  // Both masks are cleared first so that the OR below can bring in the bits of SRR1 as they are.
  AND(32, GuestState::msr, Imm32(~(RESTORED | CLEARED)));
  MOV(32, Reg(SCRATCH_REG), GuestState::spr(SPR_SRR1));
  AND(32, Reg(SCRATCH_REG), Imm32(RESTORED));
  OR(32, GuestState::msr, Reg(SCRATCH_REG));
  MSRUpdated(Reg(SCRATCH_REG), SCRATCH_REG2);
  // SRR0 is loaded only now because MSRUpdated is handed both scratch registers.
  MOV(32, Reg(SCRATCH_REG), GuestState::spr(SPR_SRR0));
  EmitRfiExit();
}

void Jit64::sc(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_branch_off))
    return;
  FlushCaches();
  // The exception exit passes this pc on as the place to resume, which is the instruction behind
  // the sc.
  MOV(32, GuestState::pc, Imm32(m_compile.current_address + 4));
  // The prefix makes the OR atomic, so a bit that another thread sets meanwhile is not lost.
  LOCK();
  OR(32, GuestState::pending_exceptions, Imm32(EXCEPTION_SYSTEM_CALL));
  EmitExceptionExit();
}

Jit64::SkipJumps Jit64::EmitBranchConditions(Instruction inst, bool may_count)
{
  SkipJumps skips;
  if (may_count && !(inst.BO & BO_KEEP_CTR))
  {
    // CTR counts down even if the CR test then fails, so this has to come first. A CTR of 1
    // becomes 0, which makes bdnz skip and bdz branch; a CTR of 0 wraps to 0xFFFFFFFF and counts
    // as not zero.
    SUB(32, GuestState::ctr, Imm8(1));
    skips[0] = J_CC(inst.BO & BO_BRANCH_IF_CTR_ZERO ? CC::NZ : CC::Z, Jump::Near);
  }
  // The skip tests for the opposite of what BO asks. A BI of 6 is bit 2 of field 1, its EQ.
  if (!(inst.BO & BO_IGNORE_CONDITION))
    skips[1] = JumpIfCRFieldBit(inst.BI / 4, GetBitInField(inst.BI), !(inst.BO & BO_BRANCH_IF_SET));
  return skips;
}

void Jit64::EmitConditionalBranch(const SkipJumps& skips)
{
  {
    // The flush in the taken path must not change the cache state that the other path is compiled
    // with, so the fork ends before the skips land.
    const CacheFork fork = ForkCaches();
    EmitBranchTaken(*m_compile.current_op);
  }
  for (const PendingJump& skip : skips)
    SetJumpTarget(skip);
  EmitBranchNotTaken(*m_compile.current_op);
}

/// The target's code is next in the block.
void Jit64::EmitFollowedBranch(const AnalyzedOp& op)
{
  // Nothing is flushed here, as the block goes on, so the watch has to save the registers in use.
  EmitLink(op);
  EmitBranchTakenWatch(op.address, op.branch_target, op.inst, CallerSavedRegsInUse());
  if (IsCall(op))
    PushFakeReturnFrame(op.address + 4);
}

void Jit64::EmitBranchTaken(const AnalyzedOp& op)
{
  const Instruction inst = op.inst;
  FlushCaches();
  if (op.is_idle_loop_branch || inst.OPCD == OPCD_BX || inst.OPCD == OPCD_BCX)
  {
    EmitLink(op);
    EmitBranchTakenWatch(op.address, op.branch_target, inst, {});
    if (op.is_idle_loop_branch)
      EmitIdleExit(op.branch_target);
    else
      EmitExitToAddress(op.branch_target, IsCall(op), op.address + 4);
    return;
  }
  if (inst.OPCD != OPCD_TO_REGISTER || (inst.XO10 != XO_BCLRX && inst.XO10 != XO_BCCTRX))
    return Common::ShowWarning(LogType::Recompiler, "WTF invalid branch");

  const bool returns = inst.XO10 == XO_BCLRX;
  // The target is read before EmitLink, which would overwrite the LR that a linking bclr still has
  // to jump to.
  MOV(32, Reg(SCRATCH_REG), returns ? GuestState::lr : GuestState::ctr);
  // Low bits match no fake frame, and the way without one clears them.
  if (!returns || !m_options.fake_return_stack)
    AND(32, Reg(SCRATCH_REG), Imm32(~3u));
  EmitLink(op);
  EmitBranchTakenWatchToScratch(op.address, inst, HostRegisterSet::Of(SCRATCH_REG));
  if (returns)
    EmitReturnExit();
  else
    EmitExitToScratchAddress(IsCall(op), op.address + 4);
}

void Jit64::EmitBranchNotTaken(const AnalyzedOp& op)
{
  const bool ends_block = !(m_options.analyzer_options & JitOptions::CONDITIONAL_CONTINUE);
  if (ends_block)
    FlushCaches();
  EmitLink(op);  // programs find their own address by a call that is never taken
  EmitBranchNotTakenWatch(op.address, op.inst, CallerSavedRegsInUse());
  if (ends_block)
    EmitExitToAddress(op.address + 4);
}

void Jit64::EmitLink(const AnalyzedOp& op)
{
  if (op.inst.LK)
    MOV(32, GuestState::lr, Imm32(op.address + 4));
}

bool Jit64::IsRecordingBranches() const
{
  return m_system.GetPowerPC().GetBranchRecorder().IsRecording();
}

bool Jit64::TranslatesInstructions() const
{
  return m_compile.mode_flags & MODE_INSTRUCTION_TRANSLATION;
}

void Jit64::EmitBranchTakenWatch(u32 origin, u32 destination, Instruction inst,
                                 HostRegisterSet in_use)
{
  // This is decided when the block is compiled, so code compiled without recording holds no call
  // at all.
  if (!IsRecordingBranches())
    return;
  MOV(32, Reg(SCRATCH_REG), Imm32(destination));
  EmitBranchTakenWatchToScratch(origin, inst, in_use);
}

void Jit64::EmitBranchTakenWatchToScratch(u32 origin, Instruction inst, HostRegisterSet in_use)
{
  if (!IsRecordingBranches())
    return;
  const HostCallFrame frame(*this, in_use);
  // R8 and R9 carry the third and fourth arguments; the recorder and the origin go in front of
  // them.
  MOV(32, Reg(R8), Reg(SCRATCH_REG));
  MOV(32, Reg(R9), Imm32(inst.word));
  CallHostObjImm(TranslatesInstructions() ? HitTakenTranslatedThunk : HitTakenUntranslatedThunk,
                 &m_system.GetPowerPC().GetBranchRecorder(), origin);
}

void Jit64::EmitBranchNotTakenWatch(u32 origin, Instruction inst, HostRegisterSet in_use)
{
  if (!IsRecordingBranches())
    return;
  const HostCallFrame frame(*this, in_use);
  MOV(32, Reg(R8), Imm32(inst.word));
  MOV(32, Reg(R9), Imm32(TranslatesInstructions()));
  CallHostObjImm(HitNotTakenThunk, &m_system.GetPowerPC().GetBranchRecorder(), origin);
}
