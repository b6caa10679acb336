#pragma once

#include <array>
#include <span>

#include "Common/X64/HostX86Disassembler/HostX86Disassembler.h"

/// The tables that lead from the bytes of an instruction to its form. The build makes them from the
/// rows in `OpcodeMaps/`.
namespace HostX86
{
/// The class bits of a form.
namespace Extension
{
enum : u64
{
  BASE = 0,
  X87 = 0x1,
  I486 = 0x2,
  PENTIUM = 0x4,
  CMOV = 0x8,
  MMX = 0x10,
  AMD_3DNOW = 0x20,
  SYSENTER = 0x80,
  CLFLUSH = 0x100,
  SSE = 0x200,
  SSE2 = 0x400,
  SSE3 = 0x800,
  SSSE3 = 0x1000,
  SSE4_1 = 0x2000,
  SSE4_2 = 0x4000,
  POPCNT = 0x8000,
  MONITOR = 0x10000,
  VMX = 0x20000,
  SMX = 0x40000,
  CMPXCHG16B = 0x100000,
  RDTSCP = 0x200000,
  XSAVE = 0x400000,
  XSAVEOPT = 0x800000,
  AES_PCLMULQDQ = 0x1000000,
  MOVBE = 0x2000000,
  FSGSBASE = 0x4000000,
  INVPCID = 0x8000000,
  AVX = 0x10000000,
  AVX2 = 0x20000000,
  F16C = 0x40000000,
  FMA3 = 0x80000000,
  SSE4A = 0x100000000,
  LZCNT = 0x200000000,
  BMI1 = 0x400000000,
  BMI2 = 0x800000000,
  FMA4 = 0x1000000000,
  XOP = 0x2000000000,
  TBM = 0x4000000000,
  SVM = 0x8000000000,
  RDRAND = 0x10000000000,
  ADX = 0x20000000000,
  SMAP = 0x40000000000,
  RDSEED = 0x80000000000,
  SHA = 0x100000000000,
  XSAVEC = 0x10000000000000,
  MMX_EXTENSIONS = SSE | AMD_3DNOW,  // either brings them
};
}  // namespace Extension

/// One form of an instruction. Each operand size has its own.
struct HostX86OpcodeEntry
{
  const char* intel_mnemonic;
  const char* att_mnemonic;
  std::array<HostX86Disassembler::Formatter, 4> operands;  // destination first; null ends the list
  u64 class_bits;
  const HostX86OpcodeEntry* next = nullptr;
};

enum class ElementKind : u64
{
  Form = 0,
  ByReg = 1,              // 8 elements, by ModRM.reg
  ByMod = 2,              // the register form, the memory form
  X87Escape = 3,          // 8 memory forms by ModRM.reg; see also X87_REGISTER_FORMS
  BySuffixByte = 4,       // 256, by the byte behind the operands
  ByMandatoryPrefix = 5,  // none, 66, F3, F2
  FormWith66 = 6,
  FormWithF2 = 7,
  FormWithF3 = 8,
  FormWithoutPrefix = 9,
  By66Prefix = 10,     // on MMX registers, on XMM registers
  ByRm = 11,           // 8, by ModRM.rm
  ByThirdByte = 12,    // 256
  ByOperandSize = 13,  // 16, 32, 64 bits
  ByW = 14,            // 2, by REX.W or VEX.W
};

/// A form, or a table and the rule that chooses in it.
struct OpcodeElement
{
  constexpr OpcodeElement(ElementKind kind_, const HostX86OpcodeEntry* form_)
      : kind(kind_), form(form_)
  {
  }
  constexpr OpcodeElement(ElementKind kind_, const OpcodeElement* table_)
      : kind(kind_), table(table_)
  {
  }

  constexpr bool IsForm() const
  {
    return kind == ElementKind::Form ||
           (kind >= ElementKind::FormWith66 && kind <= ElementKind::FormWithoutPrefix);
  }

  ElementKind kind;
  union
  {
    const HostX86OpcodeEntry* form;
    const OpcodeElement* table;
  };
};
static_assert(sizeof(OpcodeElement) == 16);

/// The processor's mode and the operand size: each has a one-byte map and a 0F map.
enum MapPair : u8
{
  LEGACY_16,
  LEGACY_32,
  LONG_16,
  LONG_32,
  LONG_64,
  MAP_PAIR_COUNT,
};

/// The first is "(invalid)", where every undefined opcode leads.
extern const std::span<const HostX86OpcodeEntry> ALL_FORMS;

/// 0F leads to "(error)" here. A walker also looks for VEX and XOP prefixes itself.
extern const OpcodeElement ONE_BYTE_MAPS[MAP_PAIR_COUNT][256];
extern const OpcodeElement TWO_BYTE_MAPS[MAP_PAIR_COUNT][256];
/// By (opcode - 0xD8) * 64 + (ModRM - 0xC0).
extern const OpcodeElement X87_REGISTER_FORMS[512];
/// The maps 0F, 0F38 and 0F3A.
extern const OpcodeElement VEX_MAPS[3][256];
/// The maps 8, 9 and 10.
extern const OpcodeElement XOP_MAPS[3][256];
/// A table by mandatory prefix with nothing in it.
extern const OpcodeElement ALL_INVALID[4];
}  // namespace HostX86
