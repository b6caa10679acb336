/*
 * Emits the loads and stores of guest memory. SafeLoadToReg and SafeStoreFromOperand choose the
 * way while compiling, from the access flags, the options and the translation mode; for fixed
 * addresses the MMU is asked at once, which can turn a load into an inlined device read. Raw
 * accesses add the guest address to MEMBASE_REG and reverse the bytes. Those that may fault are
 * noted in `m_back_patches` with what is needed to replace them. Slow ones store the PC first,
 * call a thunk, and then check for an exception; `m_compile` carries the state of that check
 * between the methods.
 */
#include <algorithm>
#include <ranges>

#include "Common/Alert.h"
#include "Common/CPUInfo.h"
#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/Jit64/EmuCodeBlock.h"
#include "Core/PowerPC/Jit64/MMIOReadInliner.h"
#include "Core/PowerPC/JitThunks.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

// An access takes the first of three ways that it may: straight to the host's view, at the risk of
// a fault; there after a look into the BAT table; through the MMU.

using namespace X64;
using namespace PowerPC;

namespace
{
constexpr std::ptrdiff_t NEAR_JUMP_SIZE = 5;

CallTarget GetReadThunk(int bits)
{
  switch (bits)
  {
    case 8:
      return ReadU8Thunk;
    case 16:
      return ReadU16Thunk;
    case 32:
      return ReadU32Thunk;
    default:
      return ReadU64Thunk;
  }
}

// `swap` says that the value is still in the host's order, which is what the plain thunks take. A
// value whose bytes are already reversed goes to a Swapped thunk. A single byte has no order.
CallTarget GetWriteThunk(int bits, bool swap)
{
  switch (bits)
  {
    case 8:
      return WriteU8Thunk;
    case 16:
      return swap ? WriteU16Thunk : WriteU16SwappedThunk;
    case 32:
      return swap ? WriteU32Thunk : WriteU32SwappedThunk;
    default:
      return swap ? WriteU64Thunk : WriteU64SwappedThunk;
  }
}

std::size_t GetMisalignment(u8 flags)
{
  return flags & AccessFlags::MisalignedStack ? 8 : 0;
}

X64Operand NarrowImmediate(u32 value, int bits, bool swap)
{
  if (bits == 8)
    return Imm8(u8(value));
  if (bits == 16)
    return Imm16(swap ? Common::SwapBytes(u16(value)) : u16(value));
  return Imm32(swap ? Common::SwapBytes(value) : value);
}

template <typename T>
void InlineMMIORead(Core::System& system, u32 physical_address, EmuCodeBlock& code,
                    HostRegisterSet in_use, X64Reg destination, bool sign_extend)
{
  MMIOReadInliner<T> inliner(system, code, in_use, destination, physical_address, sign_extend);
  system.GetMemory().GetMMIOMapping()->GetReadHandler<T>(physical_address).Visit(inliner);
}
}  // namespace

bool EmuCodeBlock::UsesFastmem(u8 flags) const
{
  using namespace AccessFlags;
  if (!m_options.fastmem || (flags & (NoFastmem | ForceSlow | NoPCStore)))
    return false;
  // Watched memory is missing only from the translated view.
  return (m_compile.mode_flags & MODE_DATA_TRANSLATION) ||
         !m_system.GetPowerPC().GetMemoryBreakPoints().HasAny();
}

// The test reads the data BAT table, which speaks only of translated addresses. `Translated`
// vouches for translation where the mode of the current block doesn't show it.
bool EmuCodeBlock::TestsForRAM(u8 flags) const
{
  const bool translated =
      (flags & AccessFlags::Translated) || (m_compile.mode_flags & MODE_DATA_TRANSLATION);
  return !(flags & AccessFlags::ForceSlow) && translated && m_options.fastmem_arena &&
         !m_state.data_cache_on;
}

/// Behind the sequence that began at `info.start`.
void EmuCodeBlock::RecordBackPatch(const u8* access, BackPatchInfo info)
{
  // The sequence must be long enough to be overwritten by a near jump: one byte of opcode and four
  // of displacement. A sequence of 3 bytes gets 2 more, one of 5 or longer gets none. The recorded
  // length includes the padding.
  NOP(std::size_t(std::max<std::ptrdiff_t>(NEAR_JUMP_SIZE - (GetCursor() - info.start), 0)));
  info.length = u16(GetCursor() - info.start);
  info.guest_pc = m_compile.current_address;
  // The key is the instruction that touches memory, not the start of the sequence, because a fault
  // reports the former.
  m_back_patches[access] = info;
  m_compile.patchable_access = access;
}

/// The jump is taken unless the first and the last byte both lie in plain RAM.
PendingJump EmuCodeBlock::EmitSafeAddressTest(const X64Operand& value, X64Reg address, int bits,
                                              HostRegisterSet in_use)
{
  // The access behind the test still needs the address and the value, so both survive even if the
  // caller didn't list them.
  in_use.Add(address);
  if (value.IsSimpleReg())
    in_use.Add(value.GetSimpleReg());
  constexpr X64Reg TEMPORARIES[] = {RAX, RCX, RDX};
  auto saved = std::views::filter(TEMPORARIES, [&](X64Reg reg) { return in_use.Contains(reg); });

  for (const X64Reg reg : saved)
    PUSH(reg);
  if (address != RCX)
    MOV(32, Reg(ECX), Reg(address));
  // Finds the last byte, 3 further on for 32 bits, and must precede the shift that turns ECX into
  // a block index.
  LEA(32, EDX, Mem(RCX, bits / 8 - 1));
  SHR(32, Reg(ECX), Imm8(BAT_BLOCK_SHIFT));
  SHR(32, Reg(EDX), Imm8(BAT_BLOCK_SHIFT));
  MOV(64, Reg(RAX), AddressOf(m_mmu.GetDataBATTable().data()));
  MOV(32, Reg(ECX), Mem(RAX, RCX, 4));
  // A flag survives only if the entries of both blocks have it, so an access that runs from RAM
  // into something else fails the test.
  AND(32, Reg(ECX), Mem(RAX, RDX, 4));
  TEST(8, Reg(CL), Imm8(BAT_PLAIN_RAM));
  // POP leaves the flags alone, so the result of TEST still holds at the jump. The reverse order
  // matches the pushes.
  for (const X64Reg reg : std::views::reverse(saved))
    POP(reg);
  return J_CC(CC::Z, m_far_code.IsEnabled() ? Jump::Near : Jump::Short);
}

/// Behind the direct access. Both ways go on behind this.
template <typename SlowWay>
void EmuCodeBlock::EmitSlowWayBehindTest(const PendingJump& not_ram, SlowWay emit_slow_way)
{
  if (!m_far_code.IsEnabled())
  {
    const PendingJump done = J(Jump::Near);
    SetJumpTarget(not_ram);
    emit_slow_way();
    SetJumpTarget(done);
    return;
  }
  // The far code returns to here, right behind the direct access, so the usual case runs on
  // without a jump.
  const u8* const done = GetCursor();
  EnterFarCode();
  SetJumpTarget(not_ram);
  emit_slow_way();
  JMP(done);
  LeaveFarCode();
}

// Replaces `address` with its table entry and overwrites `scratch`; a caller that needs the
// address later must keep a copy. The returned jump is taken for an entry that isn't valid.
PendingJump EmuCodeBlock::EmitBATTest(X64Reg address, X64Reg scratch, const void* bat_table)
{
  MOV(64, Reg(scratch), AddressOf(bat_table));
  SHR(32, Reg(address), Imm8(BAT_BLOCK_SHIFT));
  MOV(32, Reg(address), Mem(scratch, address, 4));
  TEST(8, Reg(address), Imm8(BAT_VALID));
  return J_CC(CC::Z, m_far_code.IsEnabled() ? Jump::Near : Jump::Short);
}

void EmuCodeBlock::EmitMemoryExceptionCheck()
{
  if (m_compile.in_trampoline)
  {
    if (!m_compile.trampoline_exception_target)
      return;
    TEST(32, GuestState::pending_exceptions, Imm32(EXCEPTION_DSI));
    J_CC(CC::NZ, m_compile.trampoline_exception_target);
    return;
  }
  // A fastmem access raises nothing until it has a trampoline.
  if (!m_options.memory_breakpoints_active || m_compile.patchable_access ||
      m_compile.memory_exception_jump_pending)
  {
    return;
  }
  TEST(32, GuestState::pending_exceptions, Imm32(EXCEPTION_DSI));
  // The jump is stored with its target still open. The pending flag keeps a second access from
  // overwriting it before it is resolved.
  m_compile.memory_exception_jump = J_CC(CC::NZ, Jump::Near);
  m_compile.memory_exception_jump_pending = true;
}

void EmuCodeBlock::SafeLoadToReg(X64Reg destination, const X64Operand& opAddress, int bits,
                                 s32 offset, HostRegisterSet in_use, bool sign_extend, u8 flags)
{
  in_use.Remove(destination);
  // The unsigned sum wraps as the guest's does: 0xFFFFFFFC plus 8 is 4. It has a meaning only for
  // an immediate address.
  const u32 known_address = u32(opAddress.value) + u32(offset);
  // A fixed device address passes by the raw access, so that SafeLoadFromConstAddress can inline
  // the read.
  const bool is_hardware = opAddress.IsImm() && !(flags & AccessFlags::ForceSlow) &&
                           m_mmu.GetDirectMMIOAddress(known_address, u32(bits)) != 0;
  if (UsesFastmem(flags) && !is_hardware)
  {
    BackPatchInfo info;
    // Taken before anything is emitted, so that the replaceable range includes the computing of
    // the address.
    info.start = GetCursor();
    SwapMoveRecord record;
    // If `destination` is also the address register, the offset may already be in it when the
    // access faults. The record tells this, lest the offset be added twice.
    info.offset_added_to_address =
        EmitRawLoad(destination, opAddress, bits, offset, sign_extend, &record);
    info.flags = flags;
    info.size_bytes = u8(bits / 8);
    info.is_read = true;
    info.sign_extend = sign_extend;
    info.registers_in_use = in_use;
    info.offset = offset;
    info.op_reg = destination;
    info.op_arg = opAddress;
    return RecordBackPatch(record.address, info);
  }

  if (opAddress.IsImm() && (flags & AccessFlags::ForceSlow))
    return EmitSlowLoad(destination, Imm32(known_address), bits, in_use, sign_extend, flags);
  if (opAddress.IsImm())
    return SafeLoadFromConstAddress(destination, known_address, bits, in_use, sign_extend);

  ASSERT_MSG(LogType::Recompiler, opAddress.IsSimpleReg(),
             "Incorrect use of SafeLoadToReg (address isn't register or immediate)");
  X64Reg address = X64Reg(opAddress.base);
  if (offset != 0)
  {
    // The sum goes to a scratch register because the guest's address register must keep its value.
    LEA(32, SCRATCH_REG, Mem(address, offset));
    address = SCRATCH_REG;
  }
  const auto slow_way = [&]
  { EmitSlowLoad(destination, Reg(address), bits, in_use, sign_extend, flags); };
  if (!TestsForRAM(flags))
    return slow_way();
  const PendingJump not_ram = EmitSafeAddressTest(Reg(destination), address, bits, in_use);
  EmitRawLoad(destination, Reg(address), bits, 0, sign_extend);
  EmitSlowWayBehindTest(not_ram, slow_way);
}

void EmuCodeBlock::SafeLoadFromConstAddress(X64Reg destination, u32 address, int bits,
                                            HostRegisterSet in_use, bool sign_extend)
{
  if (m_options.fastmem_arena && m_mmu.CanUseFastRAMAccess(address, u32(bits)))
  {
    EmitRawLoad(destination, Imm32(address), bits, 0, sign_extend);
    return;
  }
  // There is no inlined read of 64 bits, so such a load counts as having no direct hardware
  // address and takes the slow way.
  const u32 hardware = bits == 64 ? 0 : m_mmu.GetDirectMMIOAddress(address, u32(bits));
  if (hardware == 0)
    return EmitSlowLoad(destination, Imm32(address), bits, in_use, sign_extend, 0);
  const auto inline_read = bits == 8    ? InlineMMIORead<u8>
                           : bits == 16 ? InlineMMIORead<u16>
                                        : InlineMMIORead<u32>;
  inline_read(m_system, hardware, *this, in_use, destination, sign_extend);
}

bool EmuCodeBlock::EmitRawLoad(X64Reg destination, const X64Operand& address, int bits, s32 offset,
                               bool sign_extend, SwapMoveRecord* record)
{
  // A displacement doesn't wrap round as the guest's sum does. A small one ends in the view's guard
  // area at worst.
  constexpr u32 MAX_DISPLACEMENT = 0xFFF;

  // The load overwrites `destination` anyway, so until then it can hold the computed address.
  X64Operand place = Mem(MEMBASE_REG, destination);
  bool has_changed_address = false;
  if (address.IsImm())
  {
    MOV(32, Reg(destination), Imm32(u32(address.value) + u32(offset)));
  }
  else if (u32(offset) > MAX_DISPLACEMENT)
  {
    // Negative offsets come here too, being large as unsigned numbers. With address 2 and offset
    // -4 the 32-bit LEA wraps to 0xFFFFFFFE, where a displacement would point below the view.
    LEA(32, destination, Mem(address.GetSimpleReg(), offset));
    has_changed_address = address.IsSimpleReg(destination);
  }
  else
  {
    // The host adds all 64 bits, so the upper half of the address register must be zero.
    place = Mem(MEMBASE_REG, address.GetSimpleReg(), 1, offset);
  }
  LoadByteSwapped(bits, destination, place, sign_extend, record);
  return has_changed_address;
}

void EmuCodeBlock::EmitSlowLoad(X64Reg destination, const X64Operand& address, int bits,
                                HostRegisterSet in_use, bool sign_extend, u8 flags)
{
  if (!(flags & AccessFlags::NoPCStore))
    EmitStoreCurrentPC();
  {
    const HostCallFrame frame(*this, in_use, GetMisalignment(flags));
    if (address.IsImm())
      CallHostObjImm(GetReadThunk(bits), &m_mmu, u32(address.value));
    else
      CallHostObjReg(GetReadThunk(bits), &m_mmu, address.GetSimpleReg());
  }
  // Comes before `destination` is written, so a load that leaves through this check hasn't changed
  // the register.
  EmitMemoryExceptionCheck();
  // Other narrow values are copied as a whole EAX, which relies on the thunk to return them with
  // zeros above.
  if (sign_extend && bits < 32)
    MOVSX(32, bits, destination, Reg(EAX));
  else if (destination != RAX)
    MOV(std::max(bits, 32), Reg(destination), Reg(RAX));
}

// Without MOVBE a register has to be reversed before it is stored, which changes it. One byte
// needs no reversal.
bool EmuCodeBlock::StoreNeedsScratch(int bits, bool swap)
{
  return swap && bits > 8 && !cpu_info.bMOVBE;
}

void EmuCodeBlock::SafeStoreFromReg(X64Reg value, X64Reg address, int bits, s32 offset,
                                    HostRegisterSet in_use, u8 flags)
{
  SafeStoreFromOperand(Reg(value), address, bits, offset, in_use, flags);
}

void EmuCodeBlock::SafeStoreFromOperand(X64Operand value, X64Reg address, int bits, s32 offset,
                                        HostRegisterSet in_use, u8 flags)
{
  const bool swap = !(flags & AccessFlags::NoSwap);
  if (UsesFastmem(flags))
  {
    BackPatchInfo info;
    info.start = GetCursor();
    // Only a byte-reversing store fills in the record. Any other is a single MOV, so the access is
    // the first instruction and this initial address is right.
    SwapMoveRecord record{.address = GetCursor()};
    EmitRawStore(Mem(MEMBASE_REG, address, 1, offset), value, bits, swap, &record);
    info.flags = flags;
    info.size_bytes = u8(bits / 8);
    info.registers_in_use = in_use;
    // If the register was reversed in place, it holds reversed bytes when the store faults. Naming
    // it here lets the replacement take account of that.
    info.swapped_source = record.reversed_in_place ? record.swapped_register : INVALID_REG;
    info.offset = offset;
    info.op_reg = address;
    info.op_arg = value;
    return RecordBackPatch(record.address, info);
  }

  if (offset != 0)
  {
    // Without `KeepAddress` the caller's address register is left holding the sum. Either way the
    // value must not lie in the register that receives the sum, or it is lost before the store.
    const X64Reg sum = flags & AccessFlags::KeepAddress ? SCRATCH_REG : address;
    LEA(32, sum, Mem(address, offset));
    address = sum;
  }
  const auto slow_way = [&] { EmitSlowStore(value, address, bits, in_use, flags); };
  if (!TestsForRAM(flags))
    return slow_way();
  const PendingJump not_ram = EmitSafeAddressTest(value, address, bits, in_use);
  EmitRawStore(Mem(MEMBASE_REG, address), value, bits, swap);
  EmitSlowWayBehindTest(not_ram, slow_way);
}

void EmuCodeBlock::EmitRawStore(const X64Operand& place, const X64Operand& value, int bits,
                                bool swap, SwapMoveRecord* record)
{
  if (value.IsImm())
    MOV(bits, place, NarrowImmediate(u32(value.value), bits, swap));
  else if (swap)
    StoreByteSwapped(bits, place, value.GetSimpleReg(), record);
  else
    MOV(bits, place, value);
}

void EmuCodeBlock::EmitSlowStore(const X64Operand& value, X64Reg address, int bits,
                                 HostRegisterSet in_use, u8 flags)
{
  if (!(flags & AccessFlags::NoPCStore))
    EmitStoreCurrentPC();
  {
    const HostCallFrame frame(*this, in_use, GetMisalignment(flags));
    X64Reg source = value.GetSimpleReg();
    if (value.IsImm())
    {
      // The immediate needs a register other than the one with the address. The frame is already
      // open, so overwriting RAX or RCX here comes after it has dealt with the registers in use.
      source = address == RCX ? RAX : RCX;
      MOV(32, Reg(source), value);
    }
    CallHostObjRegReg(GetWriteThunk(bits, !(flags & AccessFlags::NoSwap)), &m_mmu, source, address);
  }
  EmitMemoryExceptionCheck();
}

// Returns true only if the store went through a call to the MMU. Just that way stores the PC, and
// no exception check is emitted here, so the result tells the caller which case it has.
bool EmuCodeBlock::StoreToConstAddress(int bits, X64Operand value, u32 address,
                                       HostRegisterSet in_use)
{
  if (m_options.batch_gather_checks && m_mmu.CanUseDirectGatherPipeWrite(address))
  {
    StoreToGatherPipe(bits, value);
    return false;
  }
  if (m_options.fastmem_arena && m_mmu.CanUseFastRAMAccess(address, u32(bits)))
  {
    StoreToConstRamAddress(bits, value, address);
    return false;
  }
  EmitStoreCurrentPC();
  const HostCallFrame frame(*this, in_use);
  CallHostObjOperandImm(std::max(bits, 32), GetWriteThunk(bits, true), &m_mmu, value, address);
  return true;
}

/// The value where a byte-reversing store can take it from: `SCRATCH_REG`, if need be.
X64Operand EmuCodeBlock::PrepareSwappedStore(int bits, const X64Operand& value)
{
  // Reversing in place would leave the guest's value reversed in its register after the store, so
  // a copy is reversed instead.
  const bool would_be_changed = value.IsSimpleReg() && StoreNeedsScratch(bits, true);
  // A value already in `SCRATCH_REG` may be used up. Immediates are reversed while compiling, but
  // a value in memory has to be loaded, since MOV can't go from memory to memory.
  if (value.IsSimpleReg(SCRATCH_REG) || (!value.IsMemory() && !would_be_changed))
    return value;
  MOV(std::max(bits, 32), Reg(SCRATCH_REG), value);
  return Reg(SCRATCH_REG);
}

/// Whether a burst is complete is looked at later, once for many stores.
void EmuCodeBlock::StoreToGatherPipe(int bits, const X64Operand& value)
{
  // The value must not be in `SCRATCH_REG2`, which is about to receive the write pointer.
  const X64Operand source = PrepareSwappedStore(bits, value);
  MOV(64, Reg(SCRATCH_REG2), GuestState::gather_write_ptr);
  EmitRawStore(Mem(SCRATCH_REG2), source, bits, true);
  ADD(64, Reg(SCRATCH_REG2), Imm8(u8(bits / 8)));
  MOV(64, GuestState::gather_write_ptr, Reg(SCRATCH_REG2));
  m_compile.gather_bytes_unchecked += u32(bits / 8);
}

void EmuCodeBlock::StoreToConstRamAddress(int bits, const X64Operand& value, u32 address)
{
  const X64Operand source = PrepareSwappedStore(bits, value);
  // As a displacement, an address such as 0x80003100 would be sign-extended and point below the
  // view. A 32-bit MOV clears the upper half of the register instead.
  MOV(32, Reg(SCRATCH_REG2), Imm32(address));
  EmitRawStore(Mem(MEMBASE_REG, SCRATCH_REG2), source, bits, true);
}
