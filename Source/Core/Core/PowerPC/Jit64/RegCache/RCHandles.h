#pragma once

#include "Core/PowerPC/Jit64/HostRoles.h"

class JitRegCache;

/// What the two kinds of handles share: a lock on a guest or host register, until `Unlock` or the
/// handle's end.
class RCHandle
{
public:
  RCHandle(RCHandle&& other) noexcept;
  RCHandle& operator=(RCHandle&& other) noexcept;
  ~RCHandle() { Unlock(); }

  /// Has the cache decide where the guest register is for this instruction, and bring it there.
  void Realize();
  /// Only after `Realize`.
  X64Operand Location() const;
  operator X64Operand() const& { return Location(); }
  operator X64Operand() const&& = delete;  // the operand would outlive the lock
  void Unlock();

protected:
  enum class Kind : u8
  {
    Empty,
    HostRegister,
    Immediate,
    GuestRegister,
  };

  RCHandle() = default;
  RCHandle(JitRegCache* cache, Kind kind, u32 contents);

private:
  JitRegCache* m_cache = nullptr;  // null for one that locks nothing
  Kind m_kind = Kind::Empty;
  u32 m_contents = 0;
};

/// A guest register that is in a host register, or a scratch register.
class RCHostReg : public RCHandle
{
public:
  RCHostReg() = default;

  operator X64Reg() const& { return Location().GetSimpleReg(); }
  operator X64Reg() const&& = delete;

private:
  friend class JitRegCache;
  using RCHandle::RCHandle;
};

/// A guest register wherever its claim lets it be, or an operand that stands in for one.
class RCOperand : public RCHandle
{
public:
  RCOperand() = default;
  RCOperand(RCHostReg&& other) noexcept : RCHandle(static_cast<RCHandle&&>(other)) {}

  static RCOperand Constant32(u32 value) { return {nullptr, Kind::Immediate, value}; }
  static RCOperand HostReg(X64Reg reg) { return {nullptr, Kind::HostRegister, reg}; }

  bool IsImm() const { return Location().IsImm(); }
  bool IsSimpleReg() const { return Location().IsSimpleReg(); }
  bool IsSimpleReg(X64Reg reg) const { return Location().IsSimpleReg(reg); }
  X64Reg GetSimpleReg() const { return Location().GetSimpleReg(); }

private:
  friend class JitRegCache;
  using RCHandle::RCHandle;
};

/// After all of an instruction's claims, so that none of its registers makes room for another.
template <typename... Handles>
void RealizeAll(Handles&... handles)
{
  (handles.Realize(), ...);
}
