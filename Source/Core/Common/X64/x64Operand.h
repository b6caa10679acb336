#pragma once

#include "Common/IndexSet.h"
#include "Common/Types.h"

namespace X64
{
class X64Emitter;
enum class NormalOp : u8;

/// General and vector registers share their numbers: the instruction says which file it means, and
/// its width argument how much of a general register. Bit 8 marks the high bytes and the YMMs.
// clang-format off
enum X64Reg : u32
{
  RAX = 0, RCX, RDX, RBX, RSP, RBP, RSI, RDI, R8, R9, R10, R11, R12, R13, R14, R15,
  EAX = 0, ECX, EDX, EBX, ESP, EBP, ESI, EDI,
  AX = 0, CX, DX, BX, SP, BP, SI, DI,
  AL = 0, CL, DL, BL, SPL, BPL, SIL, DIL,
  AH = 0x104, CH, DH, BH,  // never in an instruction that needs a REX prefix

  XMM0 = 0, XMM1, XMM2, XMM3, XMM4, XMM5, XMM6, XMM7,
  XMM8, XMM9, XMM10, XMM11, XMM12, XMM13, XMM14, XMM15,
  YMM0 = 0x100, YMM1, YMM2, YMM3, YMM4, YMM5, YMM6, YMM7,
  YMM8, YMM9, YMM10, YMM11, YMM12, YMM13, YMM14, YMM15,

  INVALID_REG = 0xFFFFFFFF,
};
// clang-format on

/// Members 0 to 15 are the general registers, 16 to 31 the vector registers.
using HostRegisterSet = Common::IndexSet;

constexpr u32 VectorMember(X64Reg xmm)
{
  return 16 + xmm;
}

constexpr HostRegisterSet GENERAL_REGISTERS = HostRegisterSet::FromBits(0xFFFF);

/// What a host function may change under the Microsoft convention, and what it must keep.
constexpr HostRegisterSet CALLER_SAVED_REGISTERS = HostRegisterSet::FromBits(0x003F0F07);
constexpr HostRegisterSet CALLEE_SAVED_REGISTERS =
    ~CALLER_SAVED_REGISTERS - HostRegisterSet::Of(RSP);

/// A register, a place in memory or an immediate.
struct X64Operand
{
  enum class Form : u8
  {
    Register = 0,
    BaseIndex1 = 1,
    BaseIndex2 = 2,
    BaseIndex4 = 4,
    BaseIndex8 = 8,
    BaseDisp = 0x10,
    IndexOnly2 = 0x22,
    IndexOnly4 = 0x24,
    IndexOnly8 = 0x28,
    Immediate8 = 0xF0,
    Immediate16 = 0xF1,
    Immediate32 = 0xF2,
    Immediate64 = 0xF3,
    RipRelative = 0xFF,
  };

  u64 value = 0;  // displacement, immediate, or the address of a RIP-relative operand
  u16 base = 0;   // also the register of a register operand
  u16 index = 0;
  u16 reg_field = 0;  // ModRM.reg, unless the encoder is handed another
  Form form = Form::Register;

  static constexpr X64Operand Register(X64Reg reg) { return {0, u16(reg), 0, 0, Form::Register}; }
  static constexpr X64Operand AtRegister(X64Reg reg) { return BaseDisp(reg, 0); }
  static constexpr X64Operand BaseDisp(X64Reg base, s32 disp)
  {
    return {u64(disp), u16(base), 0, 0, Form::BaseDisp};
  }
  static constexpr X64Operand BaseIndex(X64Reg base, X64Reg index, int scale, s32 disp)
  {
    return {u64(disp), u16(base), u16(index), 0, Form(scale)};
  }
  static constexpr X64Operand IndexOnly(X64Reg index, int scale, s32 disp)
  {
    if (scale == 1)
      return BaseDisp(index, disp);
    return {u64(disp), 0, u16(index), 0, Form(0x20 + scale)};
  }
  static X64Operand RipRelative(const void* address)
  {
    return {reinterpret_cast<u64>(address), 0, 0, 0, Form::RipRelative};
  }
  static constexpr X64Operand Immediate8(u8 v) { return {v, 0, 0, 0, Form::Immediate8}; }
  static constexpr X64Operand Immediate16(u16 v) { return {v, 0, 0, 0, Form::Immediate16}; }
  static constexpr X64Operand Immediate32(u32 v) { return {v, 0, 0, 0, Form::Immediate32}; }
  static constexpr X64Operand Immediate64(u64 v) { return {v, 0, 0, 0, Form::Immediate64}; }

  constexpr bool IsSimpleReg() const { return form == Form::Register; }
  constexpr bool IsSimpleReg(X64Reg reg) const { return IsSimpleReg() && base == reg; }
  constexpr bool IsImm() const { return form >= Form::Immediate8 && form <= Form::Immediate64; }
  constexpr bool IsZero() const { return IsImm() && value == 0; }
  constexpr bool IsMemory() const { return !IsSimpleReg() && !IsImm(); }
  /// 8, 16, 32 or 64; -1 for what is no immediate.
  constexpr int ImmediateWidth() const { return IsImm() ? 8 << (u8(form) & 3) : -1; }
  /// An immediate, extended from its own width.
  constexpr s64 SignedImmediate() const
  {
    const int unused = 64 - ImmediateWidth();
    return s64(value << unused) >> unused;
  }
  constexpr X64Reg GetSimpleReg() const { return IsSimpleReg() ? X64Reg(base) : INVALID_REG; }
  /// A memory operand, `bytes` further on.
  constexpr X64Operand Offset(s32 bytes) const
  {
    return {value + u64(bytes), base, index, reg_field, form};
  }

  constexpr bool operator==(const X64Operand&) const = default;
  constexpr bool SameAs(const X64Operand& other) const { return *this == other; }

  // The steps of an encoding that depend on the r/m operand. For the emitter's use.

  void EmitREXPrefix(X64Emitter& emitter, int operation_bits, int operand_bits,
                     X64Reg reg = INVALID_REG) const;
  void EmitVEXPrefix(X64Emitter& emitter, X64Reg first, X64Reg second, bool l, u8 pp, u8 map,
                     bool w) const;
  /// ModRM, SIB and displacement. `extra_bytes` of immediate will follow.
  void WriteRest(X64Emitter& emitter, int extra_bytes = 0, X64Reg reg = INVALID_REG,
                 bool warn_64bit_offset = true) const;
  void WriteNormalOp(X64Emitter& emitter, bool to_rm, NormalOp op, const X64Operand& other,
                     int bits) const;
};

// Short spellings, so that an emitter reads like the code that it emits:
//   ADD(32, Reg(EAX), Mem(RBP, 8));

constexpr X64Operand Reg(X64Reg reg)
{
  return X64Operand::Register(reg);
}
constexpr X64Operand Mem(X64Reg base, s32 disp = 0)
{
  return X64Operand::BaseDisp(base, disp);
}
constexpr X64Operand Mem(X64Reg base, X64Reg index, int scale = 1, s32 disp = 0)
{
  return X64Operand::BaseIndex(base, index, scale, disp);
}
constexpr X64Operand Imm8(u8 value)
{
  return X64Operand::Immediate8(value);
}
constexpr X64Operand Imm16(u16 value)
{
  return X64Operand::Immediate16(value);
}
constexpr X64Operand Imm32(u32 value)
{
  return X64Operand::Immediate32(value);
}
constexpr X64Operand Imm64(u64 value)
{
  return X64Operand::Immediate64(value);
}
inline X64Operand AddressOf(const void* pointer)
{
  return Imm64(reinterpret_cast<u64>(pointer));
}
}  // namespace X64
