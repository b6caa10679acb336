#pragma once

#include <atomic>
#include <chrono>
#include <functional>

namespace Core
{
constexpr int HOST_MESSAGE_TAKE_PENDING = 10;
constexpr int HOST_MESSAGE_NOTIFY = 12;

/// Where the machine leaves word for the program around it, which looks when it likes.
struct HostReceiver
{
  std::atomic<bool> pending = false;
  std::atomic<bool> notified = false;
  std::atomic<std::chrono::steady_clock::time_point> last_check{};
  /// Asked before a notification; false suppresses it. Set before the receiver is attached.
  std::function<bool()> observer;
};

/// Takes and clears the pending flag.
bool HostReceiverTakePending(HostReceiver& receiver);
/// Notifies, but looks only once in 300 ms whether to.
void HostReceiverThrottle(HostReceiver& receiver);

/// The receiver stays the caller's; null detaches it, and must come before its end.
void SetHostReceiver(HostReceiver* receiver);
HostReceiver* GetHostReceiver();
}  // namespace Core

/// The size at which the window would show the picture best. The window is the embedding program's,
/// and is left as it is.
void HostRequestWindowSize(int width, int height);
