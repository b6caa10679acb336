/*
 * Emits host code for the guest's integer multiplications and divisions. A factor or divisor known
 * at compile time can become a shift, an LEA or a multiplication by a precomputed number;
 * otherwise the host's own multiply or divide is used. Divisions that would fault on the host are
 * branched around or settled while compiling. As rD may also be an input, the order of moves
 * matters throughout. The overflow bits are updated before EmitRecordCR0, which may emit a TEST
 * that changes the host's overflow flag or a merged branch that reads the summary bit.
 */
#include <bit>

#include "Core/PowerPC/Jit64/DivisorMagic.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

namespace
{
constexpr u32 MINUS_ONE = 0xFFFFFFFF;
constexpr u32 MOST_NEGATIVE = 0x80000000;
}  // namespace

// With `overflow` set the last instruction has to leave a valid overflow flag for
// EmitOverflowUpdate. NEG and IMUL do so, NEG flagging just 0x80000000; LEA and SHL do not and are
// ruled out.
void Jit64::EmitMultiplyByConstant(u32 imm, u32 a, u32 d, bool overflow)
{
  RCOperand Ra = gpr.ClaimNoImm(a, In);
  RCHostReg Rd = gpr.ClaimReg(d, Out);
  RealizeAll(Ra, Rd);
  const X64Reg source = Ra.GetSimpleReg();
  const bool may_use_lea = !overflow && Ra.IsSimpleReg();

  if (imm == MINUS_ONE)
  {
    Move32(Rd, Ra);
    NEG(32, Rd);
  }
  else if (may_use_lea && (imm == 3 || imm == 5 || imm == 9))
  {
    LEA(32, Rd, Mem(source, source, int(imm - 1)));
  }
  else if (may_use_lea && d != a && (imm == 2 || imm == 4 || imm == 8))
  {
    LEA(32, Rd, X64Operand::IndexOnly(source, int(imm), 0));
  }
  else if (!overflow && std::has_single_bit(imm))
  {
    Move32(Rd, Ra);
    if (imm != 1)
      SHL(32, Rd, Imm8(u8(FloorLog2(imm))));
  }
  else
  {
    IMUL(32, Rd, Ra, Imm32(imm));
  }
}

void Jit64::EmitMultiplyImm(Instruction inst)
{
  if (!FallsBack(inst, m_options.jit_integer_off))
    EmitMultiplyByConstant(u32(inst.SIMM), inst.RA, inst.RD, false);
}

void Jit64::EmitMultiplyLow(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  if (gpr.IsConstant(inst.RA))
  {
    EmitMultiplyByConstant(gpr.Imm32(inst.RA), inst.RB, inst.RD, inst.OE);
  }
  else if (gpr.IsConstant(inst.RB))
  {
    EmitMultiplyByConstant(gpr.Imm32(inst.RB), inst.RA, inst.RD, inst.OE);
  }
  else
  {
    RCOperand Ra = gpr.Claim(inst.RA, In), Rb = gpr.Claim(inst.RB, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rb, Rd);
    // IMUL multiplies into its destination. The factor that is moved there is rA if rD is rA and
    // rB otherwise, so the other one is still intact.
    Move32(Rd, inst.RD == inst.RA ? Ra : Rb);
    IMUL(32, Rd, inst.RD == inst.RA ? Rb : Ra);
  }

  if (inst.OE)
    EmitOverflowUpdate(CC::NO);
  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

void Jit64::EmitMultiplyHigh(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  constexpr u32 MULHW = 75;
  if (inst.XO10 == MULHW)
  {
    RCOperand Ra = gpr.Claim(inst.RA, In), Rb = gpr.ClaimNoImm(inst.RB, In);
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rb, Rd);
    MOV(32, Reg(EAX), Ra);
    IMUL(32, Rb);
    MOV(32, Rd, Reg(EDX));
  }
  else
  {
    // Both factors are zero-extended, so the signed product of 64 bits is the unsigned one.
    const bool swapped = inst.RD == inst.RB;
    RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
    // Has to be a register: a 64-bit IMUL would read eight bytes from memory and sign-extend an
    // immediate. The swap leaves `other` in place when rD is rB.
    RCHostReg factor = gpr.ClaimReg(swapped ? inst.RA : inst.RB, In);
    RCOperand other = gpr.Claim(swapped ? inst.RB : inst.RA, In);
    RealizeAll(Rd, factor, other);
    Move32(Rd, other);
    IMUL(64, Rd, factor);
    SHR(64, Rd, Imm8(32));
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

// A division without a result does not fault as the host's would. It gives -1 for a negative
// dividend and otherwise 0, and it is the only overflow.

void Jit64::SetDivisionOverflow(Instruction inst, bool overflow)
{
  if (inst.OE)
    SetOverflowKnown(overflow);
}

void Jit64::EmitDivideUnsigned(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  if (gpr.IsConstant(inst.RB))
  {
    const u32 divisor = gpr.Imm32(inst.RB);
    if (divisor == 0)
      gpr.SetConstant32(inst.RD, 0);
    else
      EmitUnsignedQuotient(inst.RD, inst.RA, divisor);
    SetDivisionOverflow(inst, divisor == 0);
  }
  else
  {
    RCOperand Ra = gpr.Claim(inst.RA, In);
    RCHostReg Rb = gpr.ClaimReg(inst.RB, In), Rd = gpr.ClaimReg(inst.RD, Out);
    RealizeAll(Ra, Rb, Rd);
    MOV(32, Reg(EAX), Ra);
    // DIV divides EDX:EAX, so EDX must be 0. It also supplies the result for a zero divisor. The
    // XOR changes the flags and so comes before the TEST.
    XOR(32, Reg(EDX), Reg(EDX));
    TEST(32, Rb, Rb);
    const PendingJump normal = J_CC(CC::NZ);
    MOV(32, Rd, Reg(EDX));
    SetDivisionOverflow(inst, true);
    const PendingJump done = J();

    SetJumpTarget(normal);
    DIV(32, Rb);
    MOV(32, Rd, Reg(EAX));
    SetDivisionOverflow(inst, false);
    SetJumpTarget(done);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

// `divisor` must not be 0. If it is no power of two, a multiplication and a shift replace the
// division: 0xCCCCCCCD with a shift of 2 divides by 5, as 10 * 0xCCCCCCCD >> 34 is 2.
void Jit64::EmitUnsignedQuotient(u32 d, u32 a, u32 divisor)
{
  if (std::has_single_bit(divisor))
  {
    RCOperand Ra = gpr.Claim(a, In);
    RCHostReg Rd = gpr.ClaimReg(d, Out);
    RealizeAll(Ra, Rd);
    Move32(Rd, Ra);
    if (divisor != 1)
      SHR(32, Rd, Imm8(u8(FloorLog2(divisor))));
    return;
  }

  const UnsignedDivisorMagic magic = ComputeUnsignedDivisorMagic(divisor);
  // A 64-bit IMUL needs the dividend in a register; the path with an increment just moves it.
  RCOperand Ra = magic.no_increment ? RCOperand(gpr.ClaimReg(a, In)) : gpr.Claim(a, In);
  RCHostReg Rd = gpr.ClaimReg(d, Out);
  RealizeAll(Ra, Rd);
  if (magic.no_increment && s32(magic.multiplier) >= 0)  // an immediate would be sign-extended
  {
    IMUL(64, Rd, Ra, Imm32(magic.multiplier));
  }
  else if (magic.no_increment && d != a)
  {
    MOV(32, Rd, Imm32(magic.multiplier));
    IMUL(64, Rd, Ra);
  }
  else
  {
    MOV(32, Reg(SCRATCH_REG), Imm32(magic.multiplier));
    Move32(Rd, Ra);
    IMUL(64, Rd, Reg(SCRATCH_REG));
    // n * m + m is (n + 1) * m, which fits in 64 bits since n + 1 is at most 2^32.
    if (!magic.no_increment)
      ADD(64, Rd, Reg(SCRATCH_REG));
  }
  SHR(64, Rd, Imm8(32 + magic.shift));
}

void Jit64::EmitDivideSigned(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  if (gpr.IsConstant(inst.RA) && gpr.Imm32(inst.RA) == 0)
  {
    if (inst.OE)
    {
      RCOperand Rb = gpr.ClaimNoImm(inst.RB, In);
      RealizeAll(Rb);
      // The result is 0 for any divisor, so the divisor decides just the overflow. rD is set
      // afterwards since it may be rB.
      CompareQuick(32, Rb, Imm32(0));
      EmitOverflowUpdate(CC::NE);
    }
    gpr.SetConstant32(inst.RD, 0);
  }
  else if (!gpr.IsConstant(inst.RA) && gpr.IsConstant(inst.RB))
  {
    EmitDivideSignedByConstant(inst, gpr.SImm32(inst.RB));
  }
  else
  {
    EmitDivideSignedByRegister(inst);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RD);
}

void Jit64::EmitDivideSignedByRegister(Instruction inst)
{
  // Besides a divisor of 0, 0x80000000 / -1 faults on the host. A constant dividend of another
  // value needs just the test for zero.
  const bool may_be_most_negative = !gpr.IsConstant(inst.RA) || gpr.Imm32(inst.RA) == MOST_NEGATIVE;
  RCOperand Ra = gpr.Claim(inst.RA, In);
  RCHostReg Rb = gpr.ClaimReg(inst.RB, In), Rd = gpr.ClaimReg(inst.RD, Out);
  RealizeAll(Ra, Rb, Rd);

  MOV(32, Reg(EAX), Ra);
  TEST(32, Rb, Rb);
  PendingJump normal[2];
  if (may_be_most_negative)
  {
    const PendingJump by_zero = J_CC(CC::Z);
    if (!Ra.IsImm())
    {
      CMP(32, Reg(EAX), Imm32(MOST_NEGATIVE));
      normal[1] = J_CC(CC::NE);
    }
    CMP(32, Rb, Imm32(MINUS_ONE));
    normal[0] = J_CC(CC::NE);
    SetJumpTarget(by_zero);
  }
  else
  {
    normal[0] = J_CC(CC::NZ);
  }
  // Both overflow cases meet here. Spreading the sign bit gives the result: 0x80000000 becomes -1,
  // 5 becomes 0.
  SAR(32, Reg(EAX), Imm8(31));
  SetDivisionOverflow(inst, true);
  const PendingJump done = J();

  for (const PendingJump& jump : normal)
    SetJumpTarget(jump);
  CWD(32);
  IDIV(32, Rb);
  SetDivisionOverflow(inst, false);
  SetJumpTarget(done);
  // Both paths leave their result in EAX. rD may be rB and so is not written before the IDIV.
  MOV(32, Rd, Reg(EAX));
}

void Jit64::EmitDivideSignedByConstant(Instruction inst, s32 divisor)
{
  RCOperand Ra = gpr.Claim(inst.RA, In);
  RCHostReg Rd = gpr.ClaimReg(inst.RD, Out);
  RealizeAll(Ra, Rd);

  if (divisor == -1)
  {
    Move32(Rd, Ra);
    NEG(32, Rd);
    const PendingJump normal = J_CC(CC::NO);
    // NEG overflows just for 0x80000000. The MOV keeps the flags, so the overflow update can still
    // read them.
    MOV(32, Rd, Imm32(MINUS_ONE));
    SetJumpTarget(normal);
    if (inst.OE)
      EmitOverflowUpdate(CC::NO);
    return;
  }

  // Negated as unsigned, the divisor 0x80000000 is its own magnitude, a power of two.
  const u32 magnitude = divisor < 0 ? -u32(divisor) : u32(divisor);
  if (divisor == 0)
  {
    Move32(Rd, Ra);
    SAR(32, Rd, Imm8(31));
  }
  else if (std::has_single_bit(magnitude))
  {
    EmitSignedShiftQuotient(Rd, Ra, FloorLog2(magnitude));
    if (divisor < 0)
      NEG(32, Rd);
  }
  else
  {
    EmitSignedMagicQuotient(Rd, Ra, divisor);
  }
  SetDivisionOverflow(inst, divisor == 0);
}

// A shift rounds down. For it to round towards zero, a negative dividend gets 2^shift - 1 added.
void Jit64::EmitSignedShiftQuotient(X64Reg quotient, const X64Operand& dividend, int shift)
{
  // For -7 / 4 the bias is 3, and -4 >> 2 is -1, where -7 >> 2 would be -2.
  const s32 bias = s32((1u << shift) - 1);
  Move32(quotient, dividend);
  if (shift == 0)
    return;

  if (shift == 1)
  {
    MOV(32, Reg(SCRATCH_REG), Reg(quotient));
    SHR(32, Reg(SCRATCH_REG), Imm8(31));
    ADD(32, Reg(quotient), Reg(SCRATCH_REG));
  }
  else
  {
    TEST(32, Reg(quotient), Reg(quotient));
    // LEA leaves the flags of the TEST for the CMOV.
    LEA(32, SCRATCH_REG, Mem(quotient, bias));
    CMOVcc(32, quotient, Reg(SCRATCH_REG), CC::S);
  }
  SAR(32, Reg(quotient), Imm8(u8(shift)));
}

void Jit64::EmitSignedMagicQuotient(X64Reg quotient, const X64Operand& dividend, s32 divisor)
{
  const SignedDivisorMagic magic = ComputeSignedDivisorMagic(divisor);
  const X64Operand result = Reg(quotient), scratch = Reg(SCRATCH_REG);
  MOVSX(64, 32, SCRATCH_REG, dividend);
  IMUL(64, quotient, scratch, Imm32(u32(magic.multiplier)));

  if ((divisor < 0) == (magic.multiplier < 0))
  {
    SAR(64, result, Imm8(32 + magic.shift));
  }
  else
  {
    // The multiplier is off by 2^32.
    SHR(64, result, Imm8(32));
    // To divide 14 by 7 with the multiplier 0x92492493 and a shift of 2: the signed product has
    // the upper half -6, adding 14 gives 8, and 8 >> 2 is 2.
    divisor > 0 ? ADD(32, result, scratch) : SUB(32, result, scratch);
    SAR(32, result, Imm8(magic.shift));
  }

  // That has rounded down, so a negative quotient is one too small. With a positive divisor the
  // dividend tells its sign sooner.
  if (divisor < 0)
    MOV(32, scratch, result);
  SHR(32, scratch, Imm8(31));
  // With the same numbers -14 has come to -3, and its sign bit makes that -2. The 32-bit ADD also
  // clears the upper half of the register.
  ADD(32, result, scratch);
}
