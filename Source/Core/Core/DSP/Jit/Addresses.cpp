/*
 * Emits x86 code that moves an address register by one or by an index and wraps it inside the
 * buffer given by its WRn. Each update loads the registers, computes the new address in EAX,
 * collects by XOR the bits where carries occurred, and lets a wrap step correct EAX before it is
 * written back. ECX holds first the index and then the mask, so the index must be used up before
 * EmitWrapMask runs.
 */
#include "Core/DSP/Jit/DSPJitEmitter.h"

namespace DSP
{
using namespace X64;

// The arithmetic is that of `RegisterFile`, in 32 bits: EAX is the result and EDX is WRn.

/// Returns a scratch register with a copy of ARn, to gather the carries in.
X64Reg DSPJitEmitter::EmitBeginAddressUpdate(u32 n)
{
  m_cache.ReadReg(REG_WR0 + n, RDX, ZeroExtend);
  m_cache.ReadReg(REG_AR0 + n, RAX, ZeroExtend);
  const X64Reg carries = m_cache.GetFreeXReg();
  MOV(32, Reg(carries), Reg(EAX));
  return carries;
}

void DSPJitEmitter::EmitEndAddressUpdate(u32 n, X64Reg carries)
{
  m_cache.PutXReg(carries);
  // Only 16 bits are written back, so any carry beyond bit 15 disappears.
  m_cache.WriteReg(REG_AR0 + n, Reg(AX));
}

/// Into ECX.
void DSPJitEmitter::EmitWrapMask()
{
  // The mask is WRn doubled, with bit 1 set in any case: a WRn of 7 gives 14, and 0 gives 2.
  LEA(32, ECX, Mem(RDX, RDX));
  OR(32, Reg(ECX), Imm8(2));
}

void DSPJitEmitter::EmitWrapUpwards(X64Reg carries)
{
  EmitWrapMask();
  AND(32, Reg(carries), Reg(ECX));
  CMP(32, Reg(EDX), Reg(carries));
  const PendingJump inside = J_CC(CC::AE);
  // The jump was not taken, so WRn is below the masked carries and the borrow is set. SBB thus
  // subtracts WRn + 1, the buffer length, in one instruction.
  SBB(32, Reg(EAX), Reg(EDX));  // the carry is set
  SetJumpTarget(inside);
}

void DSPJitEmitter::EmitWrapDownwards(X64Reg carries)
{
  EmitWrapMask();
  AND(32, Reg(carries), Reg(ECX));
  LEA(32, ECX, Mem(RAX, RDX, 1, 1));
  XOR(32, Reg(ECX), Reg(EAX));
  AND(32, Reg(ECX), Reg(carries));
  // A result at or below WRn means the step crossed the lower edge. With WRn 7, going from 8 down
  // by 1 gives 7 and masked carries of 0, so 8 is added and the address becomes 15.
  CMP(32, Reg(ECX), Reg(EDX));
  const PendingJump inside = J_CC(CC::A);
  LEA(32, EAX, Mem(RAX, RDX, 1, 1));
  SetJumpTarget(inside);
}

void DSPJitEmitter::EmitAddrIncrement(u32 n)
{
  const X64Reg carries = EmitBeginAddressUpdate(n);
  ADD(32, Reg(EAX), Imm8(1));
  XOR(32, Reg(carries), Reg(EAX));
  EmitWrapMask();
  // With WRn 7, going from 7 to 8 changes bits 15, which is above the mask of 14, so 8 - 7 - 1
  // gives 0. Going from 6 to 7 changes only bit 0 and stays.
  CMP(32, Reg(ECX), Reg(carries));
  const PendingJump inside = J_CC(CC::AE);
  SBB(32, Reg(EAX), Reg(EDX));  // the carry is set
  SetJumpTarget(inside);
  EmitEndAddressUpdate(n, carries);
}

void DSPJitEmitter::EmitAddrDecrement(u32 n)
{
  const X64Reg carries = EmitBeginAddressUpdate(n);
  // Going down by one is done as adding WRn and then taking off WRn + 1 unless the lower edge was
  // hit. With WRn 7, 10 becomes 17 and then 9, while 8 becomes 15 and stays.
  ADD(32, Reg(EAX), Reg(EDX));
  XOR(32, Reg(carries), Reg(EAX));
  EmitWrapUpwards(carries);
  EmitEndAddressUpdate(n, carries);
}

void DSPJitEmitter::EmitAddrOffset(u32 n, u32 index, bool subtract)
{
  m_cache.ReadReg(REG_IX0 + index, RCX, SignExtend);
  const X64Reg carries = EmitBeginAddressUpdate(n);
  if (subtract)
    NOT(32, Reg(ECX));
  // After the NOT, the extra 1 completes the two's complement, so the sum is ARn minus the index.
  LEA(32, EAX, Mem(RAX, RCX, 1, subtract));
  XOR(32, Reg(carries), Reg(ECX));
  XOR(32, Reg(carries), Reg(EAX));

  // Subtracting -32768 counts as going down.
  CMP(32, Reg(ECX), Imm32(subtract ? 0x7FFF : 0x8000));
  // As an unsigned number a sign-extended negative index is at least 0xFFFF8000, so one comparison
  // splits by direction. When subtracting, the index is inverted, so 0 and positive ones end up on
  // the downward side.
  const PendingJump downwards = J_CC(CC::AE);
  EmitWrapUpwards(carries);
  const PendingJump done = J();
  SetJumpTarget(downwards);
  EmitWrapDownwards(carries);
  SetJumpTarget(done);
  EmitEndAddressUpdate(n, carries);
}

void DSPJitEmitter::EmitAddrStep(u32 n, AddressStep step)
{
  if (step == AddressStep::Decrement)
    EmitAddrDecrement(n);
  else if (step == AddressStep::Increment)
    EmitAddrIncrement(n);
  else if (step == AddressStep::AddIndex)
    EmitAddrAdd(n, n);
}

void DSPJitEmitter::dar(u16 word)
{
  EmitAddrDecrement(Bits(word, 0, 1));
}

void DSPJitEmitter::iar(u16 word)
{
  EmitAddrIncrement(Bits(word, 0, 1));
}

void DSPJitEmitter::subarn(u16 word)
{
  EmitAddrSub(Bits(word, 0, 1));
}

void DSPJitEmitter::addarn(u16 word)
{
  EmitAddrAdd(Bits(word, 0, 1), Bits(word, 2, 3));
}
}  // namespace DSP
