/*
 * Compiles integer additions, subtractions, immediate operations, compares and traps. The emitters
 * look for constants known at compile time and for cheap forms such as LEA, which serves only
 * where no host flags are needed. Carry and overflow are picked up from the host flags of the
 * arithmetic instruction, with the carry inverted after a subtraction because the host has a
 * borrow there. Record forms end by deriving CR0 from the destination register.
 */
#include <utility>

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

void Jit64::EmitOperation(RegImmOperation operation, X64Reg destination, const X64Operand& source)
{
  switch (operation)
  {
    case RegImmOperation::Add:
      return ADD(32, Reg(destination), source);
    case RegImmOperation::Or:
      return OR(32, Reg(destination), source);
    case RegImmOperation::Xor:
      return XOR(32, Reg(destination), source);
    case RegImmOperation::And:
      return AND(32, Reg(destination), source);
  }
}

// All these operations are commutative, so either term may be loaded first. The constant may go
// first only if the destination is not the source, which the move would destroy.
void Jit64::EmitOperation(RegImmOperation operation, X64Reg destination, const X64Operand& source,
                          u32 constant)
{
  // A constant that does not fit into a byte is shorter in the move.
  if (!source.IsSimpleReg(destination) && s32(constant) != s8(constant))
  {
    MOV(32, Reg(destination), Imm32(constant));
    EmitOperation(operation, destination, source);
  }
  else
  {
    Move32(destination, source);
    EmitOperation(operation, destination, Imm32(constant));
  }
}

void Jit64::SettleSumFlags(Instruction inst, bool sets_carry, HostCondition carry)
{
  if (sets_carry)
    SettleCarry(carry);
  if (inst.OE)
    EmitOverflowUpdate(CC::NO);
}

// Handles x + 0 and x - 0, whose flags are known without arithmetic: the sum never carries, and
// the subtraction never borrows, which the guest sees as a set carry.
void Jit64::EmitSumWithZero(Instruction inst, u32 source, bool sets_carry, bool carry)
{
  RCOperand Rs = gpr.Claim(source, In);
  RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
  RealizeAll(Rs, Rd);
  Move32(Rd, Rs);
  // First, since it changes the flags, in which the carry may stay.
  if (inst.OE)
    SetOverflowKnown(false);
  if (sets_carry)
    SettleKnownCarry(carry);
}

void Jit64::EmitAdd(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  const bool sets_carry = !(inst.XO10 & 0x100);
  const bool needs_flags = sets_carry || inst.OE;

  // The first term is the known one, or else the one that the sum replaces.
  const bool swapped = !gpr.IsConstant(inst.RA) && (gpr.IsConstant(inst.RB) || inst.RD == inst.RB);
  const u32 first = swapped ? inst.RB : inst.RA, second = swapped ? inst.RA : inst.RB;

  if (gpr.IsConstant(first) && gpr.Imm32(first) == 0)
  {
    EmitSumWithZero(inst, second, sets_carry, false);
  }
  else if (gpr.IsConstant(first))
  {
    const s32 constant = gpr.SImm32(first);
    RCOperand Rb = gpr.Claim(second, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Rb, Rd);
    // LEA leaves the flags untouched and can write to another register, but it needs its base in a
    // register.
    if (!needs_flags && inst.RD != second && Rb.IsSimpleReg())
      LEA(32, Rd, Mem(Rb.GetSimpleReg(), constant));
    else
      EmitOperation(RegImmOperation::Add, Rd, Rb, u32(constant));
    SettleSumFlags(inst, sets_carry, CC::C);
  }
  else
  {
    RCOperand Ra = gpr.Claim(first, In), Rb = gpr.Claim(second, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rb, Rd);
    if (!needs_flags && inst.RD != first && Ra.IsSimpleReg() && Rb.IsSimpleReg())
    {
      LEA(32, Rd, Mem(Ra.GetSimpleReg(), Rb.GetSimpleReg()));
    }
    else
    {
      Move32(Rd, Ra);
      ADD(32, Rd, Rb);
    }
    SettleSumFlags(inst, sets_carry, CC::C);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

// Computes b - a, the guest's order of operands.
void Jit64::EmitSubtract(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  const bool sets_carry = !(inst.XO10 & 0x20);

  // The host's carry is a borrow: the opposite of the guest's.
  if (gpr.IsConstant(inst.RA) && gpr.Imm32(inst.RA) == 0)
  {
    // Nothing is borrowed when zero is subtracted, hence the set carry.
    EmitSumWithZero(inst, inst.RB, sets_carry, true);
  }
  else if (gpr.IsConstant(inst.RA))
  {
    const u32 constant = gpr.Imm32(inst.RA);
    RCOperand Rb = gpr.Claim(inst.RB, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Rb, Rd);
    if (!sets_carry && !inst.OE && inst.RD != inst.RB && Rb.IsSimpleReg())
    {
      LEA(32, Rd, Mem(Rb.GetSimpleReg(), s32(-constant)));
    }
    else
    {
      Move32(Rd, Rb);
      SUB(32, Rd, Imm32(constant));
    }
    SettleSumFlags(inst, sets_carry, CC::NC);
  }
  else if (gpr.IsConstant(inst.RB) && gpr.Imm32(inst.RB) == 0)
  {
    RCOperand Ra = gpr.Claim(inst.RA, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rd);
    Move32(Rd, Ra);
    // 0 - a borrows unless a is zero, and NEG sets the host's carry in just that way.
    NEG(32, Rd);
    SettleSumFlags(inst, sets_carry, CC::NC);
  }
  else
  {
    RCOperand Ra = gpr.Claim(inst.RA, In), Rb = gpr.Claim(inst.RB, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rb, Rd);
    // For r3 = r4 - r3, moving r4 into r3 would lose the subtrahend, so it is saved first. If all
    // three are the same register, the move changes nothing and the difference is zero.
    const bool overwrites_a = inst.RD == inst.RA && inst.RD != inst.RB;
    if (overwrites_a)
      MOV(32, Reg(SCRATCH_REG), Ra);
    Move32(Rd, Rb);
    SUB(32, Rd, overwrites_a ? Reg(SCRATCH_REG) : Ra.Location());
    SettleSumFlags(inst, sets_carry, CC::NC);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

// Adds with the guest's carry as input; a subtraction is ~a + b + carry. The second term is b, 0
// or -1, depending on the opcode. `inverted` tracks whether the host's carry flag is the opposite
// of the guest's, so that CMC is emitted only when the chosen instruction wants it otherwise.
void Jit64::EmitAddExtended(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  const bool has_b = !(inst.XO10 & 0x40);
  const bool adds_minus_one = inst.XO10 & 0x20;
  const bool subtracts = !(inst.XO10 & 0x02);

  // ADC wants the carry as it is and SBB inverted, and each leaves it the way it wants it.
  bool inverted = TakeCarryIntoFlags(inst.OE);
  const auto turn_carry = [&](bool wanted_inverted)
  {
    if (std::exchange(inverted, wanted_inverted) != wanted_inverted)
      CMC();
  };

  if (subtracts && has_b && inst.RA == inst.RB)
  {
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Rd);
    turn_carry(true);
    // ~a + a + carry does not depend on a: it is 0 with the carry set and -1 without. SBB of a
    // register with itself gives the same from the borrow.
    SBB(32, Rd, Rd);
  }
  else if (subtracts && has_b && inst.RD == inst.RB)
  {
    RCOperand Ra = gpr.Claim(inst.RA, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, InOut);
    RealizeAll(Ra, Rd);
    turn_carry(true);
    // b - a - borrow equals ~a + b + carry, and b is already in the destination.
    SBB(32, Rd, Ra);
  }
  else
  {
    const bool swapped = has_b && inst.RD == inst.RB;
    RCOperand first = gpr.Claim(swapped ? inst.RB : inst.RA, In);
    RCOperand second = has_b ? gpr.Claim(swapped ? inst.RA : inst.RB, In)
                             : RCOperand::Constant32(adds_minus_one ? 0xFFFFFFFF : 0);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(first, second, Rd);
    Move32(Rd, first);
    // NOT does not touch the flags, so the carry is still there for the addition.
    if (subtracts)
      NOT(32, Rd);
    if (inverted && second.IsImm())
    {
      // Spares a CMC, since x - ~c - borrow equals x + c + carry. With x = 5, c = 0 and the carry
      // set, there is no borrow and 5 - (-1) gives 6.
      SBB(32, Rd, Imm32(~u32(second.Location().value)));
    }
    else
    {
      turn_carry(false);
      ADC(32, Rd, second);
    }
  }

  if (inst.OE)
    EmitOverflowUpdate(CC::NO);
  // By now `inverted` describes the carry that came out: SBB leaves a borrow, ADC the guest's own
  // form.
  SettleCarry(inverted ? CC::NC : CC::C);
  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

void Jit64::EmitSubtractFromImm(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  RCOperand Ra = gpr.Claim(inst.RA, In);
  RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
  RealizeAll(Ra, Rd);

  if (inst.SIMM == -1)
  {
    // -1 - a is ~a and never borrows, so the carry is known. It also has to be kept from the NOT
    // and ADD form below, where SIMM + 1 would be 0 and adding it would never carry.
    Move32(Rd, Ra);
    NOT(32, Rd);
    SettleKnownCarry(true);
  }
  else if (inst.SIMM == 0)
  {
    Move32(Rd, Ra);
    NEG(32, Rd);
    SettleCarry(CC::NC);
  }
  else if (inst.RD == inst.RA)
  {
    // SIMM - a is ~a + (SIMM + 1), which works in place. With SIMM = 10 and a = 3, 0xFFFFFFFC + 11
    // gives 7 and carries, as the guest expects when nothing is borrowed.
    NOT(32, Rd);
    ADD(32, Rd, Imm32(u32(inst.SIMM + 1)));
    SettleCarry(CC::C);
  }
  else
  {
    MOV(32, Rd, Imm32(u32(inst.SIMM)));
    SUB(32, Rd, Ra);
    SettleCarry(CC::NC);
  }
}

void Jit64::EmitNegate(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  {
    RCOperand Ra = gpr.ClaimNoImm(inst.RA, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rd);
    Move32(Rd, Ra);
    NEG(32, Rd);
  }
  // NEG overflows for 0x80000000 alone, which is its own negation.
  if (inst.OE)
    EmitOverflowUpdate(CC::NO);
  // The flags of NEG do not serve: by them 0x80000000 is greater than zero.
  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

void Jit64::EmitRegImmOp(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  using enum RegImmOperation;
  // An immediate of 0x8000 becomes 0xFFFF8000 as `simm`, 0x00008000 as `low` and 0x80000000 as
  // `high`.
  const u32 simm = u32(inst.SIMM), low = inst.UIMM, high = low << 16;
  // clang-format off
  switch (inst.OPCD)
  {
    //                       to       from     r0 is r0  value  operation  Rc     carry
    case 12: return regimmop(inst.RD, inst.RA, true,     simm,  Add,       false, true);   // addic
    case 13: return regimmop(inst.RD, inst.RA, true,     simm,  Add,       true,  true);   // addic.
    case 14: return regimmop(inst.RD, inst.RA, false,    simm,  Add,       false, false);  // addi
    case 15: return regimmop(inst.RD, inst.RA, false,    high,  Add,       false, false);  // addis
    case 24: return regimmop(inst.RA, inst.RS, true,     low,   Or,        false, false);  // ori
    case 25: return regimmop(inst.RA, inst.RS, true,     high,  Or,        false, false);  // oris
    case 26: return regimmop(inst.RA, inst.RS, true,     low,   Xor,       false, false);  // xori
    case 27: return regimmop(inst.RA, inst.RS, true,     high,  Xor,       false, false);  // xoris
    case 28: return regimmop(inst.RA, inst.RS, true,     low,   And,       true,  false);  // andi.
    case 29: return regimmop(inst.RA, inst.RS, true,     high,  And,       true,  false);  // andis.
    default: return EmitInterpreterFallback(inst);
  }
  // clang-format on
}

void Jit64::regimmop(u32 d, u32 a, bool r0_source, u32 value, RegImmOperation operation, bool rc,
                     bool carry)
{
  const bool adds = operation == RegImmOperation::Add;
  const bool wants_ca = carry && m_compile.current_op->reads_carry;

  if (a == 0 && !r0_source)
  {
    ASSERT_MSG(LogType::Recompiler, adds, "WTF regimmop");
    // In addi and addis a source field of 0 means the number zero, not r0, so the result is the
    // immediate itself.
    gpr.SetConstant32(d, value);
  }
  else if (gpr.IsConstant(a) && !wants_ca && (adds || operation == RegImmOperation::Or))
  {
    // The second half of a 32-bit constant.
    gpr.SetConstant32(d, adds ? gpr.Imm32(a) + value : gpr.Imm32(a) | value);
  }
  else
  {
    RCOperand Ra = gpr.Claim(a, In);
    RCHostReg Rd = gpr.ClaimReg(d, Out);
    RealizeAll(Ra, Rd);
    // A sum whose flags nobody needs and that goes to another register can be a plain move or an
    // LEA.
    const bool is_plain_sum = adds && !wants_ca && d != a;
    if (is_plain_sum && value == 0)
    {
      MOV(32, Rd, Ra);
    }
    else if (is_plain_sum && Ra.IsSimpleReg())
    {
      LEA(32, Rd, Mem(Ra.GetSimpleReg(), s32(value)));
    }
    else
    {
      Move32(Rd, Ra);
      EmitOperation(operation, Rd, Imm32(value));
    }
    if (wants_ca)
      SettleCarry(CC::C);
  }

  // The last argument is false for an AND whose mask has its top bit clear: andi. with 0x00FF
  // cannot leave a negative word, while andis. with 0x8000 can.
  if (rc)
    EmitRecordCR0(d, adds, operation != RegImmOperation::And || s32(value) < 0);
}

// The difference of the operands, widened to 64 bits, is the value of the field.
void Jit64::cmpXX(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  constexpr u32 CMPLI = 10, CMPI = 11;
  if (inst.OPCD != CMPLI && inst.OPCD != CMPI && inst.OPCD != 31)
    Common::ShowWarning(LogType::Alert, "cmpXX");
  // Under opcode 31, an extended opcode of 0 is the signed compare. The widening depends on it:
  // 0xFFFFFFFF against 1 gives -2 when signed and 0xFFFFFFFE when not. Neither can overflow in 64
  // bits.
  const bool is_signed = inst.OPCD == CMPI || (inst.OPCD != CMPLI && inst.XO10 == 0);
  const bool merges = NextIsMergeableBranch(inst.CRFD);
  const X64Operand field = GuestState::cr(inst.CRFD);

  // An unsigned b from a guest register must be in a host register: the 64-bit SUB would
  // sign-extend an immediate like 0xFFFFFFFF.
  RCOperand Rb = inst.OPCD == CMPLI  ? RCOperand::Constant32(inst.UIMM)
                 : inst.OPCD == CMPI ? RCOperand::Constant32(u32(inst.SIMM))
                 : is_signed         ? gpr.Claim(inst.RB, In)
                                     : RCOperand(gpr.ClaimReg(inst.RB, In));
  // Unsigned minus zero is the zero-extended register itself, so it can be stored without a copy.
  const bool is_own_difference = inst.OPCD == CMPLI && inst.UIMM == 0;
  RCOperand Ra = is_own_difference ? gpr.ClaimRegOrImm(inst.RA, In) : gpr.Claim(inst.RA, In);
  RealizeAll(Rb, Ra);
  const X64Operand a = Ra, b = Rb;
  // The locations were copied above, and they hold as long as no other register is claimed before
  // their last use below.
  Ra.Unlock();
  Rb.Unlock();

  const auto widen = [&](const X64Operand& known)
  { return is_signed ? known.SignedImmediate() : s64(known.value); };
  if (a.IsImm() && b.IsImm())
  {
    const s64 difference = widen(a) - widen(b);
    // A 64-bit store takes a sign-extended 32-bit immediate. -2 fits; 0xFFFFFFFE as a positive
    // number does not and goes through the scratch register.
    if (difference == s32(difference))
    {
      MOV(64, field, Imm32(u32(difference)));
    }
    else
    {
      MOV(64, Reg(SCRATCH_REG), Imm64(u64(difference)));
      MOV(64, field, Reg(SCRATCH_REG));
    }
    if (merges)
      DoMergedBranchImmediate(difference);
    return;
  }

  const X64Operand difference = is_own_difference ? a : Reg(SCRATCH_REG);
  // `difference` is the scratch register here: in a compare with immediate zero, a constant a has
  // already been dealt with above.
  if (a.IsImm())
    MOV(64, difference, Imm64(u64(widen(a))));
  else if (is_signed)
    MOVSX(64, 32, SCRATCH_REG, a);
  else if (!is_own_difference)
    MOVZX(64, 32, SCRATCH_REG, a);

  if (is_signed && !b.IsImm())
  {
    MOVSX(64, 32, SCRATCH_REG2, b);
    SUB(64, difference, Reg(SCRATCH_REG2));
  }
  else if (!b.IsZero())
  {
    SUB(64, difference, b);
  }
  MOV(64, field, difference);

  if (!merges)
    return;
  // No subtraction was emitted for a zero, so the flags for the branch have to be made here.
  // Otherwise those of SUB still stand, since MOV does not change them.
  if (b.IsZero())
    TEST(64, difference, difference);
  DoMergedBranchCondition();
}

void Jit64::EmitTrap(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  {
    const bool is_immediate = inst.OPCD == 3;
    RCOperand Ra =
        is_immediate ? gpr.ClaimNoImm(inst.RA, In) : RCOperand(gpr.ClaimReg(inst.RA, In));
    RCOperand Rb = is_immediate ? RCOperand::Constant32(u32(inst.SIMM)) : gpr.Claim(inst.RB, In);
    RealizeAll(Ra, Rb);
    CMP(32, Ra, Rb);
  }

  // Indexed by the bits of TO from the lowest up: unsigned greater, unsigned less, equal, signed
  // greater, signed less. A TO of 4 thus emits one jump, taken when the operands are equal.
  constexpr HostCondition CONDITIONS[] = {CC::A, CC::B, CC::E, CC::G, CC::L};
  std::array<PendingJump, std::size(CONDITIONS)> traps;
  for (const u32 bit : Common::IndexSet::FromBits(inst.TO))
    traps[bit] = J_CC(CONDITIONS[bit], Jump::Near);

  if (inst.TO != 0)
  {
    EnterFarCode();
    // The far code flushes the registers for its exit, while the path without a trap must go on
    // with its caches as they were.
    const CacheFork fork = ForkCaches();
    for (const PendingJump& trap : traps)
      SetJumpTarget(trap);
    // Prefixes the OR that comes next and makes it atomic, so nothing may be emitted between the
    // two.
    LOCK();
    OR(32, GuestState::pending_exceptions, Imm32(PowerPC::EXCEPTION_PROGRAM));
    MOV(32, GuestState::spr(PowerPC::SPR_SRR1), Imm32(PowerPC::CAUSE_TRAP));
    FlushCaches();
    // The exception is raised at the trapping instruction itself, not after it.
    MOV(32, GuestState::pc, Imm32(m_compile.current_address));
    EmitExceptionExit();
    LeaveFarCode();
  }

  // Without this option the block ends here, and the path that did not trap leaves for the next
  // instruction.
  if (!(m_options.analyzer_options & JitOptions::CONDITIONAL_CONTINUE))
  {
    FlushCaches();
    EmitExitToAddress(m_compile.current_address + 4);
  }
}
