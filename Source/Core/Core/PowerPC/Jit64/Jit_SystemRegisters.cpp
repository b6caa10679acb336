/*
 * Emits host code for guest instructions that move values to and from the MSR, the special
 * registers and the time base. An emitter first asks FallsBack whether to go on, then claims its
 * guest register, realizes it and moves the value between it and the register record. A write to
 * the MSR goes further: the memory base and the mode flags have to follow it, and the emitted code
 * leaves the block. XER lies in pieces in the record, and the time base is computed afresh before
 * it is read.
 */
#include <algorithm>

#include "Common/Alert.h"
#include "Core/CoreTiming.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/System.h"

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr u32 XO_MFTB = 371;

/// The machine keeps these elsewhere than in the register record, or changes what is read.
constexpr u32 INTERPRETED_READS[] = {SPR_DEC,  SPR_WPAR, SPR_UPMC1, SPR_UPMC2, SPR_UPMC3, SPR_UPMC4,
                                     SPR_PMC1, SPR_PMC2, SPR_PMC3,  SPR_PMC4,  SPR_IABR};

bool IsTimeBase(u32 spr)
{
  return spr == SPR_TL || spr == SPR_TU;
}
}  // namespace

// Brings the memory base and the mode flags in line with a new MSR value, which is either an
// immediate known now or a register read at run time. It flushes the caches unless the value is an
// immediate with MSR_DR clear, so the caller must have released its claims.
void Jit64::MSRUpdated(const X64Operand& msr, X64Reg scratch_reg)
{
  constexpr u32 TRANSLATION = MODE_DATA_TRANSLATION | MODE_INSTRUCTION_TRANSLATION;
  constexpr u8 TRANSLATION_SHIFT = 4;  // MSR[DR] and MSR[IR] stand in the same order

  // The scratch register takes the physical base before msr is tested and read again, so sharing
  // one register would lose the MSR value.
  ASSERT(LogType::Recompiler, !msr.IsSimpleReg(scratch_reg));
  const X64Operand logical_base = AddressOf(m_system.GetMemory().GetLogicalBase());
  const X64Operand physical_base = AddressOf(m_system.GetMemory().GetPhysicalBase());
  const u32 other_modes = m_compile.mode_flags & ~TRANSLATION;
  if (msr.IsImm())
  {
    // The MSR bits 0x10 and 0x20 come down to 1 and 2: a value of 0x8030 shifts to 0x803, and the
    // mask keeps 3.
    const u32 translation = u32(msr.value) >> TRANSLATION_SHIFT & TRANSLATION;
    MOV(64, Reg(MEMBASE_REG), msr.value & MSR_DR ? logical_base : physical_base);
    MOV(32, GuestState::mode_flags, Imm32(translation | other_modes));
  }
  else
  {
    MOV(64, Reg(MEMBASE_REG), logical_base);
    MOV(64, Reg(scratch_reg), physical_base);
    TEST(32, msr, Imm32(MSR_DR));
    CMOVcc(64, MEMBASE_REG, Reg(scratch_reg), CC::Z);

    MOV(32, Reg(scratch_reg), msr);
    SHR(32, Reg(scratch_reg), Imm8(TRANSLATION_SHIFT));
    AND(32, Reg(scratch_reg), Imm32(TRANSLATION));
    if (other_modes != 0)
      OR(32, Reg(scratch_reg), Imm32(other_modes));
    MOV(32, GuestState::mode_flags, Reg(scratch_reg));
  }
  MOV(64, GuestState::memory_base, Reg(MEMBASE_REG));
  if (msr.IsImm() && !(msr.value & MSR_DR))
    return;

  // The flush comes before the branches, so that the paths with and without the call agree on
  // where the registers are. It also leaves no cached registers for the call frame to save.
  FlushCaches();
  PendingJump untranslated;
  if (!msr.IsImm())
  {
    TEST(32, msr, Imm32(MSR_DR));
    untranslated = J_CC(CC::Z, Jump::Near);
  }
  CMP(8, GuestState::page_table_refresh_due, Imm8(0));
  const PendingJump up_to_date = J_CC(CC::Z, Jump::Near);
  {
    const HostCallFrame frame(*this);
    CallHostValue(RefreshPageTableMappingsThunk, &m_mmu);
  }
  SetJumpTarget(untranslated);
  SetJumpTarget(up_to_date);
}

void Jit64::EmitMoveFromMSR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off))
    return;
  RCHostReg d = gpr.ClaimReg(inst.RD, RCAccess::Out);
  RealizeAll(d);
  MOV(32, d, GuestState::msr);
}

void Jit64::EmitMoveToMSR(Instruction inst)
{
  if (FallsBack(inst, m_options.jit_system_registers_off || m_options.float_exceptions))
    return;
  RCOperand s = gpr.Claim(inst.RS, RCAccess::In);
  RealizeAll(s);
  // A register operand is copied to scratch because its claim ends before the MSR is updated; an
  // immediate depends on no register.
  const X64Operand value = s.IsImm() ? s.Location() : Reg(SCRATCH_REG);
  if (!s.IsImm())
    MOV(32, value, s);
  // The flush in MSRUpdated asserts that no guest register is still locked.
  s.Unlock();
  MOV(32, GuestState::msr, value);
  MSRUpdated(value, SCRATCH_REG2);
  // MSRUpdated returns without a flush for an immediate with MSR_DR clear, and the exits below
  // need the guest registers at home.
  FlushCaches();

  // What waited for MSR[EE] comes now; but not while the command processor interrupts.
  TEST(32, GuestState::msr, Imm32(MSR_EE));
  const PendingJump disabled = J_CC(CC::Z, Jump::Near);
  TEST(32, GuestState::pending_exceptions, Imm32(EXCEPTION_INTERRUPTS));
  const PendingJump none_pending = J_CC(CC::Z, Jump::Near);
  MOV(64, Reg(SCRATCH_REG), AddressOf(&m_system.GetProcessorInterface().m_interrupt_cause));
  TEST(32, Mem(SCRATCH_REG), Imm32(HW::ProcessorInterfaceUnit::INTERRUPT_COMMAND_PROCESSOR));
  const PendingJump held_back = J_CC(CC::NZ, Jump::Near);
  // The move has already taken effect, so the program resumes behind it.
  MOV(32, GuestState::pc, Imm32(m_compile.current_address + 4));
  EmitExternalExceptionExit();

  for (const PendingJump& jump : {disabled, none_pending, held_back})
    SetJumpTarget(jump);
  // No link: the mode may be another.
  MOV(32, Reg(SCRATCH_REG), Imm32(m_compile.current_address + 4));
  EmitExitToScratchAddress();
}

void Jit64::EmitMoveFromTimeBase(Instruction inst)
{
  EmitMoveFromSPR(inst);
}

void Jit64::EmitMoveFromSPR(Instruction inst)
{
  const u32 spr = inst.SPR();
  if (FallsBack(inst,
                m_options.jit_system_registers_off || std::ranges::count(INTERPRETED_READS, spr)))
  {
    return;
  }
  if (spr == SPR_XER)
    return EmitReadXER(inst.RD);
  if (IsTimeBase(spr))
    return EmitReadTimeBase(inst);
  RCHostReg d = gpr.ClaimReg(inst.RD, RCAccess::Out);
  RealizeAll(d);
  MOV(32, d, GuestState::spr(spr));
}

void Jit64::EmitMoveToSPR(Instruction inst)
{
  const u32 spr = inst.SPR();
  const bool is_compiled = spr == SPR_HID0 || BlockAnalyzer::IsPlainSPR(spr);
  if (FallsBack(inst, m_options.jit_system_registers_off || !is_compiled))
    return;
  if (spr == SPR_XER)
    return EmitWriteXER(inst.RS);
  if (spr == SPR_HID0)
    return EmitWriteHID0(inst.RS);
  RCOperand s = gpr.ClaimRegOrImm(inst.RS, RCAccess::In);
  RealizeAll(s);
  MOV(32, GuestState::spr(spr), s);
}

// Puts XER together from three fields: string control in the low 16 bits, carry at bit 29 and the
// two overflow bits at 30 and 31. Carry 1 and overflow bits 2 give 0x20000000 | 0x80000000 =
// 0xA0000000.
void Jit64::EmitReadXER(u32 d)
{
  RCHostReg xer = gpr.ClaimReg(d, RCAccess::Out);
  RealizeAll(xer);
  MOVZX(32, 16, xer, GuestState::xer_string_control);
  MOVZX(32, 8, EAX, GuestState::xer_carry);
  SHL(32, Reg(EAX), Imm8(29));
  OR(32, xer, Reg(EAX));
  MOVZX(32, 8, EAX, GuestState::xer_overflow_bits);
  SHL(32, Reg(EAX), Imm8(30));
  OR(32, xer, Reg(EAX));
}

// Takes XER apart into the fields that EmitReadXER joins: 0xA0000000 leaves string control 0,
// carry 1 from bit 29, and overflow bits 2 after the shift by 30.
void Jit64::EmitWriteXER(u32 s)
{
  // BT cannot test an immediate, so even a known constant gets a host register here.
  RCHostReg xer = gpr.ClaimReg(s, RCAccess::In);
  RealizeAll(xer);
  MOV(32, Reg(EAX), xer);
  AND(32, Reg(EAX), Imm32(0xFF7F));
  MOV(16, GuestState::xer_string_control, Reg(AX));
  BT(32, xer, Imm8(29));
  EmitSetCarryIf(CC::C);
  MOV(32, Reg(EAX), xer);
  SHR(32, Reg(EAX), Imm8(30));
  MOV(8, GuestState::xer_overflow_bits, Reg(AL));
}

void Jit64::EmitWriteHID0(u32 s)
{
  RCOperand hid0 = gpr.Claim(s, RCAccess::In);
  RealizeAll(hid0);
  MOV(32, Reg(EAX), hid0);
  // BTR copies the old bit to the carry flag and clears it in EAX, so the stored HID0 does not
  // keep the request. The MOV behind it leaves the flags alone, and the jump can still test the
  // old bit.
  BTR(32, Reg(EAX), Imm8(std::countr_zero(HID0_ICFI)));
  MOV(32, GuestState::spr(SPR_HID0), Reg(EAX));
  const PendingJump keeps_cache = J_CC(CC::NC, Jump::Near);
  {
    // Nothing has been flushed here, so cached values in caller-saved registers have to survive
    // the call.
    const HostCallFrame frame(*this, CallerSavedRegsInUse());
    MOV(64, Reg(RDX), AddressOf(&m_system.GetJitInterface()));
    CallHostValue(ICacheResetFromHID0, &m_state);
  }
  SetJumpTarget(keeps_cache);
}

/// Into RAX and the register record, as `HW::TimerUnit` computes it.
void Jit64::EmitComputeTimeBase()
{
  using CoreTiming::TimingGlobals;
  // RAX, RDX and XMM0 are outside the caches' allocation orders and can be overwritten at will.
  // RCX is not, so it has to be taken, which stores what it holds.
  const RCHostReg globals = gpr.TakeScratch(RCX);
  MOV(64, globals, AddressOf(&m_system.GetCoreTiming().GetGlobals()));

  // The downcount is what remains of the slice, so the slice length less the scaled downcount is
  // what has run of it. A length of 20000, a downcount of 5000 and a factor of 2 give 10000.
  CVTSI2SS(XMM0, GuestState::downcount);
  MULSS(XMM0, Mem(globals, offsetof(TimingGlobals, ticks_per_downcount)));
  CVTSS2SI(EDX, Reg(XMM0));
  MOV(32, Reg(EAX), Mem(globals, offsetof(TimingGlobals, slice_length)));
  SUB(32, Reg(EAX), Reg(EDX));
  MOVSX(64, 32, RAX, Reg(EAX));
  ADD(64, Reg(RAX), Mem(globals, offsetof(TimingGlobals, global_timer)));
  SUB(64, Reg(RAX), Mem(globals, offsetof(TimingGlobals, time_base_start_ticks)));

  // It counts every twelfth tick.
  MOV(64, Reg(RDX), Imm64(0xAAAAAAAAAAAAAAAB));
  MUL(64, Reg(RDX));
  // The high half of the product is two thirds of the tick count, and the shift by 3 makes that a
  // twelfth: 120 ticks give 80, then 10.
  SHR(64, Reg(RDX), Imm8(3));
  MOV(64, Reg(RAX), Mem(globals, offsetof(TimingGlobals, time_base_start_value)));
  ADD(64, Reg(RAX), Reg(RDX));
  MOV(64, GuestState::spr(SPR_TL), Reg(RAX));  // and TU behind it
}

void Jit64::EmitReadTimeBase(Instruction inst)
{
  const auto read_half = [&](Instruction read)
  {
    RCHostReg d = gpr.ClaimReg(read.RD, RCAccess::Out);
    RealizeAll(d);
    MOV(32, d, GuestState::spr(read.SPR()));
  };
  EmitComputeTimeBase();
  read_half(inst);

  // Programs read the other half next.
  if (!CanMergeFollowingOps(1))
    return;
  const Instruction next = m_compile.current_op[1].inst;
  // The merged read takes its half from the value already stored, so both halves belong to one
  // instant and no carry from TL into TU can fall between them.
  if (next.OPCD == 31 && next.XO10 == XO_MFTB && IsTimeBase(next.SPR()) && next.RD != inst.RD)
  {
    ++m_compile.block_cycles;
    m_compile.merged_op_count = 1;
    read_half(next);
  }
}
