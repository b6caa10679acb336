#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace Common
{
/// An event with one waiter: `Set` wakes it, `Wait` consumes the flag. The waiter may destroy the
/// event as soon as `Wait` has returned, while `Set` is still on its way out.
class AutoResetEvent
{
public:
  void Set()
  {
    // All of it under the mutex: a waiter that saw the flag earlier could destroy the event before
    // it is signalled.
    std::lock_guard lock(m_mutex);
    if (m_flag)
      return;
    m_flag = true;
    m_condition.notify_one();
  }

  void Wait()
  {
    std::unique_lock lock(m_mutex);
    m_condition.wait(lock, [this] { return m_flag; });
    m_flag = false;
  }

  /// False when the time was up first.
  bool WaitFor(std::chrono::milliseconds time)
  {
    std::unique_lock lock(m_mutex);
    if (!m_condition.wait_for(lock, time, [this] { return m_flag; }))
      return false;
    m_flag = false;
    return true;
  }

private:
  std::mutex m_mutex;  // guards the flag
  std::condition_variable m_condition;
  bool m_flag = false;
};
}  // namespace Common
