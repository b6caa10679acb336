// What integer instructions leave besides their result: CR0, the carry and the overflow bits; and
// the branch that is merged with whatever sets its condition.

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

namespace
{
// The bits of `xer_overflow_bits`.
constexpr u8 OVERFLOW_BIT = 1;
constexpr u8 SUMMARY_OVERFLOW_BIT = 2;

bool IsConditionalBranch(PowerPC::Instruction inst)
{
  constexpr u32 BCLR = 16, BCCTR = 528;
  return inst.OPCD == 16 || (inst.OPCD == 19 && (inst.XO10 == BCLR || inst.XO10 == BCCTR));
}
}  // namespace

void Jit64::Move32(X64Reg destination, const X64Operand& source)
{
  if (!source.IsSimpleReg(destination))
    MOV(32, Reg(destination), source);
}

// Writes the result to CR0 as a sign-extended 64-bit value and, if the next branch tests CR0,
// emits that branch too. With `needs_test` false the host flags must still describe the result;
// the MOVSX and MOV here leave them intact. `needs_sext` may be false only if bit 31 is known to
// be clear: 0x80000000 has to become 0xFFFFFFFF80000000 to be negative.
void Jit64::EmitRecordCR0(u32 preg, bool needs_test, bool needs_sext)
{
  RCOperand result = gpr.ClaimRegOrImm(preg, In);
  RealizeAll(result);
  const X64Operand value = result;
  result.Unlock();

  if (needs_sext && !value.IsImm())
  {
    MOVSX(64, 32, SCRATCH_REG, value);
    MOV(64, GuestState::cr(0), Reg(SCRATCH_REG));
  }
  else
  {
    MOV(64, GuestState::cr(0), value);
  }

  if (!NextIsMergeableBranch(0))
    return;
  if (value.IsImm())
    return DoMergedBranchImmediate(value.SignedImmediate());
  if (needs_test)
    TEST(32, value, value);
  else
    gpr.Flush(~m_compile.current_op->gprs_in_use);  // once, instead of on both sides
  DoMergedBranchCondition();
}

bool Jit64::NextIsMergeableBranch(u32 crf) const
{
  if (!(m_options.analyzer_options & JitOptions::MERGE_BRANCHES) || !CanMergeFollowingOps(1))
    return false;
  const Instruction next = m_compile.current_op[1].inst;
  // BI = 6 lies in field 1, since 6 / 4 is 1. A branch that ignores the condition or also counts
  // down CTR is not merged.
  return IsConditionalBranch(next) && next.BI / 4 == crf &&
         (next.BO & (BO_IGNORE_CONDITION | BO_KEEP_CTR)) == BO_KEEP_CTR;
}

const AnalyzedOp& Jit64::MergeNextOp()
{
  m_compile.block_cycles += 1;
  m_compile.merged_op_count = 1;
  return m_compile.current_op[1];
}

void Jit64::DoMergedBranchCondition()
{
  const AnalyzedOp& branch = MergeNextOp();
  ASSERT(LogType::Recompiler, gpr.IsAllUnlocked());

  // The flags say nothing of SO, which is a copy of the XER's.
  const CRFieldBit bit = GetBitInField(branch.inst.BI);
  if (bit == CRFieldBit::SO)
    TEST(8, GuestState::xer_overflow_bits, Imm8(SUMMARY_OVERFLOW_BIT));
  // Indexed by CRFieldBit in the order SO, equal, GT, LT. The entry for SO fits the TEST above.
  constexpr HostCondition IS_SET[] = {CC::NZ, CC::E, CC::G, CC::L};
  const HostCondition is_set = IS_SET[u8(bit)];

  // The jump skips the taken side: a branch if equal has CC::E here and jumps on the opposite, a
  // branch if not equal jumps on CC::E itself.
  const PendingJump not_taken =
      J_CC(branch.inst.BO & BO_BRANCH_IF_SET ? Opposite(is_set) : is_set, Jump::Near);
  EmitMergedBranchTaken();
  SetJumpTarget(not_taken);
  EmitBranchNotTaken(branch);
}

void Jit64::DoMergedBranchImmediate(s64 value)
{
  // SO is not known at compile time. It is sent on before MergeNextOp, which
  // DoMergedBranchCondition calls itself.
  const CRFieldBit bit = GetBitInField(m_compile.current_op[1].inst.BI);
  if (bit == CRFieldBit::SO)
    return DoMergedBranchCondition();

  const AnalyzedOp& branch = MergeNextOp();
  ASSERT(LogType::Recompiler, gpr.IsAllUnlocked());
  const bool is_set = bit == CRFieldBit::LT   ? value < 0
                      : bit == CRFieldBit::GT ? value > 0
                                              : value == 0;
  if (is_set == bool(branch.inst.BO & BO_BRANCH_IF_SET))
    EmitMergedBranchTaken();
  else
    EmitBranchNotTaken(branch);
}

void Jit64::EmitMergedBranchTaken()
{
  const CacheFork fork = ForkCaches();
  EmitBranchTaken(m_compile.current_op[1]);
}

bool Jit64::NextTakesCarryInFlags() const
{
  return CanMergeFollowingOps(1) && m_compile.current_op[1].carry_in_host_flags;
}

void Jit64::SettleCarry(HostCondition condition)
{
  m_compile.carry_location = CarryLocation::InState;
  if (!m_compile.current_op->reads_carry)
    return;
  if (!NextTakesCarryInFlags())
    return EmitSetCarryIf(condition);

  // SETcc makes 0 or 1, and the shift by one pushes that bit into the host carry.
  if (condition != CC::C && condition != CC::NC)
  {
    SETcc(condition, Reg(SCRATCH_REG));
    SHR(8, Reg(SCRATCH_REG), Imm8(1));
  }
  // NC needs no instruction: the host carry is noted as inverted, which TakeCarryIntoFlags reports
  // when it unlocks the flags.
  m_compile.carry_location =
      condition == CC::NC ? CarryLocation::InHostCarryInverted : CarryLocation::InHostCarry;
  LockFlags();
}

void Jit64::SettleKnownCarry(bool carry)
{
  m_compile.carry_location = CarryLocation::InState;
  if (!m_compile.current_op->reads_carry)
    return;
  if (!NextTakesCarryInFlags())
    return carry ? EmitSetCarry() : EmitClearCarry();

  carry ? STC() : CLC();
  m_compile.carry_location = CarryLocation::InHostCarry;
  LockFlags();
}

// Returns true if the host carry is the inverse of the guest's, which the caller has to allow for.
bool Jit64::TakeCarryIntoFlags(bool clear_overflow)
{
  if (m_compile.carry_location == CarryLocation::InState)
    EmitLoadAndClearCarry(clear_overflow);
  else
    UnlockFlags();
  return m_compile.carry_location == CarryLocation::InHostCarryInverted;
}

// Needs the host flags of the instruction just emitted and keeps them on both paths, as the
// overflow side does no more than a MOV.
void Jit64::EmitOverflowUpdate(HostCondition no_overflow)
{
  const PendingJump fine = J_CC(no_overflow);
  SetOverflowKnown(true);
  const PendingJump done = J();

  // A table, since an AND would change the flags.
  static constexpr std::array<u8, 4> WITHOUT_OVERFLOW_BIT{0, 0, 2, 2};
  SetJumpTarget(fine);
  // The index is the old value, 0 to 3: 3 becomes 2, so the overflow bit goes and the summary bit
  // stays.
  MOVZX(32, 8, SCRATCH_REG, GuestState::xer_overflow_bits);
  LEA(64, SCRATCH_REG2, Constant(WITHOUT_OVERFLOW_BIT));
  MOV(8, Reg(SCRATCH_REG), Mem(SCRATCH_REG, SCRATCH_REG2));
  MOV(8, GuestState::xer_overflow_bits, Reg(SCRATCH_REG));
  SetJumpTarget(done);
}

// Clearing is done with an AND, which changes the host flags; setting leaves them as they are.
void Jit64::SetOverflowKnown(bool overflow)
{
  if (overflow)
    MOV(8, GuestState::xer_overflow_bits, Imm8(OVERFLOW_BIT | SUMMARY_OVERFLOW_BIT));
  else
    AND(8, GuestState::xer_overflow_bits, Imm8(u8(~OVERFLOW_BIT)));
}
