#pragma once

#include "Common/Types.h"

namespace DSP
{
struct CoreState;

/// Bits 0 and 1 of DSCR.
enum DmaDirection : u16
{
  DMA_TO_DRAM,
  DMA_FROM_DRAM,
  DMA_TO_IRAM,
  DMA_FROM_IRAM,  // logged, and not done
};

/// A transfer between main memory and a RAM of the DSP.
struct DmaRequest
{
  u16 control;
  u32 main_address;
  u16 dsp_address;  // in bytes
  u16 length;       // in bytes
};

/// What would run past the end of the DSP's memory is cut off.
void RunDma(CoreState& state, DmaRequest request);
/// The transfer that the hardware registers describe.
void RunDma(CoreState& state);
}  // namespace DSP
