#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

// Compiled code has no data cache. But a program that flushes data may have written code.

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr u32 LINE_SIZE = Cache::LINE_SIZE;
constexpr u8 LINE_SHIFT = 5;
constexpr u32 XO_DCBST = 54;
}  // namespace

void Jit64::EmitCacheTouch(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off) || !CanMergeFollowingOps(1))
    return;
  // A line that had to be fetched just now holds nothing to write back. With a data cache it may
  // have been there all along.
  const Instruction next = m_compile.current_op[1].inst;
  if (next.OPCD == 31 && next.XO10 == XO_DCBST && next.RA == inst.RA && next.RB == inst.RB &&
      !m_options.accurate_cpu_cache)
  {
    m_compile.merged_op_count = 1;
  }
}

/// Whether the op begins `dcbf 0,rB; addi rB,rB,32; bdnz` back to it.
bool Jit64::IsCacheLineLoop(Instruction inst) const
{
  constexpr u32 ADDI_LINE_SIZE = 0x38000000 | LINE_SIZE;
  constexpr u32 BDNZ_TWO_BACK = 0x4200FFF8;
  const AnalyzedOp* const ops = m_compile.current_op;
  return inst.RA == 0 && inst.RB != 0 && CanMergeFollowingOps(2) && !ops[0].has_breakpoint &&
         ops[1].inst.word == (ADDI_LINE_SIZE | u32(inst.RB) << 21 | u32(inst.RB) << 16) &&
         ops[2].inst.word == BDNZ_TWO_BACK;
}

/// Takes as many more rounds of the loop as the slice has time for off CTR and the downcount, and
/// leaves their number in EDX. The two instructions behind the op count for one round themselves.
void Jit64::EmitCountLoopLines(X64Reg line_count)
{
  const AnalyzedOp* const ops = m_compile.current_op;
  const u32 round_cycles = ops[0].op_info->cycles + ops[1].op_info->cycles + ops[2].op_info->cycles;

  XOR(32, Reg(EDX), Reg(EDX));
  MOV(32, Reg(EAX), GuestState::downcount);
  TEST(32, Reg(EAX), Reg(EAX));
  const PendingJump no_time = J_CC(CC::LE);
  MOV(32, Reg(line_count), Imm32(round_cycles));
  DIV(32, Reg(line_count));
  MOV(32, Reg(EDX), GuestState::ctr);
  SUB(32, Reg(EDX), Imm8(1));  // a CTR of 0 wraps round, as it does in `bdnz`
  CMP(32, Reg(EAX), Reg(EDX));
  CMOVcc(32, EDX, Reg(EAX), CC::B);
  SUB(32, GuestState::ctr, Reg(EDX));
  IMUL(32, line_count, Reg(EDX));
  SUB(32, GuestState::downcount, Reg(line_count));
  SetJumpTarget(no_time);
  LEA(32, line_count, Mem(RDX, 1));

  if (!IsRecordingBranches())
    return;
  const HostCallFrame frame(*this, CallerSavedRegsInUse(HostRegisterSet::Of(RDX)));
  MOV(32, Reg(R9), Reg(EDX));
  MOV(32, Reg(R8), Imm32(ops[2].inst.word));
  MOV(64, Reg(RDX), Imm64(u64(ops[2].branch_target) << 32 | ops[2].address));
  CallHostValue(
      TranslatesInstructions() ? AddTakenHitsTranslatedThunk : AddTakenHitsUntranslatedThunk,
      &m_system.GetPowerPC().GetBranchRecorder());
}

/// Calls the host from the first line on that may hold compiled code. Without a count it is one
/// line. Changes both registers.
void Jit64::EmitInvalidateLines(X64Reg address, X64Reg line_count)
{
  constexpr u32 BAT_OFFSET_MASK = (1 << BAT_BLOCK_SHIFT) - 1;
  const bool is_loop = line_count != INVALID_REG;

  const u8* const next_line = GetCursor();
  MOV(32, Reg(EAX), Reg(address));
  PendingJump no_bat;
  if (m_compile.mode_flags & MODE_DATA_TRANSLATION)
  {
    no_bat = EmitBATTest(EAX, RDX, m_mmu.GetDataBATTable().data());
    MOV(32, Reg(EDX), Reg(address));
    AND(32, Reg(EDX), Imm32(BAT_OFFSET_MASK));
    AND(32, Reg(EAX), Imm32(~BAT_OFFSET_MASK));
    OR(32, Reg(EAX), Reg(EDX));
  }
  SHR(32, Reg(EAX), Imm8(LINE_SHIFT + 5));  // a word has the bits of 32 lines
  MOV(64, Reg(RDX), AddressOf(m_blocks.CodeLineBitmap()));
  MOV(32, Reg(EAX), Mem(RDX, RAX, 4));
  MOV(32, Reg(EDX), Reg(address));
  SHR(32, Reg(EDX), Imm8(LINE_SHIFT));
  BT(32, Reg(EAX), Reg(EDX));
  const PendingJump holds_code = J_CC(CC::C, Jump::Near);
  if (is_loop)
  {
    ADD(32, Reg(address), Imm32(LINE_SIZE));
    SUB(32, Reg(line_count), Imm8(1));
    J_CC(CC::NZ, next_line);
  }
  const u8* const done = GetCursor();

  EnterFarCode();
  SetJumpTarget(no_bat);
  SetJumpTarget(holds_code);
  {
    const HostCallFrame frame(*this, CallerSavedRegsInUse());
    JitInterface* const jit_interface = &m_system.GetJitInterface();
    if (is_loop)
      CallHostObjRegReg(InvalidateICacheLinesThunk, jit_interface, address, line_count);
    else
      CallHostObjReg(InvalidateICacheLineThunk, jit_interface, address);
  }
  EmitRestoreHostStack();
  JMP(done);
  LeaveFarCode();
}

void Jit64::EmitCacheLineInvalidate(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off || m_options.accurate_cpu_cache))
    return;
  const bool is_loop = IsCacheLineLoop(inst);
  RCOperand a = gpr.ClaimOrZero(inst.RA);
  RCHostReg b = gpr.ClaimReg(inst.RB, is_loop ? RCAccess::InOut : RCAccess::In);
  RealizeAll(a, b);
  const RCHostReg address = gpr.TakeScratch();
  MoveSum(32, address, a, b);
  if (!is_loop)
    return EmitInvalidateLines(address, INVALID_REG);

  const RCHostReg line_count = gpr.TakeScratch();
  EmitCountLoopLines(line_count);
  SHL(32, Reg(EDX), Imm8(LINE_SHIFT));
  ADD(32, b, Reg(EDX));
  EmitInvalidateLines(address, line_count);
}

void Jit64::EmitCacheLineZero(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off))
    return;
  FlushMemCheckRegs();
  RCOperand a = gpr.ClaimOrZero(inst.RA);
  RCOperand b = gpr.Claim(inst.RB, RCAccess::In);
  RealizeAll(a, b);
  MoveSum(32, EAX, a, b);
  AND(32, Reg(EAX), Imm32(~(LINE_SIZE - 1)));

  // Some games clear the low memory through a cache that they never write back.
  PendingJump is_low_memory;
  if (m_options.low_dcbz_hack)
  {
    CMP(32, Reg(EAX), Imm32(0x80008000));
    is_low_memory = J_CC(CC::L, Jump::Near);
  }

  const bool tests_for_ram = (m_compile.mode_flags & MODE_DATA_TRANSLATION) &&
                             m_options.fastmem_arena && !m_options.accurate_cpu_cache;
  if (tests_for_ram)
  {
    const PendingJump not_ram = EmitZeroLineInRAM();
    EnterFarCode();
    SetJumpTarget(not_ram);
  }
  EmitStoreCurrentPC();
  {
    const HostCallFrame frame(*this, CallerSavedRegsInUse());
    CallHostObjReg(ClearDataCacheBlockThunk, &m_mmu, EAX);
  }
  EmitMemoryExceptionCheck();
  if (tests_for_ram)
  {
    const PendingJump done = J(Jump::Near);
    LeaveFarCode();
    SetJumpTarget(done);
  }
  SetJumpTarget(is_low_memory);
}

/// Of the address in EAX. The jump is taken instead when that is no plain RAM.
PendingJump Jit64::EmitZeroLineInRAM()
{
  MOV(64, Reg(RDX), AddressOf(m_mmu.GetDataBATTable().data()));
  PUSH(RAX);
  SHR(32, Reg(EAX), Imm8(BAT_BLOCK_SHIFT));
  TEST(32, Mem(RDX, RAX, 4), Imm32(BAT_PLAIN_RAM));
  POP(RAX);
  const PendingJump not_ram = J_CC(CC::Z, Jump::Near);
  if (cpu_info.has_avx)
  {
    VXORPS(XMM0, XMM0, Reg(XMM0));
    VMOVAPS(Mem(MEMBASE_REG, RAX), YMM0);
    VZEROUPPER();
  }
  else
  {
    XORPS(XMM0, Reg(XMM0));
    MOVAPS(Mem(MEMBASE_REG, RAX), XMM0);
    MOVAPS(Mem(MEMBASE_REG, RAX, 1, 16), XMM0);
  }
  return not_ram;
}

/// What was written to the gather pipe before it has to arrive before what follows.
void Jit64::eieio(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_load_store_off))
    return;
  if (m_options.batch_gather_checks && m_compile.gather_bytes_unchecked > 0)
    m_compile.gather_check_due = true;
}
