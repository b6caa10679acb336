#pragma once

#include "Common/Types.h"

namespace DSP
{
struct CoreState;

/// The two address spaces, of words. What is not mapped is logged, reads as 0 and takes no write.
namespace DSPMemoryMap
{
u16 ReadCodeMem(const CoreState& state, u16 address);
/// The word at `pc`.
u16 PeekCode(const CoreState& state);
u16 FetchCode(CoreState& state);
void SkipNextInstruction(CoreState& state);

u16 ReadDataMem(CoreState& state, u16 address);
void WriteDataMem(CoreState& state, u16 address, u16 value);

void LogUnmappedRead(const CoreState& state, u16 address);
void LogUnmappedWrite(const CoreState& state, u16 address);
}  // namespace DSPMemoryMap
}  // namespace DSP
