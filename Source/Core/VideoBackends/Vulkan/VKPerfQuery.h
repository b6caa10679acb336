#pragma once

#include <array>

#include "VideoBackends/Shared/PerfQueryRing.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"

namespace Vulkan
{
/// Counts pixels with a ring of occlusion queries, which are read as late as possible.
class VKPerfQuery final : public PerfQueryRing
{
public:
  ~VKPerfQuery() override;

  bool Initialize() override;
  void EnableQuery(PerfQueryGroup group) override;
  void DisableQuery(PerfQueryGroup group) override;
  void ResetQuery() override;
  void FlushResults() override;

private:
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
  std::array<QuerySlot, PERF_QUERY_BUFFER_SIZE> m_slots{};
};
}  // namespace Vulkan
