/*
 * Sets up the DSP's state and memories and hands execution to the recompiler if there is one, else
 * to the interpreter. `g_dsp` points into buffers that the core owns; the instruction RAM has
 * pages of its own, write-protected except while a `WritableIRAM` lives.
 */
#include "Core/DSP/DSPCore.h"

#include <algorithm>
#include <new>

#include "Common/Memory/Memory.h"
#include "Core/DSP/Accelerator.h"
#include "Core/DSP/Interpreter/DSPInterpreter.h"
#include "Core/DSP/Jit/DSPJitEmitter.h"
#include "Core/HW/DSPLLE/DSPSymbols.h"

namespace DSP
{
constexpr std::size_t IRAM_BYTES = IRAM_SIZE * sizeof(u16);

CoreState::CoreState(DSPCore& owner) : core(owner) {}

CoreState::~CoreState() = default;

DSPCore::WritableIRAM::WritableIRAM(const CoreState& state) : m_iram(state.iram)
{
  Common::UnWriteProtectMemory(m_iram, IRAM_BYTES);
}

DSPCore::WritableIRAM::~WritableIRAM()
{
  Common::WriteProtectMemory(m_iram, IRAM_BYTES);
}

DSPCore::DSPCore(Core::System& system_, HwAccessObserver& observer_)
    : observer(&observer_),
      interpreter(std::make_unique<DSPInterpreter>(*this)),
      symbols(std::make_unique<DSPSymbols>()),
      system(system_)
{
  g_dsp.dram = m_dram.data();
  g_dsp.irom = m_irom.data();
  g_dsp.coef = m_coef.data();
  g_dsp.iram = static_cast<u16*>(Common::AllocateMemoryPages(IRAM_BYTES));
  if (!g_dsp.iram)
    throw std::bad_alloc();
  Common::WriteProtectMemory(g_dsp.iram, IRAM_BYTES);
}

DSPCore::~DSPCore()
{
  Common::FreeMemoryPages(g_dsp.iram, IRAM_BYTES);
}

void DSPCore::Reset()
{
  // Assigns just the register part of the state, so the pointers to the memories survive.
  static_cast<RegisterFile&>(g_dsp) = RegisterFile();
  g_dsp.iram_crc = 0;
  g_dsp.hw_regs = {};
  g_dsp.mbox = {};
  // The owner must have set the accelerator before the first reset, as it is used here without a
  // check.
  g_dsp.accelerator->Reset();
  m_dram = {};

  const WritableIRAM writable(g_dsp);
  std::fill_n(g_dsp.iram, IRAM_SIZE, 0);
}

void DSPCore::Run(u32 cycles)
{
  if (jit)
    jit->Run(cycles);
  else
    interpreter->Run(cycles);
}
}  // namespace DSP
