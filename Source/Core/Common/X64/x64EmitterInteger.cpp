#include <algorithm>

#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Common/X64/x64Emitter.h"

namespace X64
{
namespace
{
using Form = X64Operand::Form;

/// For instructions whose ModRM.reg extends the opcode: asks for no REX prefix.
constexpr X64Reg NO_REGISTER = RAX;

constexpr u8 MOVBE_LOAD = 0xF0;
constexpr u8 MOVBE_STORE = 0xF1;
}  // namespace

void X64Emitter::WriteSizePrefixes(int bits, Operand rm, X64Reg reg)
{
  if (bits == 16)
    Write8(0x66);
  rm.EmitREXPrefix(*this, bits, bits, reg);
}

void X64Emitter::WriteArithmetic(int bits, NormalOp op, Operand a1, Operand a2)
{
  CheckFlags();
  WriteNormalOp(bits, op, a1, a2);
}

void X64Emitter::WriteNormalOp(int bits, NormalOp op, Operand a1, Operand a2)
{
  if (a1.IsImm())
  {
    ASSERT_MSG(LogType::Recompiler, 0, "WriteNormalOp - a1 cannot be imm");
  }
  else if (a1.IsSimpleReg() && !a2.IsImm())
  {
    a2.WriteNormalOp(*this, false, op, a1, bits);
  }
  else
  {
    ASSERT_MSG(LogType::Recompiler, a2.IsSimpleReg() || a2.IsImm(),
               "WriteNormalOp - a1 and a2 cannot both be memory");
    a1.WriteNormalOp(*this, true, op, a2, bits);
  }
}

void X64Emitter::MOV(int bits, Operand dst, Operand src)
{
  // A 32-bit move clears the upper half, and is shorter.
  const bool is_zero_extended = (src.form == Form::Immediate64 && src.value == u32(src.value)) ||
                                (src.form == Form::Immediate32 && s32(src.value) >= 0);
  if (bits == 64 && dst.IsSimpleReg() && is_zero_extended)
    return WriteNormalOp(32, NormalOp::MOV, dst, Imm32(u32(src.value)));

  if (dst.IsSimpleReg() && src.IsSimpleReg(dst.GetSimpleReg()))
    LogError(LogType::Recompiler, "Redundant MOV @ {} - bug in JIT?", static_cast<void*>(m_cursor));
  WriteNormalOp(bits, NormalOp::MOV, dst, src);
}

void X64Emitter::WriteShift(int bits, Operand dest, Operand shift, u8 extension)
{
  CheckFlags();
  if (dest.IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "WriteShift - can't shift imms");
  if (shift.form != Form::Immediate8 && !shift.IsSimpleReg(CL))
    ASSERT_MSG(LogType::Recompiler, 0, "WriteShift - illegal argument");

  const bool has_count_byte = shift.IsImm() && shift.value != 1;
  const u8 opcode = has_count_byte ? 0xC0 : shift.IsImm() ? 0xD0 : 0xD2;
  WriteSizePrefixes(bits, dest, NO_REGISTER);
  Write8(opcode + (bits != 8));
  dest.WriteRest(*this, has_count_byte, X64Reg(extension));
  if (has_count_byte)
    Write8(u8(shift.value));
}

void X64Emitter::WriteBitTest(int bits, Operand dest, Operand index, u8 extension)
{
  CheckFlags();
  if (dest.IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "WriteBitTest - can't test imms");
  if (index.form != Form::Immediate8 && !index.IsSimpleReg())
    ASSERT_MSG(LogType::Recompiler, 0, "WriteBitTest - illegal argument");

  WriteSizePrefixes(bits, dest, X64Reg(index.base));
  Write8(0x0F);
  if (index.IsImm())
  {
    Write8(0xBA);
    dest.WriteRest(*this, 1, X64Reg(extension));
    Write8(u8(index.value));
  }
  else
  {
    Write8(0x83 + 8 * extension);
    dest.WriteRest(*this, 0, X64Reg(index.base));
  }
}

void X64Emitter::WriteBitSearchType(int bits, X64Reg dest, Operand src, u8 opcode, bool with_f3)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "WriteBitSearchType - Imm argument");
  CheckFlags();
  if (bits == 16)
    Write8(0x66);
  if (with_f3)
    Write8(0xF3);
  src.EmitREXPrefix(*this, bits, bits, dest);
  Write8(0x0F);
  Write8(opcode);
  src.WriteRest(*this, 0, dest);
}

void X64Emitter::BSR(int bits, X64Reg dst, Operand src)
{
  WriteBitSearchType(bits, dst, src, 0xBD, false);
}

void X64Emitter::LZCNT(int bits, X64Reg dst, Operand src)
{
  CheckExtension(cpu_info.has_lzcnt, "LZCNT");
  WriteBitSearchType(bits, dst, src, 0xBD, true);
}

void X64Emitter::WriteMulDivType(int bits, Operand src, u8 extension)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "WriteMulDivType - Imm argument");
  CheckFlags();
  WriteSizePrefixes(bits, src, NO_REGISTER);
  Write8(bits == 8 ? 0xF6 : 0xF7);
  src.WriteRest(*this, 0, X64Reg(extension));
}

void X64Emitter::IMUL(int bits, X64Reg dst, Operand src)
{
  if (src.IsImm())
    return IMUL(bits, dst, Reg(dst), src);

  CheckFlags();
  if (bits == 8)
    ASSERT_MSG(LogType::Recompiler, 0, "IMUL - illegal bit size!");
  WriteSizePrefixes(bits, src, dst);
  Write8(0x0F);
  Write8(0xAF);
  src.WriteRest(*this, 0, dst);
}

void X64Emitter::IMUL(int bits, X64Reg dst, Operand src, Operand factor)
{
  CheckFlags();
  if (bits == 8)
    ASSERT_MSG(LogType::Recompiler, 0, "IMUL - illegal bit size!");
  if (src.IsImm())
    ASSERT_MSG(LogType::Recompiler, 0, "IMUL - second arg cannot be imm!");
  if (!factor.IsImm())
  {
    ASSERT_MSG(LogType::Recompiler, 0, "IMUL - third arg must be imm!");
    return;
  }

  WriteSizePrefixes(bits, src, dst);
  const int width = factor.ImmediateWidth();
  if (width != 64 && factor.SignedImmediate() == s8(factor.value))
  {
    Write8(0x6B);
    src.WriteRest(*this, 1, dst);
    Write8(u8(factor.value));
  }
  else if (width == std::min(bits, 32))
  {
    Write8(0x69);
    src.WriteRest(*this, width / 8, dst);
    width == 16 ? Write16(u16(factor.value)) : Write32(u32(factor.value));
  }
  else
  {
    ASSERT_MSG(LogType::Recompiler, 0, "IMUL - unhandled case!");
  }
}

void X64Emitter::MOVSX(int dst_bits, int src_bits, X64Reg dst, Operand src)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "MOVSX - Imm argument");
  if (dst_bits == src_bits)
    return MOV(dst_bits, Reg(dst), src);

  if (dst_bits == 16)
    Write8(0x66);
  src.EmitREXPrefix(*this, dst_bits, src_bits, dst);
  if (src_bits == 32)
  {
    Write8(0x63);
  }
  else
  {
    Write8(0x0F);
    Write8(src_bits == 8 ? 0xBE : 0xBF);
  }
  src.WriteRest(*this, 0, dst);
}

void X64Emitter::MOVZX(int dst_bits, int src_bits, X64Reg dst, Operand src)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "MOVZX - Imm argument");
  if (dst_bits == src_bits)
    return MOV(dst_bits, Reg(dst), src);

  if (dst_bits == 16)
    Write8(0x66);
  // No REX.W: a 32-bit write clears the upper half anyway.
  src.EmitREXPrefix(*this, 32, src_bits, dst);
  if (src_bits == 8 || src_bits == 16)
  {
    Write8(0x0F);
    Write8(src_bits == 8 ? 0xB6 : 0xB7);
  }
  else if (src_bits == 32 && dst_bits == 64)
  {
    Write8(0x8B);
  }
  else
  {
    ASSERT_MSG(LogType::Recompiler, 0, "MOVZX - Invalid size");
  }
  src.WriteRest(*this, 0, dst);
}

void X64Emitter::LEA(int bits, X64Reg dst, Operand src)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "LEA - Imm argument");
  WriteSizePrefixes(bits, src, dst);
  Write8(0x8D);
  src.WriteRest(*this, 0, dst, bits == 64);
}

void X64Emitter::CMOVcc(int bits, X64Reg dst, Operand src, HostCondition condition)
{
  ASSERT_MSG(LogType::Recompiler, !src.IsImm(), "CMOVcc - Imm argument");
  ASSERT_MSG(LogType::Recompiler, bits != 8, "CMOVcc - 8 bits unsupported");
  WriteSizePrefixes(bits, src, dst);
  Write8(0x0F);
  Write8(0x40 + u8(condition));
  src.WriteRest(*this, 0, dst);
}

void X64Emitter::SETcc(HostCondition condition, Operand dest)
{
  ASSERT_MSG(LogType::Recompiler, !dest.IsImm(), "SETcc - Imm argument");
  WriteSizePrefixes(8, dest, NO_REGISTER);
  Write8(0x0F);
  Write8(0x90 + u8(condition));
  dest.WriteRest(*this, 0, X64Reg(0));
}

void X64Emitter::PUSH(X64Reg reg)
{
  Reg(reg).EmitREXPrefix(*this, 0, 0);
  Write8(0x50 + (reg & 7));
}

void X64Emitter::POP(X64Reg reg)
{
  Reg(reg).EmitREXPrefix(*this, 0, 0);
  Write8(0x58 + (reg & 7));
}

void X64Emitter::PUSH(int bits, Operand src)
{
  switch (src.form)
  {
    case Form::Register:
      return PUSH(src.GetSimpleReg());
    case Form::Immediate8:
      Write8(0x6A);
      return Write8(u8(src.value));
    case Form::Immediate16:
      Write8(0x66);
      Write8(0x68);
      return Write16(u16(src.value));
    case Form::Immediate32:
      Write8(0x68);
      return Write32(u32(src.value));
    case Form::Immediate64:
      ASSERT_MSG(LogType::Recompiler, 0, "PUSH - Bad imm bits");
      return;
    default:
      WriteSizePrefixes(bits, src, NO_REGISTER);
      Write8(0xFF);
      src.WriteRest(*this, 0, X64Reg(6));
  }
}

void X64Emitter::POP(int, Operand dst)
{
  if (dst.IsSimpleReg())
    POP(dst.GetSimpleReg());
  else
    ASSERT_MSG(LogType::Recompiler, 0, "POP - Unsupported encoding");
}

void X64Emitter::BSWAP(int bits, X64Reg reg)
{
  if (bits == 32 || bits == 64)
  {
    WriteSizePrefixes(bits, Reg(reg), NO_REGISTER);
    Write8(0x0F);
    Write8(0xC8 + (reg & 7));
  }
  else if (bits == 16)
  {
    ROL(16, Reg(reg), Imm8(8));
  }
  else if (bits != 8)
  {
    ASSERT_MSG(LogType::Recompiler, 0, "BSWAP - Wrong number of bits");
  }
}

void X64Emitter::WriteMOVBE(int bits, u8 opcode, X64Reg reg, Operand arg)
{
  ASSERT_MSG(LogType::Recompiler, cpu_info.bMOVBE,
             "Generating MOVBE on a system that does not support it.");
  if (bits == 8)
    return opcode == MOVBE_LOAD ? MOV(8, Reg(reg), arg) : MOV(8, arg, Reg(reg));

  ASSERT_MSG(LogType::Recompiler, !arg.IsSimpleReg() && !arg.IsImm(), "MOVBE: need r<-m or m<-r!");
  WriteSizePrefixes(bits, arg, reg);
  Write8(0x0F);
  Write8(0x38);
  Write8(opcode);
  arg.WriteRest(*this, 0, reg);
}

void X64Emitter::LoadByteSwapped(int bits, X64Reg dst, Operand src, bool sign_extend,
                                 SwapMoveRecord* record)
{
  if (record)
    *record = {.address = m_cursor};

  if (bits == 8)
  {
    sign_extend ? MOVSX(32, 8, dst, src) : MOVZX(32, 8, dst, src);
  }
  else if (bits == 16)
  {
    MOVZX(32, 16, dst, src);
    BSWAP(sign_extend ? 32 : 16, dst);
    if (sign_extend)
      SAR(32, Reg(dst), Imm8(16));
  }
  else if (cpu_info.bMOVBE)
  {
    WriteMOVBE(bits, MOVBE_LOAD, dst, src);
  }
  else
  {
    MOV(bits, Reg(dst), src);
    BSWAP(bits, dst);
  }
}

void X64Emitter::StoreByteSwapped(int bits, Operand dst, X64Reg src, SwapMoveRecord* record)
{
  if (cpu_info.bMOVBE)
  {
    if (record)
      *record = {.address = m_cursor};
    return WriteMOVBE(bits, MOVBE_STORE, src, dst);
  }

  BSWAP(bits, src);
  if (record)
    *record = {.address = m_cursor, .reversed_in_place = true, .swapped_register = src};
  MOV(bits, dst, Reg(src));
}

void X64Emitter::EncodeBMI(int bits, u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm,
                           int extra_bytes)
{
  if (rm.IsImm())
    Common::ShowWarning(LogType::Alert, "BMI1/2 instructions don't support immediate operands.");
  if (bits != 32 && bits != 64)
    Common::ShowWarning(LogType::Alert,
                        "BMI1/2 instructions only support 32-bit and 64-bit modes!");
  EncodeVEX(prefix, opcode, first, second, rm, bits == 64, extra_bytes);
}

void X64Emitter::ANDN(int bits, X64Reg dst, X64Reg inverted, Operand src)
{
  CheckExtension(cpu_info.has_bmi1, "BMI1");
  CheckFlags();
  EncodeBMI(bits, 0x00, 0x38F2, dst, inverted, src);
}

void X64Emitter::BEXTR(int bits, X64Reg dst, Operand src, X64Reg control)
{
  CheckExtension(cpu_info.has_bmi1, "BMI1");
  CheckFlags();
  EncodeBMI(bits, 0x00, 0x38F7, dst, control, src);
}

void X64Emitter::SARX(int bits, X64Reg dst, Operand src, X64Reg count)
{
  CheckExtension(cpu_info.has_bmi2, "BMI2");
  EncodeBMI(bits, 0xF3, 0x38F7, dst, count, src);
}

void X64Emitter::SHLX(int bits, X64Reg dst, Operand src, X64Reg count)
{
  CheckExtension(cpu_info.has_bmi2, "BMI2");
  EncodeBMI(bits, 0x66, 0x38F7, dst, count, src);
}

void X64Emitter::SHRX(int bits, X64Reg dst, Operand src, X64Reg count)
{
  CheckExtension(cpu_info.has_bmi2, "BMI2");
  EncodeBMI(bits, 0xF2, 0x38F7, dst, count, src);
}

void X64Emitter::RORX(int bits, X64Reg dst, Operand src, u8 count)
{
  CheckExtension(cpu_info.has_bmi2, "BMI2");
  EncodeBMI(bits, 0xF2, 0x3AF0, dst, INVALID_REG, src, 1);
  Write8(count);
}

void X64Emitter::MoveSum(int bits, X64Reg dst, Operand a, Operand b)
{
  if (a.IsZero() || b.IsZero())
  {
    Operand other = a.IsZero() ? b : a;
    if (!other.IsSimpleReg(dst))
      MOV(bits, Reg(dst), other);
  }
  else if (a.IsSimpleReg(dst) || b.IsSimpleReg(dst))
  {
    ADD(bits, Reg(dst), a.IsSimpleReg(dst) ? b : a);
  }
  else if (bits != 32 || a.IsMemory() || b.IsMemory())
  {
    MOV(bits, Reg(dst), a);
    ADD(bits, Reg(dst), b);
  }
  else if (a.IsImm() && b.IsImm())
  {
    MOV(32, Reg(dst), Imm32(u32(a.SignedImmediate() + b.SignedImmediate())));
  }
  else if (a.IsSimpleReg() && b.IsSimpleReg())
  {
    LEA(32, dst, Mem(a.GetSimpleReg(), b.GetSimpleReg()));
  }
  else
  {
    Operand reg = a.IsImm() ? b : a;
    Operand imm = a.IsImm() ? a : b;
    LEA(32, dst, Mem(reg.GetSimpleReg(), s32(imm.SignedImmediate())));
  }
}

void X64Emitter::CompareQuick(int bits, Operand a, Operand b)
{
  if (a.IsSimpleReg() && b.IsZero())
    TEST(bits, a, a);
  else
    CMP(bits, a, b);
}

void X64Emitter::CLC()
{
  CheckFlags();
  Write8(0xF8);
}

void X64Emitter::STC()
{
  CheckFlags();
  Write8(0xF9);
}

void X64Emitter::CMC()
{
  CheckFlags();
  Write8(0xF5);
}

void X64Emitter::CWD(int bits)
{
  WriteSizePrefixes(bits, Reg(RAX), NO_REGISTER);
  Write8(0x99);
}

void X64Emitter::UD2()
{
  Write8(0x0F);
  Write8(0x0B);
}

void X64Emitter::NOP(std::size_t bytes)
{
  // By their length. What a row leaves out is zeros.
  constexpr std::size_t LONGEST = 11;
  static constexpr u8 FORMS[LONGEST][LONGEST] = {
      {0x90},
      {0x66, 0x90},
      {0x0F, 0x1F, 0x00},
      {0x0F, 0x1F, 0x40},
      {0x0F, 0x1F, 0x44},
      {0x66, 0x0F, 0x1F, 0x44},
      {0x0F, 0x1F, 0x80},
      {0x0F, 0x1F, 0x84},
      {0x66, 0x0F, 0x1F, 0x84},
      {0x66, 0x66, 0x0F, 0x1F, 0x84},
      {0x66, 0x66, 0x66, 0x0F, 0x1F, 0x84},
  };
  while (bytes != 0)
  {
    const std::size_t length = std::min(bytes, LONGEST);
    for (std::size_t i = 0; i < length; ++i)
      Write8(FORMS[length - 1][i]);
    bytes -= length;
  }
}
}  // namespace X64
