/*
 * Counts the samples that draws get past the depth test, with a ring of occlusion queries.
 * EnableQuery begins the next query before a draw and DisableQuery ends it after; results are read
 * from the oldest on and added to the total of their group. MakeRoom polls once the ring is more
 * than half full, and FlushResults waits until nothing is pending.
 */
#include "VideoBackends/D3D/D3DPerfQuery.h"

#include <thread>

#include "VideoBackends/D3D/D3DBase.h"

namespace D3D
{
bool D3DPerfQuery::Initialize()
{
  for (Entry& entry : m_ring)
  {
    const HRESULT hr = device->CreateQuery(D3D11_QUERY_OCCLUSION, entry.query.Out());
    if (!VERIFY_SUCCEEDED(hr, "Failed to create occlusion query: {}",
                          DeviceResultFormatter::format(hr)))
      return false;
  }
  return true;
}

void D3DPerfQuery::EnableQuery(PerfQueryGroup group)
{
  if (IsMoreThanHalfFull())
    MakeRoom();
  if (!IsCounted(group))
    return;

  Entry& entry = m_ring[m_query_next_pos];
  context->Begin(entry.query.Get());
  entry.group = group;
  AddQuery();
}

void D3DPerfQuery::DisableQuery(PerfQueryGroup group)
{
  // AddQuery has counted the query already, so the newest one is at the count minus one.
  if (IsCounted(group))
    context->End(m_ring[GetSlot(m_query_count - 1)].query.Get());
}

void D3DPerfQuery::FlushResults()
{
  while (!IsFlushed())
    WaitForOldest();
}

void D3DPerfQuery::MakeRoom()
{
  while (!IsFlushed() && CollectOldest(D3D11_ASYNC_GETDATA_DONOTFLUSH))
    continue;
  if (IsFull())
  {
    WaitForOldest();
    LogError(LogType::Video, "Flushed query buffer early!");
  }
}

bool D3DPerfQuery::CollectOldest(u32 flags)
{
  const Entry& entry = m_ring[m_query_readback_pos];
  u64 samples = 0;
  const HRESULT hr = context->GetData(entry.query.Get(), &samples, sizeof(samples), flags);
  if (FAILED(hr))
  {
    // The device is gone, and none of them will ever answer.
    LogError(LogType::Video, "Failed to read occlusion query: {}",
             DeviceResultFormatter::format(hr));
    RemoveOldest(m_query_count);
    return true;
  }
  // S_FALSE, for a result that isn't there yet, is a success code and gets past FAILED.
  if (hr != S_OK)
    return false;

  m_results[entry.group] += ToEmulatedPixels(samples);
  RemoveOldest(1);
  return true;
}

void D3DPerfQuery::WaitForOldest()
{
  // Without DONOTFLUSH, GetData may submit the pending commands; otherwise the loop could wait for
  // work the GPU never got.
  while (!CollectOldest(0))
    std::this_thread::yield();
}
}  // namespace D3D
