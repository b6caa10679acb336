#include "VideoCommon/EFB/GpuRequestQueue.h"

#include <future>
#include <memory>

#include "Core/System.h"
#include "VideoCommon/Fifo/Fifo.h"

GpuRequestQueue g_gpu_request_queue;

namespace
{
/// Wakes whoever waits for it when its request goes, whether that has run or not.
struct Answer
{
  ~Answer() { promise.set_value(value); }

  std::promise<u32> promise;
  u32 value = 0;
};
}  // namespace

void GpuRequestQueue::Push(std::function<void()> request)
{
  if (m_run_directly)
    return request();
  m_requests.Push(std::move(request));
  Core::System::GetInstance().GetFifo().RunGpu();
}

u32 GpuRequestQueue::Ask(std::function<u32()> request)
{
  if (m_run_directly)
    return request();
  auto answer = std::make_shared<Answer>();
  std::future<u32> future = answer->promise.get_future();
  Push([answer = std::move(answer), request = std::move(request)] { answer->value = request(); });
  return future.get();
}

void GpuRequestQueue::RunWaiting()
{
  // Not those that come meanwhile: a guest that never stops asking must not hold up the frame.
  for (std::size_t count = m_requests.Size(); count > 0; count--)
  {
    std::function<void()> request;
    m_requests.Pop(&request);
    request();
  }
}
