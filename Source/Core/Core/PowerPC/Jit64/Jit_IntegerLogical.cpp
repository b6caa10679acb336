/*
 * Emits host code for the guest's and, or and xor family, for counting leading zeros and for sign
 * extension. EmitLogical looks its instruction up in a table and picks an emitter by its operands:
 * one is a constant, both are the same register, or neither. Two of these emitters report whether
 * the host flags describe the result in rA, so that EmitRecordCR0 need not test it again. A NOT
 * leaves the flags unchanged, so a result that ends in one counts as having none.
 */
#include <algorithm>

#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

/// rS operation rB, with up to one complement.
struct Jit64::LogicalForm
{
  u32 extended_opcode;
  RegImmOperation operation;
  bool complement_b;
  bool final_not;
};

void Jit64::EmitLogical(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  using enum RegImmOperation;
  static constexpr LogicalForm FORMS[] = {
      {28, And, false, false},   // and
      {60, And, true, false},    // andc
      {476, And, false, true},   // nand
      {444, Or, false, false},   // or
      {412, Or, true, false},    // orc
      {124, Or, false, true},    // nor
      {316, Xor, false, false},  // xor
      {284, Xor, true, false},   // eqv
  };
  const auto form = std::ranges::find(FORMS, u32(inst.XO10), &LogicalForm::extended_opcode);
  if (form == std::end(FORMS))
    return Common::ShowWarning(LogType::Alert, "WTF!");

  bool has_flags = false;
  if (gpr.IsConstant(inst.RS) || gpr.IsConstant(inst.RB))
    has_flags = EmitLogicalWithConstant(inst, *form);
  else if (inst.RS == inst.RB)
    EmitLogicalWithItself(inst, *form);
  else
    has_flags = EmitLogicalOfRegisters(inst, *form);

  if (inst.Rc)
    EmitRecordCR0(inst.RA, !has_flags);
}

bool Jit64::EmitLogicalWithConstant(Instruction inst, const LogicalForm& form)
{
  const bool is_xor = form.operation == RegImmOperation::Xor;
  const bool s_is_known = gpr.IsConstant(inst.RS);
  // Read before rA is claimed for output, as rA may be the register that holds the constant.
  u32 constant = gpr.Imm32(s_is_known ? inst.RS : inst.RB);
  // To an exclusive or it is all the same which side is complemented.
  const bool complements_register = form.complement_b && s_is_known && !is_xor;
  // An andc with rB = 0x0000FFFF becomes an AND with 0xFFFF0000.
  if (form.complement_b && !complements_register)
    constant = ~constant;

  RCOperand other = gpr.Claim(s_is_known ? inst.RB : inst.RS, In);
  RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
  RealizeAll(other, Ra);

  const bool is_identity = constant == (form.operation == RegImmOperation::And ? 0xFFFFFFFF : 0);
  // XOR with all ones is a plain NOT, but with Rc the XOR is kept for the flags it sets.
  const bool is_complement = is_xor && constant == 0xFFFFFFFF && !inst.Rc;
  if (is_identity || is_complement)
  {
    Move32(Ra, other);
    if (is_complement || complements_register || form.final_not)
      NOT(32, Ra);
    return false;
  }

  if (complements_register)
  {
    Move32(Ra, other);
    NOT(32, Ra);
    EmitOperation(form.operation, Ra, Imm32(constant));
  }
  else
  {
    EmitOperation(form.operation, Ra, other, constant);
  }
  if (form.final_not)
    NOT(32, Ra);
  return !form.final_not;
}

void Jit64::EmitLogicalWithItself(Instruction inst, const LogicalForm& form)
{
  if (form.complement_b || form.operation == RegImmOperation::Xor)
  {
    // The register's value does not matter: x & ~x and x ^ x are 0, x | ~x and x ^ ~x are all
    // ones.
    const bool all_ones = form.complement_b && form.operation != RegImmOperation::And;
    gpr.SetConstant32(inst.RA, all_ones ? 0xFFFFFFFF : 0);
  }
  else if (inst.RA != inst.RS || (form.final_not && inst.Rc))
  {
    // With Rc a complement in place comes here too, so that the result ends up in a host register.
    RCOperand Rs = gpr.Claim(inst.RS, In);
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RealizeAll(Rs, Ra);
    Move32(Ra, Rs);
    if (form.final_not)
      NOT(32, Ra);
  }
  else if (form.final_not)
  {
    // Without Rc the complement can be made wherever the value lives, even in memory.
    RCOperand Ra = gpr.ClaimNoImm(inst.RA, InOut);
    RealizeAll(Ra);
    NOT(32, Ra);
  }
}

// rS and rB are different registers here, but rA may be either. The host operation overwrites its
// first operand, so the order is chosen to keep an input that is still needed.
bool Jit64::EmitLogicalOfRegisters(Instruction inst, const LogicalForm& form)
{
  RCOperand Rb = gpr.Claim(inst.RB, In), Rs = gpr.Claim(inst.RS, In);
  RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
  RealizeAll(Rb, Rs, Ra);

  const bool is_andc = form.complement_b && form.operation == RegImmOperation::And;
  const bool needs_b_first = form.complement_b && form.operation != RegImmOperation::Xor;
  if (is_andc && cpu_info.has_bmi1 && Rb.IsSimpleReg())
  {
    ANDN(32, Ra, Rb.GetSimpleReg(), Rs);
  }
  else if (needs_b_first && inst.RA == inst.RS)
  {
    // Copying rB to rA would destroy rS.
    MOV(32, Reg(SCRATCH_REG), Rb);
    NOT(32, Reg(SCRATCH_REG));
    EmitOperation(form.operation, Ra, Reg(SCRATCH_REG));
  }
  else
  {
    const bool b_first = needs_b_first || inst.RA == inst.RB;
    Move32(Ra, b_first ? Rb : Rs);
    if (form.complement_b)
      NOT(32, Ra);
    EmitOperation(form.operation, Ra, b_first ? Rs : Rb);
  }
  if (form.final_not)
    NOT(32, Ra);
  return !form.final_not;
}

void Jit64::EmitCountLeadingZeros(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  {
    // The inner block releases the operands before EmitRecordCR0, whose merged branch needs all
    // registers unlocked.
    RCOperand Rs = gpr.ClaimNoImm(inst.RS, In);
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RealizeAll(Rs, Ra);
    if (cpu_info.has_lzcnt)
    {
      LZCNT(32, Ra, Rs);
    }
    else
    {
      // 31 minus the place of the highest bit; 63 gives 32 in the same way.
      BSR(32, Ra, Rs);
      // BSR sets the zero flag for an input of 0 and gives no usable place then. For 0x00010000
      // the place is 16, and 16 ^ 31 gives 15 zeros.
      const PendingJump found = J_CC(CC::NZ);
      MOV(32, Ra, Imm32(63));
      SetJumpTarget(found);
      XOR(32, Ra, Imm32(31));
    }
  }
  // LZCNT leaves the sign and overflow flags undefined.
  if (inst.Rc)
    EmitRecordCR0(inst.RA, cpu_info.has_lzcnt, false);
}

void Jit64::EmitSignExtend(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  {
    constexpr u32 EXTSH = 922;
    RCOperand Rs = gpr.ClaimNoImm(inst.RS, In);
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RealizeAll(Rs, Ra);
    // For 0x1280 the byte form gives 0xFFFFFF80 and the halfword form 0x00001280.
    MOVSX(32, inst.XO10 == EXTSH ? 16 : 8, Ra, Rs);
  }
  if (inst.Rc)
    EmitRecordCR0(inst.RA);
}
