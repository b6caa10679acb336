#pragma once

#include <array>

#include "VideoBackends/D3DCommon/Platform/ComPtr.h"
#include "VideoBackends/D3DCommon/Platform/D3D11.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"

namespace D3D
{
/// A ring of occlusion queries, one for each draw.
class D3DPerfQuery final : public PerfQueryBase
{
public:
  bool Initialize() override;
  void EnableQuery(PerfQueryGroup group) override;
  void DisableQuery(PerfQueryGroup group) override;
  void FlushResults() override;

private:
  static constexpr u32 RING_SIZE = 512;

  struct Entry
  {
    ComPtr<ID3D11Query> query;
    PerfQueryGroup group{};
  };

  /// Counted from the oldest one that is pending.
  Entry& GetEntry(u32 index) { return m_ring[(m_read_pos + index) % RING_SIZE]; }
  void MakeRoom();
  /// False while its result isn't there. A failure drops all that are pending.
  bool CollectOldest(u32 flags);
  void WaitForOldest();

  std::array<Entry, RING_SIZE> m_ring;
  u32 m_read_pos = 0;
};
}  // namespace D3D
