#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <type_traits>
#include <utility>

#include "Common/Threads/Thread.h"

namespace Common
{
/// A named thread that hands queued items to a handler, in order. Control functions go first; an
/// empty one stops it. Any thread may push; the rest belongs to the thread that starts it.
template <typename T = std::function<void()>>
class WorkerThread
{
public:
  using Handler = std::function<void(T)>;

  WorkerThread() = default;
  ~WorkerThread() { Shutdown(); }
  WorkerThread(const WorkerThread&) = delete;
  WorkerThread& operator=(const WorkerThread&) = delete;

  /// Stops a running thread first.
  void Start(std::string name, Handler handler);
  /// For queues of functions: each item is called.
  void Start(std::string name) requires std::is_same_v<T, std::function<void()>>
  {
    Start(std::move(name), [](T function) { function(); });
  }

  bool IsRunning() const { return m_thread.joinable(); }
  void Push(T item);
  void PushControl(std::function<void()> function);
  /// Returns after the last handler has returned; at once when not running.
  void WaitUntilQueueEmpty();
  /// Finishes what is queued, stops and joins.
  void Shutdown();

private:
  void Run(const std::string& name, const Handler& handler);

  std::thread m_thread;
  std::mutex m_mutex;  // guards the queues and the count
  std::condition_variable m_pushed, m_emptied;
  std::deque<std::function<void()>> m_control;
  std::deque<T> m_items;
  std::size_t m_unfinished = 0;  // queued items and the one in the handler's hands
  bool m_stopped = false;        // the loop has ended, whatever is still queued
};

template <typename T>
void WorkerThread<T>::Start(std::string name, Handler handler)
{
  Shutdown();
  m_stopped = false;
  m_thread = std::thread([this, name = std::move(name), handler = std::move(handler)]
                         { Run(name, handler); });
}

template <typename T>
void WorkerThread<T>::Run(const std::string& name, const Handler& handler)
{
  StartThreadBody(name.c_str());
  std::unique_lock lock(m_mutex);
  while (true)
  {
    m_pushed.wait(lock, [this] { return !m_control.empty() || !m_items.empty(); });
    if (!m_control.empty())
    {
      std::function<void()> function = std::move(m_control.front());
      m_control.pop_front();
      if (!function)
      {
        m_stopped = true;
        m_emptied.notify_all();
        return;
      }
      lock.unlock();
      function();
      // What it holds may push from its destructor.
      function = {};
      lock.lock();
      continue;
    }
    T item = std::move(m_items.front());
    m_items.pop_front();
    lock.unlock();
    handler(std::move(item));
    lock.lock();
    if (--m_unfinished == 0)
      m_emptied.notify_all();
  }
}

template <typename T>
void WorkerThread<T>::Push(T item)
{
  std::lock_guard lock(m_mutex);
  m_items.push_back(std::move(item));
  ++m_unfinished;
  m_pushed.notify_one();
}

template <typename T>
void WorkerThread<T>::PushControl(std::function<void()> function)
{
  std::lock_guard lock(m_mutex);
  m_control.push_back(std::move(function));
  m_pushed.notify_one();
}

template <typename T>
void WorkerThread<T>::WaitUntilQueueEmpty()
{
  if (!IsRunning())
    return;
  std::unique_lock lock(m_mutex);
  m_emptied.wait(lock, [this] { return m_unfinished == 0 || m_stopped; });
}

template <typename T>
void WorkerThread<T>::Shutdown()
{
  if (!IsRunning())
    return;
  WaitUntilQueueEmpty();
  PushControl({});
  m_thread.join();
  std::deque<std::function<void()>> dropped;
  std::lock_guard lock(m_mutex);
  dropped.swap(m_control);
}
}  // namespace Common
