/*
 * Loads and stores pairs of values that stand in memory as singles or as scaled 8-bit or 16-bit
 * integers. The instruction names a graphics quantization register, whose load or store half gives
 * the type and a scale field; the field indexes a table of powers of two. Helper_Dequantize and
 * Helper_Quantize choose the reader or writer by that type, and LoadQuantized and StoreQuantized
 * add the check for a failed access. The handlers supply the address, and the update forms write
 * it to RA only after success.
 */
#include <array>
#include <cmath>

#include "Common/Alert.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/MMU/MMU.h"

using namespace PowerPC;

namespace
{
// The field has three bits, so it can also hold 1, 2 and 3, which have no name here. Those values
// fall through the switches below and are reported.
enum class QuantizationType : u32
{
  Float = 0,
  U8 = 4,
  U16 = 5,
  S8 = 6,
  S16 = 7,
};

/// By the scale field, a signed number of 6 bits: 2 to the power of it or of its opposite.
constexpr std::array<float, 64> MakeScaleTable(bool negative)
{
  std::array<float, 64> table{};
  for (int field = 0; field < 64; ++field)
  {
    // Fields 32 to 63 stand for -32 to -1. Field 63 gives exponent -1, which is a scale of 0.5 for
    // stores and, with the sign turned, 2 for loads.
    int exponent = field < 32 ? field : field - 64;
    if (negative)
      exponent = -exponent;
    float scale = 1;
    for (; exponent > 0; --exponent)
      scale *= 2;
    for (; exponent < 0; ++exponent)
      scale /= 2;
    table[std::size_t(field)] = scale;
  }
  return table;
}

// The two tables are reciprocal, so a value stored and loaded with the same field returns to its
// size, apart from what rounding and saturation took.
constexpr std::array<float, 64> DequantizeScaleTable = MakeScaleTable(true);
constexpr std::array<float, 64> QuantizeScaleTable = MakeScaleTable(false);

/// A graphics quantization register: how one kind of value stands in memory.
struct Quantization
{
  QuantizationType type;
  u32 scale;
};

// The load settings lie in the upper half of the register: 0x3F070000 means S16 with scale field
// 63.
Quantization GetLoadQuantization(const PowerPCState& state, u32 gqr)
{
  const u32 value = state.spr[SPR_GQR0 + gqr];
  return {QuantizationType(value >> 16 & 7), value >> 24 & 0x3F};
}

// The store settings lie in the lower half, so one register can load one type and store another.
Quantization GetStoreQuantization(const PowerPCState& state, u32 gqr)
{
  const u32 value = state.spr[SPR_GQR0 + gqr];
  return {QuantizationType(value & 7), value >> 8 & 0x3F};
}

/// `Packed` holds both values of a pair, the first in its upper half.
template <typename T, typename Packed>
PairedSingle ReadIntegers(MMU& mmu, u32 address, float scale, bool single)
{
  PairedSingle result;
  if (single)
  {
    // Memory is read as unsigned and then cast to T, which brings the sign back: the byte 0xFF is
    // 255 as u8 and -1 as s8.
    result.WritePs0(float(T(mmu.Read<std::make_unsigned_t<T>>(address))) * scale);
    // With one value to read, ps1 becomes 1.0, which the scale doesn't touch.
    result.WritePs1(1.0);
    return result;
  }
  // One read fetches both values. For s8, 0x05FF gives 5 and -1 before scaling; the cast to T
  // drops the upper half for the second.
  const Packed packed = mmu.Read<Packed>(address);
  result.WritePs0(float(T(packed >> 8 * sizeof(T))) * scale);
  result.WritePs1(float(T(packed)) * scale);
  return result;
}

PairedSingle ReadSingles(MMU& mmu, u32 address, bool single)
{
  // PairedSingle is built from the bits of doubles here, hence the bit_cast of 1.0.
  if (single)
    return {ConvertSingleBitsToDouble(mmu.Read<u32>(address)), std::bit_cast<u64>(1.0)};
  const u64 packed = mmu.Read<u64>(address);
  return {ConvertSingleBitsToDouble(u32(packed >> 32)), ConvertSingleBitsToDouble(u32(packed))};
}

PairedSingle Helper_Dequantize(MMU& mmu, const PowerPCState& state, u32 address, u32 gqr,
                               bool single)
{
  const Quantization quantization = GetLoadQuantization(state, gqr);
  const float scale = DequantizeScaleTable[quantization.scale];
  switch (quantization.type)
  {
    // Singles are taken as they are; the scale applies to the integer types alone.
    case QuantizationType::Float:
      return ReadSingles(mmu, address, single);
    case QuantizationType::U8:
      return ReadIntegers<u8, u16>(mmu, address, scale, single);
    case QuantizationType::U16:
      return ReadIntegers<u16, u32>(mmu, address, scale, single);
    case QuantizationType::S8:
      return ReadIntegers<s8, u16>(mmu, address, scale, single);
    case QuantizationType::S16:
      return ReadIntegers<s16, u32>(mmu, address, scale, single);
  }
  Interpreter::ReportInvalidQuantization(true);
  return {};
}

/// Saturates and cuts off the fraction. A NaN becomes 0.
template <typename T>
T Quantize(u64 value, float scale)
{
  const float scaled = float(std::bit_cast<double>(value)) * scale;
  // Converting a NaN or an out-of-range float to an integer is undefined in C++, so these cases
  // are settled before the cast. For u8 at scale 1, 300 gives 255, -3 gives 0 and 2.9 gives 2.
  if (std::isnan(scaled))
    return 0;
  if (scaled >= float(std::numeric_limits<T>::max()))
    return std::numeric_limits<T>::max();
  if (scaled <= float(std::numeric_limits<T>::min()))
    return std::numeric_limits<T>::min();
  return T(scaled);
}

template <typename T, typename Packed>
void WriteIntegers(MMU& mmu, u32 address, const PairedSingle& source, float scale, bool single)
{
  using Unsigned = std::make_unsigned_t<T>;
  const Unsigned first = Unsigned(Quantize<T>(source.ps0, scale));
  if (single)
    mmu.Write<Unsigned>(first, address);
  else
  {
    const Unsigned second = Unsigned(Quantize<T>(source.ps1, scale));
    // Both values are unsigned by now, so a negative second can't spread its sign over the first:
    // for s8, 5 and -1 pack to 0x05FF.
    mmu.Write<Packed>(Packed(Packed(first) << 8 * sizeof(T) | second), address);
  }
}

void WriteSingles(MMU& mmu, u32 address, const PairedSingle& source, bool single)
{
  const u32 first = ConvertDoubleToSingleBitsFlushing(source.ps0);
  if (single)
    mmu.Write<u32>(first, address);
  else
    mmu.Write<u64>(u64(first) << 32 | ConvertDoubleToSingleBitsFlushing(source.ps1), address);
}

void Helper_Quantize(MMU& mmu, const PowerPCState& state, u32 address, u32 gqr, u32 register_number,
                     bool single)
{
  const PairedSingle source = state.ps[register_number];
  const Quantization quantization = GetStoreQuantization(state, gqr);
  const float scale = QuantizeScaleTable[quantization.scale];
  switch (quantization.type)
  {
    case QuantizationType::Float:
      return WriteSingles(mmu, address, source, single);
    case QuantizationType::U8:
      return WriteIntegers<u8, u16>(mmu, address, source, scale, single);
    case QuantizationType::U16:
      return WriteIntegers<u16, u32>(mmu, address, source, scale, single);
    case QuantizationType::S8:
      return WriteIntegers<s8, u16>(mmu, address, source, scale, single);
    case QuantizationType::S16:
      return WriteIntegers<s16, u32>(mmu, address, source, scale, single);
  }
  Interpreter::ReportInvalidQuantization(false);
}
}  // namespace

void Interpreter::ReportInvalidQuantization(bool is_load)
{
  if (is_load)
    ASSERT_MSG(LogType::PowerPC, 0, "PS dequantize - unknown type to read");
  else
    ASSERT(LogType::PowerPC, 0);
}

// The MMU read happens inside Helper_Dequantize, so AccessFailed can only be asked afterwards. FD
// is written last and keeps its old pair if the read failed.
bool Interpreter::LoadQuantized(Instruction inst, u32 address, u32 gqr, bool single)
{
  const PairedSingle value = Helper_Dequantize(m_mmu, m_state, address, gqr, single);
  if (AccessFailed())
    return false;
  m_state.ps[inst.FD] = value;
  return true;
}

bool Interpreter::StoreQuantized(Instruction inst, u32 address, u32 gqr, bool single)
{
  Helper_Quantize(m_mmu, m_state, address, gqr, inst.FS, single);
  return !AccessFailed();
}

/// The indexed forms don't ask.
bool Interpreter::RefuseQuantizedAccess()
{
  // Without this HID2 bit the instruction ends as an illegal one, and the callers then leave
  // memory, FD and RA alone.
  if (m_state.spr[SPR_HID2] & HID2_LSQE)
    return false;
  m_state.RaiseProgram(CAUSE_ILLEGAL);
  return true;
}

void Interpreter::psq_l(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefuseQuantizedAccess())
    cpu.LoadQuantized(inst, cpu.GetBase(inst) + u32(inst.SIMM_12), inst.I, inst.W);
}

void Interpreter::psq_lu(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.m_state.gpr[inst.RA] + u32(inst.SIMM_12);
  // The order matters: the refusal comes first, then the load, and RA changes only if both let it.
  // psq_stu follows the same order.
  if (!cpu.RefuseQuantizedAccess() && cpu.LoadQuantized(inst, address, inst.I, inst.W))
    cpu.m_state.gpr[inst.RA] = address;
}

void Interpreter::psq_lx(Interpreter& cpu, Instruction inst)
{
  cpu.LoadQuantized(inst, cpu.GetIndexedAddress(inst), inst.IX, inst.WX);
}

void Interpreter::psq_lux(Interpreter& cpu, Instruction inst)
{
  // The address is kept in a local, because the same value goes to the access and afterwards to
  // RA.
  const u32 address = cpu.GetIndexedUpdateAddress(inst);
  if (cpu.LoadQuantized(inst, address, inst.IX, inst.WX))
    cpu.m_state.gpr[inst.RA] = address;
}

void Interpreter::psq_st(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefuseQuantizedAccess())
    cpu.StoreQuantized(inst, cpu.GetBase(inst) + u32(inst.SIMM_12), inst.I, inst.W);
}

void Interpreter::psq_stu(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.m_state.gpr[inst.RA] + u32(inst.SIMM_12);
  if (!cpu.RefuseQuantizedAccess() && cpu.StoreQuantized(inst, address, inst.I, inst.W))
    cpu.m_state.gpr[inst.RA] = address;
}

void Interpreter::psq_stx(Interpreter& cpu, Instruction inst)
{
  cpu.StoreQuantized(inst, cpu.GetIndexedAddress(inst), inst.IX, inst.WX);
}

void Interpreter::psq_stux(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedUpdateAddress(inst);
  if (cpu.StoreQuantized(inst, address, inst.IX, inst.WX))
    cpu.m_state.gpr[inst.RA] = address;
}
