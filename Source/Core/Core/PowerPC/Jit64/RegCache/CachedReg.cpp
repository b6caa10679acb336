/*
 * Carries out the state changes in the register caches' books and checks them with assertions:
 * where a guest register's value is, how many locks it has, and what the claims of an op ask for
 * together. No host code is emitted here; that is left to the caches, which record its effect
 * through these methods.
 */
#include "Core/PowerPC/Jit64/RegCache/CachedReg.h"

#include "Common/Alert.h"

X64Reg CachedReg::GetHostRegister() const
{
  ASSERT(LogType::Recompiler, m_in_host_register);
  return m_host_register;
}

// Leaves m_in_home as it was: after a load the value is in both places, and a caller that writes
// adds SetDirty.
void CachedReg::SetBound(X64Reg host_register)
{
  m_host_register = host_register;
  m_in_host_register = true;
}

void CachedReg::SetFlushed(bool keep_host_register)
{
  ASSERT(LogType::Recompiler, !m_revertable);
  m_in_home = true;
  m_in_host_register &= keep_host_register;
}

void CachedReg::SetDiscarded()
{
  ASSERT(LogType::Recompiler, !m_revertable);
  m_in_home = false;
  m_in_host_register = false;
}

void CachedReg::Unlock()
{
  ASSERT(LogType::Recompiler, IsLocked());
  // Subtracts 1 while locked and 0 otherwise, so the count cannot wrap below zero.
  m_lock_count -= IsLocked();
}

void X64CachedReg::Unlock()
{
  ASSERT(LogType::Recompiler, IsLocked());
  m_lock_count -= IsLocked();
}

static bool AllowsImmediate(RCPlacement placement)
{
  return placement == RCPlacement::HostRegOrImm || placement == RCPlacement::Anywhere;
}

static bool AllowsMemory(RCPlacement placement)
{
  return placement == RCPlacement::HostRegOrMem || placement == RCPlacement::Anywhere;
}

void RegConstraint::AddConstraint(RCAccess mode, RCPlacement loc, bool should_revertable)
{
  if (realized_as != RCRealized::Unset)
  {
    ASSERT(LogType::Recompiler, IsCompatible(mode, loc, should_revertable));
    return;
  }
  // Claims add up: a HostReg read and an Anywhere write of one register set reads, writes, no_imm
  // and no_mem.
  wants_revertable |= should_revertable;
  no_imm |= !AllowsImmediate(loc);
  no_mem |= !AllowsMemory(loc);
  reads |= mode != RCAccess::Out;
  writes |= mode != RCAccess::In;
}

bool RegConstraint::IsCompatible(RCAccess mode, RCPlacement loc, bool should_revertable) const
{
  const bool is_placed = realized_as == RCRealized::InHostReg ||
                         (realized_as == RCRealized::AsConstant && AllowsImmediate(loc)) ||
                         (realized_as == RCRealized::InMemory && AllowsMemory(loc));
  // A later read needs an earlier one, since a claim that just writes is realized without a load.
  return is_placed && (wants_revertable || !should_revertable) &&
         (reads || mode == RCAccess::Out) && (writes || mode == RCAccess::In);
}
