/*
 * Passes flags between the machine and the program around it through atomics, with one global
 * receiver pointer that it does not own.
 */
#include "Core/HostReceiver.h"

namespace Core
{
static std::atomic<HostReceiver*> s_receiver = nullptr;

bool HostReceiverTakePending(HostReceiver& receiver)
{
  return receiver.pending.exchange(false);
}

void HostReceiverThrottle(HostReceiver& receiver)
{
  constexpr std::chrono::milliseconds INTERVAL{300};
  const auto now = std::chrono::steady_clock::now();
  if (now - receiver.last_check.load() < INTERVAL)
    return;
  // Set before asking, so a refusal also waits 300 ms.
  receiver.last_check = now;
  if (!receiver.observer || receiver.observer())
    receiver.notified = true;
}

void SetHostReceiver(HostReceiver* receiver)
{
  s_receiver = receiver;
}

HostReceiver* GetHostReceiver()
{
  return s_receiver;
}
}  // namespace Core

void HostRequestWindowSize(int, int) {}
