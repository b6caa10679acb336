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
class PowerPCManager;
struct PowerPCState;

CALLED_BY_GENERATED_CODE void CheckExceptionsCallback(PowerPCManager& power_pc);
CALLED_BY_GENERATED_CODE void CheckExternalExceptionsCallback(PowerPCManager& power_pc);
CALLED_BY_GENERATED_CODE void UpdatePerformanceMonitorThunk(u32 cycles, u32 load_stores,
                                                            u32 fp_instructions,
                                                            PowerPCState& state);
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
