#include "Core/CoreTiming.h"

#include "Core/NotBuilt.h"

namespace CoreTiming
{
CoreTimingManager::CoreTimingManager(Core::System& system) : m_system(system) {}

CoreTimingManager::~CoreTimingManager() = default;

EventType* CoreTimingManager::RegisterEvent(const std::string&, EventCallback)
{
  NotBuilt();
}

void CoreTimingManager::ScheduleEvent(s64, EventType*, u64, ScheduleOrigin)
{
  NotBuilt();
}
}  // namespace CoreTiming
