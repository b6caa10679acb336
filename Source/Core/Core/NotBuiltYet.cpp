/*
 * Gives bodies to the operations of guest memory, caches, address translation and breakpoints that
 * have none of their own, so that the program links. They hold no state and read no argument;
 * reaching one ends the process with its name on stderr. The weak definitions yield to an ordinary
 * one that is linked in beside them, without a clash of symbols.
 */
#include "Core/Core.h"
#include "Core/NotBuilt.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU.h"
#include "Core/PowerPC/MemoryBreakPoints.h"
#include "Core/PowerPC/PowerPCState.h"

// What the interpreter calls and nobody has built so far. Whoever builds one deletes it here: the
// linker takes the weak body if nothing else needs the file with the real one.
#define WEAK __attribute__((weak))

WEAK u8 PowerPC::MMU::ReadU8(u32)
{
  // The default argument of `NotBuilt` is evaluated at the call, so the message names this
  // function and not `NotBuilt`. For that reason the bodies call it directly, with no helper
  // between. It is `[[noreturn]]`, so a body with a result needs no return statement.
  NotBuilt();
}

WEAK u16 PowerPC::MMU::ReadU16(u32)
{
  NotBuilt();
}

WEAK u32 PowerPC::MMU::ReadU32(u32)
{
  NotBuilt();
}

WEAK u64 PowerPC::MMU::ReadU64(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU8(u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU16(u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU32(u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU64(u64, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU16Swapped(u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU32Swapped(u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::WriteU64Swapped(u64, u32)
{
  NotBuilt();
}

WEAK u32 PowerPC::MMU::FetchInstruction(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::ClearDataCacheBlock(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::FlushDataCacheBlock(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::InvalidateDataCacheBlock(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::StoreDataCacheBlock(u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::CopyMemoryToLockedCache(u32, u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::CopyLockedCacheToMemory(u32, u32, u32)
{
  NotBuilt();
}

WEAK u32 PowerPC::MMU::HostReadInstruction(const Core::CPUThreadGuard&, u32)
{
  NotBuilt();
}
WEAK u32 PowerPC::MMU::HostReadU32(const Core::CPUThreadGuard&, u32)
{
  NotBuilt();
}

WEAK u64 PowerPC::MMU::HostReadU64(const Core::CPUThreadGuard&, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::HostWriteU32(const Core::CPUThreadGuard&, u32, u32)
{
  NotBuilt();
}

WEAK void PowerPC::MMU::ApplySDR1()
{
  NotBuilt();
}

WEAK void PowerPC::MMU::SegmentRegistersChanged()
{
  NotBuilt();
}

WEAK void PowerPC::MMU::InvalidateTLBEntry(u32)
{
  NotBuilt();
}

WEAK bool PowerPC::MemoryBreakPoints::OverlapsRange(u32, u32) const
{
  NotBuilt();
}

WEAK bool PowerPC::HostIsRAMAddress(const Core::CPUThreadGuard&, u32, AddressSpaceKind)
{
  NotBuilt();
}

// The signature must match the declaration exactly, or this defines no member and doesn't compile.
WEAK void PowerPC::InstructionCache::Reset(JitInterface&)
{
  NotBuilt();
}
