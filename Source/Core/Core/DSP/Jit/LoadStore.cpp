/*
 * Emits the moves between registers, constants and memory. Loads fetch a word into a host register
 * and end in `EmitLoadRegister`, while constants take `EmitLoadConstant`; both also handle the
 * extension of a mid part. Stores hold their value in a scratch register, because RAX carries the
 * address. Where an address register is stepped, that comes after the access.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

void DSPJitEmitter::EmitLoadRegister(u32 number, X64Reg host)
{
  EmitWriteRegister(number, host);
  EmitExtendAfterMidWrite(number);
}

void DSPJitEmitter::EmitLoadConstant(u32 number, u16 value)
{
  EmitWriteRegisterImm(number, value);
  EmitExtendAfterMidWriteImm(number, value);
}

/// The word that an address register points to, into AX.
void DSPJitEmitter::EmitReadAt(u32 pointer)
{
  // A scratch copy, since `EmitReadDataMem` masks the register that it is given.
  const X64Reg address = m_cache.GetFreeXReg();
  EmitReadRegister(REG_AR0 + pointer, address, ZeroExtend);
  EmitReadDataMem(address);
  m_cache.PutXReg(address);
}

void DSPJitEmitter::EmitStoreAt(u32 pointer, u32 number)
{
  const X64Reg value = m_cache.GetFreeXReg();
  // Garbage above bit 15 does no harm, as only 16 bits are stored.
  EmitReadRegister(number, value, Keep);
  // The extension matters here: `EmitWriteDataMem` compares all of EAX and uses RAX as an index.
  EmitReadRegister(REG_AR0 + pointer, RAX, ZeroExtend);
  EmitWriteDataMem(value);
  m_cache.PutXReg(value);
}

void DSPJitEmitter::EmitShortAddress(u16 word, X64Reg host)
{
  EmitReadRegister(REG_CR, host, ZeroExtend);
  // The 16-bit shift drops the upper byte of CR. With 0x0012 in CR and 0x34 in the word, the
  // address is 0x1234.
  SHL(16, Reg(host), Imm8(8));
  OR(32, Reg(host), Imm32(u8(word)));
}

void DSPJitEmitter::EmitStoreShort(u16 word, u32 number)
{
  const X64Reg value = m_cache.GetFreeXReg();
  EmitReadRegister(number, value, Keep);
  EmitShortAddress(word, RAX);
  EmitWriteDataMem(value);
  m_cache.PutXReg(value);
}

void DSPJitEmitter::lri(u16 word)
{
  EmitLoadConstant(Bits(word, 0, 4), SecondWord());
}

void DSPJitEmitter::lris(u16 word)
{
  // The byte is sign-extended: 0x80 loads 0xFF80.
  EmitLoadConstant(REG_AX0_L + Bits(word, 8, 10), u16(s8(word)));
}

void DSPJitEmitter::lr(u16 word)
{
  EmitReadDataMemImm(SecondWord());
  EmitLoadRegister(Bits(word, 0, 4), RAX);
}

void DSPJitEmitter::sr(u16 word)
{
  const X64Reg value = m_cache.GetFreeXReg();
  EmitReadRegister(Bits(word, 0, 4), value, Keep);
  EmitWriteDataMemImm(SecondWord(), value);
  m_cache.PutXReg(value);
}

void DSPJitEmitter::si(u16 word)
{
  const X64Reg value = m_cache.GetFreeXReg();
  MOV(32, Reg(value), Imm32(SecondWord()));
  // The short address is signed too, so 0xFC means 0xFFFC.
  EmitWriteDataMemImm(u16(s8(word)), value);
  m_cache.PutXReg(value);
}

void DSPJitEmitter::mrr(u16 word)
{
  EmitReadRegister(Bits(word, 0, 4), RDX, Keep);
  EmitLoadRegister(Bits(word, 5, 9), RDX);
}

void DSPJitEmitter::lrr(u16 word)
{
  const u32 n = Bits(word, 5, 6);
  EmitReadAt(n);
  // Written before the step, so if the destination is the address register itself, the loaded
  // value is stepped.
  EmitLoadRegister(Bits(word, 0, 4), RAX);
  EmitAddrStep(n, AddressStep(Bits(word, 7, 8)));
}

void DSPJitEmitter::srr(u16 word)
{
  const u32 n = Bits(word, 5, 6);
  EmitStoreAt(n, Bits(word, 0, 4));
  EmitAddrStep(n, AddressStep(Bits(word, 7, 8)));
}

void DSPJitEmitter::lrs(u16 word)
{
  const X64Reg address = m_cache.GetFreeXReg();
  EmitShortAddress(word, address);
  EmitReadDataMem(address);
  m_cache.PutXReg(address);
  EmitLoadRegister(REG_AX0_L + Bits(word, 8, 10), RAX);
}

void DSPJitEmitter::srs(u16 word)
{
  EmitStoreShort(word, REG_AC0_L + Bits(word, 8, 9));
}

void DSPJitEmitter::srsh(u16 word)
{
  EmitStoreShort(word, REG_AC0_H + Bit(word, 8));
}

void DSPJitEmitter::ilrr(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  // RCX would not do, as `EmitReadCodeMem` puts the base of the memory there.
  EmitReadRegister(REG_AR0 + n, RDX, ZeroExtend);
  EmitReadCodeMem(RDX);
  EmitLoadRegister(REG_AC0_M + Bit(word, 8), RAX);
  EmitAddrStep(n, AddressStep(Bits(word, 2, 3)));
}
}  // namespace DSP
