#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/System.h"

// A fastmem access that meets anything but plain RAM faults, once: from then on it is a jump to a
// trampoline, which calls the MMU. Where the MMU will then give the host a view of the page, the
// access stays as it is. All of this runs in a signal handler and allocates nothing.

using namespace X64;

static u64 SwapLowBytes(u64 value, u32 size)
{
  switch (size)
  {
    case 2:
      return (value & ~u64(0xFFFF)) | Common::SwapBytes(u16(value));
    case 4:
      return Common::SwapBytes(u32(value));
    case 8:
      return Common::SwapBytes(value);
    default:
      return value;
  }
}

/// The trampoline expects the registers as they were at the sequence's start.
static void UndoSequence(const BackPatchInfo& info, Common::FaultContext& context)
{
  if (const X64Reg source = info.swapped_source; source != INVALID_REG)
    context.SetRegister(source, SwapLowBytes(context.GetRegister(source), info.size_bytes));
  if (info.offset_added_to_address)
    context.SetRegister(info.op_reg, u32(context.GetRegister(info.op_reg)) - u32(info.offset));
}

bool Jit64::HandleFault(Common::FaultContext& context)
{
  // Only the CPU thread runs here, so no other looks at the records.
  if (!m_code_space.Contains(context.GetInstruction()))
    return false;
  const auto record = m_back_patches.find(context.GetInstruction());
  if (record == m_back_patches.end())
    return false;
  BackPatchInfo& info = record->second;

  UndoSequence(info, context);
  if (!info.trampoline)
    info.trampoline = GenerateTrampoline(info);
  context.SetInstruction(info.trampoline);
  if (IsFirstUseOfPage(context, info.is_read))
    return true;

  X64Emitter patch(info.start, info.start + info.length);
  patch.JMP(info.trampoline, true);
  while (patch.GetCursor() != patch.GetLimit())
    patch.INT3();
  return true;
}

/// A page gets its view by the first access, and lets writes through after the first write. One
/// that faults again gets none: the host has no more to give, or it is no memory.
bool Jit64::IsFirstUseOfPage(const Common::FaultContext& context, bool is_read)
{
  constexpr u64 PAGE_MASK = Memory::GUEST_PAGE_SIZE - 1;
  // A fault takes as long as hundreds of calls.
  constexpr u32 MAX_FIRST_USES = 0x4000;

  const u64 address = u64(context.GetAddress() - m_system.GetMemory().GetLogicalBase());
  const u64 use = (address & ~PAGE_MASK) | (is_read ? 1 : 2);
  const bool faults_again = (use ^ m_last_first_use) <= PAGE_MASK && use <= m_last_first_use;
  if (address >> 32 != 0 || !m_mmu.MayHavePageView(u32(address)) || faults_again ||
      m_first_uses == MAX_FIRST_USES)
  {
    return false;
  }
  m_last_first_use = use;
  ++m_first_uses;
  return true;
}

const u8* Jit64::GenerateTrampoline(const BackPatchInfo& info)
{
  m_compile.current_address = info.guest_pc;
  m_compile.in_trampoline = true;
  m_compile.trampoline_exception_target = info.exception_target;
  SwapCodeRegion(m_trampolines);

  const u8* const start = GetCursor();
  const int bits = info.size_bytes * 8;
  const u8 flags = info.flags | AccessFlags::ForceSlow;
  if (info.is_read)
  {
    SafeLoadToReg(info.op_reg, info.op_arg, bits, info.offset, info.registers_in_use,
                  info.sign_extend, flags);
  }
  else
  {
    SafeStoreFromOperand(info.op_arg, info.op_reg, bits, info.offset, info.registers_in_use, flags);
  }
  JMP(info.start + info.length);

  SwapCodeRegion(m_trampolines);
  m_compile = {};
  return start;
}
