#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "Common/Threads/Thread.h"

namespace Launcher
{
/// Work on a thread of its own whose result the window picks up. `work` must not throw.
template <typename T>
class BackgroundTask
{
public:
  BackgroundTask(const char* name, std::function<T()> work)
      : m_thread(
            [this, name, work = std::move(work)]
            {
              Common::StartThreadBody(name);
              T result = work();
              const std::lock_guard lock(m_mutex);
              m_result = std::move(result);
            })
  {
  }
  /// Waits for the work to end.
  ~BackgroundTask()
  {
    if (m_thread.joinable())
      m_thread.join();
  }
  BackgroundTask(const BackgroundTask&) = delete;
  BackgroundTask& operator=(const BackgroundTask&) = delete;

  /// Nothing while the work goes on, and once the result was taken.
  std::optional<T> TakeResult()
  {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_result, std::nullopt);
  }

  /// Waits for the result, once.
  T Wait()
  {
    m_thread.join();
    return std::move(*m_result);
  }

private:
  std::mutex m_mutex;  // guards the result
  std::optional<T> m_result;
  std::thread m_thread;  // last, since it uses what stands above
};
}  // namespace Launcher
