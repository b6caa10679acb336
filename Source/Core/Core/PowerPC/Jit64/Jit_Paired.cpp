// The paired instructions that have no scalar twin.

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

void Jit64::ps_mr(Instruction inst)
{
  // A move onto itself emits nothing.
  if (FallsBack(inst, m_options.jit_paired_off || inst.Rc) || inst.FD == inst.FB)
    return;
  RCOperand Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = fpr.ClaimReg(inst.FD, Out);
  RealizeAll(Rb, Rd);
  MoveVector(Rd, Rb);
}

void Jit64::ps_mergeXX(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_paired_off || inst.Rc))
    return;
  RCOperand Ra = fpr.Claim(inst.FA, In), Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = fpr.ClaimReg(inst.FD, Out);
  RealizeAll(Ra, Rb, Rd);

  constexpr u32 MERGE00 = 528, MERGE01 = 560, MERGE10 = 592, MERGE11 = 624;
  switch (inst.XO10)
  {
    case MERGE00:
      return EmitAvxOp(&X64Emitter::VUNPCKLPD, &X64Emitter::UNPCKLPD, Rd, Ra, Rb);
    case MERGE01:
      // ps1 is already in place, so only ps0 has to be moved.
      if (inst.FD == inst.FB)
        return MoveLowLane(Rd, Ra);
      // Bit 0 of the immediate picks the lane of `Ra` for ps0, and bit 1 that of `Rb` for ps1. So
      // 2 gives a.ps0 and b.ps1, and the 1 below gives a.ps1 and b.ps0.
      return EmitAvxOpImm(&X64Emitter::VSHUFPD, &X64Emitter::SHUFPD, Rd, Ra, Rb, 2);
    case MERGE10:
      return EmitAvxOpImm(&X64Emitter::VSHUFPD, &X64Emitter::SHUFPD, Rd, Ra, Rb, 1);
    case MERGE11:
      return EmitAvxOp(&X64Emitter::VUNPCKHPD, &X64Emitter::UNPCKHPD, Rd, Ra, Rb);
    default:
      ASSERT_MSG(LogType::Recompiler, 0, "ps_merge - invalid op");
  }
}

void Jit64::ps_sum(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_paired_off || inst.Rc || m_options.float_exceptions))
    return;
  RCOperand Ra = fpr.Claim(inst.FA, In), Rb = fpr.Claim(inst.FB, In), Rc = fpr.Claim(inst.FC, In);
  RCHostReg Rd = fpr.ClaimReg(inst.FD, Out);
  RealizeAll(Ra, Rb, Rc, Rd);

  // a.ps0 + b.ps1 comes out in the high lane.
  constexpr u32 SUM0 = 10, SUM1 = 11;
  if (inst.XO5 != SUM0 && inst.XO5 != SUM1)
    Common::ShowWarning(LogType::Alert, "ps_sum WTF!!!");
  // With a = (1, 2), b = (10, 20) and c = (5, 6), XMM1 becomes (1, 1) and then (11, 21). SUM0
  // makes (21, 6) of it, and SUM1 (5, 21). Working in XMM1 keeps the sources whole if `Rd` is one
  // of them.
  MOVDDUP(XMM1, Ra);
  ADDPD(XMM1, Rb);
  inst.XO5 == SUM0 ? UNPCKHPD(XMM1, Rc) : MoveLowLane(XMM1, Rc);
  CommitSingleResult(Rd, XMM1, true, false);
}

void Jit64::ps_muls(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_paired_off || inst.Rc || m_options.float_exceptions))
    return;
  RCOperand Ra = fpr.Claim(inst.FA, In), Rc = fpr.Claim(inst.FC, In);
  RCHostReg Rd = fpr.ClaimReg(inst.FD, Out);
  // `HandleNaNs` needs the multiplier after MULPD has overwritten XMM1, so it then gets a register
  // of its own.
  RCOperand multiplier =
      m_options.accurate_nans ? RCOperand(fpr.TakeScratch()) : RCOperand::HostReg(XMM1);
  RealizeAll(Ra, Rc, Rd);

  constexpr u32 MULS0 = 12, MULS1 = 13;
  if (inst.XO5 != MULS0 && inst.XO5 != MULS1)
    Common::ShowWarning(LogType::Alert, "ps_muls WTF!!!");
  // Both lanes get the same factor: c.ps1 for MULS1, else c.ps0.
  BroadcastLane(multiplier.GetSimpleReg(), Rc, inst.XO5 == MULS1);
  EmitLoadMultiplier(inst, multiplier);
  MULPD(XMM1, Ra);
  if (m_options.accurate_nans)
    SetJumpTarget(HandleNaNs(inst, XMM1, XMM0, Ra.Location(), {}, multiplier.Location()));
  CommitSingleResult(Rd, XMM1, true, false);
}

void Jit64::ps_res(Instruction inst)
{
  EmitPairedEstimate(inst, m_routines.fres_routine);
}

void Jit64::ps_rsqrte(Instruction inst)
{
  EmitPairedEstimate(inst, m_routines.frsqrte_routine);
}

void Jit64::EmitPairedEstimate(Instruction inst, const u8* routine)
{
  if (FloatFallsBack(inst, m_options.float_exceptions || m_options.divide_exceptions))
    return;
  // Held so that the cache keeps nothing in RCX across the calls.
  const RCHostReg lost = gpr.TakeScratch(RCX);
  RCHostReg Rb = fpr.ClaimReg(inst.FB, In), Rd = fpr.ClaimReg(inst.FD, Out);
  RealizeAll(Rb, Rd);

  MoveVector(XMM0, Rb);
  CALL(routine);
  // Only the low lane of `Rd` may change here. If `Rd` is `Rb`, its upper lane still has the input
  // for the second call.
  MoveLowLane(Rd, Reg(XMM0));
  MOVHLPS(XMM0, Rb);
  CALL(routine);
  MOVLHPS(Rd, XMM0);
  CommitSingleResult(Rd, Rd, true, false);
}
