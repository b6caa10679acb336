#pragma once

#include <array>
#include <optional>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D12.h"
#include "VideoBackends/Shared/PerfQueryRing.h"

namespace D3D12
{
/// A ring of occlusion queries. One is begun and ended round a draw, resolved into a buffer at the
/// end of its command list, and added to its group's count once that list has run.
class D3D12PerfQuery final : public PerfQueryRing
{
public:
  bool Initialize() override;
  void EnableQuery(PerfQueryGroup group) override;
  void DisableQuery(PerfQueryGroup group) override;
  void ResetQuery() override;
  void FlushResults() override;

  /// Before and after a submission. A query must end in the list that it began in, so one that is
  /// open goes on in a new slot.
  void ResolveQueries();
  void ResumeQuery();

private:
  struct ActiveQuery
  {
    u64 fence_value = 0;  // of the list that resolves it
    PerfQueryGroup query_type{};
    bool has_value = false;
    bool resolved = false;
  };

  void BeginSlot();
  void EndSlot();
  /// These two take a run that doesn't pass the end of the ring.
  void ResolveQueries(u32 query_count);
  void AccumulateQueriesFromBuffer(u32 query_count);
  void ReadbackQueries(bool flush, bool blocking);
  bool IsReadable(const ActiveQuery& entry, bool blocking) const;

  std::array<ActiveQuery, PERF_QUERY_BUFFER_SIZE> m_query_buffer;
  std::optional<PerfQueryGroup> m_open_group;
  u32 m_unresolved_queries = 0;
  u32 m_query_resolve_pos = 0;

  ComPtr<ID3D12QueryHeap> m_query_heap;
  ComPtr<ID3D12Resource> m_query_readback_buffer;  // a u64 for each slot
};
}  // namespace D3D12
