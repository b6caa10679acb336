#include "Common/HookableEvent.h"

namespace Common
{
namespace
{
HookableEvent<>& GlobalEvent()
{
  // Never destroyed: hooks of static objects may outlive everything else.
  static HookableEvent<>& event = *new HookableEvent<>;
  return event;
}
}  // namespace

std::unique_ptr<HookBase> AddGlobalEventHook(std::function<void()> function)
{
  return GlobalEvent().AddHook(std::move(function));
}

void TriggerGlobalEvent()
{
  GlobalEvent().Trigger();
}
}  // namespace Common
