#pragma once

#include "Common/Types.h"

namespace DSP
{
/// Registers as instructions number them. The others of a kind follow their first.
enum Register : u32
{
  REG_AR0 = 0,
  REG_AR3 = 3,
  REG_IX0 = 4,
  REG_WR0 = 8,
  REG_ST0 = 12,
  REG_AC0_H = 16,
  REG_AC1_H,
  REG_CR,
  REG_SR,
  REG_PROD_L,
  REG_PROD_M1,
  REG_PROD_H,
  REG_PROD_M2,
  REG_AX0_L,
  REG_AX1_L,
  REG_AX0_H,
  REG_AX1_H,
  REG_AC0_L,
  REG_AC1_L,
  REG_AC0_M,
  REG_AC1_M,
};

/// Whole registers, which have numbers in listings only.
enum ListedRegister : u32
{
  LISTED_ACC0 = 32,
  LISTED_ACC1,
  LISTED_AX0,
  LISTED_AX1,
  LISTED_REGISTER_COUNT,
};

/// `number` is a `Register` or a `ListedRegister`.
const char* RegisterName(u32 number);

enum Stack : u32
{
  CALL_STACK,  // also holds the starts of loops
  DATA_STACK,
  LOOP_ADDRESS_STACK,
  LOOP_COUNTER_STACK,
};

constexpr bool IsStackRegister(u32 number)
{
  return number >= REG_ST0 && number < REG_AC0_H;
}

constexpr bool IsAccMid(u32 number)
{
  return number == REG_AC0_M || number == REG_AC1_M;
}

namespace SrFlag
{
constexpr u16 Carry = 0x0001;  // after a subtraction: no borrow
constexpr u16 Overflow = 0x0002;
constexpr u16 ArithZero = 0x0004;
constexpr u16 Sign = 0x0008;
constexpr u16 AboveS32 = 0x0010;
constexpr u16 TopTwoEqual = 0x0020;  // bits 31 and 30, or 15 and 14 of a 16-bit result
constexpr u16 LogicZero = 0x0040;
constexpr u16 OverflowSticky = 0x0080;
constexpr u16 ExceptionEnable = 0x0200;
constexpr u16 MulNoDouble = 0x2000;
constexpr u16 Extend40 = 0x4000;     // writes of ACn.M extend, reads saturate
constexpr u16 MulUnsigned = 0x8000;  // for the low halves in the MULX family

/// What every update of the flags starts afresh.
constexpr u16 OfResult = 0x003F;
/// What a write of the register keeps.
constexpr u16 Writable = 0xFEFF;
}  // namespace SrFlag

/// In `control`.
constexpr u16 CONTROL_HALTED = 0x0004;

/// An exception enters at twice its number. The numbers are our own choice.
enum class Exception : u8
{
  RawReadEnd = 1,
  RawWrite = 2,
  StreamEnd = 3,
};
}  // namespace DSP
