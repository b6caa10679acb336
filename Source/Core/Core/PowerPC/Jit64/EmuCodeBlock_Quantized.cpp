#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"
#include "Core/PowerPC/JitThunks.h"

using namespace X64;

namespace
{
// The types of a GQR. 1 to 3 are none.
constexpr u32 FLOAT = 0, U8 = 4, U16 = 5, S8 = 6, S16 = 7;
constexpr int ELEMENT_BITS[8] = {32, 0, 0, 0, 8, 16, 8, 16};

/// By the scale field, a signed number of 6 bits: 2 to the power of it or of its opposite, as a
/// pair of singles.
constexpr std::array<u64, 64> MakeScaleTable(int sign)
{
  std::array<u64, 64> table{};
  for (int field = 0; field < 64; ++field)
  {
    const u64 factor = u64(127 + sign * (field < 32 ? field : field - 64)) << 23;
    table[std::size_t(field)] = factor << 32 | factor;
  }
  return table;
}
constexpr std::array<u64, 64> DEQUANTIZE_FACTORS = MakeScaleTable(-1);
constexpr std::array<u64, 64> QUANTIZE_FACTORS = MakeScaleTable(1);

// By type, from `U8` on.
constexpr std::array<float, 4> LOWEST = {0, 0, -128, -32768};
constexpr std::array<float, 4> HIGHEST = {255, 65535, 127, 32767};

constexpr std::array<float, 4> ONE_AS_SECOND = {1, 0, 0, 0};
constexpr std::array<float, 4> ALL_65535 = {65535, 65535, 65535, 65535};
constexpr std::array<u8, 16> SWAP_TWO_WORDS = {3, 2, 1,  0,  7,  6,  5,  4,
                                               8, 9, 10, 11, 12, 13, 14, 15};

/// What the callers hold across a transfer.
constexpr HostRegisterSet PRESERVED =
    CALLER_SAVED_REGISTERS -
    HostRegisterSet::Of(RAX, RCX, RDX, VectorMember(XMM0), VectorMember(XMM1));

constexpr u8 GetAccessFlags(bool is_inline)
{
  using namespace AccessFlags;
  return is_inline ? 0 : NoPCStore | Translated | NoFastmem | MisalignedStack;
}
}  // namespace

void EmuCodeBlock::EmitQuantizedLoad(bool single, u32 type, int scale)
{
  const bool is_inline = scale != SCALE_AT_RUN_TIME;
  if (type == FLOAT)
    return EmitQuantizedLoadFloat(single, is_inline);
  if (ELEMENT_BITS[type] == 0)
    return EmitInvalidQuantization(true, is_inline);

  const HostRegisterSet in_use = is_inline ? PRESERVED : PRESERVED | HostRegisterSet::Of(RDX);
  SafeLoadToReg(RCX, Reg(RCX), ELEMENT_BITS[type] * (single ? 1 : 2), 0, in_use,
                single && type >= S8, GetAccessFlags(is_inline));
  if (single)
  {
    CVTSI2SS(XMM0, Reg(ECX));
  }
  else
  {
    EmitWidenPair(type);
    CVTDQ2PS(XMM0, Reg(XMM0));
  }
  EmitScaling(DEQUANTIZE_FACTORS, single, scale);
  if (single)
    UNPCKLPS(XMM0, Constant(ONE_AS_SECOND));
}

void EmuCodeBlock::EmitQuantizedLoadFloat(bool single, bool is_inline)
{
  SafeLoadToReg(RCX, Reg(RCX), single ? 32 : 64, 0, PRESERVED, false, GetAccessFlags(is_inline));
  if (single)
  {
    MOVD(XMM0, Reg(ECX));
    UNPCKLPS(XMM0, Constant(ONE_AS_SECOND));
    return;
  }
  ROL(64, Reg(RCX), Imm8(32));  // the first one was the upper half
  MOVQ(XMM0, Reg(RCX));
}

/// From the two integers in ECX, the first one above, to the two low words of XMM0.
void EmuCodeBlock::EmitWidenPair(u32 type)
{
  const int bits = ELEMENT_BITS[type];
  const bool is_signed = type >= S8;
  ROL(2 * bits, Reg(ECX), Imm8(u8(bits)));
  MOVD(XMM0, Reg(ECX));
  if (cpu_info.has_sse41)
  {
    constexpr std::array EXTEND = {&X64Emitter::PMOVZXBD, &X64Emitter::PMOVZXWD,
                                   &X64Emitter::PMOVSXBD, &X64Emitter::PMOVSXWD};
    return (this->*EXTEND[type - U8])(XMM0, Reg(XMM0));
  }

  // Zeros go above each value; or copies of it, of which a shift leaves the sign.
  const X64Reg filler = is_signed ? XMM0 : XMM1;
  if (!is_signed)
    PXOR(XMM1, Reg(XMM1));
  if (bits == 8)
    PUNPCKLBW(XMM0, Reg(filler));
  PUNPCKLWD(XMM0, Reg(filler));
  if (is_signed)
    PSRAD(XMM0, u8(32 - bits));
}

void EmuCodeBlock::EmitQuantizedStore(bool single, u32 type, int scale)
{
  const bool is_inline = scale != SCALE_AT_RUN_TIME;
  if (ELEMENT_BITS[type] == 0)
    return EmitInvalidQuantization(false, is_inline);

  if (type != FLOAT)
    EmitScaling(QUANTIZE_FACTORS, single, scale);
  if (single)
    EmitNarrowSingle(type);
  else
    EmitNarrowPair(type);
  const u8 order = single ? 0 : AccessFlags::NoSwap;
  SafeStoreFromReg(RAX, RCX, ELEMENT_BITS[type] * (single ? 1 : 2), 0, PRESERVED,
                   GetAccessFlags(is_inline) | order);
}

/// From XMM0 to EAX.
void EmuCodeBlock::EmitNarrowSingle(u32 type)
{
  if (type == FLOAT)
    return MOVD(Reg(EAX), XMM0);
  MAXSS(XMM0, Constant(LOWEST, type - U8));
  MINSS(XMM0, Constant(HIGHEST, type - U8));
  CVTTSS2SI(EAX, Reg(XMM0));
}

/// From XMM0 to RAX, with the bytes in the guest's order.
void EmuCodeBlock::EmitNarrowPair(u32 type)
{
  if (type == FLOAT)
  {
    if (cpu_info.has_ssse3)
      PSHUFB(XMM0, Constant(SWAP_TWO_WORDS));
    MOVQ(Reg(RAX), XMM0);
    if (!cpu_info.has_ssse3)
    {
      ROL(64, Reg(RAX), Imm8(32));
      BSWAP(64, RAX);
    }
    return;
  }

  const bool lacks_pack = type == U16 && !cpu_info.has_sse41;
  if (lacks_pack)
  {
    XORPS(XMM1, Reg(XMM1));
    MAXPS(XMM0, Reg(XMM1));
  }
  // What is too large would convert to the lowest integer. The packs saturate the rest.
  MINPS(XMM0, Constant(ALL_65535));
  CVTTPS2DQ(XMM0, Reg(XMM0));

  if (lacks_pack)
    PSHUFLW(XMM0, Reg(XMM0), 0b1000);
  else if (type == U16)
    PACKUSDW(XMM0, Reg(XMM0));
  else
    PACKSSDW(XMM0, Reg(XMM0));
  if (type == U8)
    PACKUSWB(XMM0, Reg(XMM0));
  else if (type == S8)
    PACKSSWB(XMM0, Reg(XMM0));

  MOVD(Reg(EAX), XMM0);
  if (type == U16 || type == S16)
  {
    BSWAP(32, EAX);
    ROL(32, Reg(EAX), Imm8(16));
  }
}

void EmuCodeBlock::EmitScaling(const std::array<u64, 64>& table, bool single, int scale)
{
  if (scale == 0)
    return;
  X64Operand factors = Mem(RAX, RDX);
  if (scale == SCALE_AT_RUN_TIME)
  {
    SHR(32, Reg(EDX), Imm8(5));  // drops the type and leaves 8 times the scale
    LEA(64, RAX, Constant(table));
  }
  else
  {
    factors = Constant(table, std::size_t(scale));
  }
  if (single)
    return MULSS(XMM0, factors);
  MOVQ(XMM1, factors);
  MULPS(XMM0, Reg(XMM1));
}

/// As the interpreter does it: an alert, and zeros for a load.
void EmuCodeBlock::EmitInvalidQuantization(bool is_load, bool is_inline)
{
  {
    const HostCallFrame frame(*this, PRESERVED, is_inline ? 0 : 8);
    CallHostValue(PowerPC::ReportInvalidQuantizationThunk, u64(is_load));
  }
  XORPS(XMM0, Reg(XMM0));
}
