#include <thread>

#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitInterface.h"
#include "Source/Core/Core/DebuggedGuest.h"

TEST(Jit64, IsPausedAndFollowsTheSettingsInAnEndlessLoop)
{
  DebuggedGuest guest({.recompiler = true});
  guest.Load({
      0x38630001,  // addi r3, r3, 1
      0x80850000,  // lwz r4, 0(r5)
      0x4E800420,  // bctr
  });
  guest.state.spr[PowerPC::SPR_CTR] = DebuggedGuest::CODE;
  guest.state.gpr[5] = 0x0C00F000;  // no memory: the host faults
  const JitOptions& options =
      static_cast<Jit64*>(guest.system.GetJitInterface().GetCore())->GetOptions();
  EXPECT_TRUE(options.fastmem && options.fastmem_arena);

  guest.system.GetCPU().SetStepping(false);
  for (const bool is_off : {true, false})
  {
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::JitIntegerOff, is_off);
    for (bool has_run = false; !has_run; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
    {
      const Core::CPUThreadGuard guard(guest.system);
      has_run = std::exchange(guest.state.gpr[3], 0) != 0 && options.jit_integer_off == is_off;
    }
  }
}
