#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "Common/Types.h"

/// Brings other threads' accesses to the EFB, mostly the CPU thread's, to the video thread.
///
/// A thread that waits here holds up the CPU, and so whoever waits for the CPU to stand. The video
/// thread must not wait for either without serving them, so all such waits are `ServeUntil`.
class GpuRequestQueue
{
public:
  /// The calling thread is the video thread, and ready for requests.
  void Open();
  /// Drops what waits, and from then on whatever comes. Video thread.
  void Close();

  /// Any thread. On the video thread the request runs at once.
  void Push(std::function<void()> request);
  /// The same, and waits for the answer, which is 0 when the request is dropped.
  u32 Ask(std::function<u32()> request);

  /// Video thread.
  void RunWaiting();
  bool HasWaiting() const { return CountWaiting() != 0; }

  /// Any thread. Waits until `condition` holds, which is tried again after each `Wake`. The video
  /// thread meanwhile runs the requests.
  void ServeUntil(const std::function<bool()>& condition);
  void Wake();

private:
  bool IsVideoThread() const { return m_video_thread.load() == std::this_thread::get_id(); }
  std::size_t CountWaiting() const;
  void Enqueue(std::function<void()> request);

  mutable std::mutex m_mutex;  // guards the requests, and writes of the thread
  std::deque<std::function<void()>> m_requests;
  std::atomic<std::thread::id> m_video_thread;  // none while closed
  std::atomic<u32> m_wakes = 0;
};

extern GpuRequestQueue& g_gpu_request_queue;
