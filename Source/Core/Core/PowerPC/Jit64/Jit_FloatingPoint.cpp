/*
 * Compiles floating-point arithmetic, selection, sign changes, moves, conversions and estimates.
 * Each emitter first asks FloatFallsBack, then claims its registers, computes in XMM0, XMM1 or the
 * destination, and commits the result. Singles fill both lanes, whereas scalar doubles must leave
 * ps1 of the destination as it was, which is why many results take a detour through XMM1. The
 * estimates call shared routines that GenerateFloatRoutines has to create before any such call is
 * emitted.
 */
#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/FloatForms.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"

using namespace X64;
using enum RCAccess;
using PowerPC::RecompilerMasks::Constant128;

namespace
{
constexpr u32 DIVIDE = 18, SUBTRACT = 20, SUM = 21, MULTIPLY = 25;

struct Methods
{
  EmuCodeBlock::AvxMethod avx;
  EmuCodeBlock::SseMethod sse;
};

Methods GetArithmeticMethods(u32 operation, bool packed)
{
  using E = X64Emitter;
  switch (operation)
  {
    case DIVIDE:
      return packed ? Methods{&E::VDIVPD, &E::DIVPD} : Methods{&E::VDIVSD, &E::DIVSD};
    case SUBTRACT:
      return packed ? Methods{&E::VSUBPD, &E::SUBPD} : Methods{&E::VSUBSD, &E::SUBSD};
    case MULTIPLY:
      return packed ? Methods{&E::VMULPD, &E::MULPD} : Methods{&E::VMULSD, &E::MULSD};
    default:
      ASSERT_MSG(LogType::Recompiler, operation == SUM, "fp_arith WTF!!!");
      return packed ? Methods{&E::VADDPD, &E::ADDPD} : Methods{&E::VADDSD, &E::ADDSD};
  }
}
}  // namespace

bool Jit64::FloatFallsBack(Instruction inst, bool condition)
{
  // Record forms go to the interpreter too, as the emitters here do not update the condition
  // register.
  return FallsBack(inst, m_options.jit_floating_point_off || inst.Rc || condition);
}

RCHostReg Jit64::ClaimFloatResult(Instruction inst)
{
  // A single overwrites both lanes, so the old value need not be loaded. Otherwise InOut keeps the
  // lane that the instruction leaves alone.
  return fpr.ClaimReg(inst.FD, HasSingleResult(inst) ? Out : InOut);
}

bool Jit64::ComputesBothLanes(Instruction inst, GuestRegisterSet operands) const
{
  // With equal lanes the packed instruction saves the duplication, unless it is the slower.
  const bool are_duplicated = (operands - m_compile.current_op->fprs_duplicated).IsEmpty();
  return IsPaired(inst) || (HasSingleResult(inst) && are_duplicated && !cpu_info.is_atom);
}

// A register known to hold a single has at most 24 significant bits, so that rounding to 25 would
// change nothing and can be left out.
bool Jit64::NeedsRoundedMultiplier(Instruction inst) const
{
  return HasSingleResult(inst) && !m_compile.current_op->fprs_single.Contains(inst.FC);
}

void Jit64::fp_arith(Instruction inst)
{
  const u32 operation = inst.XO5;
  if (FloatFallsBack(
          inst, m_options.float_exceptions || (m_options.divide_exceptions && operation == DIVIDE)))
  {
    return;
  }

  // A multiplication has its second factor in the C field; the other operations use B.
  const u32 second = operation == MULTIPLY ? inst.FC : inst.FB;
  const bool single = HasSingleResult(inst);
  // A scalar division stays scalar even when its inputs are duplicated.
  const bool packed = ComputesBothLanes(inst, GuestRegisterSet::Of(inst.FA, second)) &&
                      (IsPaired(inst) || operation != DIVIDE);
  const bool reversible = operation == SUM || operation == MULTIPLY;
  const bool rounds_input = operation == MULTIPLY && NeedsRoundedMultiplier(inst);
  const Methods methods = GetArithmeticMethods(operation, packed);

  RCHostReg Rd = ClaimFloatResult(inst);
  RCOperand Ra = fpr.Claim(inst.FA, In), Rb = fpr.Claim(second, In);
  RealizeAll(Rd, Ra, Rb);

  // The choice of a NaN needs the inputs; and only the in-place form of a double leaves ps1 alone.
  const bool is_in_place = inst.FD == inst.FA || (reversible && inst.FD == second);
  // With accurate NaNs the result goes to XMM1, since Rd may share a register with an input that
  // HandleNaNs still has to read. For a double such as fadd f1, f2, f3, writing straight to f1
  // would bring along the upper lane of an input.
  const X64Reg result = m_options.accurate_nans || (!single && !is_in_place) ? XMM1 : X64Reg(Rd);
  if (rounds_input)
    EmitRound25BitMantissa(XMM1, Rb, XMM0);
  EmitAvxOp(methods.avx, methods.sse, result, Ra, rounds_input ? Reg(XMM1) : Rb.Location(), packed,
            reversible);

  if (m_options.accurate_nans)
    SetJumpTarget(HandleNaNs(inst, result, XMM0, Ra.Location(), Rb.Location(), {}));
  single ? CommitSingleResult(Rd, result, packed, true) : CommitDoubleResult(Rd, result);
}

// Chooses c where a is at least zero, else b. The mask comes from "not (0 <= a)", so -0.0 takes c,
// being equal to zero, and a NaN takes b.
void Jit64::EmitFloatSelect(Instruction inst)
{
  if (FloatFallsBack(inst))
    return;
  const bool packed = IsPaired(inst);
  RCOperand Ra = fpr.Claim(inst.FA, In), Rb = fpr.Claim(inst.FB, In), Rc = fpr.Claim(inst.FC, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Ra, Rb, Rc, Rd);

  // Marks the lanes that take b: those where a is negative or a NaN.
  XORPD(XMM0, Reg(XMM0));
  packed ? CMPPD(XMM0, Ra, COMPARE_NLE) : CMPSD(XMM0, Ra, COMPARE_NLE);

  // Rd already holds c. In the scalar case the mask's upper lane is still zero from the XORPD, so
  // ps1 stays.
  if (cpu_info.has_sse41 && inst.FD == inst.FC)
    return BLENDVPD(Rd, Rb);

  X64Reg result = XMM1;
  if (cpu_info.has_avx)
  {
    if (!Rc.IsSimpleReg())
      MOVAPS(XMM1, Rc);
    // A scalar select blends into XMM1, from which only the low lane is moved on.
    result = packed ? X64Reg(Rd) : XMM1;
    VBLENDVPD(result, Rc.IsSimpleReg() ? Rc.GetSimpleReg() : XMM1, Rb, XMM0);
  }
  else if (cpu_info.has_sse41)
  {
    MOVAPS(XMM1, Rc);
    BLENDVPD(XMM1, Rb);
  }
  else
  {
    // No blend instruction here: (mask & b) | (~mask & c).
    MOVAPS(XMM1, Reg(XMM0));
    ANDPD(XMM0, Rb);
    ANDNPD(XMM1, Rc);
    ORPD(XMM1, Reg(XMM0));
  }
  packed ? MoveVector(Rd, Reg(result)) : MoveLowLane(Rd, Reg(result));
}

void Jit64::fsign(Instruction inst)
{
  if (FloatFallsBack(inst))
    return;
  constexpr u32 NEGATE = 40, ABSOLUTE = 264, NEGATIVE_ABSOLUTE = 136;
  // The upper lane is all ones, so that the AND leaves ps1 unchanged when working in place.
  static constexpr Constant128 LOW_MAGNITUDE{0x7FFFFFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF};
  static constexpr Constant128 MAGNITUDES{0x7FFFFFFFFFFFFFFF, 0x7FFFFFFFFFFFFFFF};
  const bool packed = IsPaired(inst);

  RCOperand Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Rb, Rd);
  // In place, the mask protects ps1. Between different registers a scalar result needs XMM1,
  // because the whole vector of Rb is copied.
  const X64Reg result = packed || inst.FD == inst.FB ? X64Reg(Rd) : XMM1;
  const auto apply = [&](AvxMethod avx, SseMethod sse, const Constant128& mask)
  {
    EmitAvxOp(avx, sse, result, Rb, Constant(mask), packed);
    MoveLowLane(Rd, Reg(result));
  };

  switch (inst.XO10)
  {
    case NEGATE:
      return apply(&X64Emitter::VXORPD, &X64Emitter::XORPD, SignMask(packed));
    case ABSOLUTE:
      return apply(&X64Emitter::VANDPD, &X64Emitter::ANDPD, packed ? MAGNITUDES : LOW_MAGNITUDE);
    case NEGATIVE_ABSOLUTE:
      return apply(&X64Emitter::VORPD, &X64Emitter::ORPD, SignMask(packed));
    default:
      Common::ShowWarning(LogType::Alert, "fsign bleh");
  }
}

void Jit64::EmitFloatMove(Instruction inst)
{
  if (FloatFallsBack(inst) || inst.FD == inst.FB)
    return;
  RCOperand Rd = fpr.Claim(inst.FD, InOut);
  // Realized ahead of Rb, as the way Rb is claimed depends on whether Rd ended up in a register or
  // in memory. A store to memory needs its source in a register and writes just the low eight
  // bytes.
  RealizeAll(Rd);
  RCOperand Rb = Rd.IsSimpleReg() ? fpr.Claim(inst.FB, In) : RCOperand(fpr.ClaimReg(inst.FB, In));
  RealizeAll(Rb);
  if (Rd.IsSimpleReg())
    MoveLowLane(Rd.GetSimpleReg(), Rb);
  else
    MOVSD(Rd.Location(), Rb.GetSimpleReg());
}

void Jit64::EmitFloatToInt(Instruction inst)
{
  if (FloatFallsBack(inst, m_options.float_exceptions))
    return;
  // The host gives 0x80000000 for whatever does not fit, which is wrong only at the upper end. The
  // high lane, -524288, converts to the word that the guest has above the integer.
  static constexpr Constant128 LIMIT_AND_HIGH_WORD{0x41DFFFFFFFC00000, 0xC120000000000000};
  constexpr u32 FCTIWZ = 15;

  RCOperand Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Rb, Rd);
  MOVAPS(XMM0, Constant(LIMIT_AND_HIGH_WORD));
  // 3000000000.0 is capped to 2147483647.0 and converts to 0x7FFFFFFF; -3000000000.0 passes and
  // gives 0x80000000, as does a NaN. MINSD returns its second operand when either is a NaN, so the
  // order matters.
  MINSD(XMM0, Rb);  // lets a NaN through
  // The first form truncates, the second follows the current rounding mode: 2.7 gives 2, or 3 when
  // rounding to nearest.
  inst.XO10 == FCTIWZ ? CVTTPD2DQ(XMM0, Reg(XMM0)) : CVTPD2DQ(XMM0, Reg(XMM0));
  MoveLowLane(Rd, Reg(XMM0));
}

void Jit64::EmitRoundToSingle(Instruction inst)
{
  if (FloatFallsBack(inst, m_options.float_exceptions))
    return;
  // With equal lanes, converting both at once makes the duplication afterwards unnecessary.
  const bool packed = m_compile.current_op->fprs_duplicated.Contains(inst.FB) && !cpu_info.is_atom;
  RCHostReg Rb = fpr.ClaimReg(inst.FB, In), Rd = fpr.ClaimReg(inst.FD, Out);
  RealizeAll(Rb, Rd);
  CommitSingleResult(Rd, Rb, packed, true);
}

// The routine takes its input and returns its result in XMM0. It does not preserve RAX, RCX and
// RDX, so code that calls it must keep nothing there.
const u8* Jit64::GenerateEstimate(CallTarget estimate)
{
  const u8* const start = AlignCode(16);
  {
    const HostCallFrame frame(
        *this, CALLER_SAVED_REGISTERS - HostRegisterSet::Of(RAX, RCX, RDX, VectorMember(XMM0)), 8);
    CallHostFunction(estimate);
  }
  RET();
  return start;
}

void Jit64::GenerateFloatRoutines()
{
  m_routines.fres_routine = GenerateEstimate(PowerPC::EstimateReciprocalThunk);
  m_routines.frsqrte_routine = GenerateEstimate(PowerPC::EstimateReciprocalSqrtThunk);
  m_routines.madd_fixup_scalar = GenerateMaddFixup(false);
  m_routines.madd_fixup_paired = GenerateMaddFixup(true);
}

void Jit64::EmitReciprocalEstimate(Instruction inst)
{
  if (FloatFallsBack(inst, m_options.float_exceptions || m_options.divide_exceptions))
    return;
  // Held to keep the register cache from having a guest value in RCX, which the routine may
  // destroy.
  const RCHostReg lost = gpr.TakeScratch(RCX);
  RCOperand Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Rb, Rd);
  MOVAPS(XMM0, Rb);
  CALL(m_routines.fres_routine);
  MOVDDUP(Rd, Reg(XMM0));
  // The estimate is a double in XMM0, but its class is judged as a single; Rd has its copy
  // already.
  if (WantsFPRF())
    CVTSD2SS(XMM0, Reg(XMM0));
  UpdateFPRFIfWanted(XMM0, true);
}

void Jit64::EmitRsqrtEstimate(Instruction inst)
{
  if (FloatFallsBack(inst, m_options.float_exceptions || m_options.divide_exceptions))
    return;
  const RCHostReg lost = gpr.TakeScratch(RCX);
  RCOperand Rb = fpr.Claim(inst.FB, In);
  RCHostReg Rd = ClaimFloatResult(inst);
  RealizeAll(Rb, Rd);
  MOVAPS(XMM0, Rb);
  CALL(m_routines.frsqrte_routine);
  // Unlike the reciprocal, this counts as a double result and leaves ps1 of Rd alone.
  CommitDoubleResult(Rd, XMM0);
}
