#pragma once

#include <array>
#include <span>
#include <unordered_map>

#include "Core/PowerPC/Jit64/ConstantPool.h"
#include "Core/PowerPC/Jit64/HostRoles.h"
#include "Core/PowerPC/Jit64/JitCompileState.h"
#include "Core/PowerPC/Jit64/JitOptions.h"

namespace PowerPC
{
class MMU;
}

/// How a guest access is compiled.
namespace AccessFlags
{
enum : u8
{
  NoSwap = 0x01,           // a store of bytes in the host's order
  MisalignedStack = 0x02,  // RSP is 8 off, as at the start of a routine
  NoFastmem = 0x04,
  KeepAddress = 0x08,  // a store adds its offset in `SCRATCH_REG`, not in the address register
  ForceSlow = 0x10,
  Translated = 0x20,  // MSR[DR] is set whenever the code runs
  NoPCStore = 0x40,
};
}

/// A region that is written now and then, beside the one that the emitter is in.
struct CodeRegion
{
  CodeRegion() = default;
  explicit CodeRegion(std::span<u8> bytes) : cursor(bytes.data()), limit(cursor + bytes.size()) {}

  u8* cursor = nullptr;
  u8* limit = nullptr;
  bool overflowed = false;
};

/// Where rare paths stand, out of the way of the code that runs.
struct FarCode : CodeRegion
{
  using CodeRegion::CodeRegion;

  /// Without far code rare paths stand inline, and the usual one jumps over them.
  bool IsEnabled() const { return cursor != nullptr; }
};

/// All that it takes to turn a fastmem access into the same access by the slow way.
struct BackPatchInfo
{
  u8* start = nullptr;
  u16 length = 0;  // room for a near jump at least
  u8 flags = 0;
  u8 size_bytes : 4 = 0;
  bool is_read : 1 = false;
  bool sign_extend : 1 = false;
  bool offset_added_to_address : 1 = false;  // before the access, in the address register
  u32 guest_pc = 0;
  HostRegisterSet registers_in_use;
  X64Reg swapped_source = X64::INVALID_REG;  // byte-reversed before the store
  s32 offset = 0;
  X64Reg op_reg = X64::INVALID_REG;  // a load's destination, a store's address
  X64Operand op_arg;                 // a load's address, a store's value
  const u8* exception_target = nullptr;
  const u8* trampoline = nullptr;  // since its first fault
};

/// The writer of recompiled guest code. It knows the register record and guest memory, and nothing
/// of single instructions or of the register caches. CPU thread only.
class EmuCodeBlock : public X64::X64Emitter
{
public:
  explicit EmuCodeBlock(Core::System& system);

  void EnterFarCode();
  void LeaveFarCode();

  /// The pool's copy of a static constant, or of an element of a static array.
  template <typename T>
  X64Operand Constant(const T& value)
  {
    return X64Operand::RipRelative(m_constant_pool.GetConstant(&value, sizeof(T), 1, 0));
  }
  template <typename T, std::size_t count>
  X64Operand Constant(const std::array<T, count>& values, std::size_t index = 0)
  {
    return X64Operand::RipRelative(m_constant_pool.GetConstant(&values, sizeof(T), count, index));
  }
  template <typename T>
  X64Operand Constant(const T&&) = delete;

  /// Saves registers and reserves a frame for as long as it lives: the scope of a host call.
  class [[nodiscard]] HostCallFrame
  {
  public:
    HostCallFrame(X64Emitter& emitter, HostRegisterSet saved = {}, std::size_t misalignment = 0)
        : m_emitter(emitter), m_saved(saved), m_misalignment(misalignment)
    {
      m_emitter.SaveRegistersAndReserveFrame(m_saved, m_misalignment);
    }
    ~HostCallFrame() { m_emitter.RestoreRegistersAndReleaseFrame(m_saved, m_misalignment); }
    HostCallFrame(const HostCallFrame&) = delete;
    HostCallFrame& operator=(const HostCallFrame&) = delete;

  private:
    X64Emitter& m_emitter;
    const HostRegisterSet m_saved;
    const std::size_t m_misalignment;
  };

  // The register record.

  void EmitStoreCurrentPC();
  void EmitClearCarry();
  void EmitSetCarry();
  void EmitSetCarryIf(HostCondition condition);
  /// Moves XER[CA] into the host's carry flag.
  void EmitLoadAndClearCarry(bool clear_overflow);
  /// Drops all fake return frames.
  void EmitRestoreHostStack();

  // Guest memory. An address is a register or an immediate. `in_use` is what a call of the MMU must
  // not change; the scratch registers are lost unless they are in it.

  void SafeLoadToReg(X64Reg destination, const X64Operand& opAddress, int bits, s32 offset,
                     HostRegisterSet in_use, bool sign_extend, u8 flags = 0);
  void SafeLoadFromConstAddress(X64Reg destination, u32 address, int bits, HostRegisterSet in_use,
                                bool sign_extend);
  /// The value is a register or an immediate.
  void SafeStoreFromOperand(X64Operand value, X64Reg address, int bits, s32 offset,
                            HostRegisterSet in_use, u8 flags = 0);
  void SafeStoreFromReg(X64Reg value, X64Reg address, int bits, s32 offset, HostRegisterSet in_use,
                        u8 flags = 0);
  /// True when it calls the MMU: then the caller has to check for an exception.
  bool StoreToConstAddress(int bits, X64Operand value, u32 address, HostRegisterSet in_use);
  /// Whether a store leaves its source register byte-reversed.
  static bool StoreNeedsScratch(int bits, bool swap);
  /// Replaces the address by its entry of the table. The jump is taken when no BAT maps it.
  PendingJump EmitBATTest(X64Reg address, X64Reg scratch, const void* bat_table);
  /// Goes to the op's exception path when the access before it was cut short.
  void EmitMemoryExceptionCheck();

  // Quantized transfers between the address in ECX and the singles in XMM0. They change RAX, RCX,
  // RDX, XMM0 and XMM1.

  /// The scale of a shared routine: it comes in bits 8 to 13 of EDX.
  static constexpr int SCALE_AT_RUN_TIME = -1;
  void EmitQuantizedLoad(bool single, u32 type, int scale);
  void EmitQuantizedStore(bool single, u32 type, int scale);

  // Floating point.

  void EmitSingleToDouble(X64Reg destination, X64Reg source, bool source_is_gpr);
  /// Both lanes, as the guest rounds the multiplier of a single product.
  void EmitRound25BitMantissa(X64Reg destination, const X64Operand& source, X64Reg scratch);
  /// Changes both scratch registers.
  void EmitSetFPRF(X64Reg value, bool single);

  /// Unless `packed`, the high lane is anything afterwards. Nothing when the source is that
  /// register.
  void MoveVector(X64Reg destination, const X64Operand& source, bool packed = true);
  /// Keeps the high lane.
  void MoveLowLane(X64Reg destination, const X64Operand& source);
  void BroadcastLane(X64Reg destination, const X64Operand& source, bool upper);
  void CompareWithItself(X64Reg destination, const X64Operand& source, u8 predicate);

  using AvxMethod = void (X64Emitter::*)(X64Reg, X64Reg, const X64Operand&);
  using SseMethod = void (X64Emitter::*)(X64Reg, const X64Operand&);
  using AvxImmMethod = void (X64Emitter::*)(X64Reg, X64Reg, const X64Operand&, u8);
  using SseImmMethod = void (X64Emitter::*)(X64Reg, const X64Operand&, u8);
  /// d = a op b, with AVX or without. A scalar operation keeps the high lane of d only when d is a,
  /// or when d is b and the operands are `reversible`.
  void EmitAvxOp(AvxMethod avx, SseMethod sse, X64Reg d, const X64Operand& a, const X64Operand& b,
                 bool packed = true, bool reversible = false, X64Reg scratch = X64::XMM0);
  void EmitAvxOpImm(AvxImmMethod avx, SseImmMethod sse, X64Reg d, const X64Operand& a,
                    const X64Operand& b, u8 imm, X64Reg scratch = X64::XMM0);

protected:
  /// Goes on writing in `region`, which gets the place where the emitter has been.
  void SwapCodeRegion(CodeRegion& region);

  Core::System& m_system;
  PowerPC::PowerPCState& m_state;
  PowerPC::MMU& m_mmu;

  JitOptions m_options;
  JitCompileState m_compile;

  ConstantPool m_constant_pool;
  FarCode m_far_code;  // while far code is written: the place to go back to
  /// By the address of the host instruction that may fault.
  std::unordered_map<const u8*, BackPatchInfo> m_back_patches;

private:
  bool m_in_far_code = false;

  bool UsesFastmem(u8 flags) const;
  bool TestsForRAM(u8 flags) const;
  void RecordBackPatch(const u8* access, BackPatchInfo info);
  PendingJump EmitSafeAddressTest(const X64Operand& value, X64Reg address, int bits,
                                  HostRegisterSet in_use);
  template <typename SlowWay>
  void EmitSlowWayBehindTest(const PendingJump& not_ram, SlowWay emit_slow_way);

  /// True when the address register has got the offset added.
  bool EmitRawLoad(X64Reg destination, const X64Operand& address, int bits, s32 offset,
                   bool sign_extend, X64::SwapMoveRecord* record = nullptr);
  void EmitSlowLoad(X64Reg destination, const X64Operand& address, int bits, HostRegisterSet in_use,
                    bool sign_extend, u8 flags);
  void EmitRawStore(const X64Operand& place, const X64Operand& value, int bits, bool swap,
                    X64::SwapMoveRecord* record = nullptr);
  void EmitSlowStore(const X64Operand& value, X64Reg address, int bits, HostRegisterSet in_use,
                     u8 flags);
  X64Operand PrepareSwappedStore(int bits, const X64Operand& value);
  void StoreToGatherPipe(int bits, const X64Operand& value);
  void StoreToConstRamAddress(int bits, const X64Operand& value, u32 address);

  void EmitQuantizedLoadFloat(bool single, bool is_inline);
  void EmitWidenPair(u32 type);
  void EmitNarrowSingle(u32 type);
  void EmitNarrowPair(u32 type);
  void EmitScaling(const std::array<u64, 64>& table, bool single, int scale);
  void EmitInvalidQuantization(bool is_load, bool is_inline);
};
