#pragma once

#include <algorithm>

#include "VideoCommon/Gfx/PerfQueryBase.h"

/// Keeps account of a ring of occlusion queries, so that no draw waits for its count. A backend has
/// a query for each slot, and reads them in the order in which it has begun them.
class PerfQueryRing : public PerfQueryBase
{
public:
  void ResetQuery() override;

protected:
  static constexpr u32 PERF_QUERY_BUFFER_SIZE = 512;

  bool IsMoreThanHalfFull() const { return m_query_count > PERF_QUERY_BUFFER_SIZE / 2; }
  bool IsFull() const { return m_query_count == PERF_QUERY_BUFFER_SIZE; }
  /// Of an outstanding query. The oldest has the index 0.
  u32 GetSlot(u32 index) const { return (m_query_readback_pos + index) % PERF_QUERY_BUFFER_SIZE; }

  /// The query at `m_query_next_pos` is outstanding from now on.
  void AddQuery();
  void RemoveOldest(u32 query_count);

  /// Finds the oldest queries whose slots are all `is_complete`, and gives `take` their number: in
  /// two calls where they pass the end of the ring. It must remove them.
  void TakeCompleteRuns(auto is_complete, auto take)
  {
    u32 complete = 0;
    while (complete < m_query_count && is_complete(GetSlot(complete)))
      ++complete;

    while (complete != 0)
    {
      const u32 run = std::min(complete, PERF_QUERY_BUFFER_SIZE - m_query_readback_pos);
      take(run);
      complete -= run;
    }
  }

  u32 m_query_readback_pos = 0;
  u32 m_query_next_pos = 0;
};
