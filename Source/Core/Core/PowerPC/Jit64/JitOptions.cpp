/*
 * Gathers the settings and the state of the running machine into one plain value, which also
 * decides which instructions need the floating-point exception check.
 */
#include "Core/PowerPC/Jit64/JitOptions.h"

#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/PowerPC/InstructionTable.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

JitOptions JitOptions::Read(Core::System& system)
{
  using namespace MainSettings;
  // Breakpoints and the data cache are taken from the machine itself, not from the settings.
  PowerPC::PowerPCManager& power_pc = system.GetPowerPC();
  // The machine keeps the data cache that it has started with, whatever the setting says by now.
  const bool data_cache_on = power_pc.GetState().data_cache_on;
  // Fields that aren't named here, such as `link_blocks` and `code_size`, keep their defaults from
  // the header. Fastmem needs its own setting and the arena's, and is off while the data cache is
  // emulated. MMU mode counts as active breakpoints even when none is set, because a DSI can cut
  // an access short as well.
  return {
      .jit_off = JitOff.Get(),
      .jit_load_store_off = JitLoadStoreOff.Get(),
      .jit_load_store_lxz_off = JitLoadStorelXzOff.Get(),
      .jit_load_store_lwz_off = JitLoadStorelwzOff.Get(),
      .jit_load_store_lbzx_off = JitLoadStorelbzxOff.Get(),
      .jit_load_store_floating_off = JitLoadStoreFloatingOff.Get(),
      .jit_load_store_paired_off = JitLoadStorePairedOff.Get(),
      .jit_floating_point_off = JitFloatingPointOff.Get(),
      .jit_integer_off = JitIntegerOff.Get(),
      .jit_paired_off = JitPairedOff.Get(),
      .jit_system_registers_off = JitSystemRegistersOff.Get(),
      .jit_branch_off = JitBranchOff.Get(),
      .jit_register_cache_off = JitRegisterCacheOff.Get(),
      .enable_profiling = JitEnableProfiling.Get(),
      .enable_debugging = Config::GetDebugModeEnabled(),
      .low_dcbz_hack = LowDCBZHack.Get(),
      .fprf = FPRF.Get(),
      .accurate_nans = AccurateNaNs.Get(),
      .accurate_fmadds = AccurateFmadds.Get(),
      .accurate_cpu_cache = data_cache_on,
      .fastmem = Fastmem.Get() && FastmemArena.Get() && !data_cache_on,
      .fastmem_arena = FastmemArena.Get(),
      .memory_breakpoints_active = power_pc.GetMemoryBreakPoints().HasAny() || system.IsMMUMode(),
      .memory_breakpoints_assign = power_pc.GetMemoryBreakPoints().HasAssignment(),
      .float_exceptions = FloatExceptions.Get(),
      .divide_exceptions = DivByZeroExceptions.Get(),
  };
}

bool JitOptions::ShouldCheckFPException(const PowerPC::OpInfo& op) const
{
  // This flag covers more than division, so the divide setting matters only when this one is off.
  if (float_exceptions)
    return op.flags & PowerPC::OpFlags::MayRaiseFloat;
  return divide_exceptions && (op.flags & PowerPC::OpFlags::Divides);
}
