#pragma once

#include <array>
#include <cstddef>

#include "Common/Types.h"
#include "Common/X64/x64Emitter.h"

namespace DSP
{
/// What the cache knows beside the registers 0 to 31. Their 16-bit parts are only proxies.
enum WideRegister : u32
{
  DSP_REG_AX0_PAIR = 32,
  DSP_REG_AX1_PAIR,
  DSP_REG_ACC0_FULL,
  DSP_REG_ACC1_FULL,
  DSP_REG_PROD_FULL,
  CACHED_REGISTER_COUNT,
};

// What a host register is when it holds none of the DSP's.
constexpr u32 DSP_REG_USED = 253;    // handed out as a scratch register
constexpr u32 DSP_REG_STATIC = 254;  // never handed out
constexpr u32 DSP_REG_NONE = 255;

enum class DSPRegExtend
{
  SignExtend,
  ZeroExtend,
  Keep,  // the bits above the register's are garbage
};

/// Generated code keeps the address of the `RegisterFile` in R15.
constexpr X64::X64Operand StateOperand(std::size_t offset)
{
  return X64::Mem(X64::R15, s32(offset));
}

struct DSPCachedReg
{
  X64::X64Operand loc;
  X64::X64Operand home;
  u64 width_bytes = 2;
  bool dirty = false;
  bool used = false;  // between `GetReg` and `PutReg`
  s32 last_use = -1;
  u32 parentReg = DSP_REG_NONE;
  /// Of a part, its place in the parent. Of a wide register, how far its host register is rotated
  /// to the right.
  s32 shift = 0;
  X64::X64Reg static_host = X64::INVALID_REG;
};

struct DSPXRegState
{
  u64 guest_reg = DSP_REG_NONE;
  bool saved_on_stack = false;
};

/// Knows, while a block is compiled, where each register of the DSP is, and emits the moves between
/// its home and the host's registers. Any of its operations may change the host's flags.
///
/// Where the emitted code branches, the emitter copies the cache, emits one path and merges:
/// `FlushRegs(copy)` emits what makes that path end in the layout of the other.
class DSPJitRegCache
{
public:
  explicit DSPJitRegCache(X64::X64Emitter& emitter);
  /// A temporary cache, which has to be merged.
  DSPJitRegCache(const DSPJitRegCache& cache);
  DSPJitRegCache& operator=(const DSPJitRegCache&) = delete;
  ~DSPJitRegCache();

  /// Everything is at home, as at the entry of a block.
  void Reset();

  /// Takes a register into one of the host's, a part into its low bits.
  void GetReg(u32 reg, X64::X64Operand& out, bool load = true);
  /// A dirty register is cut to the bits that it has.
  void PutReg(u32 reg, bool dirty = true);
  void ReadReg(u32 reg, X64::X64Reg dest, DSPRegExtend extend);
  void WriteReg(u32 reg, const X64::X64Operand& value);

  X64::X64Reg GetFreeXReg();
  void PutXReg(X64::X64Reg reg);

  /// The merge. Without `emit` the path has left the block, and scratch registers need not agree.
  void FlushRegs(DSPJitRegCache& cache, bool emit = true);
  /// Everything goes home. No scratch register may be out.
  void FlushRegs();
  /// The same, before the block is left.
  void SaveRegs();
  void ReloadStaticRegs(bool emit = true);

  /// Round a call of the host, which finds all of the DSP's registers at home. The scratch
  /// registers are pushed into what is the callee's shadow area, so their values don't survive: no
  /// emitter reads one after the call. The frame of the entry holds the rest of that area.
  void PushRegs();
  void PopPushedRegs();

private:
  bool CanMove(u32 reg) const;
  void MovToHostReg(u32 reg, X64::X64Reg host, bool load);
  void MovToMemory(u32 reg);
  void RotateHostReg(u32 reg, int shift, bool emit);
  void Move(u32 reg, const X64::X64Operand& to, const X64::X64Operand& from);
  void MarkHost(X64::X64Reg host, u32 guest_reg);
  void CutToWidth(u32 reg, const X64::X64Operand& host);
  X64::X64Reg PickXRegToFree();

  /// Static registers into their hosts, all others home.
  void FlushMemBackedRegs();
  void FlushStaticRegs();
  void MoveBetweenHostRegs(const DSPJitRegCache& cache);
  void CheckMerged(const DSPJitRegCache& cache) const;

  std::array<DSPCachedReg, CACHED_REGISTER_COUNT> m_regs;
  std::array<DSPXRegState, 16> m_xregs;
  X64::X64Emitter& m_emitter;
  bool m_is_temporary = false;
  bool m_is_merged = false;
  u32 use_clock = 0;
};
}  // namespace DSP
