#include "VideoCommon/Gfx/PerfQueryBase.h"

void PerfQueryBase::ResetQuery()
{
  m_query_count = 0;
  for (std::atomic<u32>& result : m_results)
    result = 0;
}

u32 PerfQueryBase::GetQueryResult(PerfQueryType type)
{
  const u32 early = m_results[PerfQueryGroup::EarlyDepth];
  const u32 late = m_results[PerfQueryGroup::LateDepth];
  switch (type)
  {
    case PerfQueryType::EarlyDepthInput:
    case PerfQueryType::EarlyDepthOutput:
      return early / 4;
    case PerfQueryType::LateDepthInput:
    case PerfQueryType::LateDepthOutput:
      return late / 4;
    case PerfQueryType::BlendInput:
      return (early + late) / 4;
    case PerfQueryType::CopyClocks:
      return m_results[PerfQueryGroup::CopyClocks] / 4;
  }
  return 0;
}
