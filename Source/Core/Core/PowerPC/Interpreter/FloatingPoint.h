#pragma once

#include <bit>

#include "Common/Types.h"
#include "Core/PowerPC/PowerPCState.h"

namespace PowerPC
{
// The floating-point status and control register.
constexpr u32 FPSCR_FX = 1u << 31;  // an exception has newly occurred
constexpr u32 FPSCR_FEX = 1 << 30;  // one that is enabled has occurred
constexpr u32 FPSCR_VX = 1 << 29;   // an invalid operation of any kind
constexpr u32 FPSCR_ZX = 1 << 26;
constexpr u32 FPSCR_XX = 1 << 25;
constexpr u32 FPSCR_VXSNAN = 1 << 24;
constexpr u32 FPSCR_VXISI = 1 << 23;  // infinity - infinity
constexpr u32 FPSCR_VXIDI = 1 << 22;  // infinity / infinity
constexpr u32 FPSCR_VXZDZ = 1 << 21;  // zero / zero
constexpr u32 FPSCR_VXIMZ = 1 << 20;  // infinity * zero
constexpr u32 FPSCR_VXVC = 1 << 19;   // an ordered compare of a NaN
constexpr u32 FPSCR_FR = 1 << 18;     // the result's magnitude was rounded up
constexpr u32 FPSCR_FI = 1 << 17;     // the result is not exact
constexpr u32 FPSCR_RESERVED = 1 << 11;
constexpr u32 FPSCR_VXSQRT = 1 << 9;
constexpr u32 FPSCR_VXCVI = 1 << 8;  // no such integer
constexpr u32 FPSCR_VE = 1 << 7;
constexpr u32 FPSCR_ZE = 1 << 4;
constexpr u32 FPSCR_NI = 1 << 2;
constexpr u32 FPSCR_RN = 3;
constexpr u32 FPSCR_INVALID = 0x01F80700;     // every kind of invalid operation
constexpr u32 FPSCR_EXCEPTIONS = 0x1FF80700;  // what sets FX

struct FpResult
{
  double value;
  u32 exception = 0;  // the last one raised

  bool IsInvalid() const { return exception & FPSCR_INVALID; }
};

/// Adds exceptions to the FPSCR; an enabled one leaves a program exception pending.
void SetFpException(PowerPCState& state, u32 exceptions);
/// To be called after the guest has written the FPSCR.
void UpdateFpscrSummary(PowerPCState& state);
void ClearFIFR(PowerPCState& state);

bool IsSignalingNaN(double value);

// The guest's arithmetic: the host's, with the guest's choice of NaNs and its exceptions.
FpResult FpAdd(PowerPCState& state, double a, double b);
FpResult FpSub(PowerPCState& state, double a, double b);
FpResult FpMul(PowerPCState& state, double a, double b);
FpResult FpDiv(PowerPCState& state, double a, double b);
/// a * c + b and a * c - b, rounded once.
FpResult FpMulAdd(PowerPCState& state, double a, double c, double b);
FpResult FpMulSub(PowerPCState& state, double a, double c, double b);
/// For results that become singles: they round as if they did so only once.
FpResult FpMulAddSingle(PowerPCState& state, double a, double c, double b);
FpResult FpMulSubSingle(PowerPCState& state, double a, double c, double b);

/// Single-precision products take only this much of their second factor.
double RoundMultiplierTo25Bits(double value);
float RoundToSingle(const PowerPCState& state, double value);

/// Compares, sets FPCC and the condition field.
void CompareUnordered(PowerPCState& state, u32 cr_field, double a, double b);
void CompareOrdered(PowerPCState& state, u32 cr_field, double a, double b);

/// What selects look at: both zeros count as not negative, a NaN as negative.
inline bool IsSelected(double value)
{
  return value >= -0.0;
}

/// Field 1 shows the exceptions' summary.
inline void RecordInCR1(PowerPCState& state)
{
  state.cr.SetField(1, state.fpscr >> 28);
}

// Singles in memory are doubles in the registers. Both ways work on the bits: nothing is rounded
// and no NaN changes.
u64 ConvertSingleBitsToDouble(u32 single);
u32 ConvertDoubleToSingleBits(u64 value);
/// Quantized stores have no denormals.
u32 ConvertDoubleToSingleBitsFlushing(u64 value);
}  // namespace PowerPC
