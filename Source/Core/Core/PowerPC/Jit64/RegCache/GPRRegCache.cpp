/*
 * Supplies the shared register cache with what is particular to general registers: their homes,
 * 32-bit moves and the host registers that serve. It also joins the cache to constant propagation,
 * so a register can have a known value while it is neither at home nor in a host register. Such a
 * value becomes an immediate when an op uses it, or when a load or a flush needs it.
 */
#include "Core/PowerPC/Jit64/RegCache/GPRRegCache.h"

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

using namespace X64;

void GPRRegCache::SetConstant32(u32 preg, u32 value, bool discard)
{
  // The discard forgets the old value without a store. From then on the constant is the sole
  // record of the register, until a store or a load writes it out.
  if (discard)
    DiscardGuestReg(preg);
  m_jit.GetConstantPropagation().SetGPR(preg, value);
}

u32 GPRRegCache::Imm32(u32 preg) const
{
  ASSERT(LogType::Recompiler, m_jit.GetConstantPropagation().HasGPR(preg));
  return m_jit.GetConstantPropagation().GetGPR(preg);
}

RCOperand GPRRegCache::ClaimOrZero(u32 preg)
{
  return preg == 0 ? RCOperand::Constant32(0) : Claim(preg, RCAccess::In);
}

bool GPRRegCache::HoldsConstant(u32 preg) const
{
  return m_jit.GetConstantPropagation().HasGPR(preg);
}

void GPRRegCache::DropConstant(u32 preg)
{
  m_jit.GetConstantPropagation().Forget(GuestRegisterSet::Of(preg));
}

X64Operand GPRRegCache::HomeLocation(u32 preg) const
{
  return GuestState::gpr(preg);
}

X64Operand GPRRegCache::CurrentOperand(u32 preg) const
{
  // The realized claim decides, not the mere presence of a host copy, since a register can have
  // both a host copy and a known constant.
  switch (m_constraints[preg].realized_as)
  {
    case RCRealized::InHostReg:
      return Reg(RX(preg));
    case RCRealized::AsConstant:
      return X64::Imm32(Imm32(preg));
    default:
      return HomeLocation(preg);
  }
}

void GPRRegCache::EmitStore(u32 preg, const X64Operand& destination, RCDiscardPolicy policy)
{
  if (m_regs[preg].IsInHostRegister())
    m_jit.MOV(32, destination, Reg(RX(preg)));
  else if (HoldsConstant(preg))
    m_jit.MOV(32, destination, X64::Imm32(Imm32(preg)));
  else
    ASSERT(LogType::Recompiler, policy == RCDiscardPolicy::Tolerate);
}

void GPRRegCache::EmitLoad(u32 preg, X64Reg destination)
{
  // The home of a discarded register is stale, so a known constant goes first. MOV serves even for
  // 0, where XOR would change the flags.
  m_jit.MOV(32, Reg(destination),
            HoldsConstant(preg) ? X64::Imm32(Imm32(preg)) : HomeLocation(preg));
}

// RAX and RDX are left out, so the cache never binds a guest register there and emitters can use
// them without taking them.
std::span<const X64Reg> GPRRegCache::AllocationOrder() const
{
  // First those that survive a host call; last RCX, which shifts and routines ask for.
  static constexpr X64Reg ORDER[] = {RSI, RDI, R14, R15, R13, R12, R8, R9, R10, R11, RCX};
  return ORDER;
}

GuestRegisterSet GPRRegCache::RegsUsedAhead() const
{
  return m_jit.GetCompileState().current_op->gprs_in_use;
}

GuestRegisterSet GPRRegCache::RegsBeforeNextUse(u32 preg, u32 count) const
{
  GuestRegisterSet used;
  for (const AnalyzedOp& op : std::span(m_jit.GetCompileState().current_op + 1, count))
  {
    if (op.gprs_read.Contains(preg))
      break;
    used |= op.gprs_read;
  }
  return used;
}
