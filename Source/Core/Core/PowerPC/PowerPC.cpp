#include "Core/PowerPC/PowerPC.h"

namespace PowerPC
{
PowerPCManager::PowerPCManager(Core::System& system)
    : m_breakpoints(system),
      m_memory_breakpoints(system),
      m_debug_interface(system, m_symbol_database),
      m_system(system)
{
}

PowerPCManager::~PowerPCManager() = default;
}  // namespace PowerPC
