#pragma once

#include <cstddef>
#include <vector>

#include "Common/Memory/ExecutableMemory.h"
#include "Common/Types.h"
#include "Common/X64/GeneratedCode.h"
#include "Common/X64/x64Emitter.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/InstructionFields.h"
#include "Core/DSP/Jit/DSPJitRegCache.h"

namespace DSP
{
/// Translates the DSP's code into blocks of x86-64 code, and runs them.
///
/// Generated code has the registers' address in R15. RAX, RCX and RDX are the emitters'
/// temporaries, and RBX holds what an extended operation has loaded until the main one is done.
/// The addresses of this object and of the DSP's memories are part of the code.
class DSPJitEmitter : private X64::X64Emitter
{
  using X64Reg = X64::X64Reg;
  using X64Operand = X64::X64Operand;
  using enum DSPRegExtend;

public:
  static constexpr std::size_t DEFAULT_CODE_SPACE = 4 << 20;

  /// Throws `std::bad_alloc` when the host grants no executable memory.
  explicit DSPJitEmitter(DSPCore& core, std::size_t code_space = DEFAULT_CODE_SPACE);

  /// May run a little longer: a block is paid for when it is left, and always whole.
  void Run(u32 cycles);
  /// Drops all blocks before the next one is entered. A running block may call this.
  void InvalidateCode() { m_blocks_are_stale = true; }
  /// How often the dispatcher has entered generated code.
  u64 GetEntryCount() const { return m_entry_count; }

  // Arithmetic
  void add(u16 word);
  void addp(u16 word);
  void addax(u16 word);
  void addaxl(u16 word);
  void addr(u16 word);
  void addis(u16 word);
  void addi(u16 word);
  void inc(u16 word);
  void incm(u16 word);
  void sub(u16 word);
  void subp(u16 word);
  void subax(u16 word);
  void subr(u16 word);
  void dec(u16 word);
  void decm(u16 word);
  void neg(u16 word);
  void cmp(u16 word);
  void cmpi(u16 word);
  void cmpis(u16 word);
  void cmpaxh(u16 word);
  void tst(u16 word);
  void tstaxh(u16 word);
  void clr(u16 word);
  void abs(u16 word);
  void clrl(u16 word);
  void mov(u16 word);
  void movr(u16 word);
  void movax(u16 word);

  // Logic and shifts
  void andi(u16 word);
  void ori(u16 word);
  void xori(u16 word);
  void andr(u16 word);
  void orr(u16 word);
  void xorr(u16 word);
  void andc(u16 word);
  void orc(u16 word);
  void xorc(u16 word);
  void not_(u16 word);
  void andf(u16 word);
  void andcf(u16 word);
  void lsl(u16 word);
  void lsr(u16 word);
  void asr(u16 word);
  void lsl16(u16 word);
  void lsr16(u16 word);
  void asr16(u16 word);
  void lsrn(u16 word);
  void asrn(u16 word);
  void lsrnr(u16 word);
  void asrnr(u16 word);
  void lsrnrx(u16 word);
  void asrnrx(u16 word);
  void sbset(u16 word);
  void sbclr(u16 word);
  void mode(u16 word);

  // The multiplier
  void mul(u16 word);
  void mulx(u16 word);
  void mulc(u16 word);
  void mulaxh(u16 word);
  void madd(u16 word);
  void maddx(u16 word);
  void maddc(u16 word);
  void clrp(u16 word);
  void tstprod(u16 word);
  void movp(u16 word);
  void movnp(u16 word);
  void movpz(u16 word);
  void addpaxz(u16 word);

  // Loads, stores and address registers
  void lri(u16 word);
  void lris(u16 word);
  void lr(u16 word);
  void sr(u16 word);
  void si(u16 word);
  void mrr(u16 word);
  void lrr(u16 word);
  void srr(u16 word);
  void lrs(u16 word);
  void srs(u16 word);
  void srsh(u16 word);
  void ilrr(u16 word);
  void dar(u16 word);
  void iar(u16 word);
  void subarn(u16 word);
  void addarn(u16 word);

  // Control flow
  void nop(u16 word);
  void nx(u16 word);
  void halt(u16 word);
  void jcc(u16 word);
  void jrcc(u16 word);
  void callcc(u16 word);
  void callrcc(u16 word);
  void retcc(u16 word);
  void rticc(u16 word);
  void ifcc(u16 word);
  void loop(u16 word);
  void loopi(u16 word);
  void bloop(u16 word);
  void bloopi(u16 word);

  // Extended operations
  void ext_step(u16 word);
  void ext_mv(u16 word);
  void ext_s(u16 word);
  void ext_l(u16 word);
  void ext_ls(u16 word);
  void ext_sl(u16 word);
  void ext_ld(u16 word);
  void ext_ldax(u16 word);

private:
  using Emitter = void (DSPJitEmitter::*)(u16 word);
  using HostShift = void (X64Emitter::*)(int bits, const X64Operand&, const X64Operand&);
  using HostLogic = HostShift;
  /// Returns the cycles that were not yet taken from `cycles_left`.
  using Entry = u16(CALLED_BY_GENERATED_CODE*)(const u8* block);

  // Dispatcher.cpp
  void EmitDispatcher();
  void Dispatch();
  void MarkEndOfActiveLoop();
  void DropBlocks();
  /// Null where the interpreter has to take a step.
  const u8* FindOrCompile(u16 address);

  // BlockCompiler.cpp
  u16 CountInstructions(u16 start) const;
  /// Null when the code space is full.
  const u8* CompileBlock(u16 start, u16 instructions);
  void CompileInstruction(u16 word);
  void EmitLoopEnd(u16 next, const u8* block_entry);
  void EmitTestMustLeave();
  u16 ReadCode(u16 address) const;
  u16 SecondWord() const { return ReadCode(compile_pc + 1); }
  u16 AddressBehind(u16 address) const;
  bool HasFlag(u16 address, u8 flag) const { return (core->code_flags[address] & flag) != 0; }

  /// Emits the body so that it is skipped on a host condition.
  template <typename Body>
  void EmitUnless(X64::HostCondition condition, Body body)
  {
    DSPJitRegCache snapshot(m_cache);
    const X64::PendingJump skip = J_CC(condition, X64::Jump::Near);
    body();
    m_cache.FlushRegs(snapshot);
    SetJumpTarget(skip);
  }

  // ControlFlow.cpp
  void CompileConditional(u16 word, Emitter body);
  void EmitStorePC(u16 address);
  void EmitBranchExit();
  void EmitBlockLink(u16 destination);
  void EmitPushConstant(u32 stack, u16 value);
  void EmitJump(u16 word);
  void EmitJumpToRegister(u16 word);
  void EmitCall(u16 word);
  void EmitCallRegister(u16 word);
  void EmitReturn(u16 word);
  void EmitReturnFromException(u16 word);
  void EmitNoSkip(u16 word);
  void EmitLoopByRegister(u32 number, u16 end);
  void EmitLoopByConstant(u16 count, u16 end);
  void EmitSkipLoop(u16 end);
  void EmitEnterLoop(u16 end);

  // RegisterAccess.cpp. What touches a stack changes RAX and RDX.
  static X64Operand StateOperandPC();
  static X64Operand StateOperandControl();
  static X64Operand StateOperandStackTop(u32 stack);
  static X64Operand StateOperandStackPointer(u32 stack);
  void EmitStackPush(u32 stack);
  void EmitStackPop(u32 stack);
  void EmitPushHostToStack(u32 stack, X64Reg host);
  void EmitPopStackToHost(u32 stack, X64Reg host);
  void EmitReadRegister(u32 number, X64Reg host, DSPRegExtend extend);
  void EmitReadSaturatedMid(u32 n, X64Reg host, DSPRegExtend extend);
  void EmitWriteRegister(u32 number, X64Reg host);
  void EmitWriteRegisterImm(u32 number, u16 value);
  void EmitWidenMid(u32 number);
  void EmitExtendAfterMidWrite(u32 number);
  void EmitExtendAfterMidWriteImm(u32 number, u16 value);
  void EmitSignExtend40(X64Reg host);
  void EmitGetAccMid(u32 n, X64Reg host, bool is_signed = true);
  void EmitGetAxHigh(u32 n, X64Reg host);
  void EmitGetAxLow(u32 n, X64Reg host);
  void EmitGetAxLong(u32 n, X64Reg host);
  void EmitGetAccLong(u32 n, X64Reg host);
  void EmitSetAccLong(u32 n, X64Reg host);
  void EmitSetAccMid(u32 n, const X64Operand& value);
  void EmitGetProductLong(X64Reg host);
  void EmitGetProductLongRounded(X64Reg host);
  void EmitRoundAccLong(X64Reg host);
  /// From RAX.
  void EmitSetProductLong();

  // Addresses.cpp. These change RAX, RCX and RDX.
  void EmitAddrIncrement(u32 n);
  void EmitAddrDecrement(u32 n);
  void EmitAddrAdd(u32 n, u32 index) { EmitAddrOffset(n, index, false); }
  void EmitAddrSub(u32 n) { EmitAddrOffset(n, n, true); }
  void EmitAddrStep(u32 n, AddressStep step);
  void EmitAddrOffset(u32 n, u32 index, bool subtract);
  X64Reg EmitBeginAddressUpdate(u32 n);
  void EmitEndAddressUpdate(u32 n, X64Reg carries);
  void EmitWrapMask();
  void EmitWrapUpwards(X64Reg carries);
  void EmitWrapDownwards(X64Reg carries);

  // MemoryAccess.cpp. Reads give AX. These change RAX, RCX, RDX and the register they are given.
  void EmitReadDataMem(X64Reg address);
  void EmitReadDataMemImm(u16 address);
  /// To the address in RAX, which is zero-extended.
  void EmitWriteDataMem(X64Reg value);
  void EmitWriteDataMemImm(u16 address, X64Reg value);
  void EmitReadCodeMem(X64Reg address);
  void EmitReadWordOf(const u16* memory, u32 size, X64Reg address);
  void EmitReadThroughHost(X64Reg address);
  void EmitWriteThroughHost(X64Reg value);
  // Only the low 16 bits of the arguments count.
  CALLED_BY_GENERATED_CODE static u16 ReadHwRegHelper(DSPJitEmitter* jit, u32 address) noexcept;
  CALLED_BY_GENERATED_CODE static void WriteHwRegHelper(DSPJitEmitter* jit, u32 address,
                                                        u32 value) noexcept;
  void NoteWhetherToLeave();

  // StatusRegister.cpp. The flags routines destroy their value and their scratch register.
  static constexpr bool SrUpdateNeeded() { return true; }
  void EmitTestSr(u16 mask);
  void EmitSetSrBits(u16 mask);
  void EmitClearSrBits(u16 mask);
  void EmitOrUnless(X64::HostCondition condition, const X64Operand& status, u16 mask);
  void EmitTopBitsFlags(const X64Operand& status, int bits, X64Reg val);
  void EmitAboveS32(const X64Operand& status, X64Reg val, X64Reg scratch);
  void Update_SR_Register(X64Reg val, X64Reg scratch);
  void EmitSrFlags64(X64Reg val, X64Reg scratch);
  void EmitSrFlagsAddSub(X64Reg old, X64Reg addend, X64Reg result, X64Reg scratch, bool subtract);
  void EmitSrFlags16(X64Reg val);
  void EmitSrFlags16Above32(X64Reg val, X64Reg acc, X64Reg scratch);

  // Arithmetic.cpp. The second operand is in RDX.
  void EmitSetAccAndFlags(u32 n, X64Reg value);
  void EmitSetAccAndUnwrappedFlags(u32 n, X64Reg value);
  void EmitSumAndFlags(bool subtract);
  void EmitAddToAcc(u32 n);
  void EmitSubtractFromAcc(u32 n);
  void EmitCompareAcc(u32 n);
  void EmitOperand(s32 value);
  void EmitAxPartAtMid(u32 number, X64Reg host);

  // Logic.cpp
  void EmitMidLogic(u32 n, HostLogic operation, const X64Operand& operand);
  void EmitLogicZero();
  void EmitGetAccForShift(u32 n, bool is_logical);
  void EmitShiftByConstant(u32 n, HostShift shift, u32 count);
  /// By the count in RCX.
  void EmitShiftByRegister(u32 n, HostShift if_positive, HostShift if_negative);

  // Multiplier.cpp. The factors are in RCX and RAX, sign-extended; the result is in RAX.
  void EmitFactors(u32 first, u32 second);
  void EmitMul();
  void EmitMulAdd();
  void EmitMulSub();
  void EmitMulMixed(bool first_is_high, bool second_is_high);
  void EmitReplaceProduct(u16 word);
  void EmitAccumulateProduct(u16 word);

  // LoadStore.cpp
  void EmitLoadRegister(u32 number, X64Reg host);
  void EmitLoadConstant(u32 number, u16 value);
  void EmitReadAt(u32 pointer);
  void EmitStoreAt(u32 pointer, u32 number);
  void EmitShortAddress(u16 word, X64Reg host);
  void EmitStoreShort(u16 word, u32 number);

  // Extended.cpp
  void EmitExtLoadLow(u32 destination, u32 pointer);
  void EmitExtLoadHigh(u32 destination, X64Reg address);
  void EmitStoreAndLoad(u16 word, u32 store_pointer, u32 load_pointer);
  void EmitLoadPair(u16 word, u32 pointer, u32 first_register, u32 second_register);
  void EmitWriteBackStagedLoads();

  DSPJitRegCache m_cache{*this};
  u16 compile_pc = 0;
  u16 sr_shadow = 0;  // the mode bits as the compiled instructions leave them
  u16 block_start = 0;
  // By the address at which a block starts.
  std::vector<u16> block_cycles;
  std::vector<const u8*> blocks;
  std::vector<std::vector<u16>> unresolved_jumps;  // to where there was no block yet
  u16 cycles_left = 0;
  u32 ext_dest_low = DSP_REG_NONE;
  u32 ext_dest_high = DSP_REG_NONE;
  const u8* return_dispatcher = nullptr;
  DSPCore* const core;

  Common::ExecutableMemory m_code_space;
  Entry m_enter = nullptr;
  u8* m_first_block = nullptr;
  std::vector<u16> m_block_starts;
  bool m_calls_host = false;  // the instruction being compiled
  bool m_blocks_are_stale = false;
  bool m_must_leave = false;  // read by generated code after it has called the host
  u64 m_entry_count = 0;
};
}  // namespace DSP
