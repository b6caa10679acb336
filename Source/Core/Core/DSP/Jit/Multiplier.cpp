/*
 * Emits multiplications and the moves of the product register. `EmitFactors` puts the operands
 * into RCX and RAX, and `EmitMul` or a variant leaves the result in RAX. From there it replaces
 * the product, after the old one has been passed on if the word asks for it, or the sum or
 * difference does. `EmitSetProductLong` comes last, since the earlier steps still need the old
 * product.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

/// ACn.M is taken as it is, without saturation.
void DSPJitEmitter::EmitFactors(u32 first, u32 second)
{
  m_cache.ReadReg(first, RCX, SignExtend);
  m_cache.ReadReg(second, RAX, SignExtend);
}

void DSPJitEmitter::EmitMul()
{
  IMUL(64, RAX, Reg(RCX));
  // The result is doubled unless MulNoDouble is set: 0x4000 times 0x4000 gives 0x20000000, or
  // 0x10000000 with the bit. Even -0x8000 squared and doubled fits easily into 64 bits.
  EmitTestSr(SrFlag::MulNoDouble);
  const PendingJump single = J_CC(CC::NZ);
  ADD(64, Reg(RAX), Reg(RAX));
  SetJumpTarget(single);
}

void DSPJitEmitter::EmitMulAdd()
{
  EmitMul();
  EmitGetProductLong(RDX);
  ADD(64, Reg(RAX), Reg(RDX));
}

void DSPJitEmitter::EmitMulSub()
{
  EmitMul();
  // The new result moves aside, because RAX must hold the old product, from which it is
  // subtracted.
  MOV(64, Reg(RDX), Reg(RAX));
  EmitGetProductLong(RAX);
  SUB(64, Reg(RAX), Reg(RDX));
}

void DSPJitEmitter::EmitMulMixed(bool first_is_high, bool second_is_high)
{
  EmitTestSr(SrFlag::MulUnsigned);
  const PendingJump is_signed = J_CC(CC::Z);
  // Only low halves become unsigned: 0xFFFF then counts as 65535 and not as -1. High halves keep
  // their sign.
  if (!first_is_high)
    MOVZX(64, 16, RCX, Reg(CX));
  if (!second_is_high)
    MOVZX(64, 16, RAX, Reg(AX));
  SetJumpTarget(is_signed);
  EmitMul();
}

/// The new product waits in RAX while the old one goes where the word says.
void DSPJitEmitter::EmitReplaceProduct(u16 word)
{
  const u32 d = Bit(word, 8);
  const OldProduct use = OldProductOf(word);
  // With `Drop`, neither the accumulator nor SR is touched. Otherwise the steps up to
  // `EmitSetProductLong` must preserve RAX.
  if (use != OldProduct::Drop)
  {
    EmitGetProductLong(RCX);
    if (use == OldProduct::MoveRounded)
      EmitRoundAccLong(RCX);
    if (use == OldProduct::Accumulate)
    {
      EmitGetAccLong(d, RDX);
      // Adds the old product, so a multiplication reaches the accumulator only through a later
      // instruction.
      ADD(64, Reg(RCX), Reg(RDX));
    }
    EmitSetAccAndFlags(d, RCX);
  }
  EmitSetProductLong();
}

void DSPJitEmitter::EmitAccumulateProduct(u16 word)
{
  if (SubtractsProduct(word))
    EmitMulSub();
  else
    EmitMulAdd();
  EmitSetProductLong();
}

void DSPJitEmitter::mul(u16 word)
{
  const u32 s = Bit(word, 11);
  EmitFactors(REG_AX0_L + s, REG_AX0_H + s);
  EmitMul();
  EmitReplaceProduct(word);
}

void DSPJitEmitter::mulx(u16 word)
{
  const bool ax0_high = Bit(word, 12);
  const bool ax1_high = Bit(word, 11);
  EmitFactors(AxHalf(0, ax0_high), AxHalf(1, ax1_high));
  EmitMulMixed(ax0_high, ax1_high);
  EmitReplaceProduct(word);
}

void DSPJitEmitter::mulc(u16 word)
{
  EmitFactors(REG_AC0_M + Bit(word, 12), REG_AX0_H + Bit(word, 11));
  EmitMul();
  EmitReplaceProduct(word);
}

void DSPJitEmitter::mulaxh(u16)
{
  EmitFactors(REG_AX0_H, REG_AX0_H);
  EmitMul();
  EmitSetProductLong();
}

void DSPJitEmitter::madd(u16 word)
{
  const u32 s = Bit(word, 8);
  EmitFactors(REG_AX0_L + s, REG_AX0_H + s);
  EmitAccumulateProduct(word);
}

void DSPJitEmitter::maddx(u16 word)
{
  EmitFactors(AxHalf(0, Bit(word, 9)), AxHalf(1, Bit(word, 8)));
  EmitAccumulateProduct(word);
}

void DSPJitEmitter::maddc(u16 word)
{
  EmitFactors(REG_AC0_M + Bit(word, 9), REG_AX0_H + Bit(word, 8));
  EmitAccumulateProduct(word);
}

void DSPJitEmitter::clrp(u16)
{
  m_cache.WriteReg(DSP_REG_PROD_FULL, Imm64(std::bit_cast<u64>(CLEARED_PRODUCT)));
}

void DSPJitEmitter::tstprod(u16)
{
  EmitGetProductLong(RAX);
  EmitSrFlags64(RAX, RDX);
}

void DSPJitEmitter::movp(u16 word)
{
  EmitGetProductLong(RAX);
  EmitSetAccAndUnwrappedFlags(Bit(word, 8), RAX);
}

void DSPJitEmitter::movnp(u16 word)
{
  EmitGetProductLong(RAX);
  NEG(64, Reg(RAX));
  EmitSetAccAndUnwrappedFlags(Bit(word, 8), RAX);
}

void DSPJitEmitter::movpz(u16 word)
{
  EmitGetProductLongRounded(RAX);
  EmitSetAccAndUnwrappedFlags(Bit(word, 8), RAX);
}

void DSPJitEmitter::addpaxz(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitAxPartAtMid(REG_AX0_H + Bit(word, 9), RDX);
  EmitGetProductLongRounded(RAX);
  ADD(64, Reg(RAX), Reg(RDX));
  EmitSetAccAndFlags(d, RAX);

  // The carry is reckoned from the product before it was rounded.
  EmitGetAccLong(d, RAX);
  EmitGetProductLong(RDX);
  X64Operand status;
  // Fetched before the CMP, as `GetReg` may change the host's flags.
  m_cache.GetReg(REG_SR, status);
  CMP(64, Reg(RDX), Reg(RAX));
  // Carry is set if the product is above the sum, compared without sign. A product of 0x20000 plus
  // -0x10000 gives 0x10000, which sets it.
  EmitOrUnless(CC::BE, status, SrFlag::Carry);
  m_cache.PutReg(REG_SR);
}
}  // namespace DSP
