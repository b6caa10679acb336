#pragma once

#include <array>
#include <span>

#include "Core/PowerPC/Jit64/RegCache/CachedReg.h"
#include "Core/PowerPC/Jit64/RegCache/RCHandles.h"

class Jit64;

enum class RCFlushMode : u8
{
  Release = 0,
  KeepHostReg = 1,
};

/// What it means to store a register whose value is nowhere.
enum class RCDiscardPolicy : u8
{
  Strict = 0,    // a fault of the recompiler
  Tolerate = 1,  // nothing is stored
};

/// Keeps one file of guest registers in host registers while a block is compiled.
///
/// An emitter claims each register that its instruction touches, realizes all handles, and only
/// then takes operands from them. It releases them before a flush or a fork. Nothing that a cache
/// emits changes the host's flags.
class JitRegCache
{
public:
  explicit JitRegCache(Jit64& jit) : m_jit(jit) {}
  virtual ~JitRegCache() = default;
  JitRegCache(const JitRegCache&) = delete;
  JitRegCache& operator=(const JitRegCache&) = delete;

  /// A block begins with every register at home.
  void Start();

  RCOperand Claim(u32 preg, RCAccess access);
  RCOperand ClaimNoImm(u32 preg, RCAccess access);
  RCOperand ClaimRegOrImm(u32 preg, RCAccess access);
  RCHostReg ClaimReg(u32 preg, RCAccess access);
  /// On the op's exception path the register has the value from before the op.
  RCHostReg ClaimRegRevertable(u32 preg, RCAccess access);
  RCHostReg TakeScratch();
  /// Before anything is realized: what the register holds has to leave.
  RCHostReg TakeScratch(X64Reg reg);

  /// Stores what is not at home, and gives up the host registers.
  void Flush(GuestRegisterSet regs = GuestRegisterSet::All(),
             RCDiscardPolicy policy = RCDiscardPolicy::Strict);
  /// Someone else has written the homes of these.
  void Reset(GuestRegisterSet regs);

  // The ends of an op's transaction: it has completed, or it has raised an exception.
  void Commit();
  void Revert();

  /// Those that hold a guest register or are taken as scratch, counted from 0 in either file.
  HostRegisterSet HostRegsInUse() const;
  bool IsAllUnlocked() const;
  bool IsAnyConstraintActive() const { return !m_claimed.IsEmpty(); }
  bool IsRealized(u32 preg) const { return m_constraints[preg].realized_as != RCRealized::Unset; }

protected:
  virtual bool HoldsConstant(u32 preg) const = 0;
  virtual void DropConstant(u32 preg) = 0;
  virtual X64Operand HomeLocation(u32 preg) const = 0;
  /// Where a realized register is.
  virtual X64Operand CurrentOperand(u32 preg) const = 0;
  virtual void EmitStore(u32 preg, const X64Operand& destination, RCDiscardPolicy policy) = 0;
  virtual void EmitLoad(u32 preg, X64Reg destination) = 0;
  /// The host registers that the cache may use, the best first.
  virtual std::span<const X64Reg> AllocationOrder() const = 0;
  /// What the rest of the block reads.
  virtual GuestRegisterSet RegsUsedAhead() const = 0;
  /// What the next `count` ops read before one of them reads `preg`.
  virtual GuestRegisterSet RegsBeforeNextUse(u32 preg, u32 count) const = 0;

  X64Reg RX(u32 preg) const;
  /// Forgets where the value is, without a store.
  void DiscardGuestReg(u32 preg);

  Jit64& m_jit;
  std::array<CachedReg, 32> m_regs;
  std::array<X64CachedReg, 16> m_xregs;
  std::array<RegConstraint, 32> m_constraints;

private:
  friend class RCForkGuard;
  friend class RCHandle;

  template <typename Handle>
  Handle AddClaim(u32 preg, RCAccess access, RCPlacement placement, bool revertable = false);
  void RealizeConstraint(u32 preg);
  void UnlockGuestRegister(u32 preg);
  void UnlockHostRegister(X64Reg reg) { m_xregs[reg].Unlock(); }

  void BindToRegister(u32 i, bool load, bool make_dirty);
  void StoreFromRegister(u32 i, RCFlushMode mode, RCDiscardPolicy policy);
  void FlushX(X64Reg reg);
  X64Reg GetFreeXReg();
  float GetEvictionCost(u32 preg) const;

  GuestRegisterSet m_claimed;  // those with an active constraint
};

/// For a path that leaves the block: whatever it flushes, the code behind it finds the cache as it
/// was.
class [[nodiscard]] RCForkGuard
{
public:
  explicit RCForkGuard(JitRegCache& cache);
  ~RCForkGuard() { EndFork(); }
  RCForkGuard(const RCForkGuard&) = delete;
  RCForkGuard& operator=(const RCForkGuard&) = delete;

  void EndFork();

private:
  JitRegCache* m_cache;
  const std::array<CachedReg, 32> m_regs;
  const std::array<X64CachedReg, 16> m_xregs;
};
