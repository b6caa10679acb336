/*
 * Compiles the instructions that combine, copy, load and read CR fields, and provides the bit
 * tests that conditional branches use. Each field is a 64-bit value: SO and LT are single bits, EQ
 * means that the low word is 0, and GT means that the whole is positive as a signed number. Since
 * EQ and GT depend on many bits at once, the writers below take care that changing one flag leaves
 * the other three as they were. Moves of whole fields go through the table of encodings instead,
 * indexed by the four architectural bits.
 */
#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

// The fields stay in the register record, in the form that `PowerPC::ConditionRegister` explains.

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr u8 SO_BIT = 59;
constexpr u8 LT_BIT = 62;
constexpr u8 NOT_GT_BIT = 63;
constexpr u8 NOT_ZERO_BIT = 32;  // leaves GT to the sign, whatever the low word is

/// A logical instruction's extended opcode holds its truth table.
bool GetLogicalResult(Instruction inst, bool a, bool b)
{
  // Bits 5 to 8 are the results for 00, 01, 10 and 11. crand is 257, which has only bit 8 of
  // these, and crxor is 193, which has bits 6 and 7.
  return inst.XO10 >> (5 + 2 * a + b) & 1;
}
}  // namespace

/// Returns the condition under which the bit is set.
HostCondition Jit64::EmitCRFieldBitTest(u32 field, CRFieldBit bit)
{
  // The answer is in the host's flags, so the caller must use the condition before it emits
  // anything that changes them.
  switch (bit)
  {
    case CRFieldBit::SO:
    case CRFieldBit::LT:
      BT(64, GuestState::cr(field), Imm8(bit == CRFieldBit::SO ? SO_BIT : LT_BIT));
      return CC::C;
    case CRFieldBit::EQ:
      CMP(32, GuestState::cr(field), Imm8(0));
      return CC::Z;
    case CRFieldBit::GT:
      CMP(64, GuestState::cr(field), Imm8(0));
      return CC::G;
  }
  ASSERT_MSG(LogType::Recompiler, false, "Invalid CR bit");
  return CC::Z;
}

void Jit64::GetCRFieldBit(u32 field, CRFieldBit bit, X64Reg out, bool negate)
{
  const HostCondition is_set = EmitCRFieldBitTest(field, bit);
  // SETcc writes just the low byte, so the rest of the register keeps its old contents.
  SETcc(negate ? Opposite(is_set) : is_set, Reg(out));
}

PendingJump Jit64::JumpIfCRFieldBit(u32 field, CRFieldBit bit, bool jump_if_set)
{
  const HostCondition is_set = EmitCRFieldBitTest(field, bit);
  return J_CC(jump_if_set ? is_set : Opposite(is_set), Jump::Near);
}

/// A field of 0 would become positive, which is GT, by any bit that is set in it.
void Jit64::GuardCRFieldGT(X64Reg value)
{
  // A value of 0 is EQ without GT. It becomes 0x8000000000000000, which is still EQ and not
  // positive.
  TEST(64, Reg(value), Reg(value));
  const PendingJump not_zero = J_CC(CC::NZ);
  BTS(64, Reg(value), Imm8(NOT_GT_BIT));
  SetJumpTarget(not_zero);
}

void Jit64::ResetCRFieldBit(u32 field, CRFieldBit bit)
{
  switch (bit)
  {
    case CRFieldBit::SO:
      return BTR(64, GuestState::cr(field), Imm8(SO_BIT));
    case CRFieldBit::LT:
      return BTR(64, GuestState::cr(field), Imm8(LT_BIT));
    case CRFieldBit::GT:
      // The sign bit alone makes the value negative, whatever else is set.
      return BTS(64, GuestState::cr(field), Imm8(NOT_GT_BIT));
    case CRFieldBit::EQ:
      // EQ goes away when the low word is not 0. A field of 0 ends as 0x8000000000000001; without
      // the guard it would be 1, which is GT.
      MOV(64, Reg(SCRATCH_REG), GuestState::cr(field));
      GuardCRFieldGT(SCRATCH_REG);
      OR(64, Reg(SCRATCH_REG), Imm8(1));
      return MOV(64, GuestState::cr(field), Reg(SCRATCH_REG));
  }
}

void Jit64::RaiseCRFieldBit(u32 field, CRFieldBit bit)
{
  const X64Operand value = Reg(SCRATCH_REG);
  MOV(64, value, GuestState::cr(field));
  // For GT the sign bit is cleared below anyway, so a guard would be wasted.
  if (bit != CRFieldBit::GT)
    GuardCRFieldGT(SCRATCH_REG);
  switch (bit)
  {
    case CRFieldBit::SO:
      BTS(64, value, Imm8(SO_BIT));
      break;
    case CRFieldBit::EQ:
      // The two shifts clear the low word and keep the high one, where the other flags are.
      SHR(64, value, Imm8(32));
      SHL(64, value, Imm8(32));
      break;
    case CRFieldBit::GT:
      BTR(64, value, Imm8(NOT_GT_BIT));
      break;
    case CRFieldBit::LT:
      BTS(64, value, Imm8(LT_BIT));
      break;
  }
  // A positive field of 1 would be 0 after the EQ case and lose its GT. With this bit it is
  // 0x100000000, which is both EQ and GT.
  BTS(64, value, Imm8(NOT_ZERO_BIT));
  MOV(64, GuestState::cr(field), value);
}

void Jit64::StoreCRFieldBit(u32 field, CRFieldBit bit, X64Reg in)
{
  const X64Operand value = Reg(SCRATCH_REG2);
  MOV(64, value, GuestState::cr(field));
  // Just the low byte of the input is defined. The upper bits must be 0, or the shift and the OR
  // below would carry them into the field.
  MOVZX(32, 8, in, Reg(in));
  if (bit != CRFieldBit::GT)
    GuardCRFieldGT(SCRATCH_REG2);
  // These two stand in the field as their opposites.
  if (bit == CRFieldBit::EQ || bit == CRFieldBit::GT)
    XOR(32, Reg(in), Imm8(1));

  if (bit == CRFieldBit::EQ)
  {
    // The inverted input becomes the new low word: 0 for EQ set, 1 for EQ clear.
    SHR(64, value, Imm8(32));
    SHL(64, value, Imm8(32));
  }
  else
  {
    // GT goes to the sign bit, inverted as well, so a 1 there means not GT.
    const u8 place = bit == CRFieldBit::SO ? SO_BIT : bit == CRFieldBit::LT ? LT_BIT : NOT_GT_BIT;
    BTR(64, value, Imm8(place));
    SHL(64, Reg(in), Imm8(place));
  }
  OR(64, value, Reg(in));
  BTS(64, value, Imm8(NOT_ZERO_BIT));
  MOV(64, GuestState::cr(field), value);
}

void Jit64::EmitCRLogical(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off))
    return;
  const u32 field = inst.CRBD / 4;
  const CRFieldBit bit = GetBitInField(inst.CRBD);
  const auto get = [&](u32 cr_bit, X64Reg out, bool negate)
  { GetCRFieldBit(cr_bit / 4, GetBitInField(cr_bit), out, negate); };
  const bool of_none = GetLogicalResult(inst, false, false);
  const bool of_b = GetLogicalResult(inst, false, true);
  const bool of_a = GetLogicalResult(inst, true, false);
  const bool of_both = GetLogicalResult(inst, true, true);

  if (inst.CRBA == inst.CRBB)
  {
    // With one source bit only the cases 00 and 11 can occur. crxor of a bit with itself always
    // clears, creqv always sets, and what remains is a copy or, as with crnor, a negation.
    if (of_none == of_both)
      return of_both ? RaiseCRFieldBit(field, bit) : ResetCRFieldBit(field, bit);
    get(inst.CRBA, AL, of_none);
    return StoreCRFieldBit(field, bit, AL);
  }

  // With one true case it is an AND that meets just this one, with three an OR that misses just
  // the fourth.
  switch (of_none + of_b + of_a + of_both)
  {
    // An input is negated if it is 0 in the true case. crandc is true for 10 only, which gives a
    // AND NOT b.
    case 1:
      get(inst.CRBA, AL, of_none || of_b);
      get(inst.CRBB, DL, of_none || of_a);
      AND(8, Reg(AL), Reg(DL));
      break;
    // An input is negated if it is 1 in the false case. crorc is false for 01 only, which gives a
    // OR NOT b.
    case 3:
      get(inst.CRBA, AL, !of_a || !of_both);
      get(inst.CRBB, DL, !of_b || !of_both);
      OR(8, Reg(AL), Reg(DL));
      break;
    // Two true cases are crxor or creqv, and creqv is the XOR with one input negated.
    default:
      get(inst.CRBA, AL, of_none);
      get(inst.CRBB, DL, false);
      XOR(8, Reg(AL), Reg(DL));
      break;
  }
  StoreCRFieldBit(field, bit, AL);
}

void Jit64::EmitMoveCRField(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off) || inst.CRFD == inst.CRFS)
    return;
  MOV(64, Reg(SCRATCH_REG), GuestState::cr(inst.CRFS));
  MOV(64, GuestState::cr(inst.CRFD), Reg(SCRATCH_REG));
}

void Jit64::EmitMoveXERToCR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off))
    return;
  // The field is SO, OV, CA and a 0.
  MOVZX(32, 8, EAX, GuestState::xer_carry);
  MOVZX(32, 8, EDX, GuestState::xer_overflow_bits);
  // With a carry of 1 and overflow bits of 2 this gives 5, and doubled 10, which is binary 1010:
  // SO and CA.
  LEA(32, EAX, Mem(RAX, RDX, 2));
  ADD(32, Reg(EAX), Reg(EAX));
  // RDX held the overflow bits until now, so the table's address cannot be loaded earlier.
  LEA(64, RDX, Constant(CR_FIELD_ENCODINGS));
  MOV(64, Reg(RAX), Mem(RDX, RAX, 8));
  MOV(64, GuestState::cr(inst.CRFD), Reg(RAX));
  MOV(16, GuestState::xer_carry, Imm16(0));  // and the overflow bits behind it
}

void Jit64::EmitMoveFromCR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off))
    return;
  // RCX is reserved before the call, so that the cache holds no guest register there while the
  // routine runs.
  const RCHostReg routine_scratch = gpr.TakeScratch(RCX);
  CALL(m_routines.mfcr_routine);
  RCHostReg d = gpr.ClaimReg(inst.RD, RCAccess::Out);
  RealizeAll(d);
  MOV(32, d, Reg(EAX));
}

void Jit64::EmitMoveToCRFields(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off) || inst.CRM == 0)
    return;
  RCOperand s = gpr.ClaimRegOrImm(inst.RS, RCAccess::In);
  RealizeAll(s);
  if (!s.IsImm())
    LEA(64, RDX, Constant(CR_FIELD_ENCODINGS));

  // The mask's lowest bit is for the last field, which is the register's lowest.
  for (const u32 place : Common::IndexSet::FromBits(inst.CRM))
  {
    if (s.IsImm())
    {
      // A known source needs no lookup at run time, as the encoding itself goes into the code.
      MOV(64, Reg(RAX), Imm64(CR_FIELD_ENCODINGS[s.Location().value >> 4 * place & 0xF]));
    }
    else
    {
      MOV(32, Reg(EAX), s);
      // Place 0 is already at the bottom, and after a shift by 28 for place 7 only four bits are
      // left to mask.
      if (place != 0)
        SHR(32, Reg(EAX), Imm8(u8(4 * place)));
      if (place != 7)
        AND(32, Reg(EAX), Imm8(0xF));
      MOV(64, Reg(RAX), Mem(RDX, RAX, 8));
    }
    MOV(64, GuestState::cr(7 - place), Reg(RAX));
  }
}
