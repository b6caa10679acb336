#pragma once

#include <memory>
#include <vector>

#include "Common/Types.h"

class DSPEmulator;
namespace Core
{
class System;
}
namespace CoreTiming
{
struct EventType;
}

namespace DSP
{
/// The audio DSP as the CPU sees it, and its auxiliary RAM.
class DSPManager
{
public:
  static constexpr u32 AUXILIARY_RAM_SIZE = 0x1000000;
  static constexpr u32 AUXILIARY_RAM_MASK = AUXILIARY_RAM_SIZE - 1;

  explicit DSPManager(Core::System& system);
  ~DSPManager();

  /// Makes the emulator and the auxiliary RAM, and registers the interrupt's event.
  void Init(bool recompiler);
  void Shutdown();

  /// Any thread.
  void ScheduleDSPInterrupt(int type, int cycles_into_future = 0);

  /// Null until `Init`.
  u8* GetAuxiliaryRAM() { return m_auxiliary_ram.empty() ? nullptr : m_auxiliary_ram.data(); }
  u8 ReadAuxiliaryByte(u32 address) const;

  /// A `LowLevelDSP`; null until `Init`.
  DSPEmulator* GetDSPEmulator() const { return m_dsp_emulator.get(); }

private:
  // Addresses without bit 28 mean main RAM.
  bool m_auxiliary_ram_is_main_ram = false;
  std::vector<u8> m_auxiliary_ram;
  std::unique_ptr<DSPEmulator> m_dsp_emulator;
  CoreTiming::EventType* m_interrupt_event = nullptr;
  Core::System& m_system;
};
}  // namespace DSP
