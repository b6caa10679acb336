/*
 * Gives generated code plain functions to call where the work is done by member functions,
 * handlers or library calls. A thunk passes the call on and converts values where the two sides
 * differ, so that small integers and truth values travel as u32. What has to hold around a call,
 * such as a guard or the host's float mode, is also set up here, by scoped objects that end with
 * the thunk.
 */
#include "Core/PowerPC/JitThunks.h"

#include <cmath>

#include "Common/Math/FloatEstimates.h"
#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/CoreTiming.h"
#include "Core/HLE/HLE.h"
#include "Core/HW/GPFifo.h"
#include "Core/PowerPC/Interpreter/FloatingPoint.h"
#include "Core/PowerPC/Interpreter/Interpreter.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

u32 AdvanceTimeThunk(Jit64& jit)
{
  return jit.AdvanceTime();
}

const u8* FindOrCompileBlockThunk(Jit64& jit)
{
  return jit.FindOrCompileBlock();
}

// As a u32 the answer fills EAX; a returned bool would define only the low byte.
u32 CheckBreakPointsThunk(Jit64& jit)
{
  return jit.CheckBreakPoints();
}

void StopAssumingGQRsThunk(Jit64& jit)
{
  jit.StopAssumingGQRs();
}

void BeginBlockRunThunk(BlockProfile& profile)
{
  Jit64::BeginBlockRun(profile);
}

void ProfileBlockRunThunk(BlockProfile& profile, u32 cycles)
{
  Jit64::ProfileBlockRun(profile, cycles);
}

// The caller has chosen the handler, so the word is not decoded here and the two must belong
// together.
void InterpretThunk(Interpreter& interpreter, u32 word, PowerPC::InterpreterHandler handler)
{
  handler(interpreter, word);
}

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

// The conversion to u32 clears the upper bits: 0xFF comes back as 0x000000FF, and a load that
// extends the sign still has to do so itself.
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

// All 32 bits are passed on, as the MMU takes a u32 even for a byte.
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

// This also has the compiled blocks dropped, through the interface, so it needs no separate call
// for that.
void ICacheResetFromHID0(PowerPCState& state, JitInterface& jit_interface)
{
  state.instruction_cache.Reset(jit_interface);
}

u32 ConvertDoubleToSingleBitsThunk(u64 value)
{
  return ConvertDoubleToSingleBits(value);
}

void ReportInvalidQuantizationThunk(u32 is_load)
{
  Interpreter::ReportInvalidQuantization(is_load != 0);
}

// The target of a return still has the low bits of LR.

void HitTakenTranslatedThunk(BranchRecorder& recorder, u32 origin, u32 destination, u32 word)
{
  // A target taken from LR as 0x80003102 is recorded as 0x80003100, the address of the instruction
  // that runs next.
  recorder.HitTaken(origin, destination & ~3u, word, true);
}

void HitTakenUntranslatedThunk(BranchRecorder& recorder, u32 origin, u32 destination, u32 word)
{
  recorder.HitTaken(origin, destination & ~3u, word, false);
}

void HitNotTakenThunk(BranchRecorder& recorder, u32 origin, u32 word, u32 translated)
{
  recorder.HitNotTaken(origin, word, translated != 0);
}

void AddTakenHitsTranslatedThunk(BranchRecorder& recorder, u64 key, u32 word, u32 count)
{
  // The key is passed on as it is, without clearing the low bits of its destination as the thunks
  // above do.
  recorder.AddTakenHitsTranslated(key, word, count);
}

void AddTakenHitsUntranslatedThunk(BranchRecorder& recorder, u64 key, u32 word, u32 count)
{
  recorder.AddTakenHitsUntranslated(key, word, count);
}

CALLED_BY_GENERATED_CODE double FusedMultiplyAddThunk(double x, double y, double z)
{
  // Rounds once, after the sum. A separate multiplication and addition would round twice and could
  // differ in the last bit.
  return std::fma(x, y, z);
}

CALLED_BY_GENERATED_CODE double EstimateReciprocalThunk(double value)
{
  return Common::EstimateReciprocal(value);
}

CALLED_BY_GENERATED_CODE double EstimateReciprocalSqrtThunk(double value)
{
  return Common::EstimateReciprocalSqrt(value);
}
}  // namespace PowerPC

void HLE::ExecuteThunk(Core::System& system, u32 hook_index)
{
  const Core::CPUThreadGuard guard(system);
  // A hook is ordinary host code and expects the default float mode, while generated code may run
  // with the guest's rounding.
  const Common::ScopedDefaultFloatMode float_mode;
  // The pc comes from the register record, so generated code has to store it there before the
  // call.
  Execute(guard, system.GetPowerPC().GetState().pc, hook_index);
}

void CoreTiming::IdleThunk()
{
  // The system is found through its single instance, so the caller has no argument to load.
  Core::System::GetInstance().GetCoreTiming().Idle();
}

void GPFifo::UpdateGatherPipeThunk(GPFifoManager& gp_fifo)
{
  gp_fifo.UpdateGatherPipe();
}
