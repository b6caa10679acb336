#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace Common
{
/// An event with one waiter: `Set` wakes it, `Wait` consumes the flag.
class AutoResetEvent
{
public:
  void Set()
  {
    bool expected = false;
    if (m_flag.compare_exchange_strong(expected, true))
    {
      // The mutex closes the gap between the waiter's look at the flag and its sleep.
      std::lock_guard lock(m_mutex);
      m_condition.notify_one();
    }
  }

  void Wait()
  {
    if (Take())
      return;
    std::unique_lock lock(m_mutex);
    m_condition.wait(lock, [this] { return Take(); });
  }

private:
  bool Take()
  {
    bool expected = true;
    return m_flag.compare_exchange_strong(expected, false);
  }

  std::atomic<bool> m_flag = false;
  std::condition_variable m_condition;
  std::mutex m_mutex;
};
}  // namespace Common
