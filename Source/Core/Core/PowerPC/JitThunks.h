/*
 * Declares the functions through which generated code reaches the rest of the emulator. They take
 * references and simple values, no more than four arguments each, and return at most one integer,
 * pointer or double. The compiler does not check a call by address, so the code that emits one has
 * to match the order and width of the parameters by hand.
 */
#pragma once

#include "Common/Types.h"
#include "Common/X64/GeneratedCode.h"
#include "Core/PowerPC/InstructionTable.h"

// What recompiled guest code calls by address. Nothing else is marked for its calling convention.

class Interpreter;
// Only references to these are passed, so their names suffice here.
class Jit64;
class JitInterface;
struct BlockProfile;
namespace Core
{
class System;
}

// The recompiler's own. A yes or no comes as 1 or 0.
CALLED_BY_GENERATED_CODE u32 AdvanceTimeThunk(Jit64& jit);
// The result is a host address, so all 64 bits of it count, unlike the u32 of its neighbours.
CALLED_BY_GENERATED_CODE const u8* FindOrCompileBlockThunk(Jit64& jit);
CALLED_BY_GENERATED_CODE u32 CheckBreakPointsThunk(Jit64& jit);
CALLED_BY_GENERATED_CODE void StopAssumingGQRsThunk(Jit64& jit);
// This and the next get the block's own profile and no Jit64, as the functions behind them are
// static.
CALLED_BY_GENERATED_CODE void BeginBlockRunThunk(BlockProfile& profile);
CALLED_BY_GENERATED_CODE void ProfileBlockRunThunk(BlockProfile& profile, u32 cycles);

// Handlers are not marked for the calling convention, so generated code passes one in here and
// does not call it by its address.
CALLED_BY_GENERATED_CODE void InterpretThunk(Interpreter& interpreter, u32 word,
                                             PowerPC::InterpreterHandler handler);

CALLED_BY_GENERATED_CODE void InvalidateICacheLineThunk(JitInterface& jit_interface, u32 address);
CALLED_BY_GENERATED_CODE void InvalidateICacheLinesThunk(JitInterface& jit_interface, u32 address,
                                                         u32 count);

namespace PowerPC
{
class BranchRecorder;
class MMU;
class PowerPCManager;
struct PowerPCState;

CALLED_BY_GENERATED_CODE void CheckExceptionsCallback(PowerPCManager& power_pc);
CALLED_BY_GENERATED_CODE void CheckExternalExceptionsCallback(PowerPCManager& power_pc);
// The register record comes last here, not first as objects do in the other calls.
CALLED_BY_GENERATED_CODE void UpdatePerformanceMonitorThunk(u32 cycles, u32 load_stores,
                                                            u32 fp_instructions,
                                                            PowerPCState& state);

// The guest's accesses. What is read comes zero-extended; of what is written the low bits count.
CALLED_BY_GENERATED_CODE u32 ReadU8Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u32 ReadU16Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u32 ReadU32Thunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE u64 ReadU64Thunk(MMU& mmu, u32 address);
// In all writes the value comes before the address. Up to 32 bits both are u32, so a swapped pair
// would go unnoticed.
CALLED_BY_GENERATED_CODE void WriteU8Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU16Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU32Thunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU64Thunk(MMU& mmu, u64 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU16SwappedThunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU32SwappedThunk(MMU& mmu, u32 value, u32 address);
CALLED_BY_GENERATED_CODE void WriteU64SwappedThunk(MMU& mmu, u64 value, u32 address);
CALLED_BY_GENERATED_CODE void ClearDataCacheBlockThunk(MMU& mmu, u32 address);
CALLED_BY_GENERATED_CODE void RefreshPageTableMappingsThunk(MMU& mmu);
CALLED_BY_GENERATED_CODE void ICacheResetFromHID0(PowerPCState& state, JitInterface& jit_interface);

// The double comes as its bits in an integer, and the single goes back the same way. 1.0 is passed
// as 0x3FF0000000000000.
CALLED_BY_GENERATED_CODE u32 ConvertDoubleToSingleBitsThunk(u64 value);
// 0 stands for a store, any other value for a load.
CALLED_BY_GENERATED_CODE void ReportInvalidQuantizationThunk(u32 is_load);

// Branches for a debugger. A key has the destination above the origin.
CALLED_BY_GENERATED_CODE void HitTakenTranslatedThunk(BranchRecorder& recorder, u32 origin,
                                                      u32 destination, u32 word);
// Whether translation was on is part of the name: as a parameter it would be the fifth, one more
// than Windows x64 passes in registers.
CALLED_BY_GENERATED_CODE void HitTakenUntranslatedThunk(BranchRecorder& recorder, u32 origin,
                                                        u32 destination, u32 word);
// A branch that is not taken has no destination to pass, so the flag fits in as the fourth
// argument. Any value but 0 means translated.
CALLED_BY_GENERATED_CODE void HitNotTakenThunk(BranchRecorder& recorder, u32 origin, u32 word,
                                               u32 translated);
// A branch from 0x80003000 to 0x80003100 has the key 0x8000310080003000. `count` adds several hits
// in one call.
CALLED_BY_GENERATED_CODE void AddTakenHitsTranslatedThunk(BranchRecorder& recorder, u64 key,
                                                          u32 word, u32 count);
CALLED_BY_GENERATED_CODE void AddTakenHitsUntranslatedThunk(BranchRecorder& recorder, u64 key,
                                                            u32 word, u32 count);

// Yields x * y + z, so the addend frB of a guest's fmadd goes last.
CALLED_BY_GENERATED_CODE double FusedMultiplyAddThunk(double x, double y, double z);
CALLED_BY_GENERATED_CODE double EstimateReciprocalThunk(double value);
CALLED_BY_GENERATED_CODE double EstimateReciprocalSqrtThunk(double value);
}  // namespace PowerPC

namespace HLE
{
CALLED_BY_GENERATED_CODE void ExecuteThunk(Core::System& system, u32 hook_index);
}

namespace CoreTiming
{
CALLED_BY_GENERATED_CODE void IdleThunk();
}

namespace GPFifo
{
class GPFifoManager;

CALLED_BY_GENERATED_CODE void UpdateGatherPipeThunk(GPFifoManager& gp_fifo);
}  // namespace GPFifo
