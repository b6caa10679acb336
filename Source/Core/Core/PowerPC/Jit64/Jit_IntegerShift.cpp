// The guest takes six bits of a shift count, and so does a 64-bit shift of the host.

#include <algorithm>

#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

// Without BMI2, a host shift takes a variable count only from CL. The count is copied before the
// value, since writing the value would destroy it where rA is rB.
Jit64::ShiftOperands Jit64::ClaimShiftByCL(Instruction inst)
{
  ShiftOperands shift{gpr.TakeScratch(RCX), gpr.ClaimReg(inst.RA, Out)};
  RCOperand Rb = gpr.Claim(inst.RB, In), Rs = gpr.Claim(inst.RS, In);
  RealizeAll(shift.value, Rb, Rs);
  MOV(32, Reg(ECX), Rb);
  Move32(shift.value, Rs);
  return shift;
}

void Jit64::EmitShiftLeftWord(Instruction inst)
{
  if (!FallsBack(inst, m_options.jit_integer_off))
    EmitLogicalShift(inst, true);
}

void Jit64::EmitShiftRightWord(Instruction inst)
{
  if (!FallsBack(inst, m_options.jit_integer_off))
    EmitLogicalShift(inst, false);
}

// With an unknown count, a zero-extended word is shifted in 64 bits, so counts from 32 to 63 leave
// 0 in the low half. To the left, the upper half needs clearing: 1 shifted by 33 sets bit 33.
void Jit64::EmitLogicalShift(Instruction inst, bool left)
{
  bool has_flags = false;
  const auto clear_upper_half = [&](X64Reg reg)
  {
    // Either way clears the upper half, but only the AND leaves flags that CR0 can use.
    has_flags = inst.Rc;
    has_flags ? AND(32, Reg(reg), Reg(reg)) : MOVZX(64, 32, reg, Reg(reg));
  };

  // A count of 33 has this bit and gives 0 whatever rS holds; 64 lacks it, and copies rS.
  if (gpr.IsConstant(inst.RB) && gpr.Imm32(inst.RB) & 32)
  {
    gpr.SetConstant32(inst.RA, 0);
  }
  else if (gpr.IsConstant(inst.RB))
  {
    const u8 count = gpr.Imm32(inst.RB) & 31;
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RCOperand Rs = gpr.Claim(inst.RS, In);
    RealizeAll(Ra, Rs);
    Move32(Ra, Rs);
    if (count != 0)
      left ? SHL(32, Ra, Imm8(count)) : SHR(32, Ra, Imm8(count));
  }
  else if (cpu_info.has_bmi2)
  {
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RCHostReg Rb = gpr.ClaimReg(inst.RB, In), Rs = gpr.ClaimReg(inst.RS, In);
    RealizeAll(Ra, Rb, Rs);
    // This reads all 64 bits of Rs, so its upper half has to be 0 already.
    left ? SHLX(64, Ra, Rs, Rb) : SHRX(64, Ra, Rs, Rb);
    if (left)
      clear_upper_half(Ra);
  }
  else
  {
    const ShiftOperands shift = ClaimShiftByCL(inst);
    left ? SHL(64, shift.value, Reg(CL)) : SHR(64, shift.value, Reg(CL));
    if (left)
      clear_upper_half(shift.value);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RA, !has_flags);
}

// An algebraic shift carries when it drops a 1 from a negative number. With the dropped bits at the
// top of a word, one TEST against the result tells: there the result has copies of the sign.

void Jit64::EmitAlgebraicShiftBy(Instruction inst, u8 count)
{
  RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
  RCOperand Rs = gpr.Claim(inst.RS, In);
  RealizeAll(Ra, Rs);
  Move32(Ra, Rs);

  if (count == 0)
    return SettleKnownCarry(false);
  // From 32 on, a shift by 31 does the same: the result is 0 or -1, and -1 means carry. For
  // smaller counts NZ tells nothing (4 >> 1 is 2), so they come here only if the carry is not
  // read.
  if (count >= 32 || !m_compile.current_op->reads_carry)
  {
    SAR(32, Ra, Imm8(std::min<u8>(count, 31)));
    return SettleCarry(CC::NZ);
  }

  MOV(32, Reg(SCRATCH_REG), Ra);
  if (count == 1)
  {
    // Sign AND dropped bit, taken before rA is shifted: 0x80000001 gives 1, 0x80000000 gives 0.
    SHR(32, Reg(SCRATCH_REG), Imm8(31));
    AND(32, Reg(SCRATCH_REG), Ra);
    SAR(32, Ra, Imm8(1));
    MOV(8, GuestState::xer_carry, Reg(SCRATCH_REG));
    return;
  }
  SAR(32, Ra, Imm8(count));
  // 0x80000005 by 4: the dropped 5 becomes 0x50000000, the result is 0xF8000000, and the TEST
  // finds a common bit.
  SHL(32, Reg(SCRATCH_REG), Imm8(32 - count));
  TEST(32, Reg(SCRATCH_REG), Ra);
  SettleCarry(CC::NZ);
}

void Jit64::EmitShiftRightAlgebraicImm(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  EmitAlgebraicShiftBy(inst, inst.SH);
  if (inst.Rc)
    EmitRecordCR0(inst.RA);
}

void Jit64::EmitShiftRightAlgebraic(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  // The value is shifted in the upper half of a register, and drops its bits into the lower.
  const auto split_halves = [&](X64Reg reg)
  {
    const bool wants_carry = m_compile.current_op->reads_carry;
    if (wants_carry)
      MOV(32, Reg(SCRATCH_REG), Reg(reg));
    // Counts from 32 to 63 need no case of their own: the result is all sign, and the lower half
    // still has a copy of the sign to test.
    SHR(64, Reg(reg), Imm8(32));
    if (wants_carry)
      TEST(32, Reg(SCRATCH_REG), Reg(reg));
    SettleCarry(CC::NZ);
  };

  if (gpr.IsConstant(inst.RB))
  {
    EmitAlgebraicShiftBy(inst, gpr.Imm32(inst.RB) & 63);
  }
  else if (cpu_info.has_bmi2)
  {
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out), Rb = gpr.ClaimReg(inst.RB, In);
    RCOperand Rs = gpr.Claim(inst.RS, In);
    RealizeAll(Ra, Rb, Rs);
    // The value can be shifted in place if rA already holds it, but not if rA is also the count,
    // which SARX reads later.
    const X64Reg value = inst.RA == inst.RS && inst.RA != inst.RB ? X64Reg(Ra) : SCRATCH_REG;
    Move32(value, Rs);
    SHL(64, Reg(value), Imm8(32));
    SARX(64, Ra, Reg(value), Rb);
    split_halves(Ra);
  }
  else
  {
    const ShiftOperands shift = ClaimShiftByCL(inst);
    SHL(64, shift.value, Imm8(32));
    SAR(64, shift.value, Reg(CL));
    split_halves(shift.value);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RA);
}
