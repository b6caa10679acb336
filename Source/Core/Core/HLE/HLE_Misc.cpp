#include "Core/HLE/HLE_Misc.h"

#include "Core/Core.h"
#include "Core/HW/CPU.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace HLE
{
void ReturnToCaller(const Core::CPUThreadGuard& guard)
{
  PowerPC::PowerPCState& state = guard.GetSystem().GetPowerPC().GetState();
  state.next_pc = state.spr[PowerPC::SPR_LR];
}

void ReloadHomebrewChannel(const Core::CPUThreadGuard& guard)
{
  constexpr int STOP_REQUEST = 10;
  guard.GetSystem().GetCPU().Break();
  Core::DispatchHostMessage(STOP_REQUEST);
}

/// The cheat-code handler writes into code that the instruction cache may hold. For its first runs
/// after a module was loaded the whole cache is flushed; later, only the lines of two words that it
/// keeps changing.
void EnterGeckoCodeHandler(const Core::CPUThreadGuard& guard)
{
  constexpr u32 STATUS_ADDRESS = 0x80001800;
  constexpr u32 FIRST_RUN = 0xD01F1BAD;
  constexpr u32 LAST_RUN = FIRST_RUN + 5;

  constexpr u32 MODULE_POINTER_ADDRESS = 0x800030C8;
  constexpr u32 LOWEST_MODULE = 0x80008180;
  constexpr u32 HIGHEST_MODULE = 0x816FFFFF;
  struct WatchedWord
  {
    u32 offset;  // in the module
    u32 value;
  };
  static WatchedWord s_watched_words[] = {{0x5288C, 0}, {0x4EF48, 0}};
  static u32 s_module = 0;

  Core::System& system = guard.GetSystem();
  PowerPC::MMU& mmu = system.GetMMU();
  PowerPC::InstructionCache& cache = system.GetPowerPC().GetState().instruction_cache;

  const u32 module = mmu.HostReadU32(guard, MODULE_POINTER_ADDRESS);
  u32 status = mmu.HostReadU32(guard, STATUS_ADDRESS);
  if (module != s_module)
  {
    s_module = module;
    status = FIRST_RUN;
  }
  else if (status == LAST_RUN)
  {
    if (module < LOWEST_MODULE || module > HIGHEST_MODULE)
      return;
    for (WatchedWord& word : s_watched_words)
    {
      const u32 value = mmu.HostReadU32(guard, module + word.offset);
      if (value == word.value)
        continue;
      word.value = value;
      cache.Invalidate(system.GetMemory(), system.GetJitInterface(), module + word.offset);
    }
    return;
  }
  else if (status < FIRST_RUN || status > LAST_RUN)
  {
    status = FIRST_RUN;
  }
  mmu.HostWriteU32(guard, status + 1, STATUS_ADDRESS);
  cache.Reset(system.GetJitInterface());
}

/// The handler's caller has saved its registers on the stack, the lower half of the
/// floating-point ones included.
void LeaveGeckoCodeHandler(const Core::CPUThreadGuard& guard)
{
  PowerPC::MMU& mmu = guard.GetSystem().GetMMU();
  PowerPC::PowerPCState& state = guard.GetSystem().GetPowerPC().GetState();

  const u32 stack = state.gpr[1];
  state.gpr[1] = mmu.HostReadU32(guard, stack + 8);
  state.next_pc = mmu.HostReadU32(guard, stack + 12);
  state.spr[PowerPC::SPR_LR] = mmu.HostReadU32(guard, stack + 16);
  state.cr.Unpack(mmu.HostReadU32(guard, stack + 20));
  for (u32 i = 0; i < 14; ++i)
  {
    state.ps[i].ps0 = mmu.HostReadU64(guard, stack + 24 + 16 * i);
    state.ps[i].ps1 = mmu.HostReadU64(guard, stack + 32 + 16 * i);
  }
}
}  // namespace HLE
