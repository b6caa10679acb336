#pragma once

#include <atomic>
#include <functional>

#include "Common/Threads/WaitableQueue.h"
#include "Common/Types.h"

/// Brings the CPU thread's accesses to the EFB to the video thread.
class GpuRequestQueue
{
public:
  /// True, as at first, while one thread is both: a request then runs at once. Change it only while
  /// the guest stands and nothing waits.
  void SetRunDirectly(bool directly) { m_run_directly = directly; }

  /// CPU thread.
  void Push(std::function<void()> request);
  /// CPU thread. Waits for the answer, which is 0 when the request is dropped.
  u32 Ask(std::function<u32()> request);

  /// Video thread.
  void RunWaiting();
  void DropWaiting() { m_requests.Clear(); }
  bool HasWaiting() const { return !m_requests.Empty(); }

private:
  Common::WaitableQueue<std::function<void()>> m_requests;
  std::atomic<bool> m_run_directly = true;
};

extern GpuRequestQueue g_gpu_request_queue;
