/*
 * Carries out the PowerPC loads, stores and cache-block instructions, with memory reached through
 * m_mmu. An instruction forms its address, goes through any checks that can refuse it, makes the
 * access and then asks AccessFailed() before it commits a loaded value or an updated base. A
 * refusal raises its exception and returns true, upon which the caller leaves at once. Transfers
 * of several words also tell a real fault, which keeps partial results, from a stop at a watch,
 * which must leave the registers ready for a second run. Cache instructions act on the emulated
 * data cache if it is on, and otherwise take shortcuts.
 */
#include <algorithm>
#include <array>

#include "Common/Alert.h"
#include "Common/Swap.h"
#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using PowerPC::Instruction;

namespace
{
constexpr u32 SPR_EAR = 282;
constexpr u32 EAR_ENABLED = 0x80000000;

/// The instruction will start over, so it must leave the registers as it found them. After a real
/// fault they keep what was transferred.
bool IsStoppedAtWatch(const PowerPC::PowerPCState& state)
{
  return (state.pending_exceptions & PowerPC::EXCEPTION_MEMORY_CHECK) != 0;
}
}  // namespace

/// Extends by zeros or the sign, as T has one.
template <typename T>
bool Interpreter::Load(Instruction inst, u32 address)
{
  // The read is unsigned, and the cast to T then settles the extension: the halfword 0x8001
  // becomes 0xFFFF8001 for s16 and 0x00008001 for u16.
  const T value = T(m_mmu.Read<std::make_unsigned_t<T>>(address));
  // RD must stay untouched on failure, since a handler may run the instruction again and RD may
  // also be the base.
  if (AccessFailed())
    return false;
  m_state.gpr[inst.RD] = u32(value);
  return true;
}

// The base moves only after a successful load, or a restart would add the displacement twice. The
// address is written last, so it is what remains if RD and RA are the same register.
template <typename T>
void Interpreter::LoadAndUpdate(Instruction inst, u32 address)
{
  if (Load<T>(inst, address))
    m_state.gpr[inst.RA] = address;
}

// The cast keeps the low bits of RS. The result matters to callers that change registers
// afterwards; a plain store can ignore it.
template <typename T>
bool Interpreter::Store(Instruction inst, u32 address)
{
  m_mmu.Write(T(m_state.gpr[inst.RS]), address);
  return !AccessFailed();
}

// RS is stored before RA changes. A stwu with RS and RA both r1 thus writes the old stack pointer
// to the new address.
template <typename T>
void Interpreter::StoreAndUpdate(Instruction inst, u32 address)
{
  if (Store<T>(inst, address))
    m_state.gpr[inst.RA] = address;
}

void Interpreter::lbz(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u8>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lbzu(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u8>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lbzx(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u8>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lbzux(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u8>(inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::lhz(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u16>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lhzu(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u16>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lhzx(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u16>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lhzux(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u16>(inst, cpu.GetIndexedUpdateAddress(inst));
}

// The signed type is all that sets this apart from lhz.
void Interpreter::lha(Interpreter& cpu, Instruction inst)
{
  cpu.Load<s16>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lhau(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<s16>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lhax(Interpreter& cpu, Instruction inst)
{
  cpu.Load<s16>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lhaux(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<s16>(inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::lwz(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u32>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::lwzu(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u32>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::lwzx(Interpreter& cpu, Instruction inst)
{
  cpu.Load<u32>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::lwzux(Interpreter& cpu, Instruction inst)
{
  cpu.LoadAndUpdate<u32>(inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::stb(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u8>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::stbu(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u8>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::stbx(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u8>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::stbux(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u8>(inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::sth(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u16>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::sthu(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u16>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::sthx(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u16>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::sthux(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u16>(inst, cpu.GetIndexedUpdateAddress(inst));
}

void Interpreter::stw(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u32>(inst, cpu.GetDisplacedAddress(inst));
}

void Interpreter::stwu(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u32>(inst, cpu.GetDisplacedUpdateAddress(inst));
}

void Interpreter::stwx(Interpreter& cpu, Instruction inst)
{
  cpu.Store<u32>(inst, cpu.GetIndexedAddress(inst));
}

void Interpreter::stwux(Interpreter& cpu, Instruction inst)
{
  cpu.StoreAndUpdate<u32>(inst, cpu.GetIndexedUpdateAddress(inst));
}

// Reverses the bytes after the usual read, so 0x1234 arrives as 0x3412. It can't use Load, which
// has no step between the read and the register.
void Interpreter::lhbrx(Interpreter& cpu, Instruction inst)
{
  const u16 value = cpu.m_mmu.ReadU16(cpu.GetIndexedAddress(inst));
  if (!cpu.AccessFailed())
    cpu.m_state.gpr[inst.RD] = Common::SwapBytes(value);
}

void Interpreter::lwbrx(Interpreter& cpu, Instruction inst)
{
  const u32 value = cpu.m_mmu.ReadU32(cpu.GetIndexedAddress(inst));
  if (!cpu.AccessFailed())
    cpu.m_state.gpr[inst.RD] = Common::SwapBytes(value);
}

// Nothing follows the write, so a failure needs no check here: no register has changed.
void Interpreter::sthbrx(Interpreter& cpu, Instruction inst)
{
  cpu.m_mmu.WriteU16Swapped(cpu.m_state.gpr[inst.RS], cpu.GetIndexedAddress(inst));
}

void Interpreter::stwbrx(Interpreter& cpu, Instruction inst)
{
  cpu.m_mmu.WriteU32Swapped(cpu.m_state.gpr[inst.RS], cpu.GetIndexedAddress(inst));
}

// True means that the alignment exception is raised and the caller must not touch memory.
bool Interpreter::RefuseLittleEndian(u32 address)
{
  if (!(m_state.msr & PowerPC::MSR_LE))
    return false;
  RaiseAlignment(address);
  return true;
}

// Tests for word alignment, whatever the instruction's size in total. Callers join it to other
// checks by "||", so at most one exception is raised.
bool Interpreter::RefuseMisaligned(u32 address)
{
  if (address % 4 == 0)
    return false;
  RaiseAlignment(address);
  return true;
}

// Valid only right after an access, while its exception is still pending.
bool Interpreter::HasFaulted() const
{
  return AccessFailed() && !IsStoppedAtWatch(m_state);
}

/// To stop at a watch is no surprise.
void Interpreter::ReportInterruptedTransfer(const char* text)
{
  if (!HasFaulted())
    return;
  Common::ShowWarning(LogType::Alert, "{}", text);
  Common::LogNotice(LogType::PowerPC, "{}", text);
}

// Loads RD to r31 from consecutive words. The values wait in a buffer because the base register
// may lie in that range, and a restart needs it unchanged.
void Interpreter::lmw(Interpreter& cpu, Instruction inst)
{
  u32 address = cpu.GetDisplacedAddress(inst);
  if (cpu.RefuseMisaligned(address) || cpu.RefuseLittleEndian(address))
    return;
  std::array<u32, 32> values;
  // Ends as one past the last register read. If RD is 29 and the third word fails, end is 31, and
  // r29 and r30 are written below. Buffer entries outside that range are never set, so they must
  // not be read.
  u32 end = inst.RD;
  for (; end < 32; ++end, address += 4)
  {
    values[end] = cpu.m_mmu.ReadU32(address);
    if (cpu.AccessFailed())
      break;
  }
  // This has to come before the copy, or a restart would find some registers already replaced.
  if (IsStoppedAtWatch(cpu.m_state))
    return;
  for (u32 i = inst.RD; i < end; ++i)
    cpu.m_state.gpr[i] = values[i];
  cpu.ReportInterruptedTransfer("DSI exception in lmw");
}

void Interpreter::stmw(Interpreter& cpu, Instruction inst)
{
  u32 address = cpu.GetDisplacedAddress(inst);
  if (cpu.RefuseMisaligned(address) || cpu.RefuseLittleEndian(address))
    return;
  // No buffer is needed, as the registers are only read. Words written before a failure stay in
  // memory, and a restart writes them again.
  for (u32 i = inst.RS; i < 32; ++i, address += 4)
  {
    cpu.m_mmu.WriteU32(cpu.m_state.gpr[i], address);
    if (cpu.AccessFailed())
      return cpu.ReportInterruptedTransfer("DSI exception in stmw");
  }
}

void Interpreter::lwarx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (cpu.RefuseMisaligned(address) || !cpu.Load<u32>(inst, address))
    return;
  // The reservation is made only once the load has succeeded. It holds the exact address, which
  // stwcxd compares.
  cpu.m_state.reserve = true;
  cpu.m_state.reserve_address = address;
}

// Stores only under a matching reservation and reports the outcome in the EQ bit of CR0, which
// programs test to repeat the sequence.
void Interpreter::stwcxd(Interpreter& cpu, Instruction inst)
{
  auto& state = cpu.m_state;
  const u32 address = cpu.GetIndexedAddress(inst);
  if (cpu.RefuseMisaligned(address))
    return;

  // The order of the conditions matters: memory is written only after the reservation has been
  // found to match.
  const bool stored =
      state.reserve && address == state.reserve_address && cpu.Store<u32>(inst, address);
  // Leaves the reservation and CR0 as they were, so that the second run can still succeed.
  if (IsStoppedAtWatch(state))
    return;
  if (stored)
    state.reserve = false;
  state.cr.SetField(
      0, (stored ? PowerPC::CR_EQ : 0) | (state.GetSummaryOverflow() ? PowerPC::CR_SO : 0));
}

/// Fills registers from the highest byte down, and goes on from r31 to r0.
void Interpreter::LoadStringBytes(u32 address, u32 count, u32 first_register)
{
  // Works on a copy, which may be dropped as a whole if a watch stops the transfer.
  auto registers = m_state.gpr;
  for (u32 i = 0; i < count; ++i)
  {
    // Four bytes go to a register, and the number wraps: five bytes from r31 fill r31 and the top
    // byte of r0.
    u32& gpr = registers[(first_register + i / 4) % 32];
    // Clearing at a register's first byte leaves zeros in the part of the last register that the
    // string doesn't reach.
    if (i % 4 == 0)
      gpr = 0;
    const u32 byte = m_mmu.ReadU8(address + i);
    if (AccessFailed())
      break;
    gpr |= byte << (24 - 8 * (i % 4));
  }
  if (!IsStoppedAtWatch(m_state))
    m_state.gpr = registers;
}

/// Writes whole words, and keeps what the string leaves of the first and the last.
void Interpreter::StoreStringBytes(u32 address, u32 count, u32 first_register)
{
  // Seven bytes at 0x1002 take three rounds: two bytes in the word at 0x1000, four at 0x1004 and
  // one at 0x1008. A count of 0 makes no access.
  for (u32 done = 0; done < count;)
  {
    const u32 word_address = address & ~3;
    const u32 length = std::min(4 - address % 4, count - done);
    // A full word is replaced entirely, so only a partial one needs its old contents.
    u32 word = length == 4 ? 0 : m_mmu.ReadU32(word_address);
    if (AccessFailed())
      return;
    // Source and target positions advance apart, as the string may start anywhere in a word but
    // always starts at the top byte of a register. At 0x1002 the first byte comes from bits 31 to
    // 24 of the register and goes to bits 15 to 8 of the word.
    for (u32 i = 0; i < length; ++i, ++done, ++address)
    {
      const u32 source = m_state.gpr[(first_register + done / 4) % 32] >> (24 - 8 * (done % 4));
      const u32 shift = 24 - 8 * (address % 4);
      word = (word & ~(0xFFu << shift)) | (source & 0xFF) << shift;
    }
    m_mmu.WriteU32(word, word_address);
    if (AccessFailed())
      return;
  }
}

void Interpreter::lswi(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetBase(inst);
  if (cpu.RefuseLittleEndian(address))
    return;
  // A byte count of 0 in the instruction stands for 32.
  cpu.LoadStringBytes(address, inst.NB ? inst.NB : 32, inst.RD);
  if (cpu.HasFaulted())
    Common::ShowWarning(LogType::Alert, "DSI exception in lsw.");
}

void Interpreter::lswx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (cpu.RefuseLittleEndian(address))
    return;
  // The count comes from the XER and here 0 does mean none. At most 127 bytes fill 32 registers,
  // so none is filled twice.
  cpu.LoadStringBytes(address, cpu.m_state.xer_string_control & 0x7F, inst.RD);
  if (cpu.HasFaulted())
    Common::LogNotice(LogType::PowerPC, "DSI exception in lswx");
}

void Interpreter::stswi(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetBase(inst);
  if (!cpu.RefuseLittleEndian(address))
    cpu.StoreStringBytes(address, inst.NB ? inst.NB : 32, inst.RS);
}

void Interpreter::stswx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (!cpu.RefuseLittleEndian(address))
    cpu.StoreStringBytes(address, cpu.m_state.xer_string_control & 0x7F, inst.RS);
}

/// The external-control instructions are plain accesses that the EAR must permit.
bool Interpreter::RefuseExternalControl(u32 address)
{
  // Permission is checked before alignment: with the EAR disabled, a misaligned address gives a
  // DSI and no alignment exception.
  if (!(m_state.spr[SPR_EAR] & EAR_ENABLED))
  {
    m_state.pending_exceptions |= PowerPC::EXCEPTION_DSI;
    m_state.spr[PowerPC::SPR_DAR] = address;
    return true;
  }
  return RefuseMisaligned(address);
}

void Interpreter::eciwx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (!cpu.RefuseExternalControl(address))
    cpu.Load<u32>(inst, address);
}

void Interpreter::ecowx(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  if (!cpu.RefuseExternalControl(address))
    cpu.Store<u32>(inst, address);
}

// Rounds down to a 32-byte block, so 0x80001234 clears from 0x80001220. With the cache disabled in
// HID0 the instruction raises an alignment exception for the full address.
void Interpreter::ClearCacheBlock(u32 address)
{
  if (m_state.spr[PowerPC::SPR_HID0] & PowerPC::HID0_DCE)
    m_mmu.ClearDataCacheBlock(address & ~31);
  else
    RaiseAlignment(address);
}

void Interpreter::dcbz(Interpreter& cpu, Instruction inst)
{
  const u32 address = cpu.GetIndexedAddress(inst);
  // Some games clear the low memory through a cache that they never write back.
  const bool is_low_memory = address >= 0x80000000 && address < 0x80008000;
  // Skips the clearing only if the setting asks for it and no data cache is emulated, as the zeros
  // would then reach memory itself. The HID0 test lets a disabled cache go on to its alignment
  // exception.
  if (is_low_memory && !cpu.m_state.data_cache_on && MainSettings::LowDCBZHack.Get() &&
      (cpu.m_state.spr[PowerPC::SPR_HID0] & PowerPC::HID0_DCE))
  {
    return;
  }
  cpu.ClearCacheBlock(address);
}

// The locked-cache form is illegal until HID2 enables it, and it doesn't share the low-memory
// exception of dcbz.
void Interpreter::dcbz_l(Interpreter& cpu, Instruction inst)
{
  if (cpu.m_state.spr[PowerPC::SPR_HID2] & PowerPC::HID2_LCE)
    cpu.ClearCacheBlock(cpu.GetIndexedAddress(inst));
  else
    cpu.m_state.RaiseProgram(PowerPC::CAUSE_ILLEGAL);
}

/// Without a data cache there is nothing to write back. But a program that flushes data may have
/// written code.
void Interpreter::ChangeCacheBlock(Instruction inst, void (PowerPC::MMU::*operation)(u32))
{
  const u32 address = GetIndexedAddress(inst);
  if (m_state.data_cache_on)
    (m_mmu.*operation)(address);
  else
    m_system.GetJitInterface().InvalidateICacheLine(address);
}

void Interpreter::dcbf(Interpreter& cpu, Instruction inst)
{
  cpu.ChangeCacheBlock(inst, &PowerPC::MMU::FlushDataCacheBlock);
}

void Interpreter::dcbst(Interpreter& cpu, Instruction inst)
{
  cpu.ChangeCacheBlock(inst, &PowerPC::MMU::StoreDataCacheBlock);
}

// The privilege check comes first, because invalidating discards data that has not been written
// back.
void Interpreter::dcbi(Interpreter& cpu, Instruction inst)
{
  if (!cpu.RefusePrivileged())
    cpu.ChangeCacheBlock(inst, &PowerPC::MMU::InvalidateDataCacheBlock);
}

void Interpreter::dcba(Interpreter&, Instruction)
{
  ASSERT_MSG(LogType::PowerPC, 0, "dcba - Not implemented - not a Gekko instruction");
}

// Runs whether or not a data cache is emulated, since it concerns instructions, and hands over the
// JIT as well as the memory.
void Interpreter::icbi(Interpreter& cpu, Instruction inst)
{
  cpu.m_state.instruction_cache.Invalidate(cpu.m_system.GetMemory(), cpu.m_system.GetJitInterface(),
                                           cpu.GetIndexedAddress(inst));
}
