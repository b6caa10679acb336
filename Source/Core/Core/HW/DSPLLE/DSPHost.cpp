/*
 * Passes the DSP's interrupts on to the machine and renews what depends on its code.
 * NotifyCodeLoaded identifies the new code by a hash and then ends in NotifyCodeChanged, which is
 * also called alone where code changes without a load, as after a reset.
 */
#include "Core/HW/DSPLLE/DSPHost.h"

#include "Common/Hash.h"
#include "Common/Log.h"
#include "Core/Config/MainSettings.h"
#include "Core/DSP/DSPCodeUtil.h"
#include "Core/DSP/DSPCore.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"
#include "Core/HW/DSP.h"
#include "Core/HW/DSPLLE/DSPSymbols.h"
#include "Core/HW/Memmap.h"
#include "Core/System.h"

namespace DSP::DSPHost
{
void RaiseCpuInterrupt(DSPCore& core)
{
  constexpr int INTERRUPT_FROM_DSP = 0x80;
  core.system.GetDSP().ScheduleDSPInterrupt(INTERRUPT_FROM_DSP);
}

void NotifyCodeLoaded(DSPCore& core, u32 address, u16 length)
{
  if (const u8* const code = core.system.GetMemory().GetPointerForRange(address, length))
  {
    // A rotate-and-xor hash over the source bytes in main memory, not over the copy in the
    // instruction RAM.
    const u32 crc = Common::HashRotateXor(code, length);
    core.g_dsp.iram_crc = crc;
    if (MainSettings::DumpUCode.Get())
      DSPCodeUtil::DumpMicrocode({code, length}, crc);
    LogNotice(LogType::DSP, "g_dsp.iram_crc: {:08x}", crc);
  }
  // Outside the condition: even if the range gives no pointer, the derived data is renewed.
  NotifyCodeChanged(core);
}

void NotifyCodeChanged(DSPCore& core)
{
  // BuildSymbols only appends, so without this the old listing would stay in front of the new one.
  core.symbols->ClearSymbols();
  core.symbols->BuildSymbols(core.g_dsp, 0, IRAM_SIZE);
  core.symbols->BuildSymbols(core.g_dsp, IROM_START, IROM_START + IROM_SIZE);
  if (core.jit)
    core.jit->InvalidateCode();
  DSPAnalyzer::AnalyzeCode(core.code_flags, core.g_dsp);
}
}  // namespace DSP::DSPHost
