#include "Core/PowerPC/MMU.h"

#include "Core/NotBuilt.h"
#include "Core/PowerPC/PowerPC.h"

namespace PowerPC
{
MMU::MMU(Core::System& system, Memory::MemoryManager& memory, PowerPCManager& power_pc)
    : m_system(system), m_memory(memory), m_power_pc(power_pc), m_state(power_pc.GetState())
{
}

MMU::~MMU() = default;

// Whoever links the interpreter needs these; none is reached before translation is built.
u8 MMU::ReadU8(u32)
{
  NotBuilt();
}

u16 MMU::ReadU16(u32)
{
  NotBuilt();
}

u32 MMU::ReadU32(u32)
{
  NotBuilt();
}

u64 MMU::ReadU64(u32)
{
  NotBuilt();
}

void MMU::WriteU8(u32, u32)
{
  NotBuilt();
}

void MMU::WriteU16(u32, u32)
{
  NotBuilt();
}

void MMU::WriteU32(u32, u32)
{
  NotBuilt();
}

void MMU::WriteU64(u64, u32)
{
  NotBuilt();
}

void MMU::WriteU16Swapped(u32, u32)
{
  NotBuilt();
}

void MMU::WriteU32Swapped(u32, u32)
{
  NotBuilt();
}

void MMU::WriteU64Swapped(u64, u32)
{
  NotBuilt();
}

u32 MMU::FetchInstruction(u32)
{
  NotBuilt();
}

void MMU::ClearDataCacheBlock(u32)
{
  NotBuilt();
}

void MMU::FlushDataCacheBlock(u32)
{
  NotBuilt();
}

void MMU::InvalidateDataCacheBlock(u32)
{
  NotBuilt();
}

void MMU::StoreDataCacheBlock(u32)
{
  NotBuilt();
}

void MMU::CopyMemoryToLockedCache(u32, u32, u32)
{
  NotBuilt();
}

void MMU::CopyLockedCacheToMemory(u32, u32, u32)
{
  NotBuilt();
}

u32 MMU::HostReadU32(const Core::CPUThreadGuard&, u32)
{
  NotBuilt();
}

u64 MMU::HostReadU64(const Core::CPUThreadGuard&, u32)
{
  NotBuilt();
}

void MMU::HostWriteU32(const Core::CPUThreadGuard&, u32, u32)
{
  NotBuilt();
}

void MMU::RebuildDataBATTable()
{
  NotBuilt();
}

void MMU::RebuildInstructionBATTable()
{
  NotBuilt();
}

void MMU::ApplySDR1()
{
  NotBuilt();
}

void MMU::SegmentRegistersChanged()
{
  NotBuilt();
}

void MMU::InvalidateTLBEntry(u32)
{
  NotBuilt();
}
}  // namespace PowerPC

bool PowerPC::HostIsRAMAddress(const Core::CPUThreadGuard&, u32, AddressSpaceKind)
{
  NotBuilt();
}
