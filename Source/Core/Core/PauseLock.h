#pragma once

#include <mutex>

namespace Core
{
/// Held by who stops the machine, while the CPU comes to a stand. The CPU may be waiting for the
/// video thread, which therefore serves it while it waits for this lock.
class PauseMutex
{
public:
  void lock();
  void unlock();

private:
  std::recursive_mutex m_mutex;
};

/// Whether the calling thread is inside `PauseAndLockSystem`'s lock, with a machine or without.
bool HoldsPauseLock();
}  // namespace Core
