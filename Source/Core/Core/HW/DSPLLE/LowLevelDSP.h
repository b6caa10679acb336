#pragma once

#include <optional>
#include <span>

#include "Common/Types.h"
#include "Core/DSP/DSPCore.h"
#include "Core/HW/DSPEmulator.h"

namespace DSP
{
/// The DSP, emulated instruction by instruction. It has no thread and no timed event: it runs when
/// its owner calls it, on the CPU thread or under a `CPUThreadGuard`.
class LowLevelDSP final : public DSPEmulator
{
public:
  /// As after `Reset`, with ROMs of zeros. Throws `std::bad_alloc` when the host has no pages.
  LowLevelDSP(Core::System& system, bool recompiler);

  void Pause() override {}
  void Resume() override {}

  /// Halts, and clears all but the ROMs.
  void Reset();
  void SetROMs(std::span<const u16, IROM_SIZE> irom, std::span<const u16, COEF_SIZE> coef);
  /// Copies `length` bytes of main memory to the word `iram_address` of the instruction RAM.
  void LoadCode(u32 main_address, u16 iram_address, u16 length);

  void StartAt(u16 pc);
  /// Until the cycles are spent or the DSP halts. An instruction takes one cycle.
  void Run(u32 cycles) { m_core.Run(cycles); }
  bool IsHalted() const { return m_core.g_dsp.IsHalted(); }

  // Bit 31 of a mail says that it is there, and so always arrives set.
  void SendMail(u32 mail);
  std::optional<u32> TakeMail();

  DSPCore& GetCore() { return m_core; }

private:
  DSPCore m_core;
};
}  // namespace DSP
