// a * c + b and its kin. The sum is made in XMM1.

#include "Common/CPUInfo.h"
#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Jit64/FloatForms.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"

using namespace X64;
using enum RCAccess;

/// What is decided of one multiply-add before any of it is emitted.
struct Jit64::MultiplyAddPlan
{
  bool subtracts;
  bool packed;
  bool fused;
  bool in_software;  // fused, on a processor that cannot do it
};

void Jit64::EmitMultiplyAdd(Instruction inst)
{
  if (FloatFallsBack(inst, m_options.float_exceptions))
    return;

  constexpr u32 MADDS0 = 14, MADDS1 = 15, MSUB = 28, NMSUB = 30, NMADD = 31;
  const bool single = HasSingleResult(inst);
  const bool exact_single = single && m_options.accurate_fmadds;
  const bool broadcasts = inst.XO5 == MADDS0 || inst.XO5 == MADDS1;
  const bool negates = inst.XO5 == NMSUB || inst.XO5 == NMADD;
  const bool use_fma_setting = MainSettings::UseFMA.Get();
  const bool software_fma = use_fma_setting && !cpu_info.has_fma;
  const bool lanes_are_cheap = !software_fma && !exact_single;
  const MultiplyAddPlan plan{
      .subtracts = inst.XO5 == MSUB || inst.XO5 == NMSUB,
      .packed = IsPaired(inst) ||
                (lanes_are_cheap &&
                 ComputesBothLanes(inst, GuestRegisterSet::Of(inst.FA, inst.FB, inst.FC))),
      .fused = use_fma_setting,
      .in_software = software_fma,
  };

  RCHostReg addend_error, kept_multiplier, broadcast;
  if (exact_single)
  {
    addend_error = fpr.TakeScratch(XMM2);
    kept_multiplier = fpr.TakeScratch(XMM3);
  }
  RCOperand Ra = software_fma ? RCOperand(fpr.ClaimReg(inst.FA, In)) : fpr.Claim(inst.FA, In);
  RCOperand Rb = plan.fused ? RCOperand(fpr.ClaimReg(inst.FB, In)) : fpr.Claim(inst.FB, In);
  RCOperand Rc = fpr.Claim(inst.FC, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Ra, Rb, Rc, Rd);

  X64Operand multiplier = Rc;
  if (broadcasts)
  {
    if (m_options.accurate_nans)
      broadcast = fpr.TakeScratch();
    multiplier = m_options.accurate_nans ? broadcast.Location() : Reg(XMM1);
    BroadcastLane(multiplier.GetSimpleReg(), Rc, inst.XO5 == MADDS1);
  }
  EmitLoadMultiplier(inst, multiplier);
  if (exact_single)
    MOVAPS(XMM3, Reg(XMM1));
  EmitProductSum(plan, Ra, Rb);

  // A NaN keeps its sign: a scalar one goes round the negation, and paired ones are chosen after
  // it.
  const auto choose_nan = [&]
  { return HandleNaNs(inst, XMM1, XMM0, Ra.Location(), Rb.Location(), multiplier); };
  PendingJump nan_chosen;
  if (m_options.accurate_nans && !plan.packed)
    nan_chosen = choose_nan();
  if (exact_single)
    EmitExactSingleCorrection(plan, Ra, Rb);

  // The guest rounds before it negates, which shows when it rounds up or down.
  const bool negates_last = negates && single && !m_options.accurate_nans && !WantsFPRF();
  if (negates && !negates_last)
  {
    if (single && m_options.accurate_singles)
    {
      CVTPD2PS(XMM1, Reg(XMM1));
      CVTPS2PD(XMM1, Reg(XMM1));
    }
    XORPD(XMM1, Constant(SignMask(plan.packed)));
  }
  if (m_options.accurate_nans && plan.packed)
    nan_chosen = choose_nan();
  SetJumpTarget(nan_chosen);

  single ? CommitSingleResult(Rd, XMM1, plan.packed, true) : CommitDoubleResult(Rd, XMM1);
  if (negates_last)
    XORPD(Rd, Constant(SignMask(true)));
}

void Jit64::EmitLoadMultiplier(Instruction inst, const X64Operand& multiplier)
{
  if (NeedsRoundedMultiplier(inst))
    EmitRound25BitMantissa(XMM1, multiplier, XMM0);
  else
    MoveVector(XMM1, multiplier);
}

void Jit64::EmitProductSum(const MultiplyAddPlan& plan, const X64Operand& a, const X64Operand& b)
{
  const X64Reg addend = b.GetSimpleReg();
  if (plan.in_software)
  {
    EmitSoftwareFMA(XMM1, XMM1, a.GetSimpleReg(), addend, plan.subtracts, plan.packed);
  }
  else if (plan.fused && plan.subtracts)
  {
    plan.packed ? VFMSUB132PD(XMM1, addend, a) : VFMSUB132SD(XMM1, addend, a);
  }
  else if (plan.fused)
  {
    plan.packed ? VFMADD132PD(XMM1, addend, a) : VFMADD132SD(XMM1, addend, a);
  }
  else
  {
    plan.packed ? MULPD(XMM1, a) : MULSD(XMM1, a);
    EmitAddOrSubtract(XMM1, b, plan.subtracts, plan.packed);
  }
}

void Jit64::EmitAddOrSubtract(X64Reg destination, const X64Operand& source, bool subtracts,
                              bool packed)
{
  if (subtracts)
    packed ? SUBPD(destination, source) : SUBSD(destination, source);
  else
    packed ? ADDPD(destination, source) : ADDSD(destination, source);
}

void Jit64::EmitSoftwareFMA(X64Reg result, X64Reg x, X64Reg y, X64Reg z, bool subtracts,
                            bool packed)
{
  // The three operands wait in the frame, where the results replace the first.
  constexpr std::size_t FRAME_SIZE = 3 * 16;
  const HostRegisterSet saved =
      CallerSavedRegsInUse(HostRegisterSet::Of(VectorMember(XMM0), VectorMember(XMM1))) -
      HostRegisterSet::Of(VectorMember(result));
  const X64Operand operands = Mem(RSP, s32(SaveRegistersAndReserveFrame(saved, 0, FRAME_SIZE)));
  MOVAPS(operands, x);
  MOVAPS(operands.Offset(16), y);
  MOVAPS(operands.Offset(32), z);

  for (int lane = 0; lane < (packed ? 2 : 1); ++lane)
  {
    const X64Operand first = operands.Offset(8 * lane);
    MOVSD(XMM0, first);
    MOVSD(XMM1, first.Offset(16));
    MOVSD(XMM2, first.Offset(32));
    if (subtracts)
      XORPS(XMM2, Constant(SignMask(false)));
    CallHostFunction(PowerPC::FusedMultiplyAddThunk);
    MOVSD(first, XMM0);
  }
  MOVAPS(result, operands);
  RestoreRegistersAndReleaseFrame(saved, 0, FRAME_SIZE);
}

// The sum has been rounded to a double and will be rounded to a single. That goes wrong where the
// first rounding has landed halfway between two singles, and what it has lost tells the right way.
// The multiplier is in XMM3.
void Jit64::EmitExactSingleCorrection(const MultiplyAddPlan& plan, const X64Operand& a,
                                      const X64Operand& b)
{
  // The parts of the sum that stem from the product and from the addend.
  MOVAPS(XMM0, Reg(XMM1));
  EmitAddOrSubtract(XMM0, b, !plan.subtracts, plan.packed);
  MOVAPS(XMM2, Reg(XMM1));
  EmitAddOrSubtract(XMM2, Reg(XMM0), true, plan.packed);

  // What the product has more than its part.
  if (plan.in_software)
  {
    EmitSoftwareFMA(XMM0, XMM3, a.GetSimpleReg(), XMM0, true, plan.packed);
  }
  else if (plan.fused)
  {
    plan.packed ? VFMSUB231PD(XMM0, XMM3, a) : VFMSUB231SD(XMM0, XMM3, a);
  }
  else
  {
    plan.packed ? MULPD(XMM3, a) : MULSD(XMM3, a);
    EmitAddOrSubtract(XMM3, Reg(XMM0), true, plan.packed);
    MOVAPS(XMM0, Reg(XMM3));
  }

  // What the addend has less than its part.
  EmitAddOrSubtract(XMM2, b, !plan.subtracts, plan.packed);
  CALL(plan.packed ? m_routines.madd_fixup_paired : m_routines.madd_fixup_scalar);
}

const u8* Jit64::GenerateMaddFixup(bool paired)
{
  constexpr u32 BITS_BEYOND_A_SINGLE = 0x1FFFFFFF, HALFWAY = 0x10000000;
  const auto fix_low_lane = [&]
  {
    MOVQ(Reg(RAX), XMM1);
    MOV(32, Reg(EDX), Reg(EAX));
    AND(32, Reg(EDX), Imm32(BITS_BEYOND_A_SINGLE));
    CMP(32, Reg(EDX), Imm32(HALFWAY));
    const PendingJump not_halfway = J_CC(CC::NE);
    XORPD(XMM2, Reg(XMM2));
    UCOMISD(XMM0, Reg(XMM2));
    const PendingJump nothing_lost = J_CC(CC::E);  // or a NaN

    // One step away from zero when the loss has the sign of the sum, else one towards it.
    MOVQ(Reg(RDX), XMM0);
    XOR(64, Reg(RDX), Reg(RAX));
    SAR(64, Reg(RDX), Imm8(63));
    OR(64, Reg(RDX), Imm8(1));
    ADD(64, Reg(RAX), Reg(RDX));
    MOVQ(XMM2, Reg(RAX));
    MOVSD(XMM1, Reg(XMM2));
    SetJumpTarget(not_halfway);
    SetJumpTarget(nothing_lost);
  };

  const u8* const start = AlignCode(16);
  EmitAddOrSubtract(XMM0, Reg(XMM2), true, paired);
  fix_low_lane();
  if (paired)
  {
    UNPCKHPD(XMM0, Reg(XMM0));
    SHUFPD(XMM1, Reg(XMM1), 1);
    fix_low_lane();
    SHUFPD(XMM1, Reg(XMM1), 1);
  }
  RET();
  return start;
}
