#include "Core/PowerPC/Cache.h"

#include "Common/Config/Layers.h"

namespace PowerPC
{
InstructionCache::~InstructionCache()
{
  if (m_config_callback_registered)
    Config::RemoveChangeCallback(m_config_callback);
}
}  // namespace PowerPC
