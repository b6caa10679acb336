/*
 * Compiles the moves between the FPSCR and the CR or the float registers, and the changes to its
 * bits and fields. A change is made in SCRATCH_REG, StoreFPSCR then brings the summary bits FEX
 * and VX up to date and stores the result, and if mode bits were touched the host's MXCSR is
 * loaded last to match. Instructions that also record to the CR are left to the fallback.
 */
#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;

namespace
{
constexpr u32 FX = 0x80000000;   // an exception has happened
constexpr u32 FEX = 0x40000000;  // an enabled one is set
constexpr u32 VX = 0x20000000;   // an invalid operation is set
constexpr u32 INVALID_OPERATIONS = 0x01F80700;
constexpr u32 EXCEPTIONS = 0x1E000000 | INVALID_OPERATIONS;
constexpr u32 ENABLES = 0x000000F8;
constexpr u32 MODE = 0x00000007;  // NI and RN

/// By the mode. All exceptions are masked, and NI flushes results but not inputs.
constexpr std::array<u32, 8> MXCSR_FOR_FPSCR = {0x1F80, 0x7F80, 0x5F80, 0x3F80,
                                                0x9F80, 0xFF80, 0xDF80, 0xBF80};

constexpr u32 GetFieldMask(u32 field)
{
  return 0xF0000000 >> 4 * field;
}
}  // namespace

void Jit64::RecomputeFPSCRSummary(X64Reg value, X64Reg temp1, X64Reg temp2)
{
  // Cleared before the TEST, since XOR changes the flags and SETcc sets only the low byte.
  XOR(32, Reg(temp1), Reg(temp1));
  TEST(32, Reg(value), Imm32(INVALID_OPERATIONS));
  SETcc(CC::NZ, Reg(temp1));
  SHL(32, Reg(temp1), Imm8(29));
  AND(32, Reg(value), Imm32(~(FEX | VX)));
  OR(32, Reg(value), Reg(temp1));

  // The five kinds of exceptions stand 22 bits above their enables.
  MOV(32, Reg(temp1), Reg(value));
  MOV(32, Reg(temp2), Reg(value));
  SHR(32, Reg(temp1), Imm8(22));
  AND(32, Reg(temp2), Imm32(ENABLES));
  TEST(32, Reg(temp1), Reg(temp2));
  // Old bits above the low byte do no harm, as the shift by 30 pushes them out.
  SETcc(CC::NZ, Reg(temp1));
  SHL(32, Reg(temp1), Imm8(30));
  OR(32, Reg(value), Reg(temp1));
}

/// From `SCRATCH_REG`, which keeps it.
void Jit64::StoreFPSCR(u32 changed_bits)
{
  // FEX and VX are in the test because a write of a whole field can bring in values for them,
  // which the recomputation replaces.
  if (changed_bits & (FEX | VX | EXCEPTIONS | ENABLES))
  {
    const RCHostReg temp = gpr.TakeScratch();
    RecomputeFPSCRSummary(SCRATCH_REG, SCRATCH_REG2, temp);
  }
  MOV(32, GuestState::fpscr, Reg(SCRATCH_REG));
}

/// For the FPSCR in `SCRATCH_REG`.
void Jit64::ApplyFPSCRToMXCSR()
{
  LEA(64, SCRATCH_REG2, Constant(MXCSR_FOR_FPSCR));
  // This destroys the FPSCR value, so it can come only after StoreFPSCR.
  AND(32, Reg(SCRATCH_REG), Imm32(MODE));
  LDMXCSR(Mem(SCRATCH_REG2, SCRATCH_REG, 4));
}

void Jit64::EmitMoveFPSCRToCR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off))
    return;
  const u32 shift = 28 - 4 * inst.CRFS;
  if (cpu_info.has_bmi1)
  {
    // BEXTR takes the start from the low byte and the length from the next. Field 3 gives 0x410,
    // four bits from bit 16 on.
    MOV(32, Reg(EDX), Imm32(4 << 8 | shift));
    BEXTR(32, EDX, GuestState::fpscr, EDX);
  }
  else
  {
    MOV(32, Reg(EDX), GuestState::fpscr);
    SHR(32, Reg(EDX), Imm8(u8(shift)));
    AND(32, Reg(EDX), Imm32(0xF));
  }
  LEA(64, RAX, Constant(PowerPC::CR_FIELD_ENCODINGS));
  MOV(64, Reg(RAX), Mem(RAX, RDX, 8));
  MOV(64, GuestState::cr(inst.CRFD), Reg(RAX));

  // Reading a field clears the exceptions in it. For field 0 the mask is 0x90000000, without FEX
  // and VX, which follow by recomputation; fields 4, 6 and 7 have nothing to clear.
  const u32 cleared = GetFieldMask(inst.CRFS) & (FX | EXCEPTIONS);
  if (cleared == 0)
    return;
  MOV(32, Reg(SCRATCH_REG), GuestState::fpscr);
  AND(32, Reg(SCRATCH_REG), Imm32(~cleared));
  StoreFPSCR(cleared);
}

void Jit64::EmitMoveFromFPSCR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off || inst.Rc))
    return;
  RCHostReg d = fpr.ClaimReg(inst.FD, RCAccess::InOut);
  RealizeAll(d);
  MOV(32, Reg(EAX), GuestState::fpscr);
  MOV(64, Reg(RDX), Imm64(0xFFF8000000000000));
  OR(64, Reg(RAX), Reg(RDX));
  MOVQ(XMM0, Reg(RAX));
  // MOVSD between registers replaces only the low half, so the destination is claimed as InOut to
  // keep its upper one.
  MOVSD(d, Reg(XMM0));
}

void Jit64::EmitClearFPSCRBit(Instruction inst)
{
  const u32 mask = 0x80000000 >> inst.CRBD;
  // The summaries follow from the other bits.
  if (FallsBack(inst, m_options.jit_system_registers_off || inst.Rc) || (mask & (FEX | VX)))
    return;
  // The bits left over affect neither the summaries nor the host's mode, so they can be cleared in
  // place.
  if (!(mask & (EXCEPTIONS | ENABLES | MODE)))
    return AND(32, GuestState::fpscr, Imm32(~mask));
  MOV(32, Reg(SCRATCH_REG), GuestState::fpscr);
  AND(32, Reg(SCRATCH_REG), Imm32(~mask));
  StoreFPSCR(mask);
  if (mask & MODE)
    ApplyFPSCRToMXCSR();
}

void Jit64::EmitSetFPSCRBit(Instruction inst)
{
  const u32 mask = 0x80000000 >> inst.CRBD;
  if (FallsBack(inst,
                m_options.jit_system_registers_off || inst.Rc || m_options.float_exceptions) ||
      (mask & (FEX | VX)))
  {
    return;
  }
  MOV(32, Reg(SCRATCH_REG), GuestState::fpscr);
  // BTS leaves the bit's old value in the carry flag. FX is raised only if an exception bit goes
  // from 0 to 1.
  BTS(32, Reg(SCRATCH_REG), Imm8(u8(31 - inst.CRBD)));
  if (mask & EXCEPTIONS)
  {
    const PendingJump was_set = J_CC(CC::C);
    OR(32, Reg(SCRATCH_REG), Imm32(FX));
    SetJumpTarget(was_set);
  }
  StoreFPSCR(mask);
  if (mask & MODE)
    ApplyFPSCRToMXCSR();
}

void Jit64::EmitSetFPSCRFieldImm(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off || inst.Rc || m_options.float_exceptions))
    return;
  const u32 mask = GetFieldMask(inst.CRFD);
  MOV(32, Reg(SCRATCH_REG), GuestState::fpscr);
  AND(32, Reg(SCRATCH_REG), Imm32(~mask));
  OR(32, Reg(SCRATCH_REG), Imm32(u32(inst.IMM) << (28 - 4 * inst.CRFD)));
  StoreFPSCR(mask);
  // Only field 7 gets here, and its mode is known at compile time. An immediate of 0xD picks entry
  // 5, which is 0xFF80.
  if (mask & MODE)
    LDMXCSR(Constant(MXCSR_FOR_FPSCR, inst.IMM & MODE));
}

void Jit64::EmitMoveToFPSCR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off || inst.Rc || m_options.float_exceptions))
    return;
  u32 mask = 0;
  // The lowest bit of FM stands for field 7, so an FM of 0x01 gives the mask 0xF.
  for (const u32 place : Common::IndexSet::FromBits(inst.FM))
    mask |= GetFieldMask(7 - place);

  RCOperand b = fpr.Claim(inst.FB, RCAccess::In);
  RealizeAll(b);
  // Either way it is the low word of the float register's 64 bits.
  if (b.IsSimpleReg())
    MOVD(Reg(SCRATCH_REG), b.GetSimpleReg());
  else
    MOV(32, Reg(SCRATCH_REG), b);
  // With all fields selected nothing of the old value remains, so the merge is left out.
  if (mask != 0xFFFFFFFF)
  {
    MOV(32, Reg(SCRATCH_REG2), GuestState::fpscr);
    AND(32, Reg(SCRATCH_REG), Imm32(mask));
    AND(32, Reg(SCRATCH_REG2), Imm32(~mask));
    OR(32, Reg(SCRATCH_REG), Reg(SCRATCH_REG2));
  }
  StoreFPSCR(mask);
  if (mask & MODE)
    ApplyFPSCRToMXCSR();
}
