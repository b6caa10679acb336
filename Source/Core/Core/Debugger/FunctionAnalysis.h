#pragma once

#include "Common/Types.h"

namespace Common
{
struct Symbol;
}
namespace Core
{
class CPUThreadGuard;
}

namespace PowerPC
{
/// Finds the end of the function at `start`, its calls and its checksum. `max_size` is its size in
/// bytes where that is known, or 0. False when this is no function.
bool AnalyzeFunction(const Core::CPUThreadGuard& guard, u32 start, Common::Symbol& symbol,
                     u32 max_size = 0);

/// A checksum of the instructions from `first` to `last` that leaves out what depends on where the
/// code and its data stand.
u32 ComputeCodeChecksum(const Core::CPUThreadGuard& guard, u32 first, u32 last);
}  // namespace PowerPC
