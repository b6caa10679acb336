#pragma once

#include "Common/Types.h"
#include "Core/PowerPC/CPUCoreBase.h"
#include "Core/PowerPC/InstructionTable.h"
#include "Core/PowerPC/PowerPCState.h"

class PPCSymbolDatabase;
namespace Core
{
class CPUThreadGuard;
class System;
}  // namespace Core
namespace PowerPC
{
class BranchRecorder;
class MMU;
}  // namespace PowerPC

/// Executes guest code one instruction at a time. It defines what is right: recompiled code must do
/// the same. CPU thread only.
class Interpreter : public CPUCoreBase
{
public:
  Interpreter(Core::System& system, PowerPC::PowerPCState& state, PowerPC::MMU& mmu,
              PowerPC::BranchRecorder& branch_recorder, PPCSymbolDatabase& symbols);
  ~Interpreter() override;

  void Init() override;
  void Shutdown() override;
  void ClearCache() override;
  void Run() override;
  void SingleStep() override;
  const char* GetName() const override;

  /// Executes one instruction, without fetching it, as if it stood at the pc.
  void ExecuteInstruction(PowerPC::Instruction inst);

  /// For a recompiler that leaves an instruction to the interpreter. The handler needs the pc, and
  /// may leave exceptions pending.
  static PowerPC::InterpreterHandler GetHandlerForInstruction(PowerPC::Instruction inst);

  /// The alert for a GQR whose type is none.
  static void ReportInvalidQuantization(bool is_load);

  /// Logs every instruction, and the registers before it.
  void SetTracing(bool tracing) { m_trace = tracing; }

  // The instructions, each with the name that it has in the instruction table. A handler changes
  // the register record and raises exceptions by setting their pending bits.
  using Handler = void(Interpreter& cpu, PowerPC::Instruction inst);

  static Handler unknown_instruction;

  // Branches, condition register, system calls
  static Handler bx, bcx, bclrx, bcctrx;
  static Handler mcrf, crand, crandc, creqv, crnand, crnor, cror, crorc, crxor;
  static Handler sc, rfi;
  static Handler DoNothing;  // what only orders accesses, or gives a hint

  // Integers
  static Handler addi, addis, addic, addic_rc, subfic, mulli, cmpi, cmpli, twi;
  static Handler ori, oris, xori, xoris, andi_rc, andis_rc, rlwimix, rlwinmx, rlwnmx;
  static Handler addx, addcx, addex, addmex, addzex, subfx, subfcx, subfex, subfmex, subfzex, negx;
  static Handler mullwx, mulhwx, mulhwux, divwx, divwux, cmp, cmpl, tw;
  static Handler andx, andcx, orx, orcx, xorx, nandx, norx, eqvx, extsbx, extshx, cntlzwx;
  static Handler slwx, srwx, srawx, srawix;

  // Loads and stores of integers, and the caches
  static Handler lbz, lbzu, lhz, lhzu, lha, lhau, lwz, lwzu, lmw;
  static Handler stb, stbu, sth, sthu, stw, stwu, stmw;
  static Handler lbzx, lbzux, lhzx, lhzux, lhax, lhaux, lwzx, lwzux, lhbrx, lwbrx;
  static Handler stbx, stbux, sthx, sthux, stwx, stwux, sthbrx, stwbrx;
  static Handler lwarx, stwcxd, lswi, lswx, stswi, stswx, eciwx, ecowx;
  static Handler dcbst, dcbf, dcbi, dcbz, dcbz_l, dcba, icbi;

  // System registers
  static Handler mfspr, mtspr, mfmsr, mtmsr, mfcr, mtcrf, mcrxr;
  static Handler mfsr, mfsrin, mtsr, mtsrin, tlbie, tlbsync;

  // Floating point
  static Handler faddx, fsubx, fmulx, fdivx, fmaddx, fmsubx, fnmaddx, fnmsubx, frsqrtex;
  static Handler faddsx, fsubsx, fmulsx, fdivsx, fmaddsx, fmsubsx, fnmaddsx, fnmsubsx, fresx;
  static Handler fcmpu, fcmpo, frspx, fctiwx, fctiwzx, fselx, fmrx, fnegx, fabsx, fnabsx;
  static Handler mcrfs, mffsx, mtfsb0x, mtfsb1x, mtfsfix, mtfsfx;

  // Loads and stores of floating-point registers
  static Handler lfs, lfsu, lfsx, lfsux, lfd, lfdu, lfdx, lfdux;
  static Handler stfs, stfsu, stfsx, stfsux, stfd, stfdu, stfdx, stfdux, stfiwx;

  // Paired singles
  static Handler ps_add, ps_sub, ps_mul, ps_muls0, ps_muls1, ps_div, ps_sum0, ps_sum1;
  static Handler ps_madd, ps_madds0, ps_madds1, ps_msub, ps_nmadd, ps_nmsub, ps_res, ps_rsqrte;
  static Handler ps_cmpu0, ps_cmpo0, ps_cmpu1, ps_cmpo1;
  static Handler ps_sel, ps_mr, ps_neg, ps_abs, ps_nabs;
  static Handler ps_merge00, ps_merge01, ps_merge10, ps_merge11;

  // Quantized loads and stores
  static Handler psq_l, psq_lu, psq_lx, psq_lux, psq_st, psq_stu, psq_stx, psq_stux;

private:
  template <bool debugging>
  bool RunSlice();
  int StepOneInstruction();
  void HLEFunction(u32 hook_index);
  bool RefuseInstruction(PowerPC::Instruction inst, const PowerPC::OpInfo& op);
  void StayAtWatchedInstruction();
  void Trace();
  void DumpUnknownInstruction(const Core::CPUThreadGuard& guard, PowerPC::Instruction inst);

  // Exceptions. What a handler leaves pending, the step delivers when the handler has returned.
  void RaiseAlignment(u32 address)
  {
    m_state.pending_exceptions |= PowerPC::EXCEPTION_ALIGNMENT;
    m_state.spr[PowerPC::SPR_DAR] = address;
  }
  /// Delivers now, and ends the block.
  void DeliverExceptions();
  void TakeTrap();

  // What the instruction at hand must not do. Each raises the exception and returns true.
  bool RefusePrivileged();
  bool RefuseMisaligned(u32 address);
  bool RefuseLittleEndian(u32 address);
  bool RefuseExternalControl(u32 address);
  bool RefuseQuantizedAccess();

  // Branches
  bool CountDown(PowerPC::Instruction inst);
  bool IsConditionMet(PowerPC::Instruction inst) const;
  void Branch(PowerPC::Instruction inst, u32 target);
  void DoNotBranch(PowerPC::Instruction inst);

  // Addresses. In place of r0 most instructions take the number 0; those that update rA do not.
  u32 GetBase(PowerPC::Instruction inst) const { return inst.RA ? m_state.gpr[inst.RA] : 0; }
  u32 GetDisplacedAddress(PowerPC::Instruction inst) const
  {
    return GetBase(inst) + u32(inst.SIMM);
  }
  u32 GetIndexedAddress(PowerPC::Instruction inst) const
  {
    return GetBase(inst) + m_state.gpr[inst.RB];
  }
  u32 GetDisplacedUpdateAddress(PowerPC::Instruction inst) const
  {
    return m_state.gpr[inst.RA] + u32(inst.SIMM);
  }
  u32 GetIndexedUpdateAddress(PowerPC::Instruction inst) const
  {
    return m_state.gpr[inst.RA] + m_state.gpr[inst.RB];
  }

  // Memory
  /// Whether an access of the instruction at hand has failed: its registers must stay as they were.
  bool AccessFailed() const { return m_state.pending_exceptions & PowerPC::EXCEPTION_DSI; }
  /// The same, but for accesses that a debugger's watch has stopped.
  bool HasFaulted() const;
  template <typename T>
  bool Load(PowerPC::Instruction inst, u32 address);
  template <typename T>
  void LoadAndUpdate(PowerPC::Instruction inst, u32 address);
  template <typename T>
  bool Store(PowerPC::Instruction inst, u32 address);
  template <typename T>
  void StoreAndUpdate(PowerPC::Instruction inst, u32 address);
  bool LoadSingle(PowerPC::Instruction inst, u32 address);
  bool LoadDouble(PowerPC::Instruction inst, u32 address);
  bool StoreSingle(PowerPC::Instruction inst, u32 address);
  bool StoreDouble(PowerPC::Instruction inst, u32 address);
  void AccessAndUpdate(bool (Interpreter::*access)(PowerPC::Instruction, u32),
                       PowerPC::Instruction inst, u32 address);
  bool LoadQuantized(PowerPC::Instruction inst, u32 address, u32 gqr, bool single);
  bool StoreQuantized(PowerPC::Instruction inst, u32 address, u32 gqr, bool single);
  void LoadStringBytes(u32 address, u32 count, u32 first_register);
  void StoreStringBytes(u32 address, u32 count, u32 first_register);
  void ReportInterruptedTransfer(const char* text);
  void ClearCacheBlock(u32 address);
  void ChangeCacheBlock(PowerPC::Instruction inst, void (PowerPC::MMU::*operation)(u32));
  void TransferLockedCache();

  // System registers
  void RefreshSPR(u32 number);
  void OnSPRWrite(u32 number, u32 old_value);
  void OnHID0Write(u32 old_value);
  void OnBATChange(u32 number, u32 old_value);
  void SetSegmentRegister(u32 number, u32 value);

  Core::System& m_system;
  PowerPC::PowerPCState& m_state;
  PowerPC::MMU& m_mmu;
  PowerPC::BranchRecorder& m_branch_recorder;
  PPCSymbolDatabase& m_symbols;

  PowerPC::Instruction m_instruction;  // the last one fetched
  u32 m_last_pc = 0;                   // that of the last one completed
  bool m_end_of_block = false;
  bool m_trace = false;
};
