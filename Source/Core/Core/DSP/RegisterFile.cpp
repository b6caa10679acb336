/*
 * Implements the DSP's registers in plain C++: access by number, the four stacks, status flags,
 * branch conditions, address stepping and exceptions. Reads and writes by number handle stacks and
 * special widths first and leave the rest to Field. The flag setters fill sr, which
 * EvaluateCondition later reads. The address functions only compute the next value and leave
 * storing it to the caller.
 */
#include "Core/DSP/RegisterFile.h"

namespace DSP
{
namespace
{
/// Where a register is stored that is no stack.
u16& Field(RegisterFile& r, u32 number)
{
  // Each pair starts at an even number, so the lowest bit picks the register: 31 gives 1, for
  // AC1.M.
  const u32 n = number & 1;
  if (number < REG_IX0)
    return r.ar[number];
  if (number < REG_WR0)
    return r.ix[number - REG_IX0];
  if (number < REG_ST0)
    return r.wr[number - REG_WR0];

  // clang-format off
  switch (number)
  {
    case REG_AC0_H: case REG_AC1_H: return r.ac[n].h;
    case REG_AC0_M: case REG_AC1_M: return r.ac[n].m;
    case REG_AC0_L: case REG_AC1_L: return r.ac[n].l;
    case REG_AX0_H: case REG_AX1_H: return r.ax[n].h;
    case REG_AX0_L: case REG_AX1_L: return r.ax[n].l;
    case REG_CR:                    return r.cr;
    case REG_SR:                    return r.sr;
    case REG_PROD_L:                return r.prod.l;
    case REG_PROD_M1:               return r.prod.m1;
    case REG_PROD_H:                return r.prod.h;
    default:                        return r.prod.m2;
  }
  // clang-format on
}

u16 ResultFlags(s16 top_half, bool zero, bool negative, bool above_s32)
{
  // The top two bits are equal from -0x4000 (0xC000) through 0x3FFF.
  const bool top_two_equal = top_half >= -0x4000 && top_half < 0x4000;
  return (zero ? SrFlag::ArithZero : 0) | (negative ? SrFlag::Sign : 0) |
         (above_s32 ? SrFlag::AboveS32 : 0) | (top_two_equal ? SrFlag::TopTwoEqual : 0);
}

u16 CarryFlags(bool carry, bool overflow)
{
  return (carry ? SrFlag::Carry : 0) | (overflow ? SrFlag::Overflow | SrFlag::OverflowSticky : 0);
}

bool SumOverflows(s64 a, s64 b, s64 sum)
{
  return ((a ^ sum) & (b ^ sum)) < 0;
}

/// The carries of an address calculation that tell whether it has left its block.
u32 WrapMask(u32 wrap)
{
  // For wrap 7 the mask is 0xE, and its bit 3 is set in the carries when a sum leaves its block of
  // 8. The | 1 keeps the mask from being 0 when wrap is 0.
  return (wrap | 1) << 1;
}

u16 WrapUpwards(u32 result, u32 carries, u32 wrap)
{
  return u16((carries & WrapMask(wrap)) > wrap ? result - wrap - 1 : result);
}

u16 WrapDownwards(u32 result, u32 carries, u32 wrap)
{
  const u32 wrapped = result + wrap + 1;
  // Going down, a missing carry means a borrow. With wrap 7, 0x10 - 1 gives 0x0F without a carry
  // into bit 3, so the result is 0x17.
  return u16(((wrapped ^ result) & carries & WrapMask(wrap)) <= wrap ? wrapped : result);
}
}  // namespace

u16 RegisterFile::OpReadRegister(u32 number)
{
  number &= 31;
  if (IsStackRegister(number))
    return PopStack(number - REG_ST0);
  if (IsAccMid(number) && IsSet(SrFlag::Extend40))
  {
    if (const s64 value = AccLong(number - REG_AC0_M); value != s32(value))
      return value > 0 ? 0x7FFF : 0x8000;
  }
  return Field(*this, number);
}

void RegisterFile::OpWriteRegister(u32 number, u16 value)
{
  number &= 31;
  if (IsStackRegister(number))
    return PushStack(number - REG_ST0, value);

  switch (number)
  {
    case REG_AC0_H:
    case REG_AC1_H:
      // Only the low 8 bits count: 0x0080 is stored as 0xFF80 with sign 0xFFFF, which keeps the
      // accumulator sign-extended.
      value = u16(s8(value));
      ac[number - REG_AC0_H].sign = u16(s16(value) >> 15);
      break;
    case REG_CR:
    case REG_PROD_H:
      value &= 0x00FF;
      break;
    case REG_SR:
      value &= SrFlag::Writable;
      break;
  }
  Field(*this, number) = value;
}

void RegisterFile::ExtendAfterMidWrite(u32 number)
{
  number &= 31;
  if (IsAccMid(number) && IsSet(SrFlag::Extend40))
    SetAccLong(number - REG_AC0_M, AtMid(s16(AccMid(number - REG_AC0_M))));
}

void RegisterFile::PushStack(u32 stack, u16 value)
{
  stack_ptr[stack] = (stack_ptr[stack] + 1u) % STACK_DEPTH;
  stacks[stack][stack_ptr[stack]] = st[stack];
  st[stack] = value;
}

u16 RegisterFile::PopStack(u32 stack)
{
  const u16 top = st[stack];
  st[stack] = stacks[stack][stack_ptr[stack]];
  // In unsigned arithmetic 0 - 1 is 0xFFFFFFFF, whose remainder by 32 is 31, so the ring also
  // wraps downwards.
  stack_ptr[stack] = (stack_ptr[stack] - 1u) % STACK_DEPTH;
  return top;
}

bool RegisterFile::EvaluateCondition(u32 code) const
{
  const bool zero = IsSet(SrFlag::ArithZero);
  const bool less = IsSet(SrFlag::Sign) != IsSet(SrFlag::Overflow);
  // Code 10 holds when this is true and code 11 when it is false, the reverse of the other pairs,
  // hence the != in case 5.
  const bool needs_normalising = IsSet(SrFlag::AboveS32 | SrFlag::TopTwoEqual) && !zero;

  // An even code is the opposite of the odd one above it.
  const bool odd = (code & 1) != 0;
  // clang-format off
  switch (code >> 1 & 7)
  {
    case 0:  return odd == less;                      // GE   L
    case 1:  return odd == (less || zero);            // G    LE
    case 2:  return odd == zero;                      // NZ   Z
    case 3:  return odd == IsSet(SrFlag::Carry);      // NC   C
    case 4:  return odd == IsSet(SrFlag::AboveS32);   // X8   X9
    case 5:  return odd != needs_normalising;         // XA   XB
    case 6:  return odd == IsSet(SrFlag::LogicZero);  // LNZ  LZ
    default: return odd || IsSet(SrFlag::Overflow);   // O    always
  }
  // clang-format on
}

void RegisterFile::SetSrFlags64(s64 value, bool carry, bool overflow)
{
  sr = (sr & ~SrFlag::OfResult) | CarryFlags(carry, overflow) |
       ResultFlags(s16(value >> 16), value == 0, value < 0, value != s32(value));
}

void RegisterFile::SetSrFlags16(u16 value, bool carry, bool overflow, bool above_s32)
{
  sr = (sr & ~SrFlag::OfResult) | CarryFlags(carry, overflow) |
       ResultFlags(s16(value), value == 0, s16(value) < 0, above_s32);
}

void RegisterFile::SetSrFlagsAdd(s64 a, s64 b, s64 result)
{
  // An unsigned sum below its first term has wrapped: -1 + 1 gives 0 and sets the carry.
  SetSrFlags64(result, u64(a) > u64(result), SumOverflows(a, b, result));
}

void RegisterFile::SetSrFlagsSub(s64 a, s64 b, s64 result)
{
  // Subtracting 0 leaves the result equal to a and must count as no borrow, hence >= here.
  SetSrFlags64(result, u64(a) >= u64(result), SumOverflows(a, -b, result));
}

void RegisterFile::SetSrLogicZero(bool flag)
{
  sr = (sr & ~SrFlag::LogicZero) | (flag ? SrFlag::LogicZero : 0);
}

u16 RegisterFile::AddrIncrement(u32 n) const
{
  const u32 address = ar[n];
  const u32 result = address + 1;
  // Adding 1 flips a run of low bits, so the XOR can be compared directly. With WRn 7, going from
  // 0x17 to 0x18 flips 0xF, which is above 0xE, and the result is 0x10.
  return u16((result ^ address) > WrapMask(wr[n]) ? result - wr[n] - 1 : result);
}

u16 RegisterFile::AddrDecrement(u32 n) const
{
  const u32 address = ar[n];
  // This steps WRn forward, and WrapUpwards takes off WRn + 1 if that left the block. With WRn 7,
  // 0x13 goes to 0x1A and then to 0x12, while 0x10 goes to 0x17 and stays.
  const u32 result = address + wr[n];
  return WrapUpwards(result, result ^ address, wr[n]);
}

u16 RegisterFile::AddrAdd(u32 n, s16 step) const
{
  const u32 address = ar[n];
  const u32 result = address + u32(step);
  const u32 carries = result ^ address ^ u32(step);
  return step >= 0 ? WrapUpwards(result, carries, wr[n]) : WrapDownwards(result, carries, wr[n]);
}

u16 RegisterFile::AddrSub(u32 n, s16 step) const
{
  const u32 address = ar[n];
  const u32 result = address - u32(step);
  // Subtracting step is adding ~step and 1, so these are the carries of that sum.
  const u32 carries = result ^ address ^ ~u32(step);
  return u16(step) > 0x8000 ? WrapUpwards(result, carries, wr[n])
                            : WrapDownwards(result, carries, wr[n]);
}

u16 RegisterFile::AddrAfter(u32 n, AddressStep step) const
{
  switch (step)
  {
    case AddressStep::Decrement:
      return AddrDecrement(n);
    case AddressStep::Increment:
      return AddrIncrement(n);
    case AddressStep::AddIndex:
      return AddrAdd(n, s16(ix[n]));
    default:
      return ar[n];
  }
}

void RegisterFile::RaiseException(Exception exception)
{
  if (IsSet(SrFlag::ExceptionEnable))
    pending_exceptions |= 1 << u8(exception);
}

void RegisterFile::TakeExceptions()
{
  // The lowest number is entered first, so the handler of the highest runs first. With 1 and 2
  // pending, pc becomes 2, is pushed in turn, and becomes 4.
  for (; pending_exceptions != 0; pending_exceptions &= pending_exceptions - 1)
  {
    PushStack(CALL_STACK, pc);
    PushStack(DATA_STACK, sr);
    sr &= ~SrFlag::ExceptionEnable;
    pc = u16(2 * std::countr_zero(pending_exceptions));
  }
}
}  // namespace DSP
