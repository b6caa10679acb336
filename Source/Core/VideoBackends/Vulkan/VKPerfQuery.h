#pragma once

#include <array>

#include "VideoBackends/Vulkan/VulkanHandle.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"

namespace Vulkan
{
/// Counts pixels with a ring of occlusion queries, which are read as late as possible.
class VKPerfQuery final : public PerfQueryBase
{
public:
  bool Initialize() override;
  void EnableQuery(PerfQueryGroup group) override;
  void DisableQuery(PerfQueryGroup group) override;
  void ResetQuery() override;
  void FlushResults() override;

private:
  static constexpr u32 PERF_QUERY_BUFFER_SIZE = 512;

  struct QuerySlot
  {
    u64 fence_counter = 0;  // of the command buffer that ended the query
    PerfQueryGroup group{};
  };

  bool CreateQueryPool();
  void MakeRoom();
  /// All that are complete.
  void ReadbackQueries();
  /// The oldest ones, up to the end of the ring at most.
  void ReadbackQueries(u32 query_count);

  OwnedQueryPool m_query_pool;
  u32 m_query_readback_pos = 0;
  u32 m_query_next_pos = 0;
  std::array<QuerySlot, PERF_QUERY_BUFFER_SIZE> m_slots{};
};
}  // namespace Vulkan
