#pragma once

#include <array>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoBackends/Shared/PerfQueryRing.h"

namespace D3D
{
/// A ring of occlusion queries, one for each draw.
class D3DPerfQuery final : public PerfQueryRing
{
public:
  bool Initialize() override;
  void EnableQuery(PerfQueryGroup group) override;
  void DisableQuery(PerfQueryGroup group) override;
  void FlushResults() override;

private:
  struct Entry
  {
    ComPtr<ID3D11Query> query;
    PerfQueryGroup group{};
  };

  void MakeRoom();
  /// False while its result isn't there. A failure drops all that are pending.
  bool CollectOldest(u32 flags);
  void WaitForOldest();

  std::array<Entry, PERF_QUERY_BUFFER_SIZE> m_ring;
};
}  // namespace D3D
