#pragma once

#include "Core/PowerPC/Jit64/HostRoles.h"

// The books that a register cache keeps.

enum class RCAccess : u8
{
  In = 0,
  Out = 1,
  InOut = 2,
};

/// Where an instruction can take a guest register from.
enum class RCPlacement : u8
{
  HostReg = 0,
  HostRegOrImm = 1,
  HostRegOrMem = 2,
  Anywhere = 3,
};

enum class RCRealized : u32
{
  Unset = 0,
  InHostReg = 1,
  AsConstant = 2,
  InMemory = 3,
};

/// Where the value of a guest register is: at its home in the register record, in a host register,
/// in both, or in neither. The last is a discarded register, whose value is a known constant.
class CachedReg
{
public:
  bool IsInHome() const { return m_in_home; }
  bool IsInHostRegister() const { return m_in_host_register; }
  X64Reg GetHostRegister() const;

  void SetBound(X64Reg host_register);
  void SetDirty() { m_in_home = false; }
  void SetFlushed(bool keep_host_register);
  void SetDiscarded();

  /// Its home has the value from before the current op, which an exception falls back on.
  bool IsRevertable() const { return m_revertable; }
  void SetRevertable(bool revertable) { m_revertable = revertable; }

  bool IsLocked() const { return m_lock_count > 0; }
  void Lock() { ++m_lock_count; }
  void Unlock();

private:
  X64Reg m_host_register = X64::INVALID_REG;
  bool m_in_home = true;
  bool m_in_host_register = false;
  bool m_revertable = false;
  u32 m_lock_count = 0;
};

/// What a host register is used for. One that is free and locked is someone's scratch register.
class X64CachedReg
{
public:
  bool IsFree() const { return m_guest_register == NONE; }
  u32 GetGuestRegister() const { return m_guest_register; }
  void Bind(u32 guest_register) { m_guest_register = guest_register; }
  void Release() { m_guest_register = NONE; }

  bool IsLocked() const { return m_lock_count > 0; }
  void Lock() { ++m_lock_count; }
  void Unlock();

private:
  static constexpr u32 NONE = 0xFFFFFFFF;

  u32 m_guest_register = NONE;
  u32 m_lock_count = 0;
};

/// The sum of the current op's claims on one guest register.
struct RegConstraint
{
  /// Once it is realized, a claim may ask for no more than there is.
  void AddConstraint(RCAccess mode, RCPlacement loc, bool should_revertable);
  bool IsCompatible(RCAccess mode, RCPlacement loc, bool should_revertable) const;

  RCRealized realized_as = RCRealized::Unset;
  bool writes = false;
  bool reads = false;
  bool no_imm = false;
  bool no_mem = false;
  bool wants_revertable = false;
};
