/*
 * Emits the code that tests and changes the DSP's status register and derives its result flags.
 * The emitters of result flags first clear the bits in OfResult, then OR in those that apply, with
 * host jumps around the ORs. They emit nothing when SrUpdateNeeded() is false. Working out the
 * flags destroys the tested value, so callers must be done with it.
 */
#include "Common/Alert.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

namespace
{
// This is 0xFFC0, so LogicZero and OverflowSticky outlive an update.
constexpr X64Operand ALL_BUT_RESULT_FLAGS = Imm16(u16(~SrFlag::OfResult));
}  // namespace

void DSPJitEmitter::EmitTestSr(u16 mask)
{
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  TEST(16, status, Imm16(mask));
  m_cache.PutReg(REG_SR, false);
}

void DSPJitEmitter::EmitSetSrBits(u16 mask)
{
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  OR(16, status, Imm16(mask));
  m_cache.PutReg(REG_SR);
  // sr_shadow changes while emitting, the register itself only when the emitted code runs.
  sr_shadow |= mask;
}

void DSPJitEmitter::EmitClearSrBits(u16 mask)
{
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  AND(16, status, Imm16(u16(~mask)));
  m_cache.PutReg(REG_SR);
  sr_shadow &= ~mask;
}

void DSPJitEmitter::EmitOrUnless(HostCondition condition, const X64Operand& status, u16 mask)
{
  const PendingJump skip = J_CC(condition);
  OR(16, status, Imm16(mask));
  SetJumpTarget(skip);
}

/// ArithZero and Sign of a value of 16 or 64 bits, and TopTwoEqual.
void DSPJitEmitter::EmitTopBitsFlags(const X64Operand& status, int bits, X64Reg val)
{
  // Both jumps below use the flags of this one TEST; an OR between them would replace those flags.
  TEST(bits, Reg(val), Reg(val));
  const PendingJump positive = J_CC(CC::G);
  const PendingJump negative = J_CC(CC::S);
  OR(16, status, Imm16(SrFlag::ArithZero));
  const PendingJump zero = J();
  SetJumpTarget(negative);
  OR(16, status, Imm16(SrFlag::Sign));
  SetJumpTarget(positive);
  SetJumpTarget(zero);

  // Doubling overflows exactly when the two top bits differ.
  ADD(bits == 16 ? 16 : 32, Reg(val), Reg(val));
  // Doubling 0xC000 gives 0x8000 without overflow, so the flag is set; doubling 0x4000 overflows
  // and skips it.
  EmitOrUnless(CC::O, status, SrFlag::TopTwoEqual);
}

void DSPJitEmitter::EmitAboveS32(const X64Operand& status, X64Reg val, X64Reg scratch)
{
  MOVSX(64, 32, scratch, Reg(val));
  CMP(64, Reg(scratch), Reg(val));
  EmitOrUnless(CC::E, status, SrFlag::AboveS32);
}

/// Only sets flags: the caller has cleared them.
void DSPJitEmitter::Update_SR_Register(X64Reg val, X64Reg scratch)
{
  ASSERT(LogType::DSP, val != scratch);
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  // This has to come first, because EmitTopBitsFlags doubles val in place.
  EmitAboveS32(status, val, scratch);
  EmitTopBitsFlags(status, 64, val);
  m_cache.PutReg(REG_SR);
}

void DSPJitEmitter::EmitSrFlags64(X64Reg val, X64Reg scratch)
{
  if (!SrUpdateNeeded())
    return;
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  AND(16, status, ALL_BUT_RESULT_FLAGS);
  m_cache.PutReg(REG_SR);
  Update_SR_Register(val, scratch);
}

/// All three are sign-extended from 40 bits, so the tests of 64 bits give the carry and the
/// overflow of 40.
void DSPJitEmitter::EmitSrFlagsAddSub(X64Reg old, X64Reg addend, X64Reg result, X64Reg scratch,
                                      bool subtract)
{
  if (!SrUpdateNeeded())
    return;
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  AND(16, status, ALL_BUT_RESULT_FLAGS);
  CMP(64, Reg(old), Reg(result));
  // An addition carried if its result is below old, unsigned. A subtraction had no borrow if old
  // is at least the result, so subtracting 0 sets Carry.
  EmitOrUnless(subtract ? CC::B : CC::BE, status, SrFlag::Carry);

  // Overflow: the result's sign is that of neither term.
  MOV(64, Reg(scratch), Reg(addend));
  if (subtract)
    NEG(64, Reg(scratch));
  XOR(64, Reg(scratch), Reg(result));
  XOR(64, Reg(result), Reg(old));
  TEST(64, Reg(scratch), Reg(result));
  EmitOrUnless(CC::NS, status, SrFlag::Overflow | SrFlag::OverflowSticky);
  // This undoes the XOR above, since Update_SR_Register needs the real result.
  XOR(64, Reg(result), Reg(old));

  m_cache.PutReg(REG_SR);
  Update_SR_Register(result, scratch);
}

void DSPJitEmitter::EmitSrFlags16(X64Reg val)
{
  if (!SrUpdateNeeded())
    return;
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  AND(16, status, ALL_BUT_RESULT_FLAGS);
  EmitTopBitsFlags(status, 16, val);
  m_cache.PutReg(REG_SR);
}

void DSPJitEmitter::EmitSrFlags16Above32(X64Reg val, X64Reg acc, X64Reg scratch)
{
  if (!SrUpdateNeeded())
    return;
  EmitSrFlags16(val);
  X64Operand status;
  m_cache.GetReg(REG_SR, status);
  // This must follow EmitSrFlags16, which clears AboveS32. It tests acc, which can't be the same
  // register as val, as that has been doubled.
  EmitAboveS32(status, acc, scratch);
  m_cache.PutReg(REG_SR);
}
}  // namespace DSP
