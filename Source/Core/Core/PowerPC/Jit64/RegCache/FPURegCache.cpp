/*
 * Supplies the shared register cache with what is particular to floating-point registers: where
 * their homes are, how both lanes move at once and which host registers serve. Constants are not
 * tracked for them, so a claim is realized in a host register or in memory.
 */
#include "Core/PowerPC/Jit64/RegCache/FPURegCache.h"

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;

bool FPURegCache::HoldsConstant(u32) const
{
  return false;
}

void FPURegCache::DropConstant(u32) {}

X64Operand FPURegCache::HomeLocation(u32 preg) const
{
  return GuestState::ps(preg);
}

X64Operand FPURegCache::CurrentOperand(u32 preg) const
{
  return m_regs[preg].IsInHostRegister() ? Reg(RX(preg)) : HomeLocation(preg);
}

void FPURegCache::EmitStore(u32 preg, const X64Operand& destination, RCDiscardPolicy policy)
{
  // Without a host register there is nothing to store from, as no constant can stand in; Tolerate
  // lets that pass.
  if (m_regs[preg].IsInHostRegister())
    m_jit.MOVAPS(destination, RX(preg));
  else
    ASSERT(LogType::Recompiler, policy == RCDiscardPolicy::Tolerate);
}

void FPURegCache::EmitLoad(u32 preg, X64Reg destination)
{
  // MOVAPS moves 16 bytes and faults on a memory operand that is not 16-byte aligned.
  m_jit.MOVAPS(destination, HomeLocation(preg));
}

std::span<const X64Reg> FPURegCache::AllocationOrder() const
{
  // First those that survive a host call. XMM0 and XMM1 are the emitters' own.
  static constexpr X64Reg ORDER[] = {XMM6,  XMM7,  XMM8,  XMM9, XMM10, XMM11, XMM12,
                                     XMM13, XMM14, XMM15, XMM5, XMM4,  XMM3,  XMM2};
  return ORDER;
}

GuestRegisterSet FPURegCache::RegsUsedAhead() const
{
  return m_jit.GetCompileState().current_op->fprs_in_use;
}

GuestRegisterSet FPURegCache::RegsBeforeNextUse(u32 preg, u32 count) const
{
  GuestRegisterSet used;
  // The count must not exceed the ops left in the block. An op that merely writes preg does not
  // end the walk.
  for (const AnalyzedOp& op : std::span(m_jit.GetCompileState().current_op + 1, count))
  {
    if (op.fprs_read.Contains(preg))
      break;
    used |= op.fprs_read;
  }
  return used;
}
