#pragma once

#include "Common/Types.h"
#include "Core/DSP/Registers.h"

// What both engines read out of an instruction word.

namespace DSP
{
constexpr u32 Bit(u16 word, int position)
{
  return word >> position & 1;
}

constexpr u32 Bits(u16 word, int lowest, int highest)
{
  return word >> lowest & ((2u << (highest - lowest)) - 1);
}

/// What becomes of an address register after its use, as two bits of a word encode it.
enum class AddressStep : u32
{
  None,
  Decrement,
  Increment,
  AddIndex,
};

/// Extended operations step by one, or by the index register where an N or M form has its bit.
constexpr AddressStep ExtendedStep(u16 word, int position)
{
  return Bit(word, position) ? AddressStep::AddIndex : AddressStep::Increment;
}
constexpr int EXT_N_BIT = 2;
constexpr int EXT_M_BIT = 3;  // for AR3

/// Addresses that agree in these bits lie in one bank, which gives one word at a time.
constexpr u16 BANK_MASK = 0xFC00;

/// What a multiplication does with the product that it replaces: the suffixes MVZ, AC and MV.
enum class OldProduct : u32
{
  Drop,
  MoveRounded,
  Accumulate,
  Move,
};

constexpr OldProduct OldProductOf(u16 word)
{
  return OldProduct(Bits(word, 9, 10));
}

/// MADD and its kin against MSUB and its kin.
constexpr bool SubtractsProduct(u16 word)
{
  return Bit(word, 10);
}

/// The low or the high half of AXn.
constexpr u32 AxHalf(u32 n, bool high)
{
  return (high ? REG_AX0_H : REG_AX0_L) + n;
}

/// LSR and ASR hold their count negated.
constexpr u32 RightShiftCount(u16 word)
{
  return (64 - Bits(word, 0, 5)) & 63;
}

/// The bit of SBSET and SBCLR.
constexpr u16 NamedSrBit(u16 word)
{
  return u16(SrFlag::LogicZero << Bits(word, 0, 2));
}

/// The bit that M2, M0, CLR15, SET15, SET16 or SET40 gives the value of the word's bit 8.
constexpr u16 ModeBit(u16 word)
{
  constexpr u16 BITS[] = {0, SrFlag::MulNoDouble, SrFlag::MulUnsigned, SrFlag::Extend40};
  return BITS[Bits(word, 9, 10)];
}

/// A signed 16-bit value at the place of an accumulator's mid part.
constexpr s32 AtMid(s16 value)
{
  return value * 0x10000;
}
}  // namespace DSP
