/*
 * Emits the x64 code that reads and writes DSP registers. Accesses by register number split three
 * ways: stack registers pop or push in the register file, reads of ACn.M may saturate, and the
 * rest goes to the register cache in m_cache. The whole-register helpers go to that cache
 * directly, under its own numbers. Pushing or popping through a host register overwrites RAX and
 * RDX, so callers can't keep other values there.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

namespace
{
/// The saved entry whose number is in RAX.
X64Operand SavedEntry(u32 stack)
{
  return Mem(R15, RAX, 2, s32(offsetof(RegisterFile, stacks) + stack * STACK_DEPTH * sizeof(u16)));
}
}  // namespace

X64Operand DSPJitEmitter::StateOperandPC()
{
  return StateOperand(offsetof(RegisterFile, pc));
}

X64Operand DSPJitEmitter::StateOperandControl()
{
  return StateOperand(offsetof(RegisterFile, control));
}

X64Operand DSPJitEmitter::StateOperandStackTop(u32 stack)
{
  return StateOperand(offsetof(RegisterFile, st) + stack * sizeof(u16));
}

X64Operand DSPJitEmitter::StateOperandStackPointer(u32 stack)
{
  return StateOperand(offsetof(RegisterFile, stack_ptr) + stack);
}

/// Saves the top; the caller stores the new one.
void DSPJitEmitter::EmitStackPush(u32 stack)
{
  const X64Reg top = m_cache.GetFreeXReg();
  MOVZX(32, 8, EAX, StateOperandStackPointer(stack));
  ADD(32, Reg(EAX), Imm8(1));
  // The ring wraps here: entry 31 plus 1 is 32, and 32 & 31 gives 0.
  AND(32, Reg(EAX), Imm8(STACK_DEPTH - 1));
  MOV(8, StateOperandStackPointer(stack), Reg(AL));
  MOVZX(32, 16, top, StateOperandStackTop(stack));
  MOV(16, SavedEntry(stack), Reg(top));
  m_cache.PutXReg(top);
}

/// Replaces the top; the caller has read the old one.
void DSPJitEmitter::EmitStackPop(u32 stack)
{
  const X64Reg top = m_cache.GetFreeXReg();
  MOVZX(32, 8, EAX, StateOperandStackPointer(stack));
  MOVZX(32, 16, top, SavedEntry(stack));
  MOV(16, StateOperandStackTop(stack), Reg(top));
  SUB(32, Reg(EAX), Imm8(1));
  AND(32, Reg(EAX), Imm8(STACK_DEPTH - 1));
  MOV(8, StateOperandStackPointer(stack), Reg(AL));
  m_cache.PutXReg(top);
}

void DSPJitEmitter::EmitPushHostToStack(u32 stack, X64Reg host)
{
  // The value goes to DX first because EmitStackPush overwrites EAX, which may be the host
  // register.
  if (host != RDX)
    MOV(16, Reg(DX), Reg(host));
  EmitStackPush(stack);
  MOV(16, StateOperandStackTop(stack), Reg(DX));
}

void DSPJitEmitter::EmitPopStackToHost(u32 stack, X64Reg host)
{
  // The old top must be read before EmitStackPop replaces it, and host is written last because the
  // pop still needs RAX.
  MOV(16, Reg(DX), StateOperandStackTop(stack));
  EmitStackPop(stack);
  if (host != RDX)
    MOV(16, Reg(host), Reg(DX));
}

void DSPJitEmitter::EmitReadRegister(u32 number, X64Reg host, DSPRegExtend extend)
{
  if (IsAccMid(number))
    return EmitReadSaturatedMid(number - REG_AC0_M, host, extend);
  if (!IsStackRegister(number))
    return m_cache.ReadReg(number, host, extend);

  // The pop fills only the low 16 bits of host, so the extension has to follow it.
  EmitPopStackToHost(number - REG_ST0, host);
  if (extend == SignExtend)
    MOVSX(64, 16, host, Reg(host));
  else if (extend == ZeroExtend)
    MOVZX(64, 16, host, Reg(host));
}

/// A value that isn't saturated has the high part above its 16 bits.
void DSPJitEmitter::EmitReadSaturatedMid(u32 n, X64Reg host, DSPRegExtend extend)
{
  X64Operand acc;
  m_cache.GetReg(DSP_REG_ACC0_FULL + n, acc);
  // Only Extend40 mode saturates, and only a value that doesn't fit 32 signed bits: 0x0080000000
  // reads as 0x7FFF and 0xFF7FFFFFFF as 0x8000.
  EmitTestSr(SrFlag::Extend40);
  const PendingJump never_saturates = J_CC(CC::Z);
  MOVSX(64, 32, host, acc);
  CMP(64, Reg(host), acc);
  const PendingJump fits = J_CC(CC::E);

  MOV(64, Reg(host), Imm32(0x7FFF));
  // Zero fits 32 bits and has left already, so what isn't greater is negative.
  TEST(64, acc, acc);
  const PendingJump positive = J_CC(CC::G);
  MOV(64, Reg(host), Imm32(extend == SignExtend ? u32(-0x8000) : 0x8000));
  const PendingJump negative = J();

  SetJumpTarget(never_saturates);
  SetJumpTarget(fits);
  MOV(64, Reg(host), acc);
  if (extend == SignExtend)
    SAR(64, Reg(host), Imm8(16));
  else
    SHR(64, Reg(host), Imm8(16));

  SetJumpTarget(positive);
  SetJumpTarget(negative);
  m_cache.PutReg(DSP_REG_ACC0_FULL + n, false);
}

void DSPJitEmitter::EmitWriteRegister(u32 number, X64Reg host)
{
  if (IsStackRegister(number))
    EmitPushHostToStack(number - REG_ST0, host);
  else
    m_cache.WriteReg(number, Reg(host));
}

void DSPJitEmitter::EmitWriteRegisterImm(u32 number, u16 value)
{
  if (!IsStackRegister(number))
    return m_cache.WriteReg(number, Imm16(value));
  EmitStackPush(number - REG_ST0);
  MOV(16, StateOperandStackTop(number - REG_ST0), Imm16(value));
}

/// Makes ACn.M the whole accumulator.
void DSPJitEmitter::EmitWidenMid(u32 number)
{
  const u32 n = number - REG_AC0_M;
  EmitGetAccMid(n, RAX);
  SHL(64, Reg(RAX), Imm8(16));
  EmitSetAccLong(n, RAX);
}

void DSPJitEmitter::EmitExtendAfterMidWrite(u32 number)
{
  if (!IsAccMid(number))
    return;
  EmitTestSr(SrFlag::Extend40);
  EmitUnless(CC::Z, [&] { EmitWidenMid(number); });
}

void DSPJitEmitter::EmitExtendAfterMidWriteImm(u32 number, u16 value)
{
  if (!IsAccMid(number))
    return;
  // The value is known while emitting, so the wide constant is worked out here instead of being
  // read back as in EmitWidenMid.
  const u32 accumulator = DSP_REG_ACC0_FULL + (number - REG_AC0_M);
  EmitTestSr(SrFlag::Extend40);
  EmitUnless(CC::Z, [&] { m_cache.WriteReg(accumulator, Imm64(u64(AtMid(s16(value))))); });
}

void DSPJitEmitter::EmitSignExtend40(X64Reg host)
{
  // Bit 39 moves to bit 63 and is copied down on the way back: 0x8000000000 becomes
  // 0xFFFFFF8000000000.
  SHL(64, Reg(host), Imm8(24));
  SAR(64, Reg(host), Imm8(24));
}

void DSPJitEmitter::EmitGetAccMid(u32 n, X64Reg host, bool is_signed)
{
  // This reads the part as it is, without the saturation that EmitReadRegister applies to ACn.M.
  m_cache.ReadReg(REG_AC0_M + n, host, is_signed ? SignExtend : ZeroExtend);
}

void DSPJitEmitter::EmitGetAxHigh(u32 n, X64Reg host)
{
  m_cache.ReadReg(REG_AX0_H + n, host, SignExtend);
}

void DSPJitEmitter::EmitGetAxLow(u32 n, X64Reg host)
{
  m_cache.ReadReg(REG_AX0_L + n, host, SignExtend);
}

void DSPJitEmitter::EmitGetAxLong(u32 n, X64Reg host)
{
  m_cache.ReadReg(DSP_REG_AX0_PAIR + n, host, SignExtend);
}

void DSPJitEmitter::EmitGetAccLong(u32 n, X64Reg host)
{
  m_cache.ReadReg(DSP_REG_ACC0_FULL + n, host, Keep);
}

void DSPJitEmitter::EmitSetAccLong(u32 n, X64Reg host)
{
  m_cache.WriteReg(DSP_REG_ACC0_FULL + n, Reg(host));
}

void DSPJitEmitter::EmitSetAccMid(u32 n, const X64Operand& value)
{
  m_cache.WriteReg(REG_AC0_M + n, value);
}

void DSPJitEmitter::EmitGetProductLong(X64Reg host)
{
  m_cache.ReadReg(DSP_REG_PROD_FULL, host, Keep);
  const X64Reg m2 = m_cache.GetFreeXReg();
  // m2 lies in the top 16 bits and is added back at bit 16. The sign extension drops it from host,
  // hence the copy. CLEARED_PRODUCT gives -0x100000 + 0x100000 = 0.
  MOV(64, Reg(m2), Reg(host));
  EmitSignExtend40(host);
  SHR(64, Reg(m2), Imm8(48));
  SHL(64, Reg(m2), Imm8(16));
  ADD(64, Reg(host), Reg(m2));
  m_cache.PutXReg(m2);
}

void DSPJitEmitter::EmitGetProductLongRounded(X64Reg host)
{
  EmitGetProductLong(host);
  EmitRoundAccLong(host);
}

void DSPJitEmitter::EmitRoundAccLong(X64Reg host)
{
  // BT copies bit 16 into the host carry and ADC adds it, so nothing that changes the carry may
  // come between them. Ties go to even: 0x18000 + 0x7FFF + 1 is 0x20000, while 0x28000 + 0x7FFF is
  // 0x2FFFF, which the 16-bit XOR cuts to 0x20000.
  BT(32, Reg(host), Imm8(16));
  ADC(64, Reg(host), Imm32(0x7FFF));
  XOR(16, Reg(host), Reg(host));
}

void DSPJitEmitter::EmitSetProductLong()
{
  const X64Reg mask = m_cache.GetFreeXReg();
  // Clearing bits 40 to 63 makes m2 zero, so the middle is all in m1. The mask needs a register
  // because a 64-bit AND takes no 64-bit immediate.
  MOV(64, Reg(mask), Imm64(LOW_40_BITS));
  AND(64, Reg(RAX), Reg(mask));
  m_cache.PutXReg(mask);
  m_cache.WriteReg(DSP_REG_PROD_FULL, Reg(RAX));
}
}  // namespace DSP
