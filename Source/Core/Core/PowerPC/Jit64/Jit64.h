#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <unordered_set>

#include "Common/Memory/ExecutableMemory.h"
#include "Common/Memory/MemoryFaultHandler.h"
#include "Core/PowerPC/Jit64/BlockAnalyzer.h"
#include "Core/PowerPC/Jit64/ConstantPropagation.h"
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"
#include "Core/PowerPC/Jit64/JitBlockCache.h"
#include "Core/PowerPC/Jit64/RegCache/FPURegCache.h"
#include "Core/PowerPC/Jit64/RegCache/GPRRegCache.h"
#include "Core/PowerPC/Jit64/SharedRoutines.h"
#include "Core/PowerPC/JitCoreBase.h"

/// A bit of a condition field.
enum class CRFieldBit : u8
{
  SO = 0,
  EQ = 1,
  GT = 2,
  LT = 3,
};

/// Of a CR bit as instructions count them: 0 is LT of field 0.
constexpr CRFieldBit GetBitInField(u32 cr_bit)
{
  return CRFieldBit(3 - cr_bit % 4);
}

/// Runs guest code as x86-64 code, which it compiles block by block on first use. CPU thread only.
class Jit64 final : public JitCoreBase, public EmuCodeBlock
{
public:
  using Instruction = PowerPC::Instruction;
  /// Compiles one instruction.
  using Emitter = void(Instruction inst);

  /// `adjust_options` has the last word whenever the options are read.
  Jit64(Core::System& system, std::function<void(JitOptions&)> adjust_options = nullptr);
  ~Jit64() override;

  void Init() override;
  void Shutdown() override;
  /// Also reads the options anew, before the next instruction.
  void ClearCache() override;
  void Run() override;
  void SingleStep() override;
  const char* GetName() const override;

  void ClearBlockCache() override;
  void InvalidateICache(u32 address, u32 size, bool forced) override;
  void InvalidateICacheLine(u32 address) override;
  void ForgetPages(std::optional<u32> address) override;
  bool UsesPageTableMappings() const override;

  const JitOptions& GetOptions() const { return m_options; }
  const JitCompileState& GetCompileState() const { return m_compile; }
  const SharedRoutines& GetSharedRoutines() const { return m_routines; }
  const JitBlockCache& GetBlockCache() const { return m_blocks; }
  ConstantPropagation& GetConstantPropagation() { return m_constants; }

  // What generated code asks for, through its thunks.

  /// Begins the next slice. False when the CPU is to stop instead.
  bool AdvanceTime();
  /// The code for the pc. Null when `Run` has something to do first.
  const u8* FindOrCompileBlock();
  /// Whether execution stops at the pc.
  bool CheckBreakPoints();
  /// The block at the pc has met other values in the GQRs than it was compiled for.
  void StopAssumingGQRs();
  static void BeginBlockRun(BlockProfile& profile);
  static void ProfileBlockRun(BlockProfile& profile, u32 cycles);

  // The emitters. `Jit64OpTable` tells which one an instruction has.

  Emitter EmitInterpreterFallback, EmitNothing;

  // Branches
  Emitter bx, bcx, bclrx, bcctrx, rfi, sc;

  // Condition register, FPSCR, system registers
  Emitter EmitCRLogical, EmitMoveCRField, EmitMoveXERToCR, EmitMoveFromCR, EmitMoveToCRFields;
  Emitter EmitMoveFPSCRToCR, EmitMoveFromFPSCR, EmitMoveToFPSCR;
  Emitter EmitClearFPSCRBit, EmitSetFPSCRBit, EmitSetFPSCRFieldImm;
  Emitter EmitMoveFromMSR, EmitMoveToMSR, EmitMoveFromSPR, EmitMoveToSPR, EmitMoveFromTimeBase;

  // Loads, stores, caches
  Emitter EmitIntegerLoad, stX, stXx, lmw, stmw;
  Emitter EmitFloatLoad, EmitFloatStore, stfiwx, EmitPairedLoad, EmitPairedStore;
  Emitter EmitCacheTouch, EmitCacheLineInvalidate, EmitCacheLineZero, eieio;

  // Integers
  Emitter EmitAdd, EmitSubtract, EmitAddExtended, EmitSubtractFromImm, EmitNegate, EmitRegImmOp;
  Emitter cmpXX, EmitTrap;
  Emitter EmitMultiplyImm, EmitMultiplyLow, EmitMultiplyHigh, EmitDivideUnsigned, EmitDivideSigned;
  Emitter EmitLogical, EmitCountLeadingZeros, EmitSignExtend;
  Emitter EmitRotateAndMask, EmitRotateInsert, EmitRotateVarAndMask;
  Emitter EmitShiftLeftWord, EmitShiftRightWord, EmitShiftRightAlgebraic,
      EmitShiftRightAlgebraicImm;

  // Floating point and paired singles
  Emitter fp_arith, EmitMultiplyAdd, EmitFloatSelect, fsign, EmitFloatMove;
  Emitter EmitFcmp, EmitPairedCompare, EmitFloatToInt, EmitRoundToSingle;
  Emitter EmitReciprocalEstimate, EmitRsqrtEstimate;
  Emitter ps_mr, ps_mergeXX, ps_sum, ps_muls, ps_res, ps_rsqrte;

private:
  /// Forks both register caches for a path that leaves the block.
  struct [[nodiscard]] CacheFork
  {
    RCForkGuard gpr, fpr;
  };

  // The code space and its routines
  void ClearCodeSpace();
  void ReadOptions();
  bool IsRunning() const;
  const u8* GenerateScrambler();
  void GenerateDispatcher();
  void GenerateRoutines();
  const u8* GenerateMoveFromCR();
  const u8* GenerateDoubleToSingle();
  const SharedRoutines::QuantizedTable* GenerateQuantizedTable(bool is_load, bool single);
  bool HandleFault(Common::FaultContext& context);
  bool IsFirstUseOfPage(const Common::FaultContext& context, bool is_read);
  const u8* GenerateTrampoline(const BackPatchInfo& info);

  // The block compiler
  const JitBlock* CompileBlock(const AnalyzedBlock& analyzed);
  bool HasRoomLeft() const;
  void EmitGQRGuard(Common::IndexSet gqrs);
  void EmitHook(const HLE::Hook& hook);
  void CompileOp(const AnalyzedBlock& analyzed, std::size_t index);
  void EmitBreakpointCheck();
  void EmitPermissionTests();
  void EmitRefusal(const PendingJump& refused, u32 exception);
  void EmitOpExceptionPath();
  void EmitChecksBehindOp(u32 next_address);
  void EmitInterruptCheck(u32 next_address);
  void EmitGatherPipeCheck(HostRegisterSet in_use);
  void SettleGatherPipe(HostRegisterSet in_use);
  bool IsProfiling() const { return m_options.enable_profiling && m_options.enable_debugging; }

  // What all emitters use
  /// Leaves the instruction to the interpreter when `condition` or `jit_off` says so.
  [[nodiscard]] bool FallsBack(Instruction inst, bool condition);
  bool CanMergeFollowingOps(s32 count) const;
  CacheFork ForkCaches() { return {RCForkGuard(gpr), RCForkGuard(fpr)}; }
  void FlushCaches();
  /// What a host call would destroy of the caches' values, and of `extra`.
  HostRegisterSet CallerSavedRegsInUse(HostRegisterSet extra = {}) const;
  /// Stores the registers that the conditions of memory checks read.
  void FlushMemCheckRegs();
  void FlushCarryToState();
  /// Follows a new MSR with the memory base and the mode. No register may be claimed.
  void MSRUpdated(const X64Operand& msr, X64Reg scratch_reg);

  // Exits. The caches must be flushed.
  /// True when it has called the host.
  bool EmitBlockEndChecks();
  void EmitPayCycles();
  void EmitPushReturnKey(u32 return_address);
  void EmitExitToAddress(u32 destination, bool is_call = false, u32 return_address = 0);
  /// Needs the flags of the subtraction from `downcount`.
  void EmitLinkableExit(u32 destination, bool is_call = false, u32 return_address = 0);
  void EmitExitToScratchAddress(bool is_call = false, u32 return_address = 0);
  void EmitReturnExit();  // to the address in `SCRATCH_REG`
  void EmitRfiExit();     // the same
  void EmitExceptionExit();
  void EmitExternalExceptionExit();
  void EmitExitThrough(X64::CallTarget deliver_exceptions);
  void EmitIdleExit(u32 destination);
  /// For a call that the block follows.
  void PushFakeReturnFrame(u32 return_address);

  // Branches
  /// The jumps that are taken when a branch is not.
  using SkipJumps = std::array<PendingJump, 2>;
  SkipJumps EmitBranchConditions(Instruction inst, bool may_count);
  void EmitFollowedBranch(const AnalyzedOp& op);
  /// All of any branch once it is taken: LR, the record of it, and the exit. It flushes the caches.
  void EmitBranchTaken(const AnalyzedOp& op);
  /// The same when it is not taken. With conditional continue the block goes on behind it.
  void EmitBranchNotTaken(const AnalyzedOp& op);
  void EmitConditionalBranch(const SkipJumps& skips);
  void EmitLink(const AnalyzedOp& op);
  void EmitBranchTakenWatch(u32 origin, u32 destination, Instruction inst, HostRegisterSet in_use);
  void EmitBranchNotTakenWatch(u32 origin, Instruction inst, HostRegisterSet in_use);
  void EmitBranchTakenWatchToScratch(u32 origin, Instruction inst, HostRegisterSet in_use);
  bool IsRecordingBranches() const;
  bool TranslatesInstructions() const;

  // Bits of the condition register
  HostCondition EmitCRFieldBitTest(u32 field, CRFieldBit bit);
  /// Into the low byte of `out`.
  void GetCRFieldBit(u32 field, CRFieldBit bit, X64Reg out, bool negate = false);
  PendingJump JumpIfCRFieldBit(u32 field, CRFieldBit bit, bool jump_if_set);
  void ResetCRFieldBit(u32 field, CRFieldBit bit);
  void RaiseCRFieldBit(u32 field, CRFieldBit bit);
  /// From the low byte of `in`. Changes `in` and `SCRATCH_REG2`.
  void StoreCRFieldBit(u32 field, CRFieldBit bit, X64Reg in);
  void GuardCRFieldGT(X64Reg value);

  // FPSCR and system registers
  void RecomputeFPSCRSummary(X64Reg value, X64Reg temp1, X64Reg temp2);
  void StoreFPSCR(u32 changed_bits);
  void ApplyFPSCRToMXCSR();
  void EmitReadXER(u32 d);
  void EmitWriteXER(u32 s);
  void EmitWriteHID0(u32 s);
  void EmitComputeTimeBase();
  void EmitReadTimeBase(Instruction inst);

  // Loads, stores, caches
  std::optional<u32> GetKnownAddress(Instruction inst) const;
  RCOperand ClaimDisplacement(Instruction inst);
  bool ChangesBase(Instruction inst) const;
  void EmitLoad(Instruction inst, int bits, bool sign_extend, RCHostReg& result,
                bool through_scratch);
  bool MergeSignExtension(Instruction load);
  void EmitConstAddressStore(Instruction inst, int bits, RCOperand value, u32 address);
  void EmitFloatStoreValue(u32 s, bool single);
  void EmitStoreFromScratch(Instruction inst, int bits);
  bool FallsBackFromPairedAccess(Instruction inst);
  template <typename Transfer>
  void EmitPairedAccess(Instruction inst, RCHandle& value, Transfer emit_transfer);
  void EmitQuantizedCall(const SharedRoutines::QuantizedTable* table, const X64Operand& gqr_half);
  bool IsCacheLineLoop(Instruction inst) const;
  void EmitCountLoopLines(X64Reg line_count);
  void EmitInvalidateLines(X64Reg address, X64Reg line_count);
  PendingJump EmitZeroLineInRAM();

  // CR0, and branches that are merged with what sets their condition. No register may be claimed.
  /// Without `needs_test` the host's flags are those of the result; without `needs_sext` it cannot
  /// be negative.
  void EmitRecordCR0(u32 preg, bool needs_test = true, bool needs_sext = true);
  bool NextIsMergeableBranch(u32 crf) const;
  /// Takes the next op over from the block compiler.
  const AnalyzedOp& MergeNextOp();
  /// By the host's flags, which compare the field's value with 0.
  void DoMergedBranchCondition();
  void DoMergedBranchImmediate(s64 value);
  void EmitMergedBranchTaken();

  // XER[CA], which may stay in the host's carry flag for the next op, and XER[OV].
  bool NextTakesCarryInFlags() const;
  void SettleCarry(HostCondition condition);
  void SettleKnownCarry(bool carry);
  /// True when the flag holds the carry inverted.
  bool TakeCarryIntoFlags(bool clear_overflow);
  /// Keeps the host's flags, and changes both scratch registers.
  void EmitOverflowUpdate(HostCondition no_overflow);
  /// Changes the host's flags.
  void SetOverflowKnown(bool overflow);

  // Integer arithmetic
  enum class RegImmOperation : u8
  {
    Add,
    Or,
    Xor,
    And,
  };
  /// Nothing when the source is that register.
  void Move32(X64Reg destination, const X64Operand& source);
  void EmitOperation(RegImmOperation operation, X64Reg destination, const X64Operand& source);
  void EmitOperation(RegImmOperation operation, X64Reg destination, const X64Operand& source,
                     u32 constant);
  void regimmop(u32 d, u32 a, bool r0_source, u32 value, RegImmOperation operation, bool rc,
                bool carry);
  void SettleSumFlags(Instruction inst, bool sets_carry, HostCondition carry);
  void EmitSumWithZero(Instruction inst, u32 source, bool sets_carry, bool carry);
  /// With `overflow` the host's overflow flag is the product's.
  void EmitMultiplyByConstant(u32 imm, u32 a, u32 d, bool overflow);
  void SetDivisionOverflow(Instruction inst, bool overflow);
  void EmitUnsignedQuotient(u32 d, u32 a, u32 divisor);
  void EmitDivideSignedByRegister(Instruction inst);
  void EmitDivideSignedByConstant(Instruction inst, s32 divisor);
  void EmitSignedShiftQuotient(X64Reg quotient, const X64Operand& dividend, int shift);
  void EmitSignedMagicQuotient(X64Reg quotient, const X64Operand& dividend, s32 divisor);

  // Logic, rotations, shifts
  struct LogicalForm;
  void EmitLogicalWithItself(Instruction inst, const LogicalForm& form);
  // These three tell whether the host's flags are those of the result.
  bool EmitLogicalWithConstant(Instruction inst, const LogicalForm& form);
  bool EmitLogicalOfRegisters(Instruction inst, const LogicalForm& form);
  bool EmitInsertFromRegister(Instruction inst, u32 mask);
  void EmitAndMask(X64Reg reg, u32 mask);
  /// Also sets the host's flags, if a merged branch needs them.
  void EmitFinalMask(Instruction inst, X64Reg reg, u32 mask);
  void EmitRotateLeft(int bits, X64Reg dest, const X64Operand& src, u8 amount);
  /// True when a shift has done the mask's work as well.
  bool EmitRotateOrShift(X64Reg dest, const X64Operand& src, u8 amount, u32 mask);
  /// A byte or halfword of rS into rA, when rS is in memory only.
  bool TryLoadFieldFromHome(Instruction inst, int bits);
  struct ShiftOperands
  {
    RCHostReg count, value;
  };
  /// rB in CL, and rS in the register of rA.
  ShiftOperands ClaimShiftByCL(Instruction inst);
  void EmitLogicalShift(Instruction inst, bool left);
  void EmitAlgebraicShiftBy(Instruction inst, u8 count);

  // Floating point and paired singles. XMM0 and XMM1 are anyone's scratch registers.
  /// `FallsBack`, also for the family's switch and for the record forms.
  [[nodiscard]] bool FloatFallsBack(Instruction inst, bool condition = false);
  RCHostReg ClaimFloatResult(Instruction inst);
  bool ComputesBothLanes(Instruction inst, GuestRegisterSet operands) const;
  bool NeedsRoundedMultiplier(Instruction inst) const;
  /// Into XMM1, rounded as the guest's multiplier would.
  void EmitLoadMultiplier(Instruction inst, const X64Operand& multiplier);
  void EmitAddOrSubtract(X64Reg destination, const X64Operand& source, bool subtracts, bool packed);
  struct MultiplyAddPlan;
  void EmitProductSum(const MultiplyAddPlan& plan, const X64Operand& a, const X64Operand& b);
  void EmitExactSingleCorrection(const MultiplyAddPlan& plan, const X64Operand& a,
                                 const X64Operand& b);
  /// result = x * y + z or - z. Of the vector registers in use it changes only `result`.
  void EmitSoftwareFMA(X64Reg result, X64Reg x, X64Reg y, X64Reg z, bool subtracts, bool packed);
  void EmitFloatCompare(Instruction inst, bool upper);
  void EmitPairedEstimate(Instruction inst, const u8* routine);
  void GenerateFloatRoutines();
  const u8* GenerateEstimate(X64::CallTarget estimate);
  const u8* GenerateMaddFixup(bool paired);

  // Floating-point results
  using NaNOperand = std::optional<X64Operand>;
  /// Makes a NaN in `xmm` the one that the guest gives: the first among the operands, made quiet,
  /// or else the default one. That happens in far code, which ends with the jump returned.
  [[nodiscard]] PendingJump HandleNaNs(Instruction inst, X64Reg xmm, X64Reg clobber, NaNOperand a,
                                       NaNOperand b, NaNOperand c);
  // Both end in far code.
  void EmitScalarNaNChoice(X64Reg xmm, std::span<const X64Operand> operands);
  void EmitPairedNaNChoice(X64Reg xmm, X64Reg clobber, std::span<const X64Operand> operands);
  void CommitSingleResult(X64Reg destination, X64Reg source, bool packed, bool duplicate);
  void CommitDoubleResult(X64Reg destination, X64Reg source);
  bool WantsFPRF() const;
  void UpdateFPRFIfWanted(X64Reg value, bool single);

  const std::function<void(JitOptions&)> m_adjust_options;
  std::optional<u64> m_settings_callback;

  GPRRegCache gpr{*this};
  FPURegCache fpr{*this};
  ConstantPropagation m_constants;
  BlockAnalyzer m_analyzer{m_system, *this, m_options};
  JitBlockCache m_blocks{*this, m_mmu};
  std::unordered_set<u32> m_blocks_with_varying_gqrs;

  // One mapping, so that a near jump reaches everything in it.
  Common::ExecutableMemory m_code_space;
  std::span<u8> m_pool_space, m_routine_space, m_near_space, m_far_space, m_trampoline_space;
  CodeRegion m_trampolines;
  SharedRoutines m_routines;
  const u8* m_entry = nullptr;
  std::deque<BlockProfile> m_profiles;  // code points to them
  std::optional<Common::MemoryFaultHandler> m_fault_handler;
  u64 m_last_first_use = 0;
  u32 m_first_uses = 0;

  // What `Run` does when generated code has returned to it.
  bool m_clear_due = false;
  bool m_step_due = false;
  bool m_at_breakpoint = false;
};
