/*
 * Lets a test put code and data into a machine and run its DSP on the calling thread. Code takes
 * the way through main RAM into instruction memory, and `RunToHalt` then runs it in slices. The
 * log recorder installs a log dispatcher and removes it again, so it has to outlive whatever it is
 * to hear.
 */
#include "Source/Core/Core/DSP/TestDSP.h"

#include <algorithm>

#include "Common/Swap.h"
#include "Core/DSP/DSPMemoryMap.h"
#include "Core/HW/DSP.h"
#include "Core/HW/Memmap.h"

using Common::Log::LogDispatcher;

static std::string EngineName(const testing::TestParamInfo<bool>& info)
{
  return info.param ? "Recompiler" : "Interpreter";
}
INSTANTIATE_TEST_SUITE_P(, EveryDSPEngine, testing::Bool(), EngineName);
INSTANTIATE_TEST_SUITE_P(, EveryDSPEngineInTurn, testing::Bool(), EngineName);

// The cast holds only if the options give the machine the low-level DSP emulator.
TestDSP::TestDSP(const Core::MachineOptions& options)
    : TestMachine(options), dsp(static_cast<DSP::LowLevelDSP&>(*system.GetDSP().GetDSPEmulator()))
{
}

void TestDSP::WriteMainRAM(u32 address, std::span<const u16> words)
{
  u8* const ram = system.GetMemory().GetPointerForRange(address, words.size_bytes());
  for (std::size_t i = 0; i < words.size(); ++i)
    Common::WriteBigEndian<u16>(ram + 2 * i, words[i]);
}

u16 TestDSP::ReadMainRAM(u32 address) const
{
  return Common::ReadBigEndian<u16>(system.GetMemory().GetPointerForRange(address, 2));
}

void TestDSP::WriteAuxiliaryRAM(u32 address, std::span<const u8> bytes)
{
  std::ranges::copy(bytes, system.GetDSP().GetAuxiliaryRAM() + address);
}

void TestDSP::Load(std::span<const u16> code)
{
  WriteMainRAM(CODE_ADDRESS, code);
  dsp.LoadCode(CODE_ADDRESS, 0, u16(code.size_bytes()));
  dsp.StartAt(0);
}

void TestDSP::RunToHalt(u32 cycles_at_a_time)
{
  dsp.StartAt(0);
  // A program that never halts fails after a million cycles instead of hanging; a slice of 0 would
  // never get there.
  for (u32 spent = 0; spent < 1000000 && !dsp.IsHalted(); spent += cycles_at_a_time)
    dsp.Run(cycles_at_a_time);
  EXPECT_TRUE(dsp.IsHalted());
}

u16 TestDSP::Read(u16 address)
{
  return DSP::DSPMemoryMap::ReadDataMem(g_dsp, address);
}

void TestDSP::Write(u16 address, u16 value)
{
  DSP::DSPMemoryMap::WriteDataMem(g_dsp, address, value);
}

LogRecorder::LogRecorder()
{
  LogDispatcher::Create();
  // Keeps what follows the first "]: ", so that the prefix of a line is left out. The listener
  // holds `this`, so the recorder must stay where it is.
  LogDispatcher::AddListener([this](auto, std::string_view line)
                             { m_messages += line.substr(line.find("]: ") + 3); });
}

LogRecorder::~LogRecorder()
{
  LogDispatcher::Destroy();
}
