/*
 * Carries out the PowerPC integer instructions: arithmetic, comparison, traps, logic, rotation and
 * shifts, one function per instruction. Operands come from the registers in cpu.m_state or from
 * the instruction word. Register forms that produce a value hand it to a shared helper, which
 * stores it and then sets the flags that the OE and Rc bits ask for. Arithmetic writes to RD,
 * while logic, rotation and shifts write to RA and take RS as their source. Source operands are
 * read before the destination is written, because both may be the same register. The carry in
 * xer_carry links instructions into longer sums, so it must change only where an instruction
 * defines it.
 */
#include <bit>

#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using PowerPC::Instruction;
using PowerPC::PowerPCState;

namespace
{
// Keeps both views of one 32-bit addition: carry for unsigned operands, overflow for signed ones.
// They are independent: 0xFFFFFFFF + 1 carries without overflow, and 0x7FFFFFFF + 1 overflows
// without a carry.
struct Sum
{
  u32 value;
  bool carry;
  bool overflow;  // as a sum of signed numbers
};

/// All additions, and as sums with the complement all subtractions: b - a = ~a + b + 1.
constexpr Sum Add(u32 a, u32 b, u32 carry = 0)
{
  // With 64 bits even the largest operands and a carry fit, so bit 32 can be read as the carry
  // out.
  const u64 sum = u64(a) + b + carry;
  const u32 value = u32(sum);
  // A signed sum overflows just when both operands differ in sign from the result. For 0x7FFFFFFF
  // + 1 = 0x80000000 the two XORs give 0xFFFFFFFF and 0x80000001, whose common top bit is set.
  return {value, sum > 0xFFFFFFFF, ((a ^ value) & (b ^ value)) >> 31 != 0};
}

// Takes the overflow apart from the result, so that products and quotients can share it with the
// sums. Without OE the earlier overflow state stays as it was.
void SetArithmeticResult(PowerPCState& state, Instruction inst, u32 result, bool overflow)
{
  state.gpr[inst.RD] = result;
  if (inst.OE)
    state.SetOverflow(overflow);
  // CR0 includes a copy of the summary overflow, so the overflow has to be settled before this.
  if (inst.Rc)
    state.SetCR0(result);
}

void SetSum(PowerPCState& state, Instruction inst, const Sum& sum)
{
  SetArithmeticResult(state, inst, sum.value, sum.overflow);
}

// The caller has already computed the sum, so an old carry that went into it is used up before it
// is replaced here.
void SetSumWithCarry(PowerPCState& state, Instruction inst, const Sum& sum)
{
  state.SetCarry(sum.carry);
  SetSum(state, inst, sum);
}

// There is no overflow to record for these instructions, hence no look at OE.
void SetLogicalResult(PowerPCState& state, Instruction inst, u32 result)
{
  state.gpr[inst.RA] = result;
  if (inst.Rc)
    state.SetCR0(result);
}

/// The high-order products have no OE: the bit stands for nothing there.
void SetHighProduct(PowerPCState& state, Instruction inst, u64 product)
{
  const u32 high = u32(product >> 32);
  state.gpr[inst.RD] = high;
  if (inst.Rc)
    state.SetCR0(high);
}

/// The carry tells that a negative number lost ones, so that adding it rounds toward zero.
void ShiftRightArithmetic(PowerPCState& state, Instruction inst, u32 amount)
{
  // The sign is extended to 64 bits so that amounts from 32 to 63 are valid shifts and leave
  // nothing but copies of the sign.
  const s64 source = s32(state.gpr[inst.RS]);
  const u64 lost_bits = u64(source) & ((u64(1) << amount) - 1);
  // For -5 shifted by 1 the result is -3 and a one is lost, so the carry is set, and -3 + 1 = -2
  // is the quotient rounded toward zero. An amount of 0 makes the mask empty and clears the carry.
  state.SetCarry(source < 0 && lost_bits != 0);
  SetLogicalResult(state, inst, u32(source >> amount));
}

// T decides the kind of order: 0xFFFFFFFF against 1 is less as s32 but greater as u32. The field
// is replaced as a whole, with one relation bit and the current summary overflow.
template <typename T>
void Compare(PowerPCState& state, Instruction inst, T a, T b)
{
  const u32 order = a < b ? PowerPC::CR_LT : a > b ? PowerPC::CR_GT : PowerPC::CR_EQ;
  state.cr.SetField(inst.CRFD, order | (state.GetSummaryOverflow() ? PowerPC::CR_SO : 0));
}

/// Each bit of the TO field asks for one relation.
constexpr bool IsTrapTaken(u32 to, u32 a, u32 b)
{
  // The relations are joined by "or": 0x14 traps on signed less or equal, 0 never traps, and 0x1F
  // traps for any operands. The first two compare as signed, the last two as unsigned.
  return ((to & 0x10) && s32(a) < s32(b)) || ((to & 0x08) && s32(a) > s32(b)) ||
         ((to & 0x04) && a == b) || ((to & 0x02) && a < b) || ((to & 0x01) && a > b);
}
}  // namespace

// The sum wraps at 32 bits and leaves carry, overflow and CR0 alone, which lets it serve for
// addresses too.
void Interpreter::addi(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RD] = cpu.GetBase(inst) + u32(inst.SIMM);
}

// The shift moves the immediate's top bit into the sign position, so no sign extension is needed.
void Interpreter::addis(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RD] = cpu.GetBase(inst) + (inst.UIMM << 16);
}

// RA is read directly, so a field of 0 means the contents of r0. The immediate is sign-extended:
// adding -1 is adding 0xFFFFFFFF, which carries for any value but 0.
void Interpreter::addic(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const Sum sum = Add(a, u32(inst.SIMM));
  cpu.m_state.gpr[inst.RD] = sum.value;
  cpu.m_state.SetCarry(sum.carry);
}

void Interpreter::addic_rc(Interpreter& cpu, Instruction inst)
{
  addic(cpu, inst);
  // RD now holds the sum, so this is right even where RD and RA are one register.
  cpu.m_state.SetCR0(cpu.m_state.gpr[inst.RD]);
}

// Computes SIMM - RA. The carry means "no borrow": for 5 - 3, 0xFFFFFFFC + 5 + 1 = 0x100000002
// gives 2 with the carry set.
void Interpreter::subfic(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const Sum difference = Add(~a, u32(inst.SIMM), 1);
  cpu.m_state.gpr[inst.RD] = difference.value;
  cpu.m_state.SetCarry(difference.carry);
}

// The low 32 bits of a product are the same for signed and unsigned factors, and the unsigned form
// may wrap without undefined behavior.
void Interpreter::mulli(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  cpu.m_state.gpr[inst.RD] = a * u32(inst.SIMM);
}

void Interpreter::cmpi(Interpreter& cpu, Instruction inst)
{
  Compare<s32>(cpu.m_state, inst, s32(cpu.m_state.gpr[inst.RA]), inst.SIMM);
}

// The immediate is extended by zeros here, so it ranges from 0 to 0xFFFF, unlike in cmpi.
void Interpreter::cmpli(Interpreter& cpu, Instruction inst)
{
  Compare<u32>(cpu.m_state, inst, cpu.m_state.gpr[inst.RA], inst.UIMM);
}

// The immediate is sign-extended for the unsigned relations as well, so -1 counts there as
// 0xFFFFFFFF.
void Interpreter::twi(Interpreter& cpu, Instruction inst)
{
  if (IsTrapTaken(inst.TO, cpu.m_state.gpr[inst.RA], u32(inst.SIMM)))
    cpu.TakeTrap();
}

void Interpreter::ori(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RA] = cpu.m_state.gpr[inst.RS] | inst.UIMM;
}

void Interpreter::oris(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RA] = cpu.m_state.gpr[inst.RS] | (inst.UIMM << 16);
}

void Interpreter::xori(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RA] = cpu.m_state.gpr[inst.RS] ^ inst.UIMM;
}

void Interpreter::xoris(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RA] = cpu.m_state.gpr[inst.RS] ^ (inst.UIMM << 16);
}

// Has no Rc bit to ask: CR0 is always set. The upper half of the mask is zero, so the result is at
// most 0xFFFF and never negative.
void Interpreter::andi_rc(Interpreter& cpu, Instruction inst)
{
  const u32 result = cpu.m_state.gpr[inst.RS] & inst.UIMM;
  cpu.m_state.gpr[inst.RA] = result;
  cpu.m_state.SetCR0(result);
}

void Interpreter::andis_rc(Interpreter& cpu, Instruction inst)
{
  const u32 result = cpu.m_state.gpr[inst.RS] & (inst.UIMM << 16);
  cpu.m_state.gpr[inst.RA] = result;
  cpu.m_state.SetCR0(result);
}

// Inserts a rotated field into RA and keeps the bits outside the mask. With RS 0x12345678, SH 8
// and mask 0xFF, the rotation gives 0x34567812, and RA 0xAABBCCDD becomes 0xAABBCC12.
void Interpreter::rlwimix(Interpreter& cpu, Instruction inst)
{
  const u32 mask = inst.RotateMask();
  const u32 inserted = std::rotl(cpu.m_state.gpr[inst.RS], inst.SH) & mask;
  SetLogicalResult(cpu.m_state, inst, inserted | (cpu.m_state.gpr[inst.RA] & ~mask));
}

void Interpreter::rlwinmx(Interpreter& cpu, Instruction inst)
{
  const u32 rotated = std::rotl(cpu.m_state.gpr[inst.RS], inst.SH);
  SetLogicalResult(cpu.m_state, inst, rotated & inst.RotateMask());
}

void Interpreter::rlwnmx(Interpreter& cpu, Instruction inst)
{
  // The low five bits alone count, so 33 rotates by 1.
  const int shift = cpu.m_state.gpr[inst.RB] & 0x1F;
  const u32 rotated = std::rotl(cpu.m_state.gpr[inst.RS], shift);
  SetLogicalResult(cpu.m_state, inst, rotated & inst.RotateMask());
}

void Interpreter::addx(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSum(cpu.m_state, inst, Add(a, b));
}

void Interpreter::addcx(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSumWithCarry(cpu.m_state, inst, Add(a, b));
}

// Adds the upper words of a long sum after addcx has added the lowest ones and left its carry.
void Interpreter::addex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSumWithCarry(cpu.m_state, inst, Add(a, b, cpu.m_state.xer_carry));
}

// Adds -1 and the carry: with RA 0 it gives 0xFFFFFFFF without a carry in, and 0 with one.
void Interpreter::addmex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  SetSumWithCarry(cpu.m_state, inst, Add(a, 0xFFFFFFFF, cpu.m_state.xer_carry));
}

void Interpreter::addzex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  SetSumWithCarry(cpu.m_state, inst, Add(a, 0, cpu.m_state.xer_carry));
}

// Subtracts RA from RB, not the other way round.
void Interpreter::subfx(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSum(cpu.m_state, inst, Add(~a, b, 1));
}

void Interpreter::subfcx(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSumWithCarry(cpu.m_state, inst, Add(~a, b, 1));
}

// The old carry stands in for the 1 of the complement, so a clear carry, a borrow from the lower
// word, takes off one more.
void Interpreter::subfex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetSumWithCarry(cpu.m_state, inst, Add(~a, b, cpu.m_state.xer_carry));
}

void Interpreter::subfmex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  SetSumWithCarry(cpu.m_state, inst, Add(~a, 0xFFFFFFFF, cpu.m_state.xer_carry));
}

void Interpreter::subfzex(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  SetSumWithCarry(cpu.m_state, inst, Add(~a, 0, cpu.m_state.xer_carry));
}

// Only 0x80000000 overflows. It has no positive counterpart and comes out unchanged.
void Interpreter::negx(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  SetSum(cpu.m_state, inst, Add(~a, 0, 1));
}

void Interpreter::mullwx(Interpreter& cpu, Instruction inst)
{
  const s32 a = s32(cpu.m_state.gpr[inst.RA]);
  const s32 b = s32(cpu.m_state.gpr[inst.RB]);
  const s64 product = s64(a) * b;
  // The low word is stored even on overflow: 0x10000 * 0x10000 gives 0, and the product no longer
  // equals its 32-bit part.
  SetArithmeticResult(cpu.m_state, inst, u32(product), product != s32(product));
}

void Interpreter::mulhwx(Interpreter& cpu, Instruction inst)
{
  const s32 a = s32(cpu.m_state.gpr[inst.RA]);
  const s32 b = s32(cpu.m_state.gpr[inst.RB]);
  SetHighProduct(cpu.m_state, inst, u64(s64(a) * b));
}

// The signs matter in the high word: 0xFFFFFFFF squared gives 0xFFFFFFFE here, but 0 in mulhwx,
// where it is (-1) * (-1).
void Interpreter::mulhwux(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetHighProduct(cpu.m_state, inst, u64(a) * b);
}

void Interpreter::divwx(Interpreter& cpu, Instruction inst)
{
  const s32 a = s32(cpu.m_state.gpr[inst.RA]);
  const s32 b = s32(cpu.m_state.gpr[inst.RB]);
  // The manuals leave the quotient open where it overflows. This is what the hardware gives.
  const bool overflow = b == 0 || (u32(a) == 0x80000000 && b == -1);
  // The division must not run in the overflow cases, as both are undefined in C++ and can stop the
  // host program.
  const s32 quotient = overflow ? (a < 0 ? -1 : 0) : a / b;
  SetArithmeticResult(cpu.m_state, inst, u32(quotient), overflow);
}

void Interpreter::divwux(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetArithmeticResult(cpu.m_state, inst, b == 0 ? 0 : a / b, b == 0);
}

void Interpreter::cmp(Interpreter& cpu, Instruction inst)
{
  const s32 a = s32(cpu.m_state.gpr[inst.RA]);
  const s32 b = s32(cpu.m_state.gpr[inst.RB]);
  Compare<s32>(cpu.m_state, inst, a, b);
}

void Interpreter::cmpl(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  Compare<u32>(cpu.m_state, inst, a, b);
}

void Interpreter::tw(Interpreter& cpu, Instruction inst)
{
  const u32 a = cpu.m_state.gpr[inst.RA];
  const u32 b = cpu.m_state.gpr[inst.RB];
  if (IsTrapTaken(inst.TO, a, b))
    cpu.TakeTrap();
}

void Interpreter::andx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, s & b);
}

// The complement applies to RB, so RB names the bits to clear.
void Interpreter::andcx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, s & ~b);
}

void Interpreter::orx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, s | b);
}

void Interpreter::orcx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, s | ~b);
}

void Interpreter::xorx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, s ^ b);
}

void Interpreter::nandx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, ~(s & b));
}

void Interpreter::norx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, ~(s | b));
}

void Interpreter::eqvx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  const u32 b = cpu.m_state.gpr[inst.RB];
  SetLogicalResult(cpu.m_state, inst, ~(s ^ b));
}

// The cast to a signed byte drops the upper bits and the way back repeats its sign: 0x80 becomes
// 0xFFFFFF80.
void Interpreter::extsbx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  SetLogicalResult(cpu.m_state, inst, u32(s8(s)));
}

void Interpreter::extshx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  SetLogicalResult(cpu.m_state, inst, u32(s16(s)));
}

// A source of 0 counts 32.
void Interpreter::cntlzwx(Interpreter& cpu, Instruction inst)
{
  const u32 s = cpu.m_state.gpr[inst.RS];
  SetLogicalResult(cpu.m_state, inst, u32(std::countl_zero(s)));
}

void Interpreter::slwx(Interpreter& cpu, Instruction inst)
{
  const u32 amount = cpu.m_state.gpr[inst.RB] & 0x3F;  // from 32 on nothing is left
  // Widening keeps amounts up to 63 defined, where a 32-bit shift would not be. The cut back to 32
  // bits drops what moved out.
  SetLogicalResult(cpu.m_state, inst, u32(u64(cpu.m_state.gpr[inst.RS]) << amount));
}

void Interpreter::srwx(Interpreter& cpu, Instruction inst)
{
  const u32 amount = cpu.m_state.gpr[inst.RB] & 0x3F;  // from 32 on nothing is left
  SetLogicalResult(cpu.m_state, inst, u32(u64(cpu.m_state.gpr[inst.RS]) >> amount));
}

// Amounts from 32 to 63 are kept, not wrapped: they give 0 or 0xFFFFFFFF by the sign.
void Interpreter::srawx(Interpreter& cpu, Instruction inst)
{
  ShiftRightArithmetic(cpu.m_state, inst, cpu.m_state.gpr[inst.RB] & 0x3F);
}

void Interpreter::srawix(Interpreter& cpu, Instruction inst)
{
  ShiftRightArithmetic(cpu.m_state, inst, inst.SH);
}
