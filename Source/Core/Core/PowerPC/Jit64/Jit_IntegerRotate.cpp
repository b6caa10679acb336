/*
 * Emits host code for the guest's rotate-and-mask instructions and for inserting a rotated field
 * into rA. Where the amount and mask allow, a cheaper shift, zero-extending move or load, LEA or
 * BEXTR takes the place of the rotation and the AND. These differ in what they do to the host
 * flags, so the emitters tell EmitRecordCR0 whether the flags describe the result. Constants are
 * read before rA is claimed for output, as rA may be the same register.
 */
#include <bit>

#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;
using enum RCAccess;

namespace
{
constexpr u32 ALL_BITS = 0xFFFFFFFF;

/// 8 or 16 for the masks that a narrow move applies; otherwise 0.
int NarrowWidth(u32 mask)
{
  return mask == 0xFF ? 8 : mask == 0xFFFF ? 16 : 0;
}

// Whether the mask clears just the bits that the rotation has brought round.
bool IsLeftShift(u32 amount, u32 mask)
{
  // Rotating by 8 with the mask 0xFFFFFF00 is SHL by 8, with 0x000000FF it is SHR by 24. An amount
  // of 0 is no shift.
  return amount != 0 && mask == ALL_BITS << amount;
}
bool IsRightShift(u32 amount, u32 mask)
{
  return amount != 0 && mask == ~(ALL_BITS << amount);
}
}  // namespace

// MOVZX and the all-ones mask set no flags, so a caller that needs them uses EmitFinalMask or adds
// an instruction.
void Jit64::EmitAndMask(X64Reg reg, u32 mask)
{
  if (mask == 0)
    XOR(32, Reg(reg), Reg(reg));
  else if (NarrowWidth(mask))
    MOVZX(32, NarrowWidth(mask), reg, Reg(reg));
  else if (mask != ALL_BITS)
    AND(32, Reg(reg), Imm32(mask));
}

void Jit64::EmitFinalMask(Instruction inst, X64Reg reg, u32 mask)
{
  // A merged branch reads the flags, so even an all-ones mask gets its AND. Without such a branch
  // EmitRecordCR0 does not use them, and the cheaper form will do.
  if (inst.Rc && NextIsMergeableBranch(0))
    AND(32, Reg(reg), Imm32(mask));
  else
    EmitAndMask(reg, mask);
}

void Jit64::EmitRotateLeft(int bits, X64Reg dest, const X64Operand& src, u8 amount)
{
  if (!src.IsSimpleReg(dest))
  {
    if (cpu_info.has_bmi2 && amount != 0)
      return RORX(bits, dest, src, u8(bits - amount));
    MOV(bits, Reg(dest), src);
  }
  if (amount != 0)
    ROL(bits, Reg(dest), Imm8(amount));
}

// Returns true if a shift has already cleared the bits outside the mask, false if the caller still
// has to apply it.
bool Jit64::EmitRotateOrShift(X64Reg dest, const X64Operand& src, u8 amount, u32 mask)
{
  if (!IsLeftShift(amount, mask) && !IsRightShift(amount, mask))
  {
    EmitRotateLeft(32, dest, src, amount);
    return false;
  }
  Move32(dest, src);
  IsLeftShift(amount, mask) ? SHL(32, Reg(dest), Imm8(amount))
                            : SHR(32, Reg(dest), Imm8(32 - amount));
  return true;
}

bool Jit64::TryLoadFieldFromHome(Instruction inst, int bits)
{
  RCOperand Rs = gpr.Claim(inst.RS, In);
  RealizeAll(Rs);
  const X64Operand home = Rs;
  Rs.Unlock();
  if (!home.IsMemory())
    return false;

  RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
  RealizeAll(Ra);
  // The home is little-endian: with SH = 8 and a byte mask the field is the top byte, at offset 3.
  MOVZX(32, bits, Ra, home.Offset((32 - inst.SH) % 32 / 8));
  return true;
}

void Jit64::EmitRotateAndMask(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  const u8 amount = inst.SH;
  const u32 mask = inst.RotateMask();
  bool has_flags = false;

  const int width = NarrowWidth(mask);
  const bool is_whole_field = width != 0 && amount % width == 0;
  if (!is_whole_field || !TryLoadFieldFromHome(inst, width))
  {
    RCOperand Rs = gpr.ClaimNoImm(inst.RS, In);
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RealizeAll(Rs, Ra);
    const bool is_left_shift = IsLeftShift(amount, mask);
    // The mask as it lies before the rotation. With amount 4 and mask 0xFF0 it is 0xFF, so a MOVZX
    // clears the rest and a rotation puts the byte in place.
    const int width_before_rotation = NarrowWidth(std::rotr(mask, amount));
    const bool extracts_field = inst.ME == 31 && inst.MB > 32 - amount;

    if (is_left_shift && amount <= 3 && inst.RA != inst.RS && Rs.IsSimpleReg())
    {
      LEA(32, Ra, X64Operand::IndexOnly(Rs.GetSimpleReg(), 1 << amount, 0));
    }
    else if (width_before_rotation != 0 && !is_left_shift)
    {
      MOVZX(32, width_before_rotation, Ra, Rs);
      EmitRotateLeft(32, Ra, Ra, amount);
    }
    else if (extracts_field && cpu_info.has_bmi1 && cpu_info.vendor == Common::CPUVendor::AMD)
    {
      // Elsewhere BEXTR is slower than the two instructions that it replaces.
      MOV(32, Reg(SCRATCH_REG), Imm32(u32(std::popcount(mask)) << 8 | (32 - amount)));
      // The control has the length above the start: SH = 28 with mask 0xF gives 0x404, four bits
      // from bit 4.
      BEXTR(32, Ra, Rs, SCRATCH_REG);
    }
    else if (!EmitRotateOrShift(Ra, Rs, amount, mask) && mask != ALL_BITS)
    {
      EmitFinalMask(inst, Ra, mask);
      has_flags = true;
    }
  }

  // A mask without bit 31 gives a result that cannot be negative, so the sign extension is left
  // out.
  if (inst.Rc)
    EmitRecordCR0(inst.RA, !has_flags, s32(mask) < 0);
}

void Jit64::EmitRotateVarAndMask(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;

  if (gpr.IsConstant(inst.RB))
  {
    const u8 amount = gpr.Imm32(inst.RB) & 31;
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RCOperand Rs = gpr.ClaimNoImm(inst.RS, In);
    RealizeAll(Ra, Rs);
    EmitRotateLeft(32, Ra, Rs, amount);
    EmitFinalMask(inst, Ra, inst.RotateMask());
  }
  else
  {
    const ShiftOperands shift = ClaimShiftByCL(inst);
    ROL(32, shift.value, Reg(CL));
    EmitFinalMask(inst, shift.value, inst.RotateMask());
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RA, false);
}

void Jit64::EmitRotateInsert(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_integer_off))
    return;
  const u8 amount = inst.SH;
  const u32 mask = inst.RotateMask();
  bool has_flags = false;

  if (inst.RA == inst.RS && amount == 0)
  {
    // The register is inserted into itself.
  }
  else if (mask != ALL_BITS && gpr.IsConstant(inst.RS))
  {
    const u32 inserted = std::rotl(gpr.Imm32(inst.RS), amount) & mask;
    RCHostReg Ra = gpr.ClaimReg(inst.RA, InOut);
    RealizeAll(Ra);
    EmitAndMask(Ra, ~mask);
    OR(32, Ra, Imm32(inserted));
    has_flags = true;
  }
  else if (mask == ALL_BITS || gpr.IsConstant(inst.RA))
  {
    // A constant rA of 0x12345678 with mask 0xFFFF keeps 0x12340000, joined by a final OR that
    // also sets the flags.
    const u32 kept = mask == ALL_BITS ? 0 : gpr.Imm32(inst.RA) & ~mask;
    RCOperand Rs = gpr.ClaimNoImm(inst.RS, In);
    RCHostReg Ra = gpr.ClaimReg(inst.RA, Out);
    RealizeAll(Rs, Ra);
    if (!EmitRotateOrShift(Ra, Rs, amount, mask))
      EmitAndMask(Ra, mask);
    has_flags = kept != 0;
    if (has_flags)
      OR(32, Ra, Imm32(kept));
  }
  else
  {
    has_flags = EmitInsertFromRegister(inst, mask);
  }

  if (inst.Rc)
    EmitRecordCR0(inst.RA, !has_flags);
}

bool Jit64::EmitInsertFromRegister(Instruction inst, u32 mask)
{
  const bool rotates = inst.SH != 0;
  RCOperand Rs = rotates ? gpr.Claim(inst.RS, In) : RCOperand(gpr.ClaimReg(inst.RS, In));
  RCHostReg Ra = gpr.ClaimReg(inst.RA, InOut);
  RealizeAll(Rs, Ra);
  const bool is_masked = rotates && EmitRotateOrShift(SCRATCH_REG, Rs, inst.SH, mask);

  if (NarrowWidth(mask))
  {
    // A narrow MOV replaces just the low 8 or 16 bits of rA and sets no flags.
    MOV(NarrowWidth(mask), Ra, rotates ? Reg(SCRATCH_REG) : Rs.Location());
    return false;
  }
  if (rotates)
  {
    if (!is_masked)
      EmitAndMask(SCRATCH_REG, mask);
    EmitAndMask(Ra, ~mask);
    OR(32, Ra, Reg(SCRATCH_REG));
  }
  else
  {
    // Under the mask rA ends as 0 ^ rS; elsewhere the two XORs cancel. With rA = 0x12345678, rS =
    // 0xAABBCCDD and mask 0xFF00 the result is 0x1234CC78.
    XOR(32, Ra, Rs);
    EmitAndMask(Ra, ~mask);
    XOR(32, Ra, Rs);
  }
  return true;
}
