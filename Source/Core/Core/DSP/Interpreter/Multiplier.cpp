/*
 * Executes the multiplications and the moves out of the product register. A multiplication
 * computes its new product from the current registers first, then ReplaceProduct may hand the old
 * product to an accumulator, and only then is the new one stored. The multiply-and-add forms
 * combine the new product with the old one instead and leave the flags alone.
 */
#include "Core/DSP/Interpreter/DSPInterpreter.h"

namespace DSP
{
/// Operands are fractions with fifteen bits behind the point, unless M0 is in force.
s64 DSPInterpreter::Doubled(s64 product) const
{
  // With 0x4000 for 0.5, the plain product is 0x10000000. Doubled it is 0x20000000, which is 0.25
  // with 31 bits behind the point.
  return m_state.IsSet(SrFlag::MulNoDouble) ? product : product * 2;
}

s64 DSPInterpreter::Mul(u16 a, u16 b) const
{
  // The largest product, -32768 times itself, is 2^30 and fits an int. Its double does not fit an
  // s32, but Doubled works in 64 bits.
  return Doubled(s16(a) * s16(b));
}

s64 DSPInterpreter::MulMixed(bool first_is_high, bool second_is_high, u16 a, u16 b) const
{
  // High halves are signed in either mode. A low half of 0xFFFF is 65535 when MulUnsigned is set
  // and -1 otherwise.
  const auto extend = [this](bool is_high, u16 value)
  { return is_high || !m_state.IsSet(SrFlag::MulUnsigned) ? s64(s16(value)) : s64(value); };
  return Doubled(extend(first_is_high, a) * extend(second_is_high, b));
}

void DSPInterpreter::ReplaceProduct(u16 word, s64 product)
{
  const u32 d = Bit(word, 8);
  // The old product must be used before SetProductLong overwrites it. Any flags set here describe
  // the accumulator, not the new product, and Drop leaves them as they were.
  switch (OldProductOf(word))
  {
    case OldProduct::Drop:
      break;
    case OldProduct::MoveRounded:
      SetAccAndFlags(d, m_state.ProductLongRounded());
      break;
    case OldProduct::Accumulate:
      SetAccAndFlags(d, m_state.AccLong(d) + m_state.ProductLong());
      break;
    case OldProduct::Move:
      SetAccAndFlags(d, m_state.ProductLong());
      break;
  }
  m_state.SetProductLong(product);
}

void DSPInterpreter::AccumulateProduct(u16 word, u16 a, u16 b)
{
  m_state.SetProductLong(SubtractsProduct(word) ? MulSub(a, b) : MulAdd(a, b));
}

void DSPInterpreter::mul(u16 word)
{
  const u32 s = Bit(word, 11);
  ReplaceProduct(word, Mul(m_state.AxHigh(s), m_state.AxLow(s)));
}

void DSPInterpreter::mulx(u16 word)
{
  const bool ax0_high = Bit(word, 12);
  const bool ax1_high = Bit(word, 11);
  ReplaceProduct(word,
                 MulMixed(ax0_high, ax1_high, ReadAxHalf(0, ax0_high), ReadAxHalf(1, ax1_high)));
}

void DSPInterpreter::mulc(u16 word)
{
  ReplaceProduct(word, Mul(m_state.AccMid(Bit(word, 12)), m_state.AxHigh(Bit(word, 11))));
}

void DSPInterpreter::mulaxh(u16)
{
  m_state.SetProductLong(Mul(m_state.AxHigh(0), m_state.AxHigh(0)));
}

void DSPInterpreter::madd(u16 word)
{
  const u32 s = Bit(word, 8);
  AccumulateProduct(word, m_state.AxLow(s), m_state.AxHigh(s));
}

void DSPInterpreter::maddx(u16 word)
{
  // These halves go through Mul, so both are signed whatever MulUnsigned says, unlike in mulx.
  AccumulateProduct(word, ReadAxHalf(0, Bit(word, 9)), ReadAxHalf(1, Bit(word, 8)));
}

void DSPInterpreter::maddc(u16 word)
{
  AccumulateProduct(word, m_state.AccMid(Bit(word, 9)), m_state.AxHigh(Bit(word, 8)));
}

void DSPInterpreter::clrp(u16)
{
  m_state.prod = CLEARED_PRODUCT;
}

void DSPInterpreter::tstprod(u16)
{
  m_state.SetSrFlags64(m_state.ProductLong());
}

void DSPInterpreter::movp(u16 word)
{
  SetAccAndUnwrappedFlags(Bit(word, 8), m_state.ProductLong());
}

void DSPInterpreter::movnp(u16 word)
{
  SetAccAndUnwrappedFlags(Bit(word, 8), -m_state.ProductLong());
}

void DSPInterpreter::movpz(u16 word)
{
  SetAccAndUnwrappedFlags(Bit(word, 8), m_state.ProductLongRounded());
}

void DSPInterpreter::addpaxz(u16 word)
{
  const u32 d = Bit(word, 8);
  m_state.SetAccLong(d, m_state.ProductLongRounded() + AtMid(s16(m_state.AxHigh(Bit(word, 9)))));
  const s64 sum = m_state.AccLong(d);
  // The comparison takes the unrounded product and the wrapped sum as unsigned 64-bit patterns, so
  // a negative product counts as larger than any nonnegative sum.
  m_state.SetSrFlags64(sum, u64(m_state.ProductLong()) > u64(sum));
}
}  // namespace DSP
