#include "Core/PowerPC/JitThunks.h"

#include "Core/CoreTiming.h"
#include "Core/HW/GPFifo.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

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
