#pragma once

#include <bit>

#include "Common/Types.h"
#include "Core/DSP/InstructionFields.h"
#include "Core/DSP/Registers.h"

namespace DSP
{
constexpr u64 LOW_40_BITS = 0xFF'FFFF'FFFF;
constexpr u32 STACK_DEPTH = 32;

constexpr s64 SignExtend40(s64 value)
{
  return value << 24 >> 24;
}

/// To the nearest multiple of 0x10000, ties to even.
constexpr s64 RoundToMid(s64 value)
{
  return (value + 0x7FFF + (value >> 16 & 1)) & ~s64(0xFFFF);
}

/// The multiplier leaves its result in carry-save form: the value has m1 + m2 in the middle.
struct alignas(8) Product
{
  u16 l, m1, h, m2;
  bool operator==(const Product&) const = default;
};

/// What CLRP leaves: the two mid parts carry into a high part of -1.
constexpr Product CLEARED_PRODUCT = {.l = 0x0000, .m1 = 0xFFF0, .h = 0x00FF, .m2 = 0x0010};

struct alignas(4) ExtraAccumulator
{
  u16 l, h;
  bool operator==(const ExtraAccumulator&) const = default;
};

/// Forty bits, held sign-extended to 64.
struct alignas(8) Accumulator
{
  u16 l, m, h, sign;
  bool operator==(const Accumulator&) const = default;
};

/// The registers and stacks of the DSP. Generated code addresses the fields by their offsets.
struct RegisterFile
{
  /// Reading a stack register pops it.
  u16 OpReadRegister(u32 number);
  /// Writing a stack register pushes.
  void OpWriteRegister(u32 number, u16 value);
  /// What follows a load or move: in Extend40 mode, ACn.M becomes the whole accumulator.
  void ExtendAfterMidWrite(u32 number);

  // The stacks are rings: nothing notices an overflow or an underflow.
  void PushStack(u32 stack, u16 value);
  u16 PopStack(u32 stack);

  s64 AccLong(u32 n) const { return std::bit_cast<s64>(ac[n]); }
  void SetAccLong(u32 n, s64 value) { ac[n] = std::bit_cast<Accumulator>(SignExtend40(value)); }
  u16 AccMid(u32 n) const { return ac[n].m; }
  u16 AxHigh(u32 n) const { return ax[n].h; }
  u16 AxLow(u32 n) const { return ax[n].l; }
  u32 AxLong(u32 n) const { return u32(ax[n].h) << 16 | ax[n].l; }

  /// May lie a little outside 40 bits.
  s64 ProductLong() const
  {
    return (s64(s8(prod.h)) << 32) + ((s64(prod.m1) + prod.m2) << 16 | prod.l);
  }
  s64 ProductLongRounded() const { return RoundToMid(ProductLong()); }
  void SetProductLong(s64 value) { prod = std::bit_cast<Product>(u64(value) & LOW_40_BITS); }

  bool IsSet(u16 sr_flag) const { return (sr & sr_flag) != 0; }
  bool EvaluateCondition(u32 code) const;
  void SetSrFlags64(s64 value, bool carry = false, bool overflow = false);
  void SetSrFlags16(u16 value, bool carry, bool overflow, bool above_s32);
  // `result` is wrapped to 40 bits.
  void SetSrFlagsAdd(s64 a, s64 b, s64 result);
  void SetSrFlagsSub(s64 a, s64 b, s64 result);
  void SetSrLogicZero(bool flag);

  // The next value of ARn. With WRn of k bits, the last WRn + 1 addresses of each aligned block of
  // 2^k form a ring.
  u16 AddrIncrement(u32 n) const;
  u16 AddrDecrement(u32 n) const;
  u16 AddrAdd(u32 n, s16 step) const;
  u16 AddrSub(u32 n, s16 step) const;
  u16 AddrAfter(u32 n, AddressStep step) const;

  bool IsHalted() const { return (control & CONTROL_HALTED) != 0; }
  /// Forgotten unless exceptions are enabled at this moment.
  void RaiseException(Exception exception);
  /// Enters what was raised. If one instruction has raised two, the handlers nest.
  void TakeExceptions();

  bool operator==(const RegisterFile&) const = default;

  u16 ar[4]{};
  u16 ix[4]{};
  u16 wr[4]{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
  u16 st[4]{};  // the tops of the stacks
  u16 cr = 0;   // the high byte of short data addresses
  u16 sr = 0;
  Product prod{};
  ExtraAccumulator ax[2]{};
  Accumulator ac[2]{};
  u16 pc = 0;
  u16 control = CONTROL_HALTED;
  u8 stack_ptr[4]{};
  u16 stacks[4][STACK_DEPTH]{};  // what lies below the tops
  u8 pending_exceptions = 0;     // a bit for each number
};
}  // namespace DSP
