/*
 * Counts the samples that pass the depth test, with one ring slot for each stretch of a draw
 * within a command list. A slot is begun and ended on the list, resolved into the readback buffer
 * when that list is closed, and read once the list's fence value has completed. Three positions
 * chase each other round the ring: next, resolve and readback. The fence value and flags in
 * m_query_buffer tell how far a slot has come.
 */
#include "VideoBackends/D3D12/D3D12PerfQuery.h"

#include <algorithm>
#include <cstring>

#include "VideoBackends/D3D12/D3D12Gfx.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"
#include "VideoBackends/D3D12/Device/DeviceResultFormatter.h"

namespace D3D12
{
bool D3D12PerfQuery::Initialize()
{
  HRESULT hr =
      g_dx_context->GetDevice()->CreateQueryHeap(PERF_QUERY_BUFFER_SIZE, m_query_heap.Out());
  if (!VERIFY_RESULT(hr, "Failed to create query heap: {}"))
    return false;
  hr = CreateBuffer(D3D12_HEAP_TYPE_READBACK, PERF_QUERY_BUFFER_SIZE * sizeof(u64),
                    m_query_readback_buffer);
  return VERIFY_RESULT(hr, "Failed to create query buffer: {}");
}

void D3D12PerfQuery::ResetQuery()
{
  PerfQueryRing::ResetQuery();
  m_unresolved_queries = m_query_resolve_pos = 0;
  m_query_buffer.fill({});
}

void D3D12PerfQuery::EnableQuery(PerfQueryGroup group)
{
  // Submits only when over half the ring is still unresolved, and waits only when no slot is free.
  // In a ring of 8, 5 unresolved slots cause a submission and 4 do not.
  if (IsMoreThanHalfFull())
    ReadbackQueries(m_unresolved_queries > PERF_QUERY_BUFFER_SIZE / 2, IsFull());

  // If the draw needs a new command list, the query had better begin there.
  D3D12Gfx::GetInstance()->ApplyState();
  if (!IsCounted(group))
    return;
  // Set after ApplyState, so that a submission made in there finds no open query to end or resume.
  // BeginSlot reads it, so it must be set before that call.
  m_open_group = group;
  BeginSlot();
}

void D3D12PerfQuery::DisableQuery(PerfQueryGroup group)
{
  if (!IsCounted(group))
    return;
  EndSlot();
  m_open_group.reset();
}

void D3D12PerfQuery::BeginSlot()
{
  ActiveQuery& entry = m_query_buffer[m_query_next_pos];
  ASSERT(LogType::Video, !entry.has_value && !entry.resolved);
  entry.has_value = true;
  entry.query_type = *m_open_group;
  g_dx_context->GetCommandList()->BeginQuery(m_query_heap.Get(), m_query_next_pos);
}

void D3D12PerfQuery::EndSlot()
{
  g_dx_context->GetCommandList()->EndQuery(m_query_heap.Get(), m_query_next_pos);
  AddQuery();
  ++m_unresolved_queries;
}

void D3D12PerfQuery::ResolveQueries()
{
  // Ends the slot but leaves m_open_group set, which is how ResumeQuery knows that the draw's
  // query has to go on.
  if (m_open_group)
    EndSlot();
  // A run that wraps takes two passes. With 8 slots, position 6 and 4 unresolved, the first
  // resolves slots 6 and 7, the second slots 0 and 1.
  while (m_unresolved_queries != 0)
    ResolveQueries(std::min(m_unresolved_queries, PERF_QUERY_BUFFER_SIZE - m_query_resolve_pos));
}

void D3D12PerfQuery::ResumeQuery()
{
  if (!m_open_group)
    return;
  // No flush is needed here: ResolveQueries left nothing unresolved before the submission, so
  // waiting is enough to free slots.
  if (IsFull())
    ReadbackQueries(false, true);
  BeginSlot();
}

void D3D12PerfQuery::ResolveQueries(u32 query_count)
{
  g_dx_context->GetCommandList()->ResolveQueryData(m_query_heap.Get(), m_query_resolve_pos,
                                                   query_count, m_query_readback_buffer.Get(),
                                                   m_query_resolve_pos * sizeof(u64));
  for (ActiveQuery& entry : std::span(m_query_buffer).subspan(m_query_resolve_pos, query_count))
  {
    entry.fence_value = g_dx_context->GetCurrentFenceValue();
    entry.resolved = true;
  }
  m_unresolved_queries -= query_count;
  m_query_resolve_pos = (m_query_resolve_pos + query_count) % PERF_QUERY_BUFFER_SIZE;
}

void D3D12PerfQuery::FlushResults()
{
  if (!IsFlushed())
    ReadbackQueries(true, true);
}

bool D3D12PerfQuery::IsReadable(const ActiveQuery& entry, bool blocking) const
{
  if (!entry.resolved)
    return false;
  if (entry.fence_value <= g_dx_context->GetCompletedFenceValue())
    return true;
  // An entry with the current fence value belongs to a list that is still being recorded. Waiting
  // for it would never end, so it counts as unreadable.
  if (!blocking ||
      !VERIFY(LogType::Video, entry.fence_value != g_dx_context->GetCurrentFenceValue()))
    return false;
  g_dx_context->WaitForFence(entry.fence_value);
  return true;
}

void D3D12PerfQuery::ReadbackQueries(bool flush, bool blocking)
{
  // Unresolved slots become readable only through a submission, since that is when they are
  // resolved.
  if (flush && m_unresolved_queries != 0)
    D3D12Gfx::GetInstance()->ExecuteCommandList(false);

  TakeCompleteRuns([&](u32 slot) { return IsReadable(m_query_buffer[slot], blocking); },
                   [this](u32 query_count) { AccumulateQueriesFromBuffer(query_count); });
}

void D3D12PerfQuery::AccumulateQueriesFromBuffer(u32 query_count)
{
  ASSERT(LogType::Video, query_count <= m_query_count.load(std::memory_order_relaxed) &&
                             (m_query_readback_pos + query_count) <= PERF_QUERY_BUFFER_SIZE);
  const u32 first = m_query_readback_pos, end = first + query_count;

  // What can't be read is dropped, so that nobody waits for it again.
  u8* results;
  // The range is in bytes: slots 3 and 4 give 24 to 40.
  const HRESULT hr =
      MapBuffer(m_query_readback_buffer.Get(), {first * sizeof(u64), end * sizeof(u64)}, results);
  if (VERIFY_RESULT(hr, "Failed to map query readback buffer: {}"))
  {
    for (u32 slot = first; slot < end; ++slot)
    {
      const ActiveQuery& entry = m_query_buffer[slot];
      ASSERT(LogType::Video, entry.fence_value != 0);
      u64 samples;
      std::memcpy(&samples, results + slot * sizeof(u64), sizeof(samples));
      m_results[entry.query_type] += ToEmulatedPixels(samples);
    }
    // The empty range says that the CPU wrote nothing.
    m_query_readback_buffer->Unmap(0, &EMPTY_RANGE);
  }

  // BeginSlot asserts that a slot is blank, so the entries are wiped before the ring gives them
  // out again.
  std::fill_n(m_query_buffer.begin() + first, query_count, ActiveQuery{});
  RemoveOldest(query_count);
}
}  // namespace D3D12
