#pragma once

/// The connection of a debugger on another machine.
namespace RemoteDebugLink
{
bool IsActive();
/// The guest has stopped: the debugger's turn.
void TakeControl();
}  // namespace RemoteDebugLink
