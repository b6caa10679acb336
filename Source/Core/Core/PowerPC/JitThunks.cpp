#include "Core/PowerPC/JitThunks.h"

#include "Core/CoreTiming.h"
#include "Core/HW/GPFifo.h"
#include "Core/PowerPC/JitInterface.h"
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
}  // namespace PowerPC

void CoreTiming::IdleThunk()
{
  Core::System::GetInstance().GetCoreTiming().Idle();
}

void GPFifo::UpdateGatherPipeThunk(GPFifoManager& gp_fifo)
{
  gp_fifo.UpdateGatherPipe();
}
