/*
 * Executes the scalar floating-point instructions and the moves to and from the FPSCR. Arithmetic
 * reads its operands, calls the guest arithmetic, which raises exceptions in the FPSCR, and hands
 * value and exception to a finishing function. That one decides whether the target may be written,
 * rounds singles, sets the result class and, last, copies the exception summary to CR1.
 * Conversions and estimates do their own checks, and moves copy raw bits. Handlers that write
 * FPSCR bits directly must bring the summary and rounding mode up to date afterwards.
 */
#include <cmath>

#include "Common/Math/FloatEstimates.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/PowerPC.h"

using namespace PowerPC;

namespace
{
// Sign changes flip, clear or set this one bit, so they work for NaNs, zeros and infinities alike.
constexpr u64 SIGN_BIT = 0x8000000000000000;

// Copies all three sources before anything is written, so the target may be one of them. An
// instruction ignores the fields it does not have.
struct Operands
{
  Operands(const PowerPCState& state, Instruction inst)
      : a(state.ps[inst.FA].ReadPs0()),
        b(state.ps[inst.FB].ReadPs0()),
        c(state.ps[inst.FC].ReadPs0())
  {
  }
  double a, b, c;
};

/// An enabled invalid operation leaves the target as it was.
bool IsWritten(const PowerPCState& state, const FpResult& result)
{
  // & binds tighter than &&: this tests VE first, then the exception of this very operation and
  // not older ones still standing in the FPSCR.
  return !(state.fpscr & FPSCR_VE && result.IsInvalid());
}

/// An enabled division by zero leaves the target as it was, too.
bool IsRefusedDivision(const PowerPCState& state, const FpResult& result)
{
  return state.fpscr & FPSCR_ZE && result.exception == FPSCR_ZX;
}

// Leaves the second half of the register alone, unlike WriteSingle.
void WriteDouble(PowerPCState& state, Instruction inst, double value)
{
  state.ps[inst.FD].WritePs0(value);
  state.SetFprfFromDouble(value);
}

/// Singles go into both halves.
void WriteSingle(PowerPCState& state, Instruction inst, double value)
{
  state.ps[inst.FD].WritePs0(value);
  state.ps[inst.FD].WritePs1(value);
  state.SetFprfFromSingle(float(value));
}

// CR1 is recorded even if the target was not written. The arithmetic has already updated the FPSCR
// by then, so the new exceptions show.
void FinishDouble(PowerPCState& state, Instruction inst, const FpResult& result)
{
  if (IsWritten(state, result) && !IsRefusedDivision(state, result))
    WriteDouble(state, inst, result.value);
  if (inst.Rc)
    RecordInCR1(state);
}

void FinishSingle(PowerPCState& state, Instruction inst, const FpResult& result)
{
  if (IsWritten(state, result) && !IsRefusedDivision(state, result))
    WriteSingle(state, inst, RoundToSingle(state, result.value));
  if (inst.Rc)
    RecordInCR1(state);
}

/// The negated forms round first. A NaN keeps its sign.
FpResult Negate(FpResult result)
{
  if (!std::isnan(result.value))
    result.value = -result.value;
  return result;
}

// The order counts when rounding is directed. Rounding up, 1 + 2^-30 becomes 1 + 2^-23 and then
// negative; negated first, it would become -1. FinishSingle rounds again, which no longer changes
// a value that is a single.
void FinishNegatedSingle(PowerPCState& state, Instruction inst, FpResult result)
{
  result.value = RoundToSingle(state, result.value);
  FinishSingle(state, inst, Negate(result));
}

// The mode is encoded as in FPSCR_RN: nearest, toward zero, up, down. For -2.5 they give -2, -2,
// -2 and -3.
double RoundToIntegral(double value, u32 rounding_mode)
{
  switch (rounding_mode)
  {
    case 0:
    {
      // Nowhere between 2^52 and 2^53 is there room for a fraction.
      const double big = std::copysign(0x1p52, value);
      // Adding 2^52 pushes the fraction out, and the host's rounding to nearest decides: 2.5
      // becomes 2^52 + 2, then 2. Mode 0 comes only from an RN of 0, so the host must follow the
      // guest's mode. copysign keeps -0.3 from turning into a positive zero. NaNs and infinities
      // fail the comparison and pass through.
      return std::fabs(value) < 0x1p52 ? std::copysign((value + big) - big, value) : value;
    }
    case 1:
      return std::trunc(value);
    case 2:
      return std::ceil(value);
    default:
      return std::floor(value);
  }
}

// Range is judged after rounding. To nearest, 2147483647.4 still fits, while 2147483647.5 becomes
// 2^31 and saturates. NaNs must be sorted out first: they fail both range comparisons and would
// reach the cast to s32, which is undefined for them.
void ConvertToIntegerWord(PowerPCState& state, Instruction inst, u32 rounding_mode)
{
  const double source = state.ps[inst.FB].ReadPs0();
  const double rounded = RoundToIntegral(source, rounding_mode);
  u32 integer;
  bool valid = false;
  if (std::isnan(source))
  {
    // A signaling NaN raises this in addition to the VXCVI below.
    if (IsSignalingNaN(source))
      SetFpException(state, FPSCR_VXSNAN);
    integer = 0x80000000;
  }
  else if (rounded >= 0x1p31)
  {
    integer = 0x7FFFFFFF;
  }
  else if (rounded < -0x1p31)
  {
    integer = 0x80000000;
  }
  else
  {
    valid = true;
    integer = u32(s32(rounded));
    // FI and FR describe this result alone, so the old ones go first. To nearest, 1.5 becomes 2
    // and sets both; 2.5 becomes 2 and sets only FI.
    ClearFIFR(state);
    if (rounded != source)
    {
      SetFpException(state, FPSCR_XX);
      state.fpscr |= FPSCR_FI;
      if (std::fabs(rounded) > std::fabs(source))
        state.fpscr |= FPSCR_FR;
    }
  }
  if (!valid)
  {
    SetFpException(state, FPSCR_VXCVI);
    ClearFIFR(state);
  }
  // A failed conversion still stores its saturated value unless invalid operations are enabled.
  if (valid || !(state.fpscr & FPSCR_VE))
  {
    // The upper half is undefined by the architecture; this is what the processor leaves there.
    const bool negative_zero = integer == 0 && std::signbit(source);
    // So -0.25, converted toward zero, leaves 0xFFF8000100000000 and 0.25 leaves
    // 0xFFF8000000000000.
    state.ps[inst.FD].ps0 = (negative_zero ? 0xFFF8000100000000 : 0xFFF8000000000000) | integer;
  }
  if (inst.Rc)
    RecordInCR1(state);
}

// For writes that may have touched any bit. The summary is recomputed before CR1 takes its copy,
// or CR1 would show the old one.
void FinishFpscrWrite(PowerPCState& state, Instruction inst)
{
  UpdateFpscrSummary(state);
  RoundingModeUpdated(state);
  if (inst.Rc)
    RecordInCR1(state);
}
}  // namespace

void Interpreter::faddx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpAdd(state, in.a, in.b));
}

void Interpreter::faddsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishSingle(state, inst, FpAdd(state, in.a, in.b));
}

void Interpreter::fsubx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpSub(state, in.a, in.b));
}

void Interpreter::fsubsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishSingle(state, inst, FpSub(state, in.a, in.b));
}

void Interpreter::fdivx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpDiv(state, in.a, in.b));
}

void Interpreter::fdivsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishSingle(state, inst, FpDiv(state, in.a, in.b));
}

// The second factor is in FC, not FB. Clearing FI and FR after the finish does not disturb CR1,
// which takes only the top four bits of the FPSCR.
void Interpreter::fmulx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpMul(state, in.a, in.c));
  ClearFIFR(state);
}

void Interpreter::fmulsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  // The factor is shortened before the multiplication, so the order of the operands matters to the
  // result.
  FinishSingle(state, inst, FpMul(state, in.a, RoundMultiplierTo25Bits(in.c)));
  ClearFIFR(state);
}

void Interpreter::fmaddx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpMulAdd(state, in.a, in.c, in.b));
}

void Interpreter::fmsubx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, FpMulSub(state, in.a, in.c, in.b));
}

void Interpreter::fnmaddx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  // The sum is rounded inside FpMulAdd, before its sign changes.
  FinishDouble(state, inst, Negate(FpMulAdd(state, in.a, in.c, in.b)));
}

void Interpreter::fnmsubx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishDouble(state, inst, Negate(FpMulSub(state, in.a, in.c, in.b)));
}

void Interpreter::fmaddsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  const FpResult result = FpMulAddSingle(state, in.a, in.c, in.b);
  if (IsWritten(state, result))
  {
    // Alone among its like it tells whether the result is exact.
    ClearFIFR(state);
    // Compares the value before FinishSingle rounds it: 1 + 2^-30 differs from its single and sets
    // FI, 1.5 does not.
    if (result.value != RoundToSingle(state, result.value))
      state.fpscr |= FPSCR_FI;
  }
  FinishSingle(state, inst, result);
}

void Interpreter::fmsubsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishSingle(state, inst, FpMulSubSingle(state, in.a, in.c, in.b));
}

void Interpreter::fnmaddsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishNegatedSingle(state, inst, FpMulAddSingle(state, in.a, in.c, in.b));
}

void Interpreter::fnmsubsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  FinishNegatedSingle(state, inst, FpMulSubSingle(state, in.a, in.c, in.b));
}

namespace
{
/// The exceptions of both estimates. Returns whether the result is written.
bool CheckEstimate(PowerPCState& state, double source)
{
  if (source == 0)
  {
    SetFpException(state, FPSCR_ZX);
    ClearFIFR(state);
    return !(state.fpscr & FPSCR_ZE);
  }
  if (std::isnan(source) || std::isinf(source))
    ClearFIFR(state);
  if (!IsSignalingNaN(source))
    return true;
  SetFpException(state, FPSCR_VXSNAN);
  return !(state.fpscr & FPSCR_VE);
}
}  // namespace

void Interpreter::fresx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const double source = state.ps[inst.FB].ReadPs0();
  if (CheckEstimate(state, source))
    WriteSingle(state, inst, Common::EstimateReciprocal(source));
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::frsqrtex(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const double source = state.ps[inst.FB].ReadPs0();
  bool written;
  // Negative infinity belongs here. -0 and NaNs do not compare less than 0, so CheckEstimate deals
  // with them.
  if (source < 0)
  {
    SetFpException(state, FPSCR_VXSQRT);
    ClearFIFR(state);
    written = !(state.fpscr & FPSCR_VE);
  }
  else
  {
    written = CheckEstimate(state, source);
  }
  if (written)
    WriteDouble(state, inst, Common::EstimateReciprocalSqrt(source));
  if (inst.Rc)
    RecordInCR1(state);
}

// A quiet NaN passes without an exception, and the explicit test is needed because a NaN differs
// from everything. To nearest, 1 + 2^-30 becomes 1 and sets FI; 1 + 2^-24 + 2^-30 becomes 1 +
// 2^-23 and sets FR too.
void Interpreter::frspx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const double source = state.ps[inst.FB].ReadPs0();
  const float single = RoundToSingle(state, source);
  bool written = true;
  ClearFIFR(state);
  if (IsSignalingNaN(source))
  {
    SetFpException(state, FPSCR_VXSNAN);
    written = !(state.fpscr & FPSCR_VE);
  }
  else if (!std::isnan(source) && single != source)
  {
    SetFpException(state, FPSCR_XX);
    state.fpscr |= FPSCR_FI;
    if (std::fabs(source) < std::fabs(single))
      state.fpscr |= FPSCR_FR;
  }
  if (written)
    WriteSingle(state, inst, single);
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::fctiwx(Interpreter& cpu, Instruction inst)
{
  ConvertToIntegerWord(cpu.m_state, inst, cpu.m_state.fpscr & FPSCR_RN);
}

void Interpreter::fctiwzx(Interpreter& cpu, Instruction inst)
{
  // Mode 1 is toward zero, whatever RN says.
  ConvertToIntegerWord(cpu.m_state, inst, 1);
}

void Interpreter::fcmpu(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareUnordered(cpu.m_state, inst.CRFD, in.a, in.b);
}

void Interpreter::fcmpo(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareOrdered(cpu.m_state, inst.CRFD, in.a, in.b);
}

// Moves work on the bits, so that no NaN changes, and leave the FPSCR alone.

void Interpreter::fselx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  // The choice is made on the number, but the copy below takes the bits of the chosen register.
  const u32 source = IsSelected(state.ps[inst.FA].ReadPs0()) ? inst.FC : inst.FB;
  state.ps[inst.FD].ps0 = state.ps[source].ps0;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::fmrx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  state.ps[inst.FD].ps0 = state.ps[inst.FB].ps0;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::fnegx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  state.ps[inst.FD].ps0 = state.ps[inst.FB].ps0 ^ SIGN_BIT;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::fabsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  state.ps[inst.FD].ps0 = state.ps[inst.FB].ps0 & ~SIGN_BIT;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::fnabsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  state.ps[inst.FD].ps0 = state.ps[inst.FB].ps0 | SIGN_BIT;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::mffsx(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  // The FPSCR is in the lower word, which is where mtfsfx takes it from.
  state.ps[inst.FD].ps0 = 0xFFF8000000000000 | state.fpscr;
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::mtfsb0x(Interpreter& cpu, Instruction inst)
{
  // Bits are numbered from the top: a CRBD of 29 gives 0x4, which is FPSCR_NI.
  cpu.m_state.fpscr &= ~(0x80000000 >> inst.CRBD);
  FinishFpscrWrite(cpu.m_state, inst);
}

void Interpreter::mtfsb1x(Interpreter& cpu, Instruction inst)
{
  const u32 bit = 0x80000000 >> inst.CRBD;
  // Exceptions take the same way as those of arithmetic, so that FX is set and an enabled one
  // becomes pending. Other bits are simply stored.
  if (bit & FPSCR_EXCEPTIONS)
    SetFpException(cpu.m_state, bit);
  else
    cpu.m_state.fpscr |= bit & ~FPSCR_RESERVED;
  FinishFpscrWrite(cpu.m_state, inst);
}

void Interpreter::mtfsfix(Interpreter& cpu, Instruction inst)
{
  // Field 0 is the topmost, at shift 28, and field 7 the lowest, at shift 0. There an IMM of 1
  // clears NI and sets RN to 1.
  const u32 shift = 28 - 4 * inst.CRFD;
  u32& fpscr = cpu.m_state.fpscr;
  fpscr = ((fpscr & ~(0xF << shift)) | inst.IMM << shift) & ~FPSCR_RESERVED;
  FinishFpscrWrite(cpu.m_state, inst);
}

void Interpreter::mtfsfx(Interpreter& cpu, Instruction inst)
{
  // Each bit of FM stands for four bits of the FPSCR, the lowest for the lowest: 0x81 gives
  // 0xF000000F.
  u32 mask = 0;
  for (u32 field = 0; field < 8; ++field)
  {
    if (inst.FM >> field & 1)
      mask |= 0xF << 4 * field;
  }
  u32& fpscr = cpu.m_state.fpscr;
  fpscr = ((fpscr & ~mask) | (u32(cpu.m_state.ps[inst.FB].ps0) & mask)) & ~FPSCR_RESERVED;
  FinishFpscrWrite(cpu.m_state, inst);
}

void Interpreter::mcrfs(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  // The field is copied before its exceptions are cleared. For field 0 the bits to clear are
  // 0x90000000; FEX and VX are left to UpdateFpscrSummary. Status and control bits that are no
  // exceptions stay.
  const u32 shift = 28 - 4 * inst.CRFS;
  state.cr.SetField(inst.CRFD, state.fpscr >> shift & 0xF);
  // Exceptions go once they have been looked at.
  state.fpscr &= ~(0xF << shift & (FPSCR_EXCEPTIONS | FPSCR_FX));
  UpdateFpscrSummary(state);
  RoundingModeUpdated(state);
}
