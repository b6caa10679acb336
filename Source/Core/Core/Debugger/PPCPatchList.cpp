#include "Core/Debugger/PPCPatchList.h"

#include "Core/Core.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

bool PPCPatchList::WriteBytes(const Core::CPUThreadGuard& guard, u32 address,
                              std::vector<u8>& bytes, bool exchange)
{
  if (bytes.empty())
    return false;
  const u32 size = u32(bytes.size());
  for (u32 i = 0; i < size; ++i)
  {
    if (!PowerPC::HostIsRAMAddress(guard, address + i))
      return false;
  }

  Core::System& system = guard.GetSystem();
  bool word_changed = false;
  for (u32 i = 0; i < size; ++i)
  {
    const u32 byte_address = address + i;
    const u8 old_byte = system.GetMMU().HostReadU8(guard, byte_address);
    if (old_byte != bytes[i])
    {
      system.GetMMU().HostWriteU8(guard, bytes[i], byte_address);
      word_changed = true;
      if (exchange)
        bytes[i] = old_byte;
    }
    // It may be an instruction.
    if (word_changed && ((byte_address & 3) == 3 || i == size - 1))
    {
      system.GetPowerPC().InvalidateICacheLineThreadSafe(byte_address & ~3u);
      word_changed = false;
    }
  }
  return true;
}
