#pragma once

#include "Common/GeneratedCode.h"
#include "Common/Types.h"

// What recompiled guest code calls by address. Nothing else is marked for its calling convention.

class JitInterface;

CALLED_BY_GENERATED_CODE void InvalidateICacheLineThunk(JitInterface& jit_interface, u32 address);
CALLED_BY_GENERATED_CODE void InvalidateICacheLinesThunk(JitInterface& jit_interface, u32 address,
                                                         u32 count);

namespace PowerPC
{
class MMU;
class PowerPCManager;
struct PowerPCState;

CALLED_BY_GENERATED_CODE void CheckExceptionsCallback(PowerPCManager& power_pc);
CALLED_BY_GENERATED_CODE void CheckExternalExceptionsCallback(PowerPCManager& power_pc);
CALLED_BY_GENERATED_CODE void UpdatePerformanceMonitorThunk(u32 cycles, u32 load_stores,
                                                            u32 fp_instructions,
                                                            PowerPCState& state);

// The guest's accesses. What is read comes zero-extended; of what is written the low bits count.
CALLED_BY_GENERATED_CODE u32 ReadU8Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u32 ReadU16Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u32 ReadU32Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u64 ReadU64Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE void WriteU8Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU16Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU32Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU64Thunk(MMU& mmu, u64 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU16SwappedThunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU32SwappedThunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU64SwappedThunk(MMU& mmu, u64 value, u32 address);
CALLED_BY_GENERATED_CODE void ClearDataCacheBlockThunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE void RefreshPageTableMappingsThunk(MMU& mmu);
}  // namespace PowerPC

namespace CoreTiming
{
CALLED_BY_GENERATED_CODE void IdleThunk();
}

namespace GPFifo
{
class GPFifoManager;

CALLED_BY_GENERATED_CODE void UpdateGatherPipeThunk(GPFifoManager& gp_fifo);
}  // namespace GPFifo
