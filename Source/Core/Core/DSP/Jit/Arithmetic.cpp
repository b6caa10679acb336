/*
 * Emits x86 code for the accumulator arithmetic. A handler first puts its operand in RDX, then a
 * shared helper loads the accumulator into RAX, combines the two, sets the flags and, except for
 * compares, stores RAX. RCX is overwritten on the way, and RDX must survive until the flags are
 * done. Results in RAX may exceed 40 bits, so the flags are taken from a wrapped copy.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

/// Changes RDX, which `value` is not.
void DSPJitEmitter::EmitSetAccAndUnwrappedFlags(u32 n, X64Reg value)
{
  EmitSetAccLong(n, value);
  // The flags are read from `value` after the store, so EmitSetAccLong has to leave that register
  // intact.
  EmitSrFlags64(value, RDX);
}

void DSPJitEmitter::EmitSetAccAndFlags(u32 n, X64Reg value)
{
  // Wrapping first makes the flags agree with what the accumulator will hold. It changes the
  // caller's register.
  EmitSignExtend40(value);
  EmitSetAccAndUnwrappedFlags(n, value);
}

/// RAX = RAX + RDX or RAX - RDX, not yet wrapped.
void DSPJitEmitter::EmitSumAndFlags(bool subtract)
{
  const X64Reg old = m_cache.GetFreeXReg();
  const X64Reg scratch = m_cache.GetFreeXReg();
  // The sum overwrites RAX, but the flags still need the first operand.
  MOV(64, Reg(old), Reg(RAX));
  if (subtract)
    SUB(64, Reg(RAX), Reg(RDX));
  else
    ADD(64, Reg(RAX), Reg(RDX));
  // RCX gets the 40-bit result for the flags, while RAX keeps the raw one for the caller to store.
  MOV(64, Reg(RCX), Reg(RAX));
  EmitSignExtend40(RCX);
  EmitSrFlagsAddSub(old, RDX, RCX, scratch, subtract);
  m_cache.PutXReg(scratch);
  m_cache.PutXReg(old);
}

void DSPJitEmitter::EmitAddToAcc(u32 n)
{
  EmitGetAccLong(n, RAX);
  EmitSumAndFlags(false);
  EmitSetAccLong(n, RAX);
}

void DSPJitEmitter::EmitCompareAcc(u32 n)
{
  EmitGetAccLong(n, RAX);
  EmitSumAndFlags(true);
}

void DSPJitEmitter::EmitSubtractFromAcc(u32 n)
{
  // A subtraction is a compare whose difference, left in RAX, is then stored.
  EmitCompareAcc(n);
  EmitSetAccLong(n, RAX);
}

void DSPJitEmitter::EmitOperand(s32 value)
{
  // A 64-bit MOV sign-extends its 32-bit immediate, so 0xFFFF0000 arrives as -65536.
  MOV(64, Reg(RDX), Imm32(u32(value)));
}

void DSPJitEmitter::EmitAxPartAtMid(u32 number, X64Reg host)
{
  EmitReadRegister(number, host, SignExtend);
  // The shift is done in 64 bits on a sign-extended value, so 0x8000 becomes -2^31 with its sign
  // kept above bit 31.
  SHL(64, Reg(host), Imm8(16));
}

void DSPJitEmitter::add(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccLong(1 - d, RDX);
  EmitAddToAcc(d);
}

void DSPJitEmitter::addp(u16 word)
{
  EmitGetProductLong(RDX);
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::addax(u16 word)
{
  EmitGetAxLong(Bit(word, 9), RDX);
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::addaxl(u16 word)
{
  EmitGetAxLow(Bit(word, 9), RDX);
  // The low half is an unsigned operand, so whatever lies above bit 15 is cleared: 0xFFFF adds
  // 65535.
  MOVZX(64, 16, RDX, Reg(DX));
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::addr(u16 word)
{
  EmitAxPartAtMid(REG_AX0_L + Bits(word, 9, 10), RDX);
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::addis(u16 word)
{
  EmitOperand(AtMid(s8(word)));
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::addi(u16 word)
{
  // The second word is read while translating and becomes a constant in the emitted code.
  EmitOperand(AtMid(s16(SecondWord())));
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::inc(u16 word)
{
  EmitOperand(1);
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::incm(u16 word)
{
  EmitOperand(AtMid(1));
  EmitAddToAcc(Bit(word, 8));
}

void DSPJitEmitter::sub(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccLong(1 - d, RDX);
  EmitSubtractFromAcc(d);
}

void DSPJitEmitter::subp(u16 word)
{
  EmitGetProductLong(RDX);
  EmitSubtractFromAcc(Bit(word, 8));
}

void DSPJitEmitter::subax(u16 word)
{
  EmitGetAxLong(Bit(word, 9), RDX);
  EmitSubtractFromAcc(Bit(word, 8));
}

void DSPJitEmitter::subr(u16 word)
{
  EmitAxPartAtMid(REG_AX0_L + Bits(word, 9, 10), RDX);
  EmitSubtractFromAcc(Bit(word, 8));
}

void DSPJitEmitter::dec(u16 word)
{
  EmitOperand(1);
  EmitSubtractFromAcc(Bit(word, 8));
}

void DSPJitEmitter::decm(u16 word)
{
  EmitOperand(AtMid(1));
  EmitSubtractFromAcc(Bit(word, 8));
}

void DSPJitEmitter::neg(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccLong(d, RDX);
  // Clearing EAX clears all of RAX. The subtraction then gives 0 - RDX, with the flags of a
  // subtraction as in the interpreter.
  XOR(32, Reg(EAX), Reg(EAX));
  EmitSumAndFlags(true);
  EmitSetAccLong(d, RAX);
}

void DSPJitEmitter::cmp(u16)
{
  EmitGetAccLong(1, RDX);
  EmitCompareAcc(0);
}

void DSPJitEmitter::cmpi(u16 word)
{
  EmitOperand(AtMid(s16(SecondWord())));
  EmitCompareAcc(Bit(word, 8));
}

void DSPJitEmitter::cmpis(u16 word)
{
  EmitOperand(AtMid(s8(word)));
  EmitCompareAcc(Bit(word, 8));
}

void DSPJitEmitter::cmpaxh(u16 word)
{
  EmitAxPartAtMid(REG_AX0_H + Bit(word, 12), RDX);
  EmitCompareAcc(Bit(word, 11));
}

void DSPJitEmitter::tst(u16 word)
{
  EmitGetAccLong(Bit(word, 11), RAX);
  EmitSrFlags64(RAX, RDX);
}

void DSPJitEmitter::tstaxh(u16 word)
{
  EmitGetAxHigh(Bit(word, 8), RAX);
  EmitSrFlags16(RAX);
}

void DSPJitEmitter::clr(u16 word)
{
  XOR(32, Reg(EAX), Reg(EAX));
  // Zero needs no wrapping, so the shorter helper gives the same flags.
  EmitSetAccAndUnwrappedFlags(Bit(word, 11), RAX);
}

void DSPJitEmitter::abs(u16 word)
{
  const u32 d = Bit(word, 11);
  EmitGetAccLong(d, RDX);
  MOV(64, Reg(RAX), Reg(RDX));
  NEG(64, Reg(RAX));
  // NEG sets the sign flag when the negated value is negative, which means the original was
  // positive and is taken back. For 5, RAX holds -5 and is replaced by 5; for -5 it holds 5 and
  // stays. Between NEG and here the flags must not change.
  CMOVcc(64, RAX, Reg(RDX), CC::S);
  // Negating -2^39 gives 2^39, which does not fit, so this one has to be wrapped before the flags
  // are set.
  EmitSetAccAndFlags(d, RAX);
}

void DSPJitEmitter::clrl(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccLong(d, RAX);
  EmitRoundAccLong(RAX);
  // The flags come from the rounded value before it is wrapped, as in the interpreter.
  EmitSetAccAndUnwrappedFlags(d, RAX);
}

void DSPJitEmitter::mov(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccLong(1 - d, RAX);
  // The other accumulator's value already fits 40 bits, so wrapping it again would change nothing.
  EmitSetAccAndUnwrappedFlags(d, RAX);
}

void DSPJitEmitter::movr(u16 word)
{
  EmitAxPartAtMid(REG_AX0_L + Bits(word, 9, 10), RAX);
  EmitSetAccAndUnwrappedFlags(Bit(word, 8), RAX);
}

void DSPJitEmitter::movax(u16 word)
{
  EmitGetAxLong(Bit(word, 9), RAX);
  EmitSetAccAndUnwrappedFlags(Bit(word, 8), RAX);
}
}  // namespace DSP
