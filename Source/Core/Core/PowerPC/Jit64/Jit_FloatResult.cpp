// What becomes of a floating-point result: the guest's choice of NaN, the rounding to a single, and
// its class in the FPSCR.

#include <algorithm>
#include <ranges>

#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/FloatForms.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;

namespace
{
/// Also the mask that makes a NaN quiet.
constexpr PowerPC::RecompilerMasks::Constant128 DEFAULT_NAN{0x7FF8000000000000, 0x7FF8000000000000};
}  // namespace

bool Jit64::WantsFPRF() const
{
  return m_options.fprf && m_compile.current_op->updates_fprf;
}

void Jit64::UpdateFPRFIfWanted(X64Reg value, bool single)
{
  if (WantsFPRF())
    EmitSetFPRF(value, single);
}

// Replaces only the low lane, so that ps1 of the destination survives a double result.
void Jit64::CommitDoubleResult(X64Reg destination, X64Reg source)
{
  MoveLowLane(destination, Reg(source));
  UpdateFPRFIfWanted(source, false);
}

void Jit64::CommitSingleResult(X64Reg destination, X64Reg source, bool packed, bool duplicate)
{
  if (m_options.accurate_singles)
  {
    // The class is taken between the two conversions, while the value is still in single format:
    // what is denormal as a single is normal again once widened.
    packed ? CVTPD2PS(destination, Reg(source)) : CVTSD2SS(destination, Reg(source));
    UpdateFPRFIfWanted(destination, true);
    packed ? CVTPS2PD(destination, Reg(destination)) : CVTSS2SD(destination, Reg(destination));
    source = destination;
  }
  else
  {
    UpdateFPRFIfWanted(source, false);
  }

  if (duplicate && !packed)
    MOVDDUP(destination, Reg(source));
  else
    MoveVector(destination, Reg(source));
}

// Emits the test for a NaN in line and the choice in far code. The caller must set the target of
// the returned jump to where normal execution goes on. Operands count in the order a, b, c, and a
// location given twice is examined once.
PendingJump Jit64::HandleNaNs(Instruction inst, X64Reg xmm, X64Reg clobber, NaNOperand a,
                              NaNOperand b, NaNOperand c)
{
  std::array<X64Operand, 3> distinct;
  auto end = distinct.begin();
  for (const NaNOperand& operand : {a, b, c})
  {
    if (operand && std::find(distinct.begin(), end, *operand) == end)
      *end++ = *operand;
  }

  if (IsPaired(inst))
    EmitPairedNaNChoice(xmm, clobber, {distinct.begin(), end});
  else
    EmitScalarNaNChoice(xmm, {distinct.begin(), end});
  const PendingJump back = J(Jump::Near);
  LeaveFarCode();
  return back;
}

// The first operand that is a NaN wins. With none, the result was made from numbers, such as
// infinity minus infinity, and zero is turned into the default NaN. The final OR also makes a
// chosen NaN quiet: 0x7FF0000000000001 becomes 0x7FF8000000000001.
void Jit64::EmitScalarNaNChoice(X64Reg xmm, std::span<const X64Operand> operands)
{
  UCOMISD(xmm, Reg(xmm));
  const PendingJump is_nan = J_CC(CC::P, Jump::Near);
  EnterFarCode();
  SetJumpTarget(is_nan);

  std::array<PendingJump, 3> found;
  for (std::size_t i = 0; i < operands.size(); ++i)
  {
    MOVDDUP(xmm, operands[i]);
    UCOMISD(xmm, Reg(xmm));
    found[i] = J_CC(CC::P);
  }
  XORPD(xmm, Reg(xmm));
  for (const PendingJump& jump : found)
    SetJumpTarget(jump);
  ORPD(xmm, Constant(DEFAULT_NAN));
}

void Jit64::EmitPairedNaNChoice(X64Reg xmm, X64Reg clobber, std::span<const X64Operand> operands)
{
  ASSERT(LogType::Recompiler, xmm != clobber);
  RCHostReg spare;
  if (cpu_info.has_sse41)
    ASSERT_MSG(LogType::Recompiler, clobber == XMM0, "BLENDVPD implicitly uses XMM0");
  else
    spare = fpr.TakeScratch();

  // Into the lanes that `clobber` marks.
  const auto blend = [&](const X64Operand& source)
  {
    if (cpu_info.has_sse41)
      return BLENDVPD(xmm, source);
    MOVAPS(X64Reg(spare), source);
    // Without BLENDVPD: xmm ^ ((source ^ xmm) & mask) yields the source where the mask is ones and
    // leaves xmm where it is zero.
    XORPD(spare, Reg(xmm));
    ANDPD(spare, Reg(clobber));
    XORPD(xmm, spare);
  };

  CompareWithItself(clobber, Reg(xmm), COMPARE_UNORDERED);
  if (cpu_info.has_sse41)
  {
    PTEST(clobber, Reg(clobber));
  }
  else
  {
    MOVMSKPD(SCRATCH_REG, Reg(clobber));
    TEST(32, Reg(SCRATCH_REG), Reg(SCRATCH_REG));
  }
  const PendingJump has_nan = J_CC(CC::NZ, Jump::Near);
  EnterFarCode();
  SetJumpTarget(has_nan);

  // What comes last wins.
  blend(Constant(DEFAULT_NAN));
  // Going backwards lets a overwrite b and b overwrite c, in each lane by itself.
  for (const X64Operand& operand : std::views::reverse(operands))
  {
    CompareWithItself(clobber, operand, COMPARE_UNORDERED);
    blend(operand);
  }
  // Sets the quiet bit just in lanes that hold a NaN; an OR over both would corrupt a number in
  // the other lane.
  CompareWithItself(clobber, Reg(xmm), COMPARE_UNORDERED);
  ANDPD(clobber, Constant(DEFAULT_NAN));
  ORPD(xmm, Reg(clobber));
}
