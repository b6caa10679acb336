/*
 * Keeps the link's state in atomics, without a lock; it counts as active while either socket is
 * set.
 */
#include "Core/Debugger/RemoteDebugLink.h"

#include <atomic>

namespace RemoteDebugLink
{
constexpr int NO_SOCKET = -1;
static std::atomic<int> s_listening_socket = NO_SOCKET;
static std::atomic<int> s_socket = NO_SOCKET;
static std::atomic<bool> s_has_control = false;

bool IsActive()
{
  return s_listening_socket != NO_SOCKET || s_socket != NO_SOCKET;
}

void TakeControl()
{
  s_has_control = true;
}
}  // namespace RemoteDebugLink
