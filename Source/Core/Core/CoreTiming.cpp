#include "Core/CoreTiming.h"

namespace CoreTiming
{
CoreTimingManager::CoreTimingManager(Core::System& system) : m_system(system) {}

CoreTimingManager::~CoreTimingManager() = default;
}  // namespace CoreTiming
