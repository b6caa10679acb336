/*
 * Carries out the paired-single instructions, which work on the two halves of a register side by
 * side. The arithmetic handlers copy their operands into Operands, run one operation on each half
 * through Apply or ApplyMulAdd, and end in Write, which sets the result, the FPRF and, on request,
 * CR1. The sign, select and merge handlers pass raw bits to Move instead, so nothing is rounded
 * and no status changes. The comparisons write a condition field and leave the paired registers
 * alone.
 */
#include <cmath>

#include "Common/Math/FloatEstimates.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"

using namespace PowerPC;

namespace
{
// The sign of a 64-bit double; ps_neg, ps_abs and ps_nabs flip, clear or set it.
constexpr u64 SIGN_BIT = 0x8000000000000000;

struct Pair
{
  double ps0, ps1;
};

// Copies both halves of A, B and C before anything is written, so FD may be the same register as
// one of the sources. All three are read even if the instruction uses fewer.
struct Operands
{
  Operands(const PowerPCState& state, Instruction inst)
      : a{state.ps[inst.FA].ReadPs0(), state.ps[inst.FA].ReadPs1()},
        b{state.ps[inst.FB].ReadPs0(), state.ps[inst.FB].ReadPs1()},
        c{state.ps[inst.FC].ReadPs0(), state.ps[inst.FC].ReadPs1()}
  {
  }
  Pair a, b, c;
};

/// Both halves are always written, whatever exceptions are enabled.
void Write(PowerPCState& state, Instruction inst, double ps0, double ps1)
{
  state.ps[inst.FD].WritePs0(ps0);
  state.ps[inst.FD].WritePs1(ps1);
  // The FPRF describes ps0 alone. ps_sum1 needs it from ps1 and so doesn't come through here.
  state.SetFprfFromSingle(float(ps0));
  // CR1 is recorded last, when the operation has already put its exception flags in the FPSCR.
  if (inst.Rc)
    RecordInCR1(state);
}

/// Does the same to both halves, rounding each to a single.
template <typename Operation>
void Apply(PowerPCState& state, Instruction inst, Operation operation, const Pair& x, const Pair& y)
{
  // Both halves are computed before FD is written, and what they raise gathers in the same state.
  const float ps0 = RoundToSingle(state, operation(state, x.ps0, y.ps0).value);
  const float ps1 = RoundToSingle(state, operation(state, x.ps1, y.ps1).value);
  Write(state, inst, ps0, ps1);
}

// Passes the operands on as a, c, b, for a * c + b or a * c - b. The sign is turned after
// rounding, since turning it earlier would change the result in the directed rounding modes. With
// a = 2, c = 3 and b = 1, the sum 7 becomes -7 when negated.
template <typename Operation>
void ApplyMulAdd(PowerPCState& state, Instruction inst, Operation operation, const Pair& a,
                 const Pair& c, const Pair& b, bool negate = false)
{
  float ps0 = RoundToSingle(state, operation(state, a.ps0, c.ps0, b.ps0).value);
  float ps1 = RoundToSingle(state, operation(state, a.ps1, c.ps1, b.ps1).value);
  if (negate)
  {
    // A NaN keeps its sign.
    ps0 = std::isnan(ps0) ? ps0 : -ps0;
    ps1 = std::isnan(ps1) ? ps1 : -ps1;
  }
  Write(state, inst, ps0, ps1);
}

// C loses precision before the product is formed, so a C with more bits than a single can give
// another result than a full double multiplication.
FpResult Multiply(PowerPCState& state, double a, double c)
{
  return FpMul(state, a, RoundMultiplierTo25Bits(c));
}

/// What both estimates report of their operand's halves.
void CheckEstimate(PowerPCState& state, const Pair& source)
{
  const auto either = [&](auto test) { return test(source.ps0) || test(source.ps1); };
  // The comparison also holds for -0.0, so either zero counts as a division by zero.
  const bool zero = either([](double half) { return half == 0; });
  if (zero)
    SetFpException(state, FPSCR_ZX);
  // A zero, an infinity or a NaN in one half is enough to clear the bits for both.
  if (zero || either([](double half) { return !std::isfinite(half); }))
    ClearFIFR(state);
  if (either(IsSignalingNaN))
    SetFpException(state, FPSCR_VXSNAN);
}

/// Moves both halves as bits; the FPSCR stays as it is.
void Move(PowerPCState& state, Instruction inst, u64 ps0, u64 ps1)
{
  // The bits arrive by value, so callers may read them from the very register that is replaced
  // here.
  state.ps[inst.FD] = {ps0, ps1};
  if (inst.Rc)
    RecordInCR1(state);
}
}  // namespace

void Interpreter::ps_add(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  Apply(state, inst, FpAdd, in.a, in.b);
}

void Interpreter::ps_sub(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  Apply(state, inst, FpSub, in.a, in.b);
}

void Interpreter::ps_div(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  Apply(state, inst, FpDiv, in.a, in.b);
}

void Interpreter::ps_mul(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  Apply(state, inst, Multiply, in.a, in.c);
}

void Interpreter::ps_muls0(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  // One half of C serves both products: A = (2, 3) and C = (4, 5) give (8, 12), while ps_muls1
  // gives (10, 15).
  Apply(state, inst, Multiply, in.a, {in.c.ps0, in.c.ps0});
}

void Interpreter::ps_muls1(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  Apply(state, inst, Multiply, in.a, {in.c.ps1, in.c.ps1});
}

void Interpreter::ps_madd(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulAddSingle, in.a, in.c, in.b);
}

void Interpreter::ps_madds0(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulAddSingle, in.a, {in.c.ps0, in.c.ps0}, in.b);
}

void Interpreter::ps_madds1(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulAddSingle, in.a, {in.c.ps1, in.c.ps1}, in.b);
}

void Interpreter::ps_msub(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulSubSingle, in.a, in.c, in.b);
}

void Interpreter::ps_nmadd(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulAddSingle, in.a, in.c, in.b, true);
}

void Interpreter::ps_nmsub(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  ApplyMulAdd(state, inst, FpMulSubSingle, in.a, in.c, in.b, true);
}

// Adds across the halves and takes the other result from C. With A = (1, 2), B = (3, 4) and C =
// (7, 8), ps0 is 1 + 4 = 5 and ps1 is 8.
void Interpreter::ps_sum0(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  const float sum = RoundToSingle(state, FpAdd(state, in.a.ps0, in.b.ps1).value);
  Write(state, inst, sum, RoundToSingle(state, in.c.ps1));
}

// Forms the same sum as ps_sum0 but puts it in ps1, with C's ps0 in the first half: the operands
// of that example give (7, 5).
void Interpreter::ps_sum1(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Operands in(state, inst);
  const float sum = RoundToSingle(state, FpAdd(state, in.a.ps0, in.b.ps1).value);
  state.ps[inst.FD].WritePs0(RoundToSingle(state, in.c.ps0));
  state.ps[inst.FD].WritePs1(sum);
  state.SetFprfFromSingle(sum);  // of the sum, which stands in the other half here
  if (inst.Rc)
    RecordInCR1(state);
}

void Interpreter::ps_res(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  // Only B is an operand; the copy lets FD be the same register as FB.
  const Pair source = Operands(state, inst).b;
  CheckEstimate(state, source);
  Write(state, inst, Common::EstimateReciprocal(source.ps0),
        Common::EstimateReciprocal(source.ps1));
}

void Interpreter::ps_rsqrte(Interpreter& cpu, Instruction inst)
{
  PowerPCState& state = cpu.m_state;
  const Pair source = Operands(state, inst).b;
  // Neither -0.0 nor a NaN is below zero, so they skip this and are left to CheckEstimate. One
  // negative half is enough to report the invalid root, yet both estimates are still written.
  if (source.ps0 < 0 || source.ps1 < 0)
  {
    SetFpException(state, FPSCR_VXSQRT);
    ClearFIFR(state);
  }
  CheckEstimate(state, source);
  Write(state, inst, RoundToSingle(state, Common::EstimateReciprocalSqrt(source.ps0)),
        RoundToSingle(state, Common::EstimateReciprocalSqrt(source.ps1)));
}

void Interpreter::ps_cmpu0(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareUnordered(cpu.m_state, inst.CRFD, in.a.ps0, in.b.ps0);
}

void Interpreter::ps_cmpu1(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareUnordered(cpu.m_state, inst.CRFD, in.a.ps1, in.b.ps1);
}

// Unlike the unordered form, an ordered comparison also reports quiet NaNs as invalid operations.
void Interpreter::ps_cmpo0(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareOrdered(cpu.m_state, inst.CRFD, in.a.ps0, in.b.ps0);
}

void Interpreter::ps_cmpo1(Interpreter& cpu, Instruction inst)
{
  const Operands in(cpu.m_state, inst);
  CompareOrdered(cpu.m_state, inst.CRFD, in.a.ps1, in.b.ps1);
}

// Each half of A chooses for its own half, so the result may join one half of C with one of B. The
// chosen bits are copied unchanged.
void Interpreter::ps_sel(Interpreter& cpu, Instruction inst)
{
  const auto& ps = cpu.m_state.ps;
  Move(cpu.m_state, inst, ps[IsSelected(ps[inst.FA].ReadPs0()) ? inst.FC : inst.FB].ps0,
       ps[IsSelected(ps[inst.FA].ReadPs1()) ? inst.FC : inst.FB].ps1);
}

void Interpreter::ps_mr(Interpreter& cpu, Instruction inst)
{
  const PairedSingle source = cpu.m_state.ps[inst.FB];
  Move(cpu.m_state, inst, source.ps0, source.ps1);
}

void Interpreter::ps_neg(Interpreter& cpu, Instruction inst)
{
  const PairedSingle source = cpu.m_state.ps[inst.FB];
  // Flips the bit whatever the value is, so a NaN changes its sign too, unlike in the negated
  // multiply-adds.
  Move(cpu.m_state, inst, source.ps0 ^ SIGN_BIT, source.ps1 ^ SIGN_BIT);
}

void Interpreter::ps_abs(Interpreter& cpu, Instruction inst)
{
  const PairedSingle source = cpu.m_state.ps[inst.FB];
  Move(cpu.m_state, inst, source.ps0 & ~SIGN_BIT, source.ps1 & ~SIGN_BIT);
}

void Interpreter::ps_nabs(Interpreter& cpu, Instruction inst)
{
  const PairedSingle source = cpu.m_state.ps[inst.FB];
  Move(cpu.m_state, inst, source.ps0 | SIGN_BIT, source.ps1 | SIGN_BIT);
}

void Interpreter::ps_merge00(Interpreter& cpu, Instruction inst)
{
  const auto& ps = cpu.m_state.ps;
  Move(cpu.m_state, inst, ps[inst.FA].ps0, ps[inst.FB].ps0);
}

void Interpreter::ps_merge01(Interpreter& cpu, Instruction inst)
{
  const auto& ps = cpu.m_state.ps;
  Move(cpu.m_state, inst, ps[inst.FA].ps0, ps[inst.FB].ps1);
}

// The digits in the merge names give the half taken from A and then from B. With FA equal to FB,
// this one swaps the halves of a register.
void Interpreter::ps_merge10(Interpreter& cpu, Instruction inst)
{
  const auto& ps = cpu.m_state.ps;
  Move(cpu.m_state, inst, ps[inst.FA].ps1, ps[inst.FB].ps0);
}

void Interpreter::ps_merge11(Interpreter& cpu, Instruction inst)
{
  const auto& ps = cpu.m_state.ps;
  Move(cpu.m_state, inst, ps[inst.FA].ps1, ps[inst.FB].ps1);
}
