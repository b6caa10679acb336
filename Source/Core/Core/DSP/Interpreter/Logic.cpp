/*
 * Executes the bitwise operations, the shifts and the instructions that set or clear status bits.
 * Bitwise results go through SetMidAndFlags and touch 16 bits of the accumulator, while shifts go
 * through ShiftAcc and work on all 40. Shift counts are signed throughout, with positive meaning
 * left, so handlers that shift right pass a negated count.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
namespace
{
/// A count in a register is a signed number of seven bits, of which -64 means 0.
int ShiftCount(u16 value)
{
  // Shifting left by one drops bit 7 and puts bit 6 in the sign position. So 0x3F gives 63, and
  // 0x7F becomes 0xFE, read as -2, then -1.
  return (s8(value << 1) >> 1) % 64;
}
}  // namespace

/// Logic works on the mid part alone, also in Extend40 mode.
void DSPInterpreter::SetMidAndFlags(u32 n, u16 value)
{
  m_state.ac[n].m = value;
  // This needs the new mid part in place. The last flag tells whether the whole accumulator
  // exceeds 32 bits: high 0 with mid 0x8000 is 2^31, which does not fit an s32.
  const s64 whole = m_state.AccLong(n);
  m_state.SetSrFlags16(value, false, false, whole != s32(whole));
}

void DSPInterpreter::andi(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) & FetchCode());
}

void DSPInterpreter::ori(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) | FetchCode());
}

void DSPInterpreter::xori(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) ^ FetchCode());
}

void DSPInterpreter::andr(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) & m_state.AxHigh(Bit(word, 9)));
}

void DSPInterpreter::orr(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) | m_state.AxHigh(Bit(word, 9)));
}

void DSPInterpreter::xorr(u16 word)
{
  const u32 d = Bit(word, 8);
  SetMidAndFlags(d, m_state.AccMid(d) ^ m_state.AxHigh(Bit(word, 9)));
}

void DSPInterpreter::andc(u16 word)
{
  SetMidAndFlags(Bit(word, 8), m_state.AccMid(0) & m_state.AccMid(1));
}

void DSPInterpreter::orc(u16 word)
{
  SetMidAndFlags(Bit(word, 8), m_state.AccMid(0) | m_state.AccMid(1));
}

void DSPInterpreter::xorc(u16 word)
{
  SetMidAndFlags(Bit(word, 8), m_state.AccMid(0) ^ m_state.AccMid(1));
}

void DSPInterpreter::not_(u16 word)
{
  const u32 d = Bit(word, 8);
  // The complement is computed as an int, so the cast removes the set bits above bit 15.
  SetMidAndFlags(d, u16(~m_state.AccMid(d)));
}

void DSPInterpreter::andf(u16 word)
{
  const u16 mask = FetchCode();
  // True when every masked bit is clear, whereas andcf asks for every masked bit to be set. With
  // mask 3 and a mid part of 1 neither holds; with mask 0 both do.
  m_state.SetSrLogicZero((m_state.AccMid(Bit(word, 8)) & mask) == 0);
}

void DSPInterpreter::andcf(u16 word)
{
  const u16 mask = FetchCode();
  m_state.SetSrLogicZero((m_state.AccMid(Bit(word, 8)) & mask) == mask);
}

/// A negative count shifts to the right.
void DSPInterpreter::ShiftAcc(u32 n, Shift shift, int left_count)
{
  s64 value = m_state.AccLong(n);
  // Removes the copies of the sign above bit 39, so that zeros move in from the left. Shifting -1
  // right by 16 then gives 0xFFFFFF, where the arithmetic shift leaves -1.
  if (shift == Shift::Logical)
    value &= s64(LOW_40_BITS);
  // Counts from ShiftCount lie between -63 and 63, so they stay below the width of an s64. What a
  // left shift pushes past bit 39 is lost in the store.
  SetAccAndFlags(n, left_count >= 0 ? value << left_count : value >> -left_count);
}

void DSPInterpreter::lsl(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Logical, int(Bits(word, 0, 5)));
}

void DSPInterpreter::lsr(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Logical, -int(RightShiftCount(word)));
}

void DSPInterpreter::asr(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Arithmetic, -int(RightShiftCount(word)));
}

void DSPInterpreter::lsl16(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Logical, 16);
}

void DSPInterpreter::lsr16(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Logical, -16);
}

void DSPInterpreter::asr16(u16 word)
{
  ShiftAcc(Bit(word, 11), Shift::Arithmetic, -16);
}

void DSPInterpreter::lsrn(u16)
{
  // The count is negated here but not in lsrnr: with 4 in the mid part of accumulator 1, lsrn
  // shifts accumulator 0 right by 4 and lsrnr shifts it left by 4.
  ShiftAcc(0, Shift::Logical, -ShiftCount(m_state.AccMid(1)));
}

void DSPInterpreter::asrn(u16)
{
  ShiftAcc(0, Shift::Arithmetic, -ShiftCount(m_state.AccMid(1)));
}

void DSPInterpreter::lsrnr(u16 word)
{
  const u32 d = Bit(word, 8);
  ShiftAcc(d, Shift::Logical, ShiftCount(m_state.AccMid(1 - d)));
}

void DSPInterpreter::asrnr(u16 word)
{
  const u32 d = Bit(word, 8);
  ShiftAcc(d, Shift::Arithmetic, ShiftCount(m_state.AccMid(1 - d)));
}

void DSPInterpreter::lsrnrx(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Logical, ShiftCount(m_state.AxHigh(Bit(word, 9))));
}

void DSPInterpreter::asrnrx(u16 word)
{
  ShiftAcc(Bit(word, 8), Shift::Arithmetic, ShiftCount(m_state.AxHigh(Bit(word, 9))));
}

void DSPInterpreter::sbset(u16 word)
{
  m_state.sr |= NamedSrBit(word);
}

void DSPInterpreter::sbclr(u16 word)
{
  m_state.sr &= ~NamedSrBit(word);
}

void DSPInterpreter::mode(u16 word)
{
  if (Bit(word, 8))
    m_state.sr |= ModeBit(word);
  else
    m_state.sr &= ~ModeBit(word);
}
}  // namespace DSP
