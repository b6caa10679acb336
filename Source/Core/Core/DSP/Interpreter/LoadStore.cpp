/*
 * Moves words between registers, immediates, data memory and code memory, and steps the address
 * registers. Register loads end in LoadRegister, so that a write to an accumulator's mid part gets
 * its extension. Unlike the extended operations, these handlers change registers at once, which
 * makes the order of their steps matter.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
void DSPInterpreter::LoadRegister(u32 number, u16 value)
{
  m_state.OpWriteRegister(number, value);
  // This has to follow the write, since it extends the value just stored.
  m_state.ExtendAfterMidWrite(number);
}

void DSPInterpreter::lri(u16 word)
{
  LoadRegister(Bits(word, 0, 4), FetchCode());
}

void DSPInterpreter::lris(u16 word)
{
  // The signed byte is widened to the full register: 0x80 loads 0xFF80.
  LoadRegister(REG_AX0_L + Bits(word, 8, 10), u16(s8(word)));
}

void DSPInterpreter::lr(u16 word)
{
  LoadRegister(Bits(word, 0, 4), ReadDataMem(FetchCode()));
}

void DSPInterpreter::sr(u16 word)
{
  const u16 address = FetchCode();
  WriteDataMem(address, m_state.OpReadRegister(Bits(word, 0, 4)));
}

void DSPInterpreter::si(u16 word)
{
  // The address is a signed byte, so it reaches both ends of data memory: 0x10 is 0x0010 and 0xF0
  // is 0xFFF0.
  WriteDataMem(u16(s8(word)), FetchCode());
}

void DSPInterpreter::mrr(u16 word)
{
  LoadRegister(Bits(word, 5, 9), m_state.OpReadRegister(Bits(word, 0, 4)));
}

void DSPInterpreter::lrr(u16 word)
{
  const u32 n = Bits(word, 5, 6);
  LoadRegister(Bits(word, 0, 4), ReadDataMem(m_state.ar[n]));
  // The step comes after the access. If the load went into ARn itself, the step starts from the
  // loaded value.
  StepAddress(n, AddressStep(Bits(word, 7, 8)));
}

void DSPInterpreter::srr(u16 word)
{
  const u32 n = Bits(word, 5, 6);
  WriteDataMem(m_state.ar[n], m_state.OpReadRegister(Bits(word, 0, 4)));
  StepAddress(n, AddressStep(Bits(word, 7, 8)));
}

void DSPInterpreter::lrs(u16 word)
{
  LoadRegister(REG_AX0_L + Bits(word, 8, 10), ReadDataMem(ShortAddress(word)));
}

void DSPInterpreter::srs(u16 word)
{
  WriteDataMem(ShortAddress(word), m_state.OpReadRegister(REG_AC0_L + Bits(word, 8, 9)));
}

void DSPInterpreter::srsh(u16 word)
{
  WriteDataMem(ShortAddress(word), m_state.OpReadRegister(REG_AC0_H + Bit(word, 8)));
}

void DSPInterpreter::ilrr(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  LoadRegister(REG_AC0_M + Bit(word, 8), DSPMemoryMap::ReadCodeMem(m_state, m_state.ar[n]));
  StepAddress(n, AddressStep(Bits(word, 2, 3)));
}

void DSPInterpreter::dar(u16 word)
{
  StepAddress(Bits(word, 0, 1), AddressStep::Decrement);
}

void DSPInterpreter::iar(u16 word)
{
  StepAddress(Bits(word, 0, 1), AddressStep::Increment);
}

void DSPInterpreter::subarn(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  // The index is signed, so subtracting 0xFFFF moves the address up by one. The index register
  // here has the same number as the address register, while addarn can choose another.
  m_state.ar[n] = m_state.AddrSub(n, s16(m_state.ix[n]));
}

void DSPInterpreter::addarn(u16 word)
{
  const u32 n = Bits(word, 0, 1);
  m_state.ar[n] = m_state.AddrAdd(n, s16(m_state.ix[Bits(word, 2, 3)]));
}
}  // namespace DSP
