#include "Core/HW/CPU.h"

namespace CPU
{
CPUManager::CPUManager(Core::System& system) : m_system(system) {}

CPUManager::~CPUManager() = default;
}  // namespace CPU
