#include "Core/HW/DSP.h"

#include "Core/HW/DSPEmulator.h"

namespace DSP
{
DSPManager::DSPManager(Core::System& system) : m_system(system) {}

DSPManager::~DSPManager() = default;
}  // namespace DSP
