#include "Common/X64/x64Operand.h"

#include "Common/Alert.h"
#include "Common/X64/x64Emitter.h"

namespace X64
{
namespace
{
using Form = X64Operand::Form;

// In ModRM.rm, 4 means "a SIB byte follows" and 5 without a displacement "RIP-relative"; in a SIB
// byte they mean "no index" and "no base". That is why RSP, R12, RBP and R13 are special as bases.
constexpr u32 HAS_SIB = 4, NO_INDEX = 4;
constexpr u32 RIP_BASE = 5, NO_BASE = 5;

/// ModRM and SIB are cut alike.
constexpr u8 Pack233(u32 high, u32 middle, u32 low)
{
  return u8(high << 6 | (middle & 7) << 3 | (low & 7));
}

constexpr u32 ExtensionBit(u32 reg)
{
  return reg >> 3 & 1;
}

/// SPL, BPL, SIL and DIL, whose numbers mean AH to BH without a REX prefix.
constexpr bool IsNewByteRegister(u32 reg)
{
  return (reg & 0x10C) == 4;
}

constexpr bool FitsInByte(s64 value)
{
  return value == s8(value);
}

u32 ScaleField(Form form)
{
  switch (form)
  {
    case Form::BaseDisp:
    case Form::BaseIndex1:
      return 0;
    case Form::BaseIndex2:
    case Form::IndexOnly2:
      return 1;
    case Form::BaseIndex4:
    case Form::IndexOnly4:
      return 2;
    case Form::BaseIndex8:
    case Form::IndexOnly8:
      return 3;
    default:
      ASSERT_MSG(LogType::Recompiler, 0, "Invalid scale for SIB byte");
      return 0;
  }
}

struct NormalOpcodes
{
  u8 to_rm8, to_rm, from_rm8, from_rm, imm8, imm, signed_imm8, al_imm, eax_imm, extension;
};

constexpr u8 NONE = 0xCC;
constexpr NormalOpcodes NORMAL_OPCODES[] = {
    {0x00, 0x01, 0x02, 0x03, 0x80, 0x81, 0x83, 0x04, 0x05, 0},  // ADD
    {0x10, 0x11, 0x12, 0x13, 0x80, 0x81, 0x83, 0x14, 0x15, 2},  // ADC
    {0x28, 0x29, 0x2A, 0x2B, 0x80, 0x81, 0x83, 0x2C, 0x2D, 5},  // SUB
    {0x18, 0x19, 0x1A, 0x1B, 0x80, 0x81, 0x83, 0x1C, 0x1D, 3},  // SBB
    {0x20, 0x21, 0x22, 0x23, 0x80, 0x81, 0x83, 0x24, 0x25, 4},  // AND
    {0x08, 0x09, 0x0A, 0x0B, 0x80, 0x81, 0x83, 0x0C, 0x0D, 1},  // OR
    {0x30, 0x31, 0x32, 0x33, 0x80, 0x81, 0x83, 0x34, 0x35, 6},  // XOR
    {0x88, 0x89, 0x8A, 0x8B, 0xC6, 0xC7, NONE, NONE, NONE, 0},  // MOV
    {0x84, 0x85, 0x84, 0x85, 0xF6, 0xF7, NONE, 0xA8, 0xA9, 0},  // TEST
    {0x38, 0x39, 0x3A, 0x3B, 0x80, 0x81, 0x83, 0x3C, 0x3D, 7},  // CMP
    {0x86, 0x87, 0x86, 0x87, NONE, NONE, NONE, NONE, NONE, 7},  // XCHG
};

/// How an operation with an immediate is encoded after its prefixes.
struct ImmediateEncoding
{
  u8 opcode;
  bool has_modrm;
  int immediate_bytes;  // 0: there is no such instruction
};

ImmediateEncoding ChooseImmediateEncoding(NormalOp op, const X64Operand& rm, const X64Operand& imm,
                                          int bits)
{
  const NormalOpcodes& row = NORMAL_OPCODES[u8(op)];
  const int width = imm.ImmediateWidth();
  const bool is_native_width = width == (bits == 64 ? 32 : bits);

  if (width == 64 && bits == 64)
  {
    if (imm.SignedImmediate() == s32(imm.value))
      return {row.imm, true, 4};
    return {u8(0xB8 + (rm.base & 7)), false, 8};
  }
  if (bits != 8 && (width == 8 || is_native_width) && row.signed_imm8 != NONE &&
      FitsInByte(imm.SignedImmediate()))
  {
    return {row.signed_imm8, true, 1};
  }
  if (!is_native_width || row.imm == NONE)
    return {NONE, false, 0};

  const int bytes = width / 8;
  if (op == NormalOp::MOV && rm.IsSimpleReg() && bits != 64)
    return {u8((bits == 8 ? 0xB0 : 0xB8) + (rm.base & 7)), false, bytes};
  if (rm.IsSimpleReg(RAX) && row.eax_imm != NONE)
    return {bits == 8 ? row.al_imm : row.eax_imm, false, bytes};
  return {bits == 8 ? row.imm8 : row.imm, true, bytes};
}
}  // namespace

void X64Operand::EmitREXPrefix(X64Emitter& emitter, int operation_bits, int operand_bits,
                               X64Reg reg) const
{
  const u32 r = reg == INVALID_REG ? reg_field : u32(reg);
  const u32 wrxb = u32(operation_bits == 64) << 3 | ExtensionBit(r) << 2 |
                   ExtensionBit(index) << 1 | ExtensionBit(base);
  if (wrxb != 0 || (IsSimpleReg() && operand_bits == 8 && IsNewByteRegister(base)) ||
      (operation_bits == 8 && IsNewByteRegister(r)))
  {
    emitter.Write8(u8(0x40 | wrxb));
  }
}

void X64Operand::EmitVEXPrefix(X64Emitter& emitter, X64Reg first, X64Reg second, bool l, u8 pp,
                               u8 map, bool w) const
{
  const u32 not_r = !ExtensionBit(first), not_x = !ExtensionBit(index), not_b = !ExtensionBit(base);
  const u32 not_vvvv = second == INVALID_REG ? 15 : 15 - (second & 15);
  const u32 tail = not_vvvv << 3 | u32(l) << 2 | pp;
  if (not_x && not_b && !w && map == 1)
  {
    emitter.Write8(0xC5);
    emitter.Write8(u8(not_r << 7 | tail));
    return;
  }
  emitter.Write8(0xC4);
  emitter.Write8(u8(not_r << 7 | not_x << 6 | not_b << 5 | map));
  emitter.Write8(u8(u32(w) << 7 | tail));
}

void X64Operand::WriteRest(X64Emitter& emitter, int extra_bytes, X64Reg reg,
                           bool warn_64bit_offset) const
{
  const u32 r = reg == INVALID_REG ? reg_field : u32(reg);

  if (form == Form::Register)
  {
    emitter.Write8(Pack233(3, r, base));
    return;
  }

  if (form == Form::RipRelative)
  {
    emitter.Write8(Pack233(0, r, RIP_BASE));
    const u64 end = reinterpret_cast<u64>(emitter.GetCursor()) + 4 + extra_bytes;
    const s64 distance = s64(value - end);
    ASSERT_MSG(LogType::Recompiler,
               (distance < 0x80000000LL && distance >= -0x80000000LL) || !warn_64bit_offset,
               "WriteRest: op out of range ({:#x} uses {:#x})", end, value);
    emitter.Write32(u32(distance));
    return;
  }

  const s32 displacement = s32(value);
  if (form >= Form::IndexOnly2 && form <= Form::IndexOnly8)
  {
    emitter.Write8(Pack233(0, r, HAS_SIB));
    emitter.Write8(Pack233(ScaleField(form), index, NO_BASE));
    emitter.Write32(u32(displacement));
    return;
  }

  const u32 mod = displacement == 0 && (base & 7) != RIP_BASE ? 0
                  : FitsInByte(displacement)                  ? 1
                                                              : 2;
  const bool has_index = form != Form::BaseDisp;
  if (has_index || (base & 7) == HAS_SIB)
  {
    emitter.Write8(Pack233(mod, r, HAS_SIB));
    emitter.Write8(Pack233(ScaleField(form), has_index ? index : NO_INDEX, base));
  }
  else
  {
    emitter.Write8(Pack233(mod, r, base));
  }

  if (mod == 1)
    emitter.Write8(u8(displacement));
  else if (mod == 2)
    emitter.Write32(u32(displacement));
}

void X64Operand::WriteNormalOp(X64Emitter& emitter, bool to_rm, NormalOp op,
                               const X64Operand& other, int bits) const
{
  const NormalOpcodes& row = NORMAL_OPCODES[u8(op)];
  if (IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "WriteNormalOp - Imm argument, wrong order");
  if (bits == 16)
    emitter.Write8(0x66);

  if (!other.IsImm())
  {
    const X64Reg reg = X64Reg(other.base);
    EmitREXPrefix(emitter, bits, bits, reg);
    if (to_rm)
      emitter.Write8(bits == 8 ? row.to_rm8 : row.to_rm);
    else
      emitter.Write8(bits == 8 ? row.from_rm8 : row.from_rm);
    WriteRest(emitter, 0, reg);
    return;
  }

  EmitREXPrefix(emitter, bits, bits);
  if (!to_rm)
    ASSERT_MSG(LogType::Recompiler, 0, "WriteNormalOp - Writing to Imm (!toRM)");
  if (other.form == Form::Immediate64 && bits == 64)
  {
    if (!IsSimpleReg())
    {
      ASSERT_MSG(LogType::Recompiler, 0,
                 "WriteNormalOp - MOV with 64-bit imm requires register destination");
    }
    else if (op != NormalOp::MOV)
    {
      ASSERT_MSG(LogType::Recompiler, 0, "WriteNormalOp - Only MOV can take 64-bit imm");
    }
  }

  const ImmediateEncoding encoding = ChooseImmediateEncoding(op, *this, other, bits);
  emitter.Write8(encoding.opcode);
  if (encoding.has_modrm)
    WriteRest(emitter, encoding.immediate_bytes, X64Reg(row.extension));
  switch (encoding.immediate_bytes)
  {
    case 1:
      return emitter.Write8(u8(other.value));
    case 2:
      return emitter.Write16(u16(other.value));
    case 4:
      return emitter.Write32(u32(other.value));
    case 8:
      return emitter.Write64(other.value);
    default:
      ASSERT_MSG(LogType::Recompiler, 0, "WriteNormalOp - Unhandled case {} {}", u8(other.form),
                 bits);
  }
}
}  // namespace X64
