/*
 * Emits bitwise logic, bit tests, shifts and changes of single SR bits. Logic goes through
 * `EmitMidLogic`, which takes its operand from DX or as an immediate. Shifts work on a 64-bit copy
 * of the accumulator in RAX and leave the result and its flags to `EmitSetAccAndFlags`. Callers
 * load the operand or the count first, so the steps that fetch the accumulator must preserve RDX
 * or RCX.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

/// Logic works on the mid part alone, also in Extend40 mode.
void DSPJitEmitter::EmitMidLogic(u32 n, HostLogic operation, const X64Operand& operand)
{
  EmitGetAccMid(n, RAX);
  (this->*operation)(16, Reg(AX), operand);
  EmitSetAccMid(n, Reg(AX));
  // Read after the write, so that the flags see the whole accumulator with its new mid part. RDX
  // is free as a scratch register only now that the operand has been used.
  EmitGetAccLong(n, RCX);
  EmitSrFlags16Above32(RAX, RCX, RDX);
}

void DSPJitEmitter::andi(u16 word)
{
  EmitMidLogic(Bit(word, 8), &X64Emitter::AND, Imm16(SecondWord()));
}

void DSPJitEmitter::ori(u16 word)
{
  EmitMidLogic(Bit(word, 8), &X64Emitter::OR, Imm16(SecondWord()));
}

void DSPJitEmitter::xori(u16 word)
{
  EmitMidLogic(Bit(word, 8), &X64Emitter::XOR, Imm16(SecondWord()));
}

void DSPJitEmitter::andr(u16 word)
{
  EmitGetAxHigh(Bit(word, 9), RDX);
  EmitMidLogic(Bit(word, 8), &X64Emitter::AND, Reg(DX));
}

void DSPJitEmitter::orr(u16 word)
{
  EmitGetAxHigh(Bit(word, 9), RDX);
  EmitMidLogic(Bit(word, 8), &X64Emitter::OR, Reg(DX));
}

void DSPJitEmitter::xorr(u16 word)
{
  EmitGetAxHigh(Bit(word, 9), RDX);
  EmitMidLogic(Bit(word, 8), &X64Emitter::XOR, Reg(DX));
}

void DSPJitEmitter::andc(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccMid(1 - d, RDX);
  EmitMidLogic(d, &X64Emitter::AND, Reg(DX));
}

void DSPJitEmitter::orc(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccMid(1 - d, RDX);
  EmitMidLogic(d, &X64Emitter::OR, Reg(DX));
}

void DSPJitEmitter::xorc(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccMid(1 - d, RDX);
  EmitMidLogic(d, &X64Emitter::XOR, Reg(DX));
}

void DSPJitEmitter::not_(u16 word)
{
  // An XOR with ones inverts the mid part: 0x1234 becomes 0xEDCB.
  EmitMidLogic(Bit(word, 8), &X64Emitter::XOR, Imm16(0xFFFF));
}

/// LogicZero says whether AX has none of the bits of the second word.
void DSPJitEmitter::EmitLogicZero()
{
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  // The bit is cleared before the TEST, because the AND changes the host's flags, which the
  // conditional OR needs.
  AND(16, status, Imm16(u16(~SrFlag::LogicZero)));
  TEST(16, Reg(AX), Imm16(SecondWord()));
  EmitOrUnless(CC::NZ, status, SrFlag::LogicZero);
  m_cache.PutReg(REG_SR);
}

void DSPJitEmitter::andf(u16 word)
{
  EmitGetAccMid(Bit(word, 8), RAX);
  EmitLogicZero();
}

void DSPJitEmitter::andcf(u16 word)
{
  EmitGetAccMid(Bit(word, 8), RAX);
  // Inverted, the test asks whether all the bits were set. With 0x0FF0 in AX and a mask of 0x00F0,
  // the inverse 0xF00F shares no bit with the mask, and LogicZero is set.
  NOT(16, Reg(AX));
  EmitLogicZero();
}

/// Into RAX. A logical shift to the right must find zeros above bit 39.
void DSPJitEmitter::EmitGetAccForShift(u32 n, bool is_logical)
{
  EmitGetAccLong(n, RAX);
  if (is_logical)
  {
    // Turns -1 into 0x000000FFFFFFFFFF. Otherwise copies of the sign would be shifted down into
    // bit 39 and below.
    SHL(64, Reg(RAX), Imm8(24));
    SHR(64, Reg(RAX), Imm8(24));
  }
}

void DSPJitEmitter::EmitShiftByConstant(u32 n, HostShift shift, u32 count)
{
  EmitGetAccForShift(n, shift == &X64Emitter::SHR);
  (this->*shift)(64, Reg(RAX), Imm8(u8(count)));
  EmitSetAccAndFlags(n, RAX);
}

/// The count is a signed number of seven bits, and the host takes the low six of its magnitude.
void DSPJitEmitter::EmitShiftByRegister(u32 n, HostShift if_positive, HostShift if_negative)
{
  // The cut serves both directions, since the low 40 bits of a left shift don't depend on what was
  // above bit 39. It must come before the TEST, whose flags the shifts here would destroy.
  EmitGetAccForShift(n, if_positive == &X64Emitter::SHR || if_negative == &X64Emitter::SHR);
  TEST(8, Reg(CL), Imm8(0x40));
  const PendingJump negative = J_CC(CC::NZ);
  (this->*if_positive)(64, Reg(RAX), Reg(CL));
  const PendingJump done = J();
  SetJumpTarget(negative);
  // A count of 0x7D is -3, and the NEG leaves 3 in the low six bits. For 0x40, which is -64, they
  // are 0 and nothing is shifted.
  NEG(32, Reg(ECX));
  (this->*if_negative)(64, Reg(RAX), Reg(CL));
  SetJumpTarget(done);
  EmitSetAccAndFlags(n, RAX);
}

void DSPJitEmitter::lsl(u16 word)
{
  EmitShiftByConstant(Bit(word, 8), &X64Emitter::SHL, Bits(word, 0, 5));
}

void DSPJitEmitter::lsr(u16 word)
{
  EmitShiftByConstant(Bit(word, 8), &X64Emitter::SHR, RightShiftCount(word));
}

void DSPJitEmitter::asr(u16 word)
{
  EmitShiftByConstant(Bit(word, 8), &X64Emitter::SAR, RightShiftCount(word));
}

void DSPJitEmitter::lsl16(u16 word)
{
  EmitShiftByConstant(Bit(word, 8), &X64Emitter::SHL, 16);
}

void DSPJitEmitter::lsr16(u16 word)
{
  EmitShiftByConstant(Bit(word, 8), &X64Emitter::SHR, 16);
}

void DSPJitEmitter::asr16(u16 word)
{
  // Here bit 11 names the accumulator, not bit 8 as in `lsl16` and `lsr16`.
  EmitShiftByConstant(Bit(word, 11), &X64Emitter::SAR, 16);
}

void DSPJitEmitter::lsrn(u16)
{
  EmitGetAccMid(1, RCX);
  // A positive count shifts to the right, the reverse of `lsrnr`, where it shifts to the left.
  EmitShiftByRegister(0, &X64Emitter::SHR, &X64Emitter::SHL);
}

void DSPJitEmitter::asrn(u16)
{
  EmitGetAccMid(1, RCX);
  EmitShiftByRegister(0, &X64Emitter::SAR, &X64Emitter::SHL);
}

void DSPJitEmitter::lsrnr(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccMid(1 - d, RCX);
  EmitShiftByRegister(d, &X64Emitter::SHL, &X64Emitter::SHR);
}

void DSPJitEmitter::asrnr(u16 word)
{
  const u32 d = Bit(word, 8);
  EmitGetAccMid(1 - d, RCX);
  EmitShiftByRegister(d, &X64Emitter::SHL, &X64Emitter::SAR);
}

void DSPJitEmitter::lsrnrx(u16 word)
{
  EmitGetAxHigh(Bit(word, 9), RCX);
  EmitShiftByRegister(Bit(word, 8), &X64Emitter::SHL, &X64Emitter::SHR);
}

void DSPJitEmitter::asrnrx(u16 word)
{
  EmitGetAxHigh(Bit(word, 9), RCX);
  EmitShiftByRegister(Bit(word, 8), &X64Emitter::SHL, &X64Emitter::SAR);
}

void DSPJitEmitter::sbset(u16 word)
{
  EmitSetSrBits(NamedSrBit(word));
}

void DSPJitEmitter::sbclr(u16 word)
{
  EmitClearSrBits(NamedSrBit(word));
}

void DSPJitEmitter::mode(u16 word)
{
  if (Bit(word, 8))
    EmitSetSrBits(ModeBit(word));
  else
    EmitClearSrBits(ModeBit(word));
}
}  // namespace DSP
