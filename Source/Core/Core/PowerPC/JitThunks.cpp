#include "Core/PowerPC/JitThunks.h"

#include "Core/CoreTiming.h"
#include "Core/HW/GPFifo.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

void InvalidateICacheLineThunk(JitInterface& jit_interface, u32 address)
{
  jit_interface.InvalidateICacheLine(address);
}

void InvalidateICacheLinesThunk(JitInterface& jit_interface, u32 address, u32 count)
{
  jit_interface.InvalidateICacheLines(address, count);
}

namespace PowerPC
{
void CheckExceptionsCallback(PowerPCManager& power_pc)
{
  power_pc.CheckExceptions();
}

void CheckExternalExceptionsCallback(PowerPCManager& power_pc)
{
  power_pc.CheckExternalExceptions();
}

void UpdatePerformanceMonitorThunk(u32 cycles, u32 load_stores, u32 fp_instructions,
                                   PowerPCState& state)
{
  UpdatePerformanceMonitor(cycles, load_stores, fp_instructions, state);
}

u32 ReadU8Thunk(MMU& mmu, u32 address)
{
  return mmu.ReadU8(address);
}

u32 ReadU16Thunk(MMU& mmu, u32 address)
{
  return mmu.ReadU16(address);
}

u32 ReadU32Thunk(MMU& mmu, u32 address)
{
  return mmu.ReadU32(address);
}

u64 ReadU64Thunk(MMU& mmu, u32 address)
{
  return mmu.ReadU64(address);
}

void WriteU8Thunk(MMU& mmu, u32 value, u32 address)
{
  mmu.WriteU8(value, address);
}

void WriteU16Thunk(MMU& mmu, u32 value, u32 address)
{
  mmu.WriteU16(value, address);
}

void WriteU32Thunk(MMU& mmu, u32 value, u32 address)
{
  mmu.WriteU32(value, address);
}

void WriteU64Thunk(MMU& mmu, u64 value, u32 address)
{
  mmu.WriteU64(value, address);
}

void WriteU16SwappedThunk(MMU& mmu, u32 value, u32 address)
{
  mmu.WriteU16Swapped(value, address);
}

void WriteU32SwappedThunk(MMU& mmu, u32 value, u32 address)
{
  mmu.WriteU32Swapped(value, address);
}

void WriteU64SwappedThunk(MMU& mmu, u64 value, u32 address)
{
  mmu.WriteU64Swapped(value, address);
}

void ClearDataCacheBlockThunk(MMU& mmu, u32 address)
{
  mmu.ClearDataCacheBlock(address);
}

void RefreshPageTableMappingsThunk(MMU& mmu)
{
  mmu.RefreshPageTableMappings();
}
}  // namespace PowerPC

void CoreTiming::IdleThunk()
{
  Core::System::GetInstance().GetCoreTiming().Idle();
}

void GPFifo::UpdateGatherPipeThunk(GPFifoManager& gp_fifo)
{
  gp_fifo.UpdateGatherPipe();
}
