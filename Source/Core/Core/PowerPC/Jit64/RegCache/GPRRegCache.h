#pragma once

#include "Core/PowerPC/Jit64/RegCache/JitRegCache.h"

/// The general registers. One whose value is known costs no code until it has to be stored.
/// A host register holds its guest register zero-extended.
class GPRRegCache final : public JitRegCache
{
public:
  using JitRegCache::JitRegCache;

  /// Without `discard` the caller vouches that the register has this value already.
  void SetConstant32(u32 preg, u32 value, bool discard = true);
  template <typename... Numbers>
  bool IsConstant(Numbers... pregs) const
  {
    return (HoldsConstant(u32(pregs)) && ...);
  }
  u32 Imm32(u32 preg) const;
  s32 SImm32(u32 preg) const { return s32(Imm32(preg)); }

  /// For the base of an address, where r0 stands for the number 0.
  RCOperand ClaimOrZero(u32 preg);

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
