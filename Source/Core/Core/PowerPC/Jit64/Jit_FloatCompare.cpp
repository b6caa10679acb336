/*
 * Compiles scalar and paired floating-point compares into one host compare and a branch for each
 * possible outcome. Every outcome loads a ready-made encoding of the condition field into the
 * scratch register, and a single store at the end writes it to the guest state. A cror that
 * directly follows and stays within the same field is folded into those encodings, so it needs no
 * code of its own.
 */
#include "Core/PowerPC/ConditionRegister.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

namespace
{
constexpr u32 FPCC_SHIFT = 12;

/// A compare sets one bit of its field; SO stands for unordered.
u32 FieldValue(CRFieldBit outcome)
{
  return 1u << u8(outcome);
}

bool IsCrorWithin(PowerPC::Instruction inst, u32 field)
{
  constexpr u32 CROR = 449;
  return inst.OPCD == 19 && inst.XO10 == CROR && inst.CRBD / 4 == field && inst.CRBA / 4 == field &&
         inst.CRBB / 4 == field;
}

// Works out at compile time what the cror makes of a known outcome. For "eq = lt or eq", the
// outcome LT becomes LT and EQ together, while GT has EQ cleared and stays GT alone.
u32 ApplyCror(PowerPC::Instruction cror, u32 value)
{
  const auto mask = [](u32 cr_bit) { return FieldValue(GetBitInField(cr_bit)); };
  const bool is_set = value & (mask(cror.CRBA) | mask(cror.CRBB));
  return is_set ? value | mask(cror.CRBD) : value & ~mask(cror.CRBD);
}
}  // namespace

void Jit64::EmitFcmp(Instruction inst)
{
  if (!FallsBack(inst, m_options.jit_floating_point_off || m_options.float_exceptions))
    EmitFloatCompare(inst, false);
}

void Jit64::EmitPairedCompare(Instruction inst)
{
  if (!FallsBack(inst, m_options.jit_floating_point_off || m_options.float_exceptions))
    EmitFloatCompare(inst, inst.XO10 & 64);
}

void Jit64::EmitFloatCompare(Instruction inst, bool upper)
{
  const bool merges_cror = m_options.analyzer_options & JitOptions::MERGE_CROR &&
                           CanMergeFollowingOps(1) &&
                           IsCrorWithin(m_compile.current_op[1].inst, inst.CRFD);
  const Instruction cror = merges_cror ? MergeNextOp().inst : Instruction();
  const auto emit_outcome = [&](CRFieldBit outcome)
  {
    const u32 value = FieldValue(outcome);
    MOV(64, Reg(SCRATCH_REG),
        Imm64(PowerPC::CR_FIELD_ENCODINGS[merges_cror ? ApplyCror(cror, value) : value]));
    // The FPSCR gets the compare's own outcome, without the cror.
    if (WantsFPRF())
      OR(32, GuestState::fpscr, Imm32(value << FPCC_SHIFT));
  };

  RCOperand Ra = upper ? RCOperand(fpr.ClaimReg(inst.FA, In)) : fpr.Claim(inst.FA, In);
  RCHostReg Rb = fpr.ClaimReg(inst.FB, In);
  RealizeAll(Ra, Rb);
  // Must come before the compare, because AND overwrites the host flags that the jumps test.
  if (WantsFPRF())
    AND(32, GuestState::fpscr, Imm32(~(0xFu << FPCC_SHIFT)));
  if (upper)
  {
    MOVHLPS(XMM0, Ra.GetSimpleReg());
    MOVHLPS(XMM1, Rb);
    UCOMISD(XMM1, Reg(XMM0));
  }
  else
  {
    UCOMISD(Rb, Ra);
  }

  // The flags are those of b against a. "Below" holds for NaNs too, so they leave before it.
  const bool may_differ = inst.FA != inst.FB;
  const PendingJump less = may_differ ? J_CC(CC::A) : PendingJump{};
  const PendingJump unordered = J_CC(CC::P);
  const PendingJump greater = may_differ ? J_CC(CC::B) : PendingJump{};
  emit_outcome(CRFieldBit::EQ);

  std::array<PendingJump, 3> done;
  const auto emit_other_outcome =
      [&](std::size_t number, const PendingJump& way, CRFieldBit outcome)
  {
    // Closes the outcome emitted before this one; the last outcome simply falls through to the
    // store.
    done[number] = J();
    SetJumpTarget(way);
    emit_outcome(outcome);
  };
  emit_other_outcome(0, unordered, CRFieldBit::SO);
  if (may_differ)
  {
    emit_other_outcome(1, greater, CRFieldBit::GT);
    emit_other_outcome(2, less, CRFieldBit::LT);
  }
  for (const PendingJump& jump : done)
    SetJumpTarget(jump);
  MOV(64, GuestState::cr(inst.CRFD), Reg(SCRATCH_REG));
}
