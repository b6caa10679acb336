#pragma once

#include <array>

#include "Common/Types.h"

namespace DSP
{
struct CoreState;

namespace CodeFlag
{
constexpr u8 InstructionStart = 0x01;
constexpr u8 IdleSkip = 0x02;    // a loop that waits for the CPU begins here
constexpr u8 LoopStart = 0x04;   // LOOP, BLOOP or one of their immediate forms
constexpr u8 LoopEnd = 0x08;     // the last instruction of a loop's body
constexpr u8 CheckAfter = 0x20;  // the instruction before may have touched data memory
}  // namespace CodeFlag

/// For each code address.
using CodeFlags = std::array<u8, 0x10000>;

namespace DSPAnalyzer
{
/// Sweeps the instruction RAM and ROM from their starts. Data among the code can mislead it.
void AnalyzeCode(CodeFlags& flags, const CoreState& state);
}  // namespace DSPAnalyzer
}  // namespace DSP
