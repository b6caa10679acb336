#include "Core/HW/CPU.h"

#include "Core/NotBuilt.h"

namespace CPU
{
CPUManager::CPUManager(Core::System& system) : m_system(system) {}

CPUManager::~CPUManager() = default;

void CPUManager::Break()
{
  NotBuilt();
}
}  // namespace CPU
