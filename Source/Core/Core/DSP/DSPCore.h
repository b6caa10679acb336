#pragma once

#include <array>
#include <memory>

#include "Common/Types.h"
#include "Core/DSP/DSPAnalyzer.h"
#include "Core/DSP/RegisterFile.h"

namespace Core
{
class System;
}

namespace DSP
{
class Accelerator;
class DSPCore;
class DSPInterpreter;
class DSPJitEmitter;
class DSPSymbols;
class HwAccessObserver;

// In words.
constexpr u32 IRAM_SIZE = 0x1000;
constexpr u32 IROM_SIZE = 0x1000;
constexpr u32 DRAM_SIZE = 0x1000;
constexpr u32 COEF_SIZE = 0x800;

constexpr u16 IROM_START = 0x8000;
constexpr u16 COEF_START = 0x1000;  // and once more right behind
constexpr u16 HW_REGS_START = 0xF000;

enum Mailbox : u32
{
  CPU_MAILBOX,  // written by the CPU
  DSP_MAILBOX,
};

/// All that a program of the DSP can see. Words are in the host's byte order.
struct CoreState : RegisterFile
{
  explicit CoreState(DSPCore& owner);
  ~CoreState();

  u16* iram = nullptr;  // write-protected: see `DSPCore::WritableIRAM`
  u16* dram = nullptr;
  u16* irom = nullptr;
  u16* coef = nullptr;
  u32 iram_crc = 0;
  std::array<u16, 256> hw_regs{};
  std::unique_ptr<Accelerator> accelerator;
  std::array<u32, 2> mbox{};
  DSPCore& core;
};

/// The audio DSP: its state, its memories and the engines that run it.
/// It belongs to the thread that runs it, and takes no lock.
class DSPCore
{
public:
  /// While one lives, the instruction RAM may be written.
  class WritableIRAM
  {
  public:
    explicit WritableIRAM(const CoreState& state);
    ~WritableIRAM();
    WritableIRAM(const WritableIRAM&) = delete;
    WritableIRAM& operator=(const WritableIRAM&) = delete;

  private:
    u16* const m_iram;
  };

  /// Halted, with all memories zero. The owner gives `g_dsp` its accelerator.
  /// Throws `std::bad_alloc` when the host has no pages.
  DSPCore(Core::System& system, HwAccessObserver& observer);
  ~DSPCore();
  DSPCore(const DSPCore&) = delete;
  DSPCore& operator=(const DSPCore&) = delete;

  /// Halts, and clears all but the ROMs.
  void Reset();
  /// Until so many instructions have run or the DSP halts.
  void Run(u32 cycles);

  CoreState g_dsp{*this};
  CodeFlags code_flags{};
  std::unique_ptr<DSPJitEmitter> jit;  // null when the interpreter runs all
  HwAccessObserver* observer;
  const std::unique_ptr<DSPInterpreter> interpreter;
  const std::unique_ptr<DSPSymbols> symbols;
  Core::System& system;

private:
  std::array<u16, DRAM_SIZE> m_dram{};
  std::array<u16, IROM_SIZE> m_irom{};
  std::array<u16, COEF_SIZE> m_coef{};
};
}  // namespace DSP
