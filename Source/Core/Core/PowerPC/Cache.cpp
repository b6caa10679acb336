/*
 * Sizes the tables with one entry per cache line of a memory region, and takes back the settings
 * callback.
 */
#include "Core/PowerPC/Cache.h"

#include "Common/Config/Layers.h"
#include "Core/HW/Memmap.h"
#include "Core/NotBuilt.h"

namespace PowerPC
{
void Cache::Init(const Memory::MemoryManager& memory)
{
  // The mask is the size less one, widened before the addition so that it can't wrap. A region
  // without data gets an empty table.
  const auto size = [](std::vector<u8>& ways, const Memory::Region& region)
  { ways.assign(region.data ? (std::size_t(region.mask) + 1) / LINE_SIZE : 0, NOT_CACHED); };
  size(m_ram_ways, memory.GetRAM());
  size(m_extra_ram_ways, memory.GetExtraRAM());
  size(m_fake_vmem_ways, memory.GetFakeVMEM());
}

void InstructionCache::Init(const Memory::MemoryManager& memory)
{
  Cache::Init(memory);
}

InstructionCache::~InstructionCache()
{
  if (m_config_callback_registered)
    Config::RemoveChangeCallback(m_config_callback);
}

void InstructionCache::Invalidate(Memory::MemoryManager&, JitInterface&, u32)
{
  NotBuilt();
}
}  // namespace PowerPC
