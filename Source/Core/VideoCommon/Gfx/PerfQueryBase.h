#pragma once

#include <atomic>

#include "Common/EnumMap.h"
#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"

/// What the guest can ask for.
enum class PerfQueryType : u32
{
  EarlyDepthInput = 0,
  EarlyDepthOutput = 1,
  LateDepthInput = 2,
  LateDepthOutput = 3,
  BlendInput = 4,
  CopyClocks = 5,
};

/// What the host counts.
enum class PerfQueryGroup : u32
{
  EarlyDepth = 0,
  LateDepth = 1,
  CopyClocks = 2,
};

/// Counts the pixels that draws let through. The video thread counts; any thread may read a result.
class PerfQueryBase
{
public:
  virtual ~PerfQueryBase() = default;

  virtual bool Initialize() { return true; }
  /// Round a draw.
  virtual void EnableQuery(PerfQueryGroup) {}
  virtual void DisableQuery(PerfQueryGroup) {}
  virtual void ResetQuery();
  /// In the emulated GPU's unit, which is four pixels.
  virtual u32 GetQueryResult(PerfQueryType type);
  /// Waits for the outstanding queries.
  virtual void FlushResults() {}
  virtual bool IsFlushed() const { return m_query_count == 0; }

protected:
  /// Whether the host's occlusion queries serve the group.
  static bool IsCounted(PerfQueryGroup group)
  {
    return group == PerfQueryGroup::EarlyDepth || group == PerfQueryGroup::LateDepth;
  }
  /// From samples of the host's EFB.
  static u32 ToEmulatedPixels(u64 samples);

  std::atomic<u32> m_query_count = 0;  // outstanding
  Common::EnumMap<std::atomic<u32>, PerfQueryGroup::CopyClocks> m_results;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<PerfQueryBase> g_perf_query;
