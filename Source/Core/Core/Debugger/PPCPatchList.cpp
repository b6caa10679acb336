/*
 * Writes patches byte by byte through physical addresses. FindPlaces translates each address of
 * the patch while the guest's present mapping holds; WriteBytes needs only those places, so it
 * reaches the same memory after the mapping has changed.
 */
#include "Core/Debugger/PPCPatchList.h"

#include "Core/Core.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

std::vector<u32> PPCPatchList::FindPlaces(const Core::CPUThreadGuard& guard,
                                          const Common::MemoryPatch& patch)
{
  Core::System& system = guard.GetSystem();
  const bool translated = system.GetPowerPC().GetState().msr & PowerPC::MSR_DR;
  std::vector<u32> places;
  for (u32 address = patch.address; places.size() < patch.value.size(); ++address)
  {
    // A single byte outside RAM gives an empty result, not a partial one. The translation below is
    // dereferenced untested and relies on this check.
    if (!PowerPC::HostIsRAMAddress(guard, address))
      return {};
    places.push_back(translated ? *system.GetMMU().HostTranslateDataAddress(address) : address);
  }
  return places;
}

std::vector<u8> PPCPatchList::WriteBytes(const Core::CPUThreadGuard& guard,
                                         const Common::MemoryPatch& patch,
                                         const std::vector<u32>& places)
{
  PowerPC::MMU& mmu = guard.GetSystem().GetMMU();
  PowerPC::PowerPCManager& power_pc = guard.GetSystem().GetPowerPC();
  std::vector<u8> replaced;
  bool word_changed = false;
  for (u32 i = 0; i < places.size(); ++i)
  {
    replaced.push_back(mmu.HostPhysicalReadU8(guard, places[i]));
    if (replaced[i] != patch.value[i])
    {
      mmu.HostPhysicalWriteU8(guard, patch.value[i], places[i]);
      word_changed = true;
    }
    // It may be an instruction, and its address may not translate now.
    const u32 address = patch.address + i;
    // Invalidates once per changed word, at its last byte or the patch's last. Six changed bytes
    // from 0x1002 on do so after 0x1003 and 0x1007.
    if (word_changed && ((address & 3) == 3 || i == places.size() - 1))
    {
      power_pc.InvalidateICacheLineThreadSafe(address & ~3u);
      power_pc.InvalidateCompiledInstruction(address & ~3u);
      word_changed = false;
    }
  }
  return replaced;
}
