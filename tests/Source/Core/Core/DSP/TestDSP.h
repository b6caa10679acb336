#pragma once

#include <span>
#include <string>
#include <string_view>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Core/Core.h"
#include "Core/HW/DSPLLE/LowLevelDSP.h"
#include "Source/Core/Core/DSP/Assembler.h"
#include "Source/Core/Core/TestMachine.h"

/// A machine whose DSP the calling thread may run.
class TestDSP : public TestMachine
{
public:
  /// Where `Load` puts code on its way to the DSP.
  static constexpr u32 CODE_ADDRESS = 0x100000;

  explicit TestDSP(const Core::MachineOptions& options = {});

  void WriteMainRAM(u32 address, std::span<const u16> words);
  u16 ReadMainRAM(u32 address) const;
  void WriteAuxiliaryRAM(u32 address, std::span<const u8> bytes);

  /// Loads at 0, and starts there.
  void Load(std::span<const u16> code);
  /// From the start of the program, whose end has to be reached.
  void RunToHalt(u32 cycles_at_a_time = 100000);

  u16 Read(u16 address);
  void Write(u16 address, u16 value);

  const Core::CPUThreadGuard guard{system};
  DSP::LowLevelDSP& dsp;
  DSP::CoreState& g_dsp = dsp.GetCore().g_dsp;
};

/// Receives the messages of the log while it lives.
class LogRecorder
{
public:
  LogRecorder();
  ~LogRecorder();

  std::string Take() { return std::exchange(m_messages, {}); }

private:
  std::string m_messages;
};

/// For what both engines must do alike. The parameter is whether the DSP's code is recompiled.
class EveryDSPEngine : public testing::TestWithParam<bool>, public TestDSP
{
protected:
  EveryDSPEngine() : TestDSP({.dsp_recompiler = GetParam()}) {}
};

/// The same for a test that starts machines of its own.
using EveryDSPEngineInTurn = testing::TestWithParam<bool>;

constexpr u16 HwAddress(u8 index)
{
  return 0xFF00 | index;
}
