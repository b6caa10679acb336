/*
 * Executes the instructions that add to, subtract from, compare, test, clear and move the two
 * accumulators. Each handler picks its registers from bits of the instruction word, widens the
 * operand to a signed 64-bit number and mostly hands it to a small helper that stores the result
 * and sets the status flags. Accumulators hold 40 bits, so a result may wrap on its way in. The
 * helpers differ in whether the flags see the value before or after that.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
void DSPInterpreter::SetAccAndFlags(u32 n, s64 value)
{
  m_state.SetAccLong(n, value);
  m_state.SetSrFlags64(m_state.AccLong(n));
}

void DSPInterpreter::SetAccAndUnwrappedFlags(u32 n, s64 value)
{
  m_state.SetAccLong(n, value);
  m_state.SetSrFlags64(value);
}

void DSPInterpreter::AddToAcc(u32 n, s64 addend)
{
  // The old value must be read before the store, because the flags are worked out from both
  // operands and from the result as the accumulator holds it.
  const s64 old = m_state.AccLong(n);
  m_state.SetAccLong(n, old + addend);
  m_state.SetSrFlagsAdd(old, addend, m_state.AccLong(n));
}

void DSPInterpreter::SubtractFromAcc(u32 n, s64 subtrahend)
{
  const s64 old = m_state.AccLong(n);
  m_state.SetAccLong(n, old - subtrahend);
  m_state.SetSrFlagsSub(old, subtrahend, m_state.AccLong(n));
}

void DSPInterpreter::Compare(s64 a, s64 b)
{
  // Nothing is stored here that would wrap the difference, so it is cut to 40 bits by hand. The
  // flags then match those of a real subtraction.
  m_state.SetSrFlagsSub(a, b, SignExtend40(a - b));
}

s32 DSPInterpreter::AxPartAtMid(u16 word)
{
  // The two bits choose one of four consecutive registers from REG_AX0_L on. The cast to s16 keeps
  // the sign: 0xFFFF becomes -1 and then -65536 at the mid part.
  return AtMid(s16(m_state.OpReadRegister(REG_AX0_L + Bits(word, 9, 10))));
}

void DSPInterpreter::add(u16 word)
{
  const u32 d = Bit(word, 8);
  AddToAcc(d, m_state.AccLong(1 - d));
}

void DSPInterpreter::addp(u16 word)
{
  AddToAcc(Bit(word, 8), m_state.ProductLong());
}

void DSPInterpreter::addax(u16 word)
{
  AddToAcc(Bit(word, 8), s32(m_state.AxLong(Bit(word, 9))));
}

void DSPInterpreter::addaxl(u16 word)
{
  // The low half counts as unsigned: 0xFFFF adds 65535, not -1.
  AddToAcc(Bit(word, 8), m_state.AxLow(Bit(word, 9)));
}

void DSPInterpreter::addr(u16 word)
{
  AddToAcc(Bit(word, 8), AxPartAtMid(word));
}

void DSPInterpreter::addis(u16 word)
{
  // The low byte of the instruction is a signed immediate: 0xFF adds -65536.
  AddToAcc(Bit(word, 8), AtMid(s8(word)));
}

void DSPInterpreter::addi(u16 word)
{
  AddToAcc(Bit(word, 8), AtMid(s16(FetchCode())));
}

void DSPInterpreter::inc(u16 word)
{
  AddToAcc(Bit(word, 8), 1);
}

void DSPInterpreter::incm(u16 word)
{
  AddToAcc(Bit(word, 8), AtMid(1));
}

void DSPInterpreter::sub(u16 word)
{
  const u32 d = Bit(word, 8);
  SubtractFromAcc(d, m_state.AccLong(1 - d));
}

void DSPInterpreter::subp(u16 word)
{
  SubtractFromAcc(Bit(word, 8), m_state.ProductLong());
}

void DSPInterpreter::subax(u16 word)
{
  SubtractFromAcc(Bit(word, 8), s32(m_state.AxLong(Bit(word, 9))));
}

void DSPInterpreter::subr(u16 word)
{
  SubtractFromAcc(Bit(word, 8), AxPartAtMid(word));
}

void DSPInterpreter::dec(u16 word)
{
  SubtractFromAcc(Bit(word, 8), 1);
}

void DSPInterpreter::decm(u16 word)
{
  SubtractFromAcc(Bit(word, 8), AtMid(1));
}

void DSPInterpreter::neg(u16 word)
{
  const u32 d = Bit(word, 8);
  const s64 old = m_state.AccLong(d);
  // The lowest value, -2^39, has no positive counterpart in 40 bits and wraps back to itself. The
  // flags are those of 0 - old.
  m_state.SetAccLong(d, -old);
  m_state.SetSrFlagsSub(0, old, m_state.AccLong(d));
}

void DSPInterpreter::cmp(u16)
{
  Compare(m_state.AccLong(0), m_state.AccLong(1));
}

void DSPInterpreter::cmpi(u16 word)
{
  Compare(m_state.AccLong(Bit(word, 8)), AtMid(s16(FetchCode())));
}

void DSPInterpreter::cmpis(u16 word)
{
  Compare(m_state.AccLong(Bit(word, 8)), AtMid(s8(word)));
}

void DSPInterpreter::cmpaxh(u16 word)
{
  Compare(m_state.AccLong(Bit(word, 11)), AtMid(s16(m_state.AxHigh(Bit(word, 12)))));
}

void DSPInterpreter::tst(u16 word)
{
  m_state.SetSrFlags64(m_state.AccLong(Bit(word, 11)));
}

void DSPInterpreter::tstaxh(u16 word)
{
  // A lone 16-bit value cannot carry, overflow or outgrow 32 bits, hence the three constants.
  m_state.SetSrFlags16(m_state.AxHigh(Bit(word, 8)), false, false, false);
}

void DSPInterpreter::clr(u16 word)
{
  SetAccAndFlags(Bit(word, 11), 0);
}

void DSPInterpreter::abs(u16 word)
{
  const u32 d = Bit(word, 11);
  const s64 value = m_state.AccLong(d);
  // For -2^39 the negated value wraps, so the accumulator stays negative and the flags say so.
  SetAccAndFlags(d, value < 0 ? -value : value);
}

void DSPInterpreter::clrl(u16 word)
{
  const u32 d = Bit(word, 8);
  // Rounding up can carry past bit 39. The flags come from the rounded value before that wrap.
  SetAccAndUnwrappedFlags(d, RoundToMid(m_state.AccLong(d)));
}

void DSPInterpreter::mov(u16 word)
{
  const u32 d = Bit(word, 8);
  SetAccAndFlags(d, m_state.AccLong(1 - d));
}

void DSPInterpreter::movr(u16 word)
{
  SetAccAndFlags(Bit(word, 8), AxPartAtMid(word));
}

void DSPInterpreter::movax(u16 word)
{
  SetAccAndFlags(Bit(word, 8), s32(m_state.AxLong(Bit(word, 9))));
}
}  // namespace DSP
