#include "Core/PowerPC/Cache.h"

#include "Common/Config/Layers.h"
#include "Core/NotBuilt.h"

namespace PowerPC
{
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
