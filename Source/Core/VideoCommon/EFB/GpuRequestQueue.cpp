#include "VideoCommon/EFB/GpuRequestQueue.h"

#include <future>
#include <memory>
#include <utility>

#include "Core/System.h"
#include "VideoCommon/Fifo/Fifo.h"
#include "VideoCommon/Registers/EFBSize.h"

GpuRequestQueue& g_gpu_request_queue = *new GpuRequestQueue;

namespace
{
/// Two for each pixel. A guest that pokes faster than frames come waits from there on.
constexpr std::size_t MAX_WAITING = 2 * EFB_WIDTH * EFB_HEIGHT;

/// Wakes whoever waits for it when its request goes, whether that has run or not.
struct Answer
{
  ~Answer() { promise.set_value(value); }

  std::promise<u32> promise;
  u32 value = 0;
};
}  // namespace

void GpuRequestQueue::Open()
{
  const std::lock_guard lock(m_mutex);
  m_video_thread = std::this_thread::get_id();
}

void GpuRequestQueue::Close()
{
  std::deque<std::function<void()>> dropped;  // goes after the lock
  const std::lock_guard lock(m_mutex);
  m_video_thread = std::thread::id();
  dropped.swap(m_requests);
}

void GpuRequestQueue::Push(std::function<void()> request)
{
  if (IsVideoThread())
    request();
  else if (CountWaiting() < MAX_WAITING)
    Enqueue(std::move(request));
  else
    Ask([request = std::move(request)] { return request(), 0; });
}

u32 GpuRequestQueue::Ask(std::function<u32()> request)
{
  if (IsVideoThread())
    return request();
  auto answer = std::make_shared<Answer>();
  std::future<u32> future = answer->promise.get_future();
  Enqueue([answer = std::move(answer), request = std::move(request)]
          { answer->value = request(); });
  return future.get();
}

void GpuRequestQueue::RunWaiting()
{
  // Not those that come meanwhile: a guest that never stops asking must not hold up the frame.
  for (std::size_t count = CountWaiting(); count > 0; count--)
  {
    std::function<void()> request;
    {
      const std::lock_guard lock(m_mutex);
      if (m_requests.empty())
        return;
      request = std::move(m_requests.front());
      m_requests.pop_front();
    }
    request();
  }
}

void GpuRequestQueue::ServeUntil(const std::function<bool()>& condition)
{
  while (true)
  {
    const u32 wakes = m_wakes;
    if (condition())
      return;
    if (IsVideoThread())
      RunWaiting();
    m_wakes.wait(wakes);
  }
}

void GpuRequestQueue::Wake()
{
  m_wakes++;
  m_wakes.notify_all();
}

std::size_t GpuRequestQueue::CountWaiting() const
{
  const std::lock_guard lock(m_mutex);
  return m_requests.size();
}

void GpuRequestQueue::Enqueue(std::function<void()> request)
{
  {
    const std::lock_guard lock(m_mutex);
    if (m_video_thread.load() == std::thread::id())
      return;
    m_requests.push_back(std::move(request));
  }
  Wake();
  Core::System::GetInstance().GetFifo().RunGpu();
}
