/*
 * Runs recompiled guest code while the test thread pauses it again and again to look at its
 * registers. Each look holds a `CPUThreadGuard`, and the guest goes on once that is destroyed. One
 * guest loops without end while a setting changes under it; the other keeps faulting on the page
 * it calls into.
 */
#include <thread>

#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/JitInterface.h"
#include "Source/Core/Core/DebuggedGuest.h"
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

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
    // The sleep is the loop's step, so it comes after the guard is gone and leaves the guest time
    // to run between two looks.
    for (bool has_run = false; !has_run; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
    {
      const Core::CPUThreadGuard guard(guest.system);
      // Clearing r3 at each look makes a nonzero value mean that `addi` has run since the look
      // before.
      has_run = std::exchange(guest.state.gpr[3], 0) != 0 && options.jit_integer_off == is_off;
    }
  }
}

TEST(Jit64, IsPausedInItsProgramWhileItPages)
{
  constexpr u32 PAGE_FAULT = 0x400;
  // r4 counts the calls and r3 the runs of the called `addi`, so a call lost or repeated around a
  // fault makes them differ.
  AssembledGuest guest(AssembleGuest(R"(
      li32 r5, BASE + FRAME;  li32 r6, 0x38630001;  li32 r7, 0x4E800020  # addi r3, r3, 1;  blr
      stw r6, 0(r5);  stw r7, 4(r5);  lis r5, PAGE@h;  mtctr r5
    1:
      unmap;  addi r4, r4, 1;  bctrl;  cmpwi r8, 0;  beq 1b;  stop
    vector 0x400
      translate_data r10;  map;  rfi)"),
                       {.mmu = true, .recompiler = true});
  guest.system.GetCPU().SetStepping(false);
  for (int i = 0; i < 200; ++i)
  {
    std::this_thread::sleep_for(std::chrono::microseconds(100));
    const Core::CPUThreadGuard guard(guest.system);
    EXPECT_NE(guest.state.pc, PAGE_FAULT);
  }
  guest.system.GetCPU().SetStepping(true);  // or it could reach its end before `Run` sets it going
  guest.state.gpr[8] = 1;
  guest.Run();
  EXPECT_GT(guest.state.gpr[3], 0u);
  EXPECT_EQ(guest.state.gpr[3], guest.state.gpr[4]) << "each call counts once";
}
