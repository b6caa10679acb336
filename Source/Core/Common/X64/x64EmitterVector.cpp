#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Common/X64/x64Emitter.h"

namespace X64
{
void X64Emitter::EncodeLegacySSE(u8 prefix, u16 opcode, X64Reg reg, Operand rm, int extra_bytes)
{
  if (prefix != 0)
    Write8(prefix);
  rm.EmitREXPrefix(*this, 0, 0, reg);
  Write8(0x0F);
  if (opcode > 0xFF)
    Write8(u8(opcode >> 8));
  Write8(u8(opcode));
  rm.WriteRest(*this, extra_bytes, reg);
}

void X64Emitter::EncodeSSE41(u16 opcode, X64Reg reg, Operand rm)
{
  CheckExtension(cpu_info.has_sse41, "SSE4.1");
  EncodeLegacySSE(0x66, opcode, reg, rm);
}

void X64Emitter::CMPPD(X64Reg dst, Operand src, u8 predicate)
{
  EncodeLegacySSE(0x66, 0xC2, dst, src, 1);
  Write8(predicate);
}

void X64Emitter::CMPSD(X64Reg dst, Operand src, u8 predicate)
{
  EncodeLegacySSE(0xF2, 0xC2, dst, src, 1);
  Write8(predicate);
}

void X64Emitter::SHUFPD(X64Reg dst, Operand src, u8 selector)
{
  EncodeLegacySSE(0x66, 0xC6, dst, src, 1);
  Write8(selector);
}

void X64Emitter::PSHUFLW(X64Reg dst, Operand src, u8 selector)
{
  EncodeLegacySSE(0xF2, 0x70, dst, src, 1);
  Write8(selector);
}

void X64Emitter::PSHUFB(X64Reg dst, Operand src)
{
  CheckExtension(cpu_info.has_ssse3, "SSSE3");
  EncodeLegacySSE(0x66, 0x3800, dst, src);
}

void X64Emitter::PSRAD(X64Reg reg, u8 count)
{
  if (reg > XMM7)
    Common::ShowWarning(LogType::Alert, "The PSRAD-emitter does not support regs above 7");
  EncodeLegacySSE(0x66, 0x72, X64Reg(4), Reg(X64Reg(reg & 7)), 1);
  Write8(count);
}

void X64Emitter::MOVQ(X64Reg dst, Operand src)
{
  Write8(0x66);
  src.EmitREXPrefix(*this, 64, 0, dst);
  Write8(0x0F);
  Write8(0x6E);
  src.WriteRest(*this, 0, dst);
}

void X64Emitter::MOVQ(Operand dst, X64Reg src)
{
  // This form gets by without a REX prefix.
  if (src <= XMM7 && !dst.IsSimpleReg())
    return EncodeLegacySSE(0x66, 0xD6, src, dst);

  Write8(0x66);
  dst.EmitREXPrefix(*this, 64, 0, src);
  Write8(0x0F);
  Write8(0x7E);
  dst.WriteRest(*this, 0, src);
}

void X64Emitter::MOVDDUP(X64Reg dst, Operand src)
{
  if (cpu_info.has_sse3)
    return EncodeLegacySSE(0xF2, 0x12, dst, src);

  if (!src.IsSimpleReg())
    MOVSD(dst, src);
  else if (!src.IsSimpleReg(dst))
    MOVAPS(dst, src);
  UNPCKLPD(dst, Reg(dst));
}

void X64Emitter::WriteMXCSR(Operand arg, u8 extension)
{
  if (!arg.IsMemory())
    ASSERT_MSG(LogType::Recompiler, 0, "MXCSR - invalid operand");
  EncodeLegacySSE(0x00, 0xAE, X64Reg(extension), arg);
}

void X64Emitter::EncodeVEX(u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm, bool w,
                           int extra_bytes)
{
  const auto is_ymm = [](X64Reg reg) { return reg != INVALID_REG && (reg & YMM0) != 0; };
  const u8 pp = prefix == 0x66 ? 1 : prefix == 0xF3 ? 2 : prefix == 0xF2 ? 3 : 0;
  const u8 map = opcode >> 8 == 0x3A ? 3 : opcode >> 8 == 0x38 ? 2 : 1;
  rm.EmitVEXPrefix(*this, first, second, is_ymm(first) || is_ymm(second), pp, map, w);
  Write8(u8(opcode));
  rm.WriteRest(*this, extra_bytes, first);
}

void X64Emitter::EncodeAVX(u8 prefix, u16 opcode, X64Reg first, X64Reg second, Operand rm,
                           int extra_bytes)
{
  CheckExtension(cpu_info.has_avx, "AVX");
  EncodeVEX(prefix, opcode, first, second, rm, false, extra_bytes);
}

void X64Emitter::EncodeFMA3(u8 opcode, X64Reg first, X64Reg second, Operand rm)
{
  if (!cpu_info.has_fma)
  {
    Common::ShowWarning(
        LogType::Alert,
        "Trying to use FMA3 on a system that doesn't support it. Computer is v. f'n madd.");
  }
  EncodeVEX(0x66, 0x3800 | opcode, first, second, rm, true, 0);
}

void X64Emitter::VCMPPD(X64Reg dst, X64Reg a, Operand b, u8 predicate)
{
  EncodeAVX(0x66, 0xC2, dst, a, b, 1);
  Write8(predicate);
}

void X64Emitter::VSHUFPD(X64Reg dst, X64Reg a, Operand b, u8 selector)
{
  EncodeAVX(0x66, 0xC6, dst, a, b, 1);
  Write8(selector);
}

void X64Emitter::VBLENDVPD(X64Reg dst, X64Reg a, Operand b, X64Reg mask)
{
  EncodeAVX(0x66, 0x3A4B, dst, a, b, 1);
  Write8(u8(mask << 4));
}

void X64Emitter::VZEROUPPER()
{
  CheckExtension(cpu_info.has_avx, "AVX");
  Write8(0xC5);
  Write8(0xF8);
  Write8(0x77);
}
}  // namespace X64
