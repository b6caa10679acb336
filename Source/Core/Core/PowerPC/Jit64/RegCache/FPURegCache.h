#pragma once

#include "Core/PowerPC/Jit64/RegCache/JitRegCache.h"

/// The floating-point registers, each with ps0 in the low lane of a vector register and ps1 in the
/// high one.
class FPURegCache final : public JitRegCache
{
public:
  using JitRegCache::JitRegCache;

private:
  bool HoldsConstant(u32 preg) const override;
  void DropConstant(u32 preg) override;
  X64Operand HomeLocation(u32 preg) const override;
  X64Operand CurrentOperand(u32 preg) const override;
  void EmitStore(u32 preg, const X64Operand& destination, RCDiscardPolicy policy) override;
  void EmitLoad(u32 preg, X64Reg destination) override;
  std::span<const X64Reg> AllocationOrder() const override;
  GuestRegisterSet RegsUsedAhead() const override;
  GuestRegisterSet RegsBeforeNextUse(u32 preg, u32 count) const override;
};
