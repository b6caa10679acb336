#pragma once

#include "Common/Types.h"

namespace DSP
{
class DSPCore;

/// What the DSP asks of the machine and the emulator around it.
namespace DSPHost
{
void RaiseCpuInterrupt(DSPCore& core);

/// These bytes of main memory have been copied into the instruction RAM.
void NotifyCodeLoaded(DSPCore& core, u32 address, u16 length);
/// Renews all that is derived from the code: the listing, the compiled blocks and the analysis.
void NotifyCodeChanged(DSPCore& core);
}  // namespace DSPHost
}  // namespace DSP
