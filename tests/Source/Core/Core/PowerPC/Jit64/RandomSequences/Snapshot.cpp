/*
 * Copies the guest's registers and scratch memory out of the machine, puts them back, and lists
 * where two such copies differ. Take and Restore have to cover the same state: what one leaves
 * out, a refused step would leave changed.
 */
#include "Snapshot.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

using namespace PowerPC;

namespace RandomSequences
{
Snapshot Snapshot::Take(Core::System& system)
{
  const PowerPCState& state = system.GetPowerPC().GetState();
  // The values go by position, in the order in which the header declares the members.
  Snapshot snapshot{state.pc,           state.msr,           state.cr.Pack(),
                    state.GetXER(),     state.fpscr,         state.spr[SPR_LR],
                    state.spr[SPR_CTR], state.spr[SPR_SRR0], state.spr[SPR_SRR1],
                    state.reserve,      state.gpr,           state.ps};
  std::copy_n(&state.spr[SPR_GQR0], 8, snapshot.gqr.begin());
  system.GetMemory().CopyFromEmu(snapshot.memory.data(), SCRATCH, SCRATCH_SIZE);
  return snapshot;
}

void Snapshot::Restore(Core::System& system) const
{
  PowerPCState& state = system.GetPowerPC().GetState();
  state.pc = state.next_pc = pc;
  state.cr.Unpack(cr);
  state.SetXER(xer);
  state.fpscr = fpscr;
  state.spr[SPR_LR] = lr;
  state.spr[SPR_CTR] = ctr;
  state.spr[SPR_SRR0] = srr0;
  state.spr[SPR_SRR1] = srr1;
  state.reserve = reserve;
  state.gpr = gpr;
  state.ps = ps;
  // A snapshot doesn't record pending exceptions, so one raised by a refused instruction has to be
  // dropped here.
  state.pending_exceptions = 0;
  std::ranges::copy(gqr, &state.spr[SPR_GQR0]);
  system.GetMemory().CopyToEmu(SCRATCH, memory.data(), SCRATCH_SIZE);
  // Has to follow the write to fpscr, whose rounding mode it passes on.
  RoundingModeUpdated(state);
  // The new MSR is in place before the machine hears of it, and it hears only of a real change.
  if (std::exchange(state.msr, msr) != msr)
    system.GetPowerPC().OnMsrChanged();
}

std::string Snapshot::DescribeDifference(const Snapshot& other) const
{
  std::string text;
  // Floating-point registers come here as raw bits, so -0 and 0 differ and equal NaNs don't. Names
  // without a placeholder ignore `number`.
  const auto compare = [&](const char* name, u64 ours, u64 theirs, u32 number = 0)
  {
    if (ours != theirs)
      text += fmt::format("  {} = {:x}, not {:x}\n", fmt::format(fmt::runtime(name), number), ours,
                          theirs);
  };
  compare("pc", pc, other.pc);
  compare("msr", msr, other.msr);
  compare("cr", cr, other.cr);
  compare("xer", xer, other.xer);
  compare("fpscr", fpscr, other.fpscr);
  compare("lr", lr, other.lr);
  compare("ctr", ctr, other.ctr);
  compare("srr0", srr0, other.srr0);
  compare("srr1", srr1, other.srr1);
  for (u32 i = 0; i < 32; ++i)
  {
    compare("r{}", gpr[i], other.gpr[i], i);
    compare("f{}.ps0", ps[i].ps0, other.ps[i].ps0, i);
    compare("f{}.ps1", ps[i].ps1, other.ps[i].ps1, i);
  }
  for (u32 i = 0; i < 8; ++i)
    compare("gqr{}", gqr[i], other.gqr[i], i);
  for (u32 at = 0; at < SCRATCH_SIZE; at += 4)
  {
    compare("[{:x}]", Common::ReadBigEndian<u32>(&memory[at]),
            Common::ReadBigEndian<u32>(&other.memory[at]), SCRATCH + at);
  }
  return text;
}
}  // namespace RandomSequences
