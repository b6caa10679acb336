/*
 * Moves values between general registers and the special, machine state, condition and segment
 * registers, and carries out what a write sets off. mtspr stores the value first and then calls
 * OnSPRWrite, which corrects it in place and tells the timer, the MMU, the caches or the gather
 * pipe. mfspr calls RefreshSPR before reading, because some registers are kept or computed
 * elsewhere. Privileged instructions ask RefusePrivileged first and change nothing further if it
 * refuses.
 */
#include <utility>

#include "Common/Alert.h"
#include "Core/CoreTiming.h"
#include "Core/HW/GPFifo.h"
#include "Core/HW/TimerUnit.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/PowerPC/StaticRecompHooks.h"
#include "Core/System.h"

using namespace PowerPC;

namespace
{
constexpr u32 SPR_THRM1 = 1020;
constexpr u32 SPR_THRM2 = 1021;
constexpr u32 SPR_THRM3 = 1022;

constexpr u32 DMAL_TRIGGER = 0x00000002;
constexpr u32 DMAL_LOAD = 0x00000010;

/// What a program in problem state may read.
constexpr bool IsUserReadable(u32 spr)
{
  return spr == SPR_XER || spr == SPR_LR || spr == SPR_CTR || spr == SPR_TL || spr == SPR_TU;
}

// Narrower than the readable set: a user program may read the time base but not write it.
constexpr bool IsUserWriteable(u32 spr)
{
  return spr == SPR_XER || spr == SPR_LR || spr == SPR_CTR;
}

/// The processor's thermometer: it always has the same temperature, to be compared with the
/// threshold that the guest has chosen.
void UpdateThermalAssist(PowerPCState& state)
{
  constexpr u32 TEMPERATURE = 42;
  constexpr u32 VALID = 0x00000001;
  constexpr u32 INTERRUPT_ABOVE = 0x00000004;
  constexpr u32 READING_VALID = 0x40000000;
  constexpr u32 THRESHOLD_CROSSED = 0x80000000;

  // THRM3 switches both sensors, so a write to one of the three registers evaluates THRM1 and
  // THRM2 again.
  const bool enabled = state.spr[SPR_THRM3] & 1;
  for (const u32 number : {SPR_THRM1, SPR_THRM2})
  {
    u32& spr = state.spr[number];
    if (!enabled || !(spr & VALID))
    {
      // Only the valid mark is taken away; the last crossed bit stays.
      spr &= ~READING_VALID;
      continue;
    }
    const u32 threshold = spr >> 23 & 0x7F;
    // The bit picks the direction of the comparison. A threshold of 50 counts as crossed with the
    // bit set and not with it clear; 42 counts as crossed in neither case.
    const bool crossed = spr & INTERRUPT_ABOVE ? threshold > TEMPERATURE : threshold < TEMPERATURE;
    spr = (spr & ~THRESHOLD_CROSSED) | READING_VALID | (crossed ? THRESHOLD_CROSSED : 0);
  }
}
}  // namespace

/// Brings the stored value up to date where the machine keeps the register elsewhere.
void Interpreter::RefreshSPR(u32 number)
{
  auto& spr = m_state.spr;
  switch (number)
  {
    case SPR_XER:
      // The machine keeps XER in separate fields, so the word is put together when somebody reads
      // it.
      spr[SPR_XER] = m_state.GetXER();
      break;
    case SPR_DEC:
      // Below zero it stands still.
      if (s32(spr[SPR_DEC]) >= 0)
        spr[SPR_DEC] = m_system.GetTimerUnit().ComputeDecrementer();
      break;
    case SPR_TL:
    case SPR_TU:
      m_state.SetTimeBase(g_time_base_override.installed
                              ? g_time_base_override.value
                              : m_system.GetTimerUnit().ComputeTimeBase());
      break;
    case SPR_WPAR:
      // The lowest bit tells whether the gather pipe still holds data; the rest is the stored
      // address.
      spr[SPR_WPAR] = (spr[SPR_WPAR] & ~1) | m_system.GetGPFifo().IsBufferNotEmpty();
      break;
    case SPR_UPMC1:
      // The UPMC numbers mirror the PMC counters and are copied over on reading.
      spr[SPR_UPMC1] = spr[SPR_PMC1];
      break;
    case SPR_UPMC2:
      spr[SPR_UPMC2] = spr[SPR_PMC2];
      break;
    case SPR_UPMC3:
      spr[SPR_UPMC3] = spr[SPR_PMC3];
      break;
    case SPR_UPMC4:
      spr[SPR_UPMC4] = spr[SPR_PMC4];
      break;
  }
}

void Interpreter::mfspr(Interpreter& cpu, Instruction inst)
{
  const u32 number = inst.SPR();
  if (!IsUserReadable(number) && cpu.RefusePrivileged())
    return;
  cpu.RefreshSPR(number);
  const u32 value = cpu.m_state.spr[number];
  // The lowest bit of IABR is hidden from the guest, while the stored value keeps it.
  cpu.m_state.gpr[inst.RD] = number == SPR_IABR ? value & ~1 : value;
}

void Interpreter::mtspr(Interpreter& cpu, Instruction inst)
{
  const u32 number = inst.SPR();
  if (!IsUserWriteable(number) && cpu.RefusePrivileged())
    return;
  // Saved before the store because OnSPRWrite compares with it, and for PVR puts it back. It is
  // the stored value, which RefreshSPR hasn't updated here.
  const u32 old_value = cpu.m_state.spr[number];
  cpu.m_state.spr[number] = cpu.m_state.gpr[inst.RS];
  cpu.OnSPRWrite(number, old_value);
}

void Interpreter::OnSPRWrite(u32 number, u32 old_value)
{
  // A reference, so the cases below change the register itself.
  u32& value = m_state.spr[number];
  switch (number)
  {
    case SPR_XER:
      m_state.SetXER(value & ~0x80);
      break;

    case SPR_DEC:
      // Only the step from non-negative to negative raises the exception: 5 to 0xFFFFFFFF does,
      // 0xFFFFFFFF to 0xFFFFFFFE doesn't.
      if (s32(old_value) >= 0 && s32(value) < 0)
      {
        Common::LogInfo(LogType::PowerPC, "Software triggered Decrementer exception");
        m_state.pending_exceptions |= EXCEPTION_DECREMENTER;
      }
      m_system.GetTimerUnit().OnDecrementerWrite();
      break;

    case SPR_SDR1:
      m_mmu.ApplySDR1();
      break;

    case SPR_TL:
    case SPR_TU:
      Common::ShowWarning(LogType::Alert, "Illegal Write to TL/TU");
      break;
    case SPR_TL_WRITE:
      // The time base has separate numbers for writing. The value is copied to the one that is
      // read, and only then is the timer told.
      m_state.spr[SPR_TL] = value;
      m_system.GetTimerUnit().OnTimeBaseWrite();
      break;
    case SPR_TU_WRITE:
      m_state.spr[SPR_TU] = value;
      m_system.GetTimerUnit().OnTimeBaseWrite();
      break;

    case SPR_PVR:
      value = old_value;
      break;

    case SPR_HID2:
      // The causes of locked-cache errors are not to be written, and the low half is not there.
      value = (value & 0xF0FF0000) | (old_value & 0x0F000000);
      break;

    case SPR_WPAR:
    {
      const PowerPCState& ppc_state = m_state;  // the alert shows the condition
      ASSERT_MSG(LogType::PowerPC, ppc_state.spr[SPR_WPAR] == GPFifo::GATHER_PIPE_PHYSICAL_ADDRESS,
                 "Gather pipe changed to unexpected address {:08x} @ PC {:08x}", value, m_state.pc);
      m_system.GetGPFifo().ResetGatherPipe();
      break;
    }

    case SPR_DMAL:
      // The transfer starts at this write and reads DMAU as it stands, so the guest must have set
      // DMAU before. The trigger bit is cleared afterwards and doesn't read back as set.
      if (value & DMAL_TRIGGER)
        TransferLockedCache();
      value &= ~DMAL_TRIGGER;
      break;

    case SPR_MMCR0:
    case SPR_MMCR1:
      m_system.GetPowerPC().UpdatePerfMonitorFlag();
      break;

    case SPR_HID0:
      OnHID0Write(old_value);
      break;
    case SPR_HID1:
      value &= 0xF8000000;
      break;
    case SPR_HID4:
      if (value != old_value)
      {
        Common::LogInfo(LogType::PowerPC, "HID4 updated {:x} {:x}", old_value, value);
        m_mmu.RebuildInstructionBATTable();
        m_mmu.RebuildDataBATTable();
      }
      break;

    case SPR_THRM1:
    case SPR_THRM2:
    case SPR_THRM3:
      UpdateThermalAssist(m_state);
      break;

    default:
      if (value != old_value)
        OnBATChange(number, old_value);
      break;
  }
}

/// Does nothing for other registers.
void Interpreter::OnBATChange(u32 number, u32 old_value)
{
  // A group is eight consecutive numbers, the upper and lower halves of four BATs.
  const auto is_in_group = [number](u32 first) { return number >= first && number < first + 8; };
  const u32 value = m_state.spr[number];
  if (is_in_group(SPR_IBAT0U) || is_in_group(SPR_IBAT4U))
  {
    Common::LogInfo(LogType::PowerPC, "IBAT updated {} {:x} {:x}", number, old_value, value);
    m_mmu.RebuildInstructionBATTable();
  }
  else if (is_in_group(SPR_DBAT0U) || is_in_group(SPR_DBAT4U))
  {
    Common::LogInfo(LogType::PowerPC, "DBAT updated {} {:x} {:x}", number, old_value, value);
    m_mmu.RebuildDataBATTable();
  }
}

void Interpreter::OnHID0Write(u32 old_value)
{
  u32& hid0 = m_state.spr[SPR_HID0];
  // Done at each write to HID0, whether or not a cache bit changed.
  m_state.instruction_cache.ForgetLastLine();
  const u32 changed = old_value ^ hid0;
  const int enabled = (hid0 & HID0_ICE) != 0;
  if (changed & HID0_ICE)
    Common::LogInfo(LogType::PowerPC, "Instruction Cache Enable (HID0.ICE) = {}", enabled);
  if (changed & HID0_ILOCK)
  {
    Common::LogInfo(LogType::PowerPC, "Instruction Cache Lock (HID0.ILOCK) = {}",
                    int((hid0 & HID0_ILOCK) != 0));
  }
  // The flush bit is a request and not a setting: it is cleared in the register, so the guest
  // reads 0 and can ask again by setting it.
  if (hid0 & HID0_ICFI)
  {
    hid0 &= ~HID0_ICFI;
    Common::LogInfo(LogType::PowerPC, "Flush Instruction Cache! ICE={}", enabled);
    m_state.instruction_cache.Reset(m_system.GetJitInterface());
  }
}

/// DMA between memory and the part of the data cache that is locked as scratch memory.
void Interpreter::TransferLockedCache()
{
  const u32 dmau = m_state.spr[SPR_DMAU], dmal = m_state.spr[SPR_DMAL];
  // The block count is split over both registers: 1 in the low bits of DMAU and 2 in the field of
  // DMAL make 1 * 4 + 2 = 6 blocks. Seven bits reach 127, and 0 stands for 128.
  const u32 length = (dmau & 0x1F) << 2 | (dmal >> 2 & 3);
  const u32 blocks = length ? length : 128;
  const u32 memory_address = dmau & ~0x1F, cache_address = dmal & ~0x1F;
  if (dmal & DMAL_LOAD)
    m_mmu.CopyMemoryToLockedCache(cache_address, memory_address, blocks);
  else
    m_mmu.CopyLockedCacheToMemory(memory_address, cache_address, blocks);
}

void Interpreter::mfmsr(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.m_state.gpr[inst.RD] = cpu.m_state.msr;
}

void Interpreter::mtmsr(Interpreter& cpu, Instruction inst)
{
  if (cpu.RefusePrivileged())
    return;
  auto& state = cpu.m_state;
  state.msr = state.gpr[inst.RS];
  cpu.m_system.GetPowerPC().OnMsrChanged();
  // A floating-point exception that was recorded while MSR[FE] was off is raised once the new MSR
  // allows it. This must come before the delivery below.
  if ((state.fpscr & FPSCR_FEX) && (state.msr & MSR_FE))
    state.RaiseProgram(CAUSE_FLOAT);
  // What waited for MSR[EE] comes now.
  cpu.DeliverExceptions();
}

void Interpreter::mfcr(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.gpr[inst.RD] = cpu.m_state.cr.Pack();
}

void Interpreter::mtcrf(Interpreter& cpu, Instruction inst)
{
  const u32 value = cpu.m_state.gpr[inst.RS];
  for (u32 field = 0; field < 8; ++field)
  {
    // The highest bit of CRM belongs to field 0, the top four bits of the value. CRM = 0x81
    // replaces fields 0 and 7 and keeps the others.
    if (inst.CRM & (0x80 >> field))
      cpu.m_state.cr.SetField(field, value >> (28 - 4 * field) & 0xF);
  }
}

void Interpreter::mcrxr(Interpreter& cpu, Instruction inst)
{
  auto& state = cpu.m_state;
  // The field receives the two overflow bits, then the carry, then 0: overflow bits of 2 with a
  // carry give 0b1010. They must be copied before they are cleared below.
  state.cr.SetField(inst.CRFD, state.xer_overflow_bits << 2 | state.xer_carry << 1);
  state.xer_overflow_bits = 0;
  state.xer_carry = 0;
}

void Interpreter::mfsr(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.m_state.gpr[inst.RD] = cpu.m_state.sr[inst.SR];
}

void Interpreter::mfsrin(Interpreter& cpu, Instruction inst)
{
  // The top four bits of the address in RB choose the segment: 0x80001234 reads register 8.
  if (!cpu.RefusePrivileged())
    cpu.m_state.gpr[inst.RD] = cpu.m_state.sr[cpu.m_state.gpr[inst.RB] >> 28];
}

void Interpreter::SetSegmentRegister(u32 number, u32 value)
{
  // The exchange stores the new value and returns the old one, so the MMU is told after the
  // change, and only if there was one.
  if (std::exchange(m_state.sr[number], value) != value)
    m_mmu.SegmentRegistersChanged();
}

void Interpreter::mtsr(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.SetSegmentRegister(inst.SR, cpu.m_state.gpr[inst.RS]);
}

void Interpreter::mtsrin(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.SetSegmentRegister(cpu.m_state.gpr[inst.RB] >> 28, cpu.m_state.gpr[inst.RS]);
}

void Interpreter::tlbie(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.m_mmu.InvalidateTLBEntry(cpu.m_state.gpr[inst.RB]);
}

// The privilege check is the whole effect, and since nothing follows it, its result isn't needed.
void Interpreter::tlbsync(Interpreter& cpu, Instruction)
{
  cpu.RefusePrivileged();
}
