/*
 * Decides at compile time which host register holds which guest register, and emits the loads and
 * stores that this takes. Claims gather constraints and locks; RealizeConstraint then settles on
 * an immediate, the home in memory or a host register, and the last handle released clears the
 * constraint. m_regs and m_xregs describe the same bindings from both sides and have to change
 * together. When no host register is free, the cheapest one to lose is evicted.
 */
#include "Core/PowerPC/Jit64/RegCache/JitRegCache.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Common/Alert.h"
#include "Core/PowerPC/Jit64/Jit64.h"

void JitRegCache::Start()
{
  m_regs = {};
  m_xregs = {};
  m_constraints = {};
  m_claimed = {};
}

template <typename Handle>
Handle JitRegCache::AddClaim(u32 preg, RCAccess access, RCPlacement placement, bool revertable)
{
  // A claim leaves its mark in three places: the constraint, the set of claimed registers and the
  // lock that keeps GetFreeXReg from evicting it. UnlockGuestRegister takes them back.
  m_constraints[preg].AddConstraint(access, placement, revertable);
  m_claimed.Add(preg);
  m_regs[preg].Lock();
  return Handle(this, Handle::Kind::GuestRegister, preg);
}

RCOperand JitRegCache::Claim(u32 preg, RCAccess access)
{
  return AddClaim<RCOperand>(preg, access, RCPlacement::Anywhere);
}

RCOperand JitRegCache::ClaimNoImm(u32 preg, RCAccess access)
{
  return AddClaim<RCOperand>(preg, access, RCPlacement::HostRegOrMem);
}

RCOperand JitRegCache::ClaimRegOrImm(u32 preg, RCAccess access)
{
  return AddClaim<RCOperand>(preg, access, RCPlacement::HostRegOrImm);
}

RCHostReg JitRegCache::ClaimReg(u32 preg, RCAccess access)
{
  return AddClaim<RCHostReg>(preg, access, RCPlacement::HostReg);
}

RCHostReg JitRegCache::ClaimRegRevertable(u32 preg, RCAccess access)
{
  return AddClaim<RCHostReg>(preg, access, RCPlacement::HostReg, true);
}

RCHostReg JitRegCache::TakeScratch()
{
  return TakeScratch(GetFreeXReg());
}

RCHostReg JitRegCache::TakeScratch(X64Reg reg)
{
  ASSERT_MSG(LogType::Recompiler, reg < m_xregs.size(), "Flushing non-existent reg {}", u32(reg));
  if (reg >= m_xregs.size())
    return {};
  // A register that came from GetFreeXReg is free already, and this does nothing. One that was
  // asked for by name may still hold a guest register.
  FlushX(reg);
  m_xregs[reg].Lock();
  return RCHostReg(this, RCHostReg::Kind::HostRegister, reg);
}

void JitRegCache::FlushX(X64Reg reg)
{
  ASSERT(LogType::Recompiler, !m_xregs[reg].IsLocked());
  if (!m_xregs[reg].IsFree())
  {
    StoreFromRegister(m_xregs[reg].GetGuestRegister(), RCFlushMode::Release,
                      RCDiscardPolicy::Strict);
  }
}

// Picks the cheapest place that the summed claims allow. A known constant that the op also writes
// goes to a host register even if memory would do: it is loaded if the op reads it, marked dirty,
// and its constant is dropped.
void JitRegCache::RealizeConstraint(u32 preg)
{
  if (IsRealized(preg))
    return;
  RegConstraint& wanted = m_constraints[preg];
  if (wanted.wants_revertable)
  {
    // Puts the old value at home while the host copy stays, so that Revert can return to it by
    // dropping the host register.
    StoreFromRegister(preg, RCFlushMode::KeepHostReg, RCDiscardPolicy::Strict);
  }
  else if (HoldsConstant(preg))
  {
    if (!wanted.writes && !wanted.no_imm)
    {
      wanted.realized_as = RCRealized::AsConstant;
      return;
    }
  }
  else if (!m_regs[preg].IsInHostRegister() && !wanted.no_mem)
  {
    // A discarded register does not get here, as its value is a known constant; the home therefore
    // holds the current value.
    wanted.realized_as = RCRealized::InMemory;
    return;
  }
  BindToRegister(preg, wanted.reads, wanted.writes);
  wanted.realized_as = RCRealized::InHostReg;
  if (wanted.wants_revertable)
    m_regs[preg].SetRevertable(true);
}

void JitRegCache::UnlockGuestRegister(u32 preg)
{
  m_regs[preg].Unlock();
  // Several handles may lock one register, and the constraint has to last as long as the last of
  // them.
  if (m_regs[preg].IsLocked())
    return;
  m_constraints[preg] = {};
  m_claimed.Remove(preg);
}

void JitRegCache::BindToRegister(u32 i, bool load, bool make_dirty)
{
  if (!m_regs[i].IsInHostRegister())
  {
    const X64Reg xr = GetFreeXReg();
    if (xr == X64::INVALID_REG)
      return;
    ASSERT_MSG(LogType::Recompiler, !m_xregs[xr].IsLocked(),
               "GetFreeXReg returned locked register");
    ASSERT_MSG(LogType::Recompiler, !m_regs[i].IsRevertable(), "Invalid transaction state");
    ASSERT_MSG(LogType::Recompiler,
               std::ranges::none_of(m_regs, [xr](const auto& r)
                                    { return r.IsInHostRegister() && r.GetHostRegister() == xr; }),
               "Xreg {} already bound", u32(xr));
    // A claim that does not read skips the load, so the host register has no meaningful value
    // until the op writes it.
    if (load)
      EmitLoad(i, xr);
    m_xregs[xr].Bind(i);
    m_regs[i].SetBound(xr);
  }
  if (make_dirty)
  {
    // This comes after the load, which may take its value from the constant that is dropped here.
    m_regs[i].SetDirty();
    DropConstant(i);
  }
  ASSERT_MSG(LogType::Recompiler, !m_xregs[RX(i)].IsLocked(),
             "WTF, this reg ({} -> {}) should have been flushed", i, u32(RX(i)));
}

X64Reg JitRegCache::GetFreeXReg()
{
  const std::span<const X64Reg> order = AllocationOrder();
  for (const X64Reg reg : order)
  {
    if (m_xregs[reg].IsFree() && !m_xregs[reg].IsLocked())
      return reg;
  }

  X64Reg victim = X64::INVALID_REG;
  float lowest_cost = std::numeric_limits<float>::max();
  for (const X64Reg reg : order)
  {
    // The order of the tests matters: a scratch register is locked but has no guest register, and
    // its NONE would index far outside m_regs. Whatever is unlocked here holds a guest register,
    // or the first pass would have returned it.
    if (m_xregs[reg].IsLocked() || m_regs[m_xregs[reg].GetGuestRegister()].IsLocked())
      continue;
    const float cost = GetEvictionCost(m_xregs[reg].GetGuestRegister());
    // Strictly lower, so among equals the one earlier in the allocation order goes.
    if (cost < lowest_cost)
    {
      lowest_cost = cost;
      victim = reg;
    }
  }
  if (victim == X64::INVALID_REG)
    ASSERT_MSG(LogType::Recompiler, false, "Regcache ran out of regs");
  else
    FlushX(victim);
  return victim;
}

/// A store now, and a load later that hurts the more the sooner it comes.
float JitRegCache::GetEvictionCost(u32 preg) const
{
  constexpr s32 MAX_LOOKAHEAD = 64;  // or compile time grows with the square of a block's length

  float cost = m_regs[preg].IsInHome() ? 0 : 2;
  if (RegsUsedAhead().Contains(preg))
  {
    const s32 lookahead = std::min(m_jit.GetCompileState().ops_remaining, MAX_LOOKAHEAD);
    const u32 others = RegsBeforeNextUse(preg, u32(lookahead)).Count();
    // A dirty register with 3 others read before its next use costs 2 + 1 + 2 * (5 - log2(4)) = 9.
    // No more than 31 others can come before it, so the bracket does not fall below 0.
    cost += 1 + 2 * (5 - std::log2(float(1 + others)));
  }
  return cost;
}

void JitRegCache::StoreFromRegister(u32 i, RCFlushMode mode, RCDiscardPolicy policy)
{
  ASSERT_MSG(LogType::Recompiler, !m_regs[i].IsRevertable(),
             "Register transaction on {} is in progress!", i);
  if (!m_regs[i].IsInHome())
    EmitStore(i, HomeLocation(i), policy);
  // RX needs the binding, so the host register is released before SetFlushed forgets it.
  if (mode == RCFlushMode::Release && m_regs[i].IsInHostRegister())
    m_xregs[RX(i)].Release();
  m_regs[i].SetFlushed(mode != RCFlushMode::Release);
}

void JitRegCache::Flush(GuestRegisterSet regs, RCDiscardPolicy policy)
{
  ASSERT_MSG(LogType::Recompiler, std::ranges::none_of(m_xregs, &X64CachedReg::IsLocked),
             "Someone forgot to unlock a X64 reg");
  for (const u32 i : regs)
  {
    ASSERT_MSG(LogType::Recompiler, !m_regs[i].IsLocked(),
               "Someone forgot to unlock PPC reg {} (X64 reg {}).", i, u32(RX(i)));
    ASSERT_MSG(LogType::Recompiler, !m_regs[i].IsRevertable(),
               "Register transaction is in progress for {}!", i);
    // The second test catches discarded registers, whose constants have to be stored although no
    // host register holds them.
    if (m_regs[i].IsInHostRegister() || !m_regs[i].IsInHome())
      StoreFromRegister(i, RCFlushMode::Release, policy);
  }
}

void JitRegCache::Reset(GuestRegisterSet regs)
{
  for (const u32 i : regs)
  {
    ASSERT_MSG(LogType::Recompiler, !m_regs[i].IsInHostRegister(),
               "Attempted to reset a loaded register (did you mean to flush it?)");
    m_regs[i].SetFlushed(false);
  }
}

void JitRegCache::DiscardGuestReg(u32 preg)
{
  if (m_regs[preg].IsInHostRegister())
    m_xregs[RX(preg)].Release();
  m_regs[preg].SetDiscarded();
}

void JitRegCache::Commit()
{
  for (CachedReg& reg : m_regs)
    reg.SetRevertable(false);
}

void JitRegCache::Revert()
{
  for (CachedReg& reg : m_regs)
  {
    if (!reg.IsRevertable())
      continue;
    // The new value is dropped without a store, as the home still has the old one. The revertable
    // mark must go before SetFlushed, which asserts against it.
    m_xregs[reg.GetHostRegister()].Release();
    reg.SetRevertable(false);
    reg.SetFlushed(false);
  }
}

X64Reg JitRegCache::RX(u32 preg) const
{
  ASSERT_MSG(LogType::Recompiler, m_regs[preg].IsInHostRegister(), "Not in host register - {}",
             preg);
  return m_regs[preg].IsInHostRegister() ? m_regs[preg].GetHostRegister() : X64Reg(0);
}

HostRegisterSet JitRegCache::HostRegsInUse() const
{
  HostRegisterSet in_use;
  // A scratch register counts too: it is free of any guest register but locked.
  for (u32 i = 0; i < m_xregs.size(); ++i)
    in_use.Set(i, !m_xregs[i].IsFree() || m_xregs[i].IsLocked());
  return in_use;
}

bool JitRegCache::IsAllUnlocked() const
{
  // A guest register is locked for as long as its constraint is active.
  return !IsAnyConstraintActive() && std::ranges::none_of(m_xregs, &X64CachedReg::IsLocked);
}

// Copies the bindings from both sides. Constraints are not copied, so no claim on a guest register
// may be open at either end of the fork.
RCForkGuard::RCForkGuard(JitRegCache& cache)
    : m_cache(&cache), m_regs(cache.m_regs), m_xregs(cache.m_xregs)
{
  const JitRegCache* const rc = m_cache;
  ASSERT(LogType::Recompiler, !rc->IsAnyConstraintActive());
}

void RCForkGuard::EndFork()
{
  // Clearing the pointer makes the destructor do nothing after an explicit call.
  JitRegCache* const rc = std::exchange(m_cache, nullptr);
  if (!rc)
    return;
  ASSERT(LogType::Recompiler, !rc->IsAnyConstraintActive());
  rc->m_regs = m_regs;
  rc->m_xregs = m_xregs;
}
