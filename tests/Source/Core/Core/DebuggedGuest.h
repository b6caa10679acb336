#pragma once

#include <initializer_list>

#include "Common/Config/Layers.h"
#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Eventually.h"
#include "Source/Core/Core/TestMachine.h"

/// A machine with a few instructions in it, and breakpoints on. It stands but in `Run`.
class DebuggedGuest : public TestMachine
{
public:
  static constexpr u32 CODE = 0x3000;

  explicit DebuggedGuest(const Core::MachineOptions& options = {}) : TestMachine(options)
  {
    SetDebugMode(true);
  }
  ~DebuggedGuest()
  {
    system.GetCPU().SetStepping(true);
    system.GetPowerPC().GetDebugInterface().ClearAll(Core::CPUThreadGuard(system));
    SetDebugMode(false);
  }

  /// The code starts anew.
  void Load(std::initializer_list<u32> code)
  {
    u32 address = CODE;
    for (const u32 word : code)
    {
      Write(address, word);
      address += 4;
    }
    state.pc = state.next_pc = CODE;
  }

  /// 256 MiB from address 0 and from 0x80000000 show the memory, as most games have it.
  void SetTranslation(bool on)
  {
    const Core::CPUThreadGuard guard(system);
    for (const u32 spr : {PowerPC::SPR_IBAT0U, PowerPC::SPR_DBAT0U})
    {
      state.spr[spr] = 0x7FF << 2 | 3;
      state.spr[spr + 1] = 2;
      state.spr[spr + 2] = 0x80000000 | 0x7FF << 2 | 3;
      state.spr[spr + 3] = 2;
    }
    system.GetMMU().RebuildInstructionBATTable();
    system.GetMMU().RebuildDataBATTable();
    SwitchTranslation(on);
  }
  /// As an exception and its return do: compiled code stays.
  void SwitchTranslation(bool on)
  {
    const Core::CPUThreadGuard guard(system);
    state.msr = on ? PowerPC::MSR_DR | PowerPC::MSR_IR : 0;
    system.GetPowerPC().OnMsrChanged();
  }

  /// Until something stops the CPU.
  void Run()
  {
    system.GetCPU().SetStepping(false);
    EXPECT_TRUE(Eventually([&] { return system.GetCPU().IsStepping(); }));
    system.GetCPU().SetStepping(true);  // waits until it stands
  }

  // Physical addresses.
  u32 Read(u32 address) { return system.GetMemory().ReadU32(address); }
  void Write(u32 address, u32 value) { system.GetMemory().WriteU32(value, address); }

private:
  static void SetDebugMode(bool on)
  {
    Config::SetOnLayer(Config::LayerKind::CurrentRun, Config::DebugModeEnabled, on);
  }
};
