/*
 * Emits the SSE and AVX code behind floating-point instructions: vector moves, operations whose
 * result may overlap an operand, rounding of a mantissa, and the class bits of a result. Operands
 * may be registers or memory, and the emitters pick a sequence that doesn't destroy an operand
 * still to be read. CPU features are asked about while emitting, so the emitted code itself holds
 * no such test. EmitSetFPRF overwrites RAX, and RDX too without SSE4.1.
 */
#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"
#include "Core/PowerPC/RecompilerMasks.h"

using namespace X64;
using PowerPC::RecompilerMasks::Constant128;

void EmuCodeBlock::MoveVector(X64Reg destination, const X64Operand& source, bool packed)
{
  if (source.IsSimpleReg(destination))
    return;
  // Between registers the whole move is the faster: it does not wait for the old high lane.
  if (packed || source.IsSimpleReg())
    MOVAPS(destination, source);
  else
    MOVSD(destination, source);
}

// Keeps the upper lane of `destination`. MOVSD does so only between registers; from memory it
// would clear that lane, hence MOVLPD there.
void EmuCodeBlock::MoveLowLane(X64Reg destination, const X64Operand& source)
{
  if (source.IsMemory())
    MOVLPD(destination, source);
  else if (!source.IsSimpleReg(destination))
    MOVSD(destination, source);
}

void EmuCodeBlock::BroadcastLane(X64Reg destination, const X64Operand& source, bool upper)
{
  if (upper)
    EmitAvxOpImm(&X64Emitter::VSHUFPD, &X64Emitter::SHUFPD, destination, source, source, 3);
  else
    MOVDDUP(destination, source);
}

void EmuCodeBlock::CompareWithItself(X64Reg destination, const X64Operand& source, u8 predicate)
{
  EmitAvxOpImm(&X64Emitter::VCMPPD, &X64Emitter::CMPPD, destination, source, source, predicate);
}

// Emits d = a op b. The SSE form overwrites its first operand, so it serves at once only if `a` is
// already in `d`, or `b` is and the order doesn't matter. `scratch` is written only if `b` lies in
// `d` and no earlier case applies.
void EmuCodeBlock::EmitAvxOp(AvxMethod avx, SseMethod sse, X64Reg d, const X64Operand& a,
                             const X64Operand& b, bool packed, bool reversible, X64Reg scratch)
{
  if (a.IsSimpleReg(d))
    return (this->*sse)(d, b);
  if (reversible && b.IsSimpleReg(d))
    return (this->*sse)(d, a);
  if (cpu_info.has_avx && a.IsSimpleReg())
    return (this->*avx)(d, a.GetSimpleReg(), b);
  if (cpu_info.has_avx && reversible && b.IsSimpleReg())
    return (this->*avx)(d, b.GetSimpleReg(), a);

  if (!b.IsSimpleReg(d))
  {
    MoveVector(d, a, packed);
    return (this->*sse)(d, b.SameAs(a) ? Reg(d) : b);
  }
  MoveVector(scratch, a, packed);
  if (cpu_info.has_avx)
    return (this->*avx)(d, scratch, b);
  (this->*sse)(scratch, b);
  MoveVector(d, Reg(scratch));
}

void EmuCodeBlock::EmitAvxOpImm(AvxImmMethod avx, SseImmMethod sse, X64Reg d, const X64Operand& a,
                                const X64Operand& b, u8 imm, X64Reg scratch)
{
  if (a.IsSimpleReg(d))
    return (this->*sse)(d, b, imm);
  if (cpu_info.has_avx && a.IsSimpleReg())
    return (this->*avx)(d, a.GetSimpleReg(), b, imm);

  if (!b.IsSimpleReg(d))
  {
    MOVAPS(d, a);
    return (this->*sse)(d, b.SameAs(a) ? Reg(d) : b, imm);
  }
  MoveVector(scratch, a);
  if (cpu_info.has_avx)
    return (this->*avx)(d, scratch, b, imm);
  (this->*sse)(scratch, b, imm);
  MoveVector(d, Reg(scratch));
}

void EmuCodeBlock::EmitRound25BitMantissa(X64Reg destination, const X64Operand& source,
                                          X64Reg scratch)
{
  // The low 28 of a double's 52 fraction bits. The 24 above them and the implicit one make 25.
  static constexpr Constant128 DROPPED_BITS{0x0FFFFFFF, 0x0FFFFFFF};
  static constexpr Constant128 HIGHEST_DROPPED_BIT{0x08000000, 0x08000000};

  MoveVector(destination, source);
  if (!m_options.accurate_singles)
    return;

  // A NaN drops nothing: it might become an infinity, or carry over into a zero.
  CompareWithItself(scratch, Reg(destination), COMPARE_ORDERED);
  PAND(scratch, Constant(DROPPED_BITS));
  PAND(scratch, Reg(destination));
  PXOR(destination, Reg(scratch));

  // Half a unit or more becomes a whole one.
  PAND(scratch, Constant(HIGHEST_DROPPED_BIT));
  // Doubling 0x08000000 gives 0x10000000, the lowest bit kept: low bits of 0x18000000 are first
  // cut to 0x10000000 and then become 0x20000000. A carry out of the fraction correctly raises the
  // exponent.
  PADDQ(scratch, Reg(scratch));
  PADDQ(destination, Reg(scratch));
}

void EmuCodeBlock::EmitSetFPRF(X64Reg value, bool single)
{
  struct Masks
  {
    Constant128 exponent, mantissa, magnitude;
  };
  static constexpr Masks SINGLE{{0x7F800000, 0}, {0x007FFFFF, 0}, {0x7FFFFFFF, 0}};
  static constexpr Masks DOUBLE{
      {0x7FF0000000000000, 0}, {0x000FFFFFFFFFFFFF, 0}, {0x7FFFFFFFFFFFFFFF, 0}};
  constexpr u8 FPRF_SHIFT = 12;
  const Masks& masks = single ? SINGLE : DOUBLE;
  const int bits = single ? 32 : 64;

  // The sign goes to EAX. Without PTEST the magnitude is examined in RDX.
  AND(32, GuestState::fpscr, Imm32(~(0x1Fu << FPRF_SHIFT)));
  MOVQ(Reg(RAX), value);
  if (!cpu_info.has_sse41)
  {
    MOV(bits, Reg(RDX), Constant(masks.magnitude));
    AND(bits, Reg(RDX), Reg(RAX));
  }
  // Leaves only the sign, as 0 or 1, so RDX has to be filled before this.
  SHR(bits, Reg(RAX), Imm8(u8(bits - 1)));

  // PTEST sets the carry flag if the value has all bits of the mask, so one test of the exponent
  // serves two jumps. TEST can't tell that, hence the later comparison: a magnitude not below the
  // exponent mask is an infinity or a NaN.
  const auto test = [&](const Constant128& mask)
  { cpu_info.has_sse41 ? PTEST(value, Constant(mask)) : TEST(bits, Reg(RDX), Constant(mask)); };
  const auto choose_by_sign = [&](s32 positive_class)
  {
    // Adds four times the sign: for negative values 0x04 becomes 0x08 (normal), 0x05 becomes 0x09
    // (infinity) and 0x14 becomes 0x18 (denormal).
    LEA(32, EAX, X64Operand::IndexOnly(RAX, 4, positive_class));
    return J();
  };

  test(masks.exponent);
  const PendingJump lowest_exponent = J_CC(CC::Z);
  if (!cpu_info.has_sse41)
    CMP(bits, Reg(RDX), Constant(masks.exponent));
  const PendingJump highest_exponent = J_CC(cpu_info.has_sse41 ? CC::C : CC::AE);
  const PendingJump normal_done = choose_by_sign(0x04);

  SetJumpTarget(highest_exponent);
  test(masks.mantissa);
  const PendingJump is_nan = J_CC(CC::NZ);
  const PendingJump infinity_done = choose_by_sign(0x05);
  SetJumpTarget(is_nan);
  MOV(32, Reg(EAX), Imm32(0x11));
  const PendingJump nan_done = J();

  SetJumpTarget(lowest_exponent);
  test(masks.magnitude);
  const PendingJump is_zero = J_CC(CC::Z);
  const PendingJump denormal_done = choose_by_sign(0x14);
  SetJumpTarget(is_zero);
  // Gives 0x02 for a positive zero and 0x12 for a negative one.
  SHL(32, Reg(EAX), Imm8(4));
  ADD(32, Reg(EAX), Imm32(0x02));

  for (const PendingJump& done : {normal_done, infinity_done, nan_done, denormal_done})
    SetJumpTarget(done);
  SHL(32, Reg(EAX), Imm8(FPRF_SHIFT));
  OR(32, GuestState::fpscr, Reg(EAX));
}
