/*
 * Owns the DSP emulator and the auxiliary RAM from `Init` to `Shutdown`, and raises the DSP's
 * interrupt through a timed event. `Init` must come before `ScheduleDSPInterrupt`, which needs the
 * event registered there.
 */
#include "Core/HW/DSP.h"

#include "Core/CoreTiming.h"
#include "Core/HW/DSPLLE/LowLevelDSP.h"
#include "Core/HW/Memmap.h"
#include "Core/HW/ProcessorInterface.h"
#include "Core/System.h"

namespace DSP
{
DSPManager::DSPManager(Core::System& system) : m_system(system) {}

// Defined here because the header only declares `DSPEmulator`, and destroying the `unique_ptr`
// needs the complete type.
DSPManager::~DSPManager() = default;

void DSPManager::Init(bool recompiler)
{
  m_auxiliary_ram.assign(AUXILIARY_RAM_SIZE, 0);
  m_dsp_emulator = std::make_unique<LowLevelDSP>(m_system, recompiler);
  m_interrupt_event =
      m_system.GetCoreTiming().RegisterEvent("DSPInterrupt",
                                             [](Core::System& system, u64, s64) {
                                               system.GetProcessorInterface().SetInterrupt(
                                                   HW::ProcessorInterfaceUnit::INTERRUPT_DSP, true);
                                             });
}

void DSPManager::Shutdown()
{
  m_dsp_emulator.reset();
  m_interrupt_event = nullptr;
  m_auxiliary_ram = std::vector<u8>();  // `{}` would keep the capacity
}

void DSPManager::ScheduleDSPInterrupt(int type, int cycles_into_future)
{
  m_system.GetCoreTiming().ScheduleEvent(cycles_into_future, m_interrupt_event, u64(type),
                                         CoreTiming::ScheduleOrigin::AskAtCall);
}

u8 DSPManager::ReadAuxiliaryByte(u32 address) const
{
  const Memory::MemoryManager& memory = m_system.GetMemory();
  if (m_auxiliary_ram_is_main_ram && !(address & 0x10000000))
    return memory.ReadU8(address & memory.GetRAM().mask);
  // Addresses wrap at 16 MiB: 0x10000010 reads byte 0x10, and so does 0x11000010. Before `Init`
  // and after `Shutdown` the result is 0.
  return m_auxiliary_ram.empty() ? 0 : m_auxiliary_ram[address & AUXILIARY_RAM_MASK];
}
}  // namespace DSP
