#include "Core/PowerPC/Interpreter/FloatingPoint.h"

#include <cmath>
#include <initializer_list>

// Compiled with -frounding-math. The host rounds as the FPSCR says while guest code runs, and it
// flushes denormal results itself when the guest wants that.
namespace PowerPC
{
namespace
{
constexpr u64 SIGN = 0x8000000000000000;
constexpr u64 EXPONENT = 0x7FF0000000000000;
constexpr u64 FRACTION = 0x000FFFFFFFFFFFFF;
constexpr u64 QUIET_BIT = 0x0008000000000000;
constexpr u64 DEFAULT_NAN = 0x7FF8000000000000;
constexpr double SMALLEST_NORMAL_SINGLE = 0x1p-126;

/// The result of an operation that gave a NaN: the first operand that is one, made quiet, and
/// otherwise the default one, for which `cause` is the reason.
FpResult PropagateNaN(PowerPCState& state, std::initializer_list<double> operands, u32 cause)
{
  FpResult result{std::bit_cast<double>(DEFAULT_NAN)};
  for (const double operand : operands)
  {
    if (IsSignalingNaN(operand))
      result.exception = FPSCR_VXSNAN;
  }
  bool propagated = false;
  for (const double operand : operands)
  {
    if (!std::isnan(operand))
      continue;
    result.value = std::bit_cast<double>(std::bit_cast<u64>(operand) | QUIET_BIT);
    propagated = true;
    break;
  }
  if (!propagated)
    result.exception = cause;
  if (result.exception)
    SetFpException(state, result.exception);
  ClearFIFR(state);
  return result;
}

/// The same for sums of a product. `value` is their plain result.
FpResult FinishMulAdd(PowerPCState& state, double value, double a, double c, double b)
{
  if (std::isnan(value))
    return PropagateNaN(state, {a, b, c}, std::isnan(a * c) ? FPSCR_VXIMZ : FPSCR_VXISI);
  if (std::isinf(a) || std::isinf(b) || std::isinf(c))
    ClearFIFR(state);
  return {value};
}

/// a * c + addend for a result that becomes a single. Rounding to a double first can put it exactly
/// between two singles, from where it might go the wrong way.
double MulAddForSingle(double a, double c, double addend)
{
  c = RoundMultiplierTo25Bits(c);
  const double value = std::fma(a, c, addend);
  const u64 bits = std::bit_cast<u64>(value);
  if ((bits & 0x1FFFFFFF) != 0x10000000)
    return value;
  // What the rounding to a double has lost, exactly.
  const double high = addend - value;
  const double low = addend - (value + high);
  const double lost = std::fma(a, c, high) + low;
  if (lost == 0 || std::isnan(lost))
    return value;
  return std::bit_cast<double>((lost > 0) == (value > 0) ? bits + 1 : bits - 1);
}
}  // namespace

static void UpdateSummary(PowerPCState& state, u32 fpscr)
{
  fpscr &= ~(FPSCR_VX | FPSCR_FEX);
  if (fpscr & FPSCR_INVALID)
    fpscr |= FPSCR_VX;
  // The exceptions VX to XX and their enable bits VE to XE stand in the same order.
  if (fpscr >> 22 & fpscr & 0xF8)
    fpscr |= FPSCR_FEX;
  state.fpscr = fpscr;
  if (fpscr & FPSCR_FEX && state.msr & MSR_FE)
    state.RaiseProgram(CAUSE_FLOAT);
}

void SetFpException(PowerPCState& state, u32 exceptions)
{
  const bool is_new = exceptions & ~state.fpscr;
  UpdateSummary(state, state.fpscr | exceptions | (is_new ? FPSCR_FX : 0));
}

void UpdateFpscrSummary(PowerPCState& state)
{
  UpdateSummary(state, state.fpscr);
}

void ClearFIFR(PowerPCState& state)
{
  state.fpscr &= ~(FPSCR_FI | FPSCR_FR);
}

bool IsSignalingNaN(double value)
{
  const u64 bits = std::bit_cast<u64>(value);
  return (bits & EXPONENT) == EXPONENT && (bits & FRACTION) != 0 && !(bits & QUIET_BIT);
}

FpResult FpAdd(PowerPCState& state, double a, double b)
{
  const double value = a + b;
  if (std::isnan(value))
    return PropagateNaN(state, {a, b}, FPSCR_VXISI);
  if (std::isinf(a) || std::isinf(b))
    ClearFIFR(state);
  return {value};
}

FpResult FpSub(PowerPCState& state, double a, double b)
{
  const double value = a - b;
  if (std::isnan(value))
    return PropagateNaN(state, {a, b}, FPSCR_VXISI);
  if (std::isinf(a) || std::isinf(b))
    ClearFIFR(state);
  return {value};
}

FpResult FpMul(PowerPCState& state, double a, double b)
{
  const double value = a * b;
  if (std::isnan(value))
    return PropagateNaN(state, {a, b}, FPSCR_VXIMZ);
  return {value};
}

FpResult FpDiv(PowerPCState& state, double a, double b)
{
  const double value = a / b;
  if (std::isnan(value))
    return PropagateNaN(state, {a, b}, b == 0 ? FPSCR_VXZDZ : FPSCR_VXIDI);
  if (std::isinf(value) && b == 0)
  {
    SetFpException(state, FPSCR_ZX);
    return {value, FPSCR_ZX};
  }
  return {value};
}

FpResult FpMulAdd(PowerPCState& state, double a, double c, double b)
{
  return FinishMulAdd(state, std::fma(a, c, b), a, c, b);
}

FpResult FpMulSub(PowerPCState& state, double a, double c, double b)
{
  return FinishMulAdd(state, std::fma(a, c, -b), a, c, b);
}

FpResult FpMulAddSingle(PowerPCState& state, double a, double c, double b)
{
  return FinishMulAdd(state, MulAddForSingle(a, c, b), a, c, b);
}

FpResult FpMulSubSingle(PowerPCState& state, double a, double c, double b)
{
  return FinishMulAdd(state, MulAddForSingle(a, c, -b), a, c, b);
}

double RoundMultiplierTo25Bits(double value)
{
  const u64 bits = std::bit_cast<u64>(value);
  if ((bits & EXPONENT) == EXPONENT)  // the carry would make zeros of infinities and NaNs
    return value;
  u64 kept = ~u64(0x7FFFFFF), half = 0x8000000;
  if (!(bits & EXPONENT) && bits & FRACTION)
  {
    // A denormal's bits count from its leading one.
    const int shift = 1 + std::countl_zero(bits << 12);
    kept = ~(u64(0x7FFFFFF) >> shift);
    half >>= shift;
  }
  return std::bit_cast<double>((bits & kept) + (bits & half));
}

float RoundToSingle(const PowerPCState& state, double value)
{
  if (state.fpscr & FPSCR_NI && std::fabs(value) < SMALLEST_NORMAL_SINGLE)
    return std::copysign(0.0f, float(std::copysign(1.0, value)));
  return float(value);
}

static u32 GetOrder(double a, double b)
{
  if (std::isnan(a) || std::isnan(b))
    return CR_SO;
  return a < b ? CR_LT : a > b ? CR_GT : CR_EQ;
}

static void SetCompareResult(PowerPCState& state, u32 cr_field, u32 order)
{
  state.fpscr = (state.fpscr & ~0xF000u) | order << 12;
  state.cr.SetField(cr_field, order);
}

void CompareUnordered(PowerPCState& state, u32 cr_field, double a, double b)
{
  if (IsSignalingNaN(a) || IsSignalingNaN(b))
    SetFpException(state, FPSCR_VXSNAN);
  SetCompareResult(state, cr_field, GetOrder(a, b));
}

void CompareOrdered(PowerPCState& state, u32 cr_field, double a, double b)
{
  const u32 order = GetOrder(a, b);
  if (IsSignalingNaN(a) || IsSignalingNaN(b))
  {
    SetFpException(state, FPSCR_VXSNAN);
    if (!(state.fpscr & FPSCR_VE))
      SetFpException(state, FPSCR_VXVC);
  }
  else if (order == CR_SO)
  {
    SetFpException(state, FPSCR_VXVC);
  }
  SetCompareResult(state, cr_field, order);
}

u64 ConvertSingleBitsToDouble(u32 single)
{
  const u64 sign = u64(single & 0x80000000) << 32;
  const u32 exponent = single >> 23 & 0xFF;
  const u32 fraction = single & 0x007FFFFF;
  if (exponent == 0 && fraction != 0)
  {
    const int shift = std::countl_zero(fraction << 9);
    return sign | u64(896 - shift) << 52 | (u64(fraction) << (30 + shift) & FRACTION);
  }
  const u64 wide_exponent = exponent == 0 ? 0 : exponent == 0xFF ? 0x7FF : exponent + 896;
  return sign | wide_exponent << 52 | u64(fraction) << 29;
}

u32 ConvertDoubleToSingleBits(u64 value)
{
  const u32 exponent = value >> 52 & 0x7FF;
  const u32 sign = u32(value >> 32) & 0x80000000;
  if (exponent >= 874 && exponent <= 896)
    return sign | (u32(value >> 21) | 0x80000000) >> (905 - exponent);
  // The architecture selects bits here, whatever comes out of it.
  return (u32(value >> 32) & 0xC0000000) | (u32(value >> 29) & 0x3FFFFFFF);
}

u32 ConvertDoubleToSingleBitsFlushing(u64 value)
{
  const u32 exponent = value >> 52 & 0x7FF;
  return exponent <= 896 ? u32(value >> 32) & 0x80000000 : ConvertDoubleToSingleBits(value);
}
}  // namespace PowerPC
