/*
 * Moves the two ends of the query ring: new queries advance one position, finished ones the other,
 * both wrapping at the buffer's size.
 */
#include "VideoBackends/Shared/PerfQueryRing.h"

void PerfQueryRing::ResetQuery()
{
  PerfQueryBase::ResetQuery();
  m_query_readback_pos = m_query_next_pos = 0;
}

void PerfQueryRing::AddQuery()
{
  m_query_next_pos = (m_query_next_pos + 1) % PERF_QUERY_BUFFER_SIZE;
  ++m_query_count;
}

void PerfQueryRing::RemoveOldest(u32 query_count)
{
  m_query_readback_pos = GetSlot(query_count);
  m_query_count -= query_count;
}
