/*
 * Keeps the counts of a backend's pixel queries: clears them, scales host samples to the emulated
 * EFB and divides by four when they are read.
 */
#include "VideoCommon/Gfx/PerfQueryBase.h"

#include <algorithm>

#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/VideoSettings.h"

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
    // Adding before dividing keeps the remainders: 3 and 3 give 1, not 0.
    case PerfQueryType::BlendInput:
      return (early + late) / 4;
    case PerfQueryType::CopyClocks:
      return m_results[PerfQueryGroup::CopyClocks] / 4;
  }
  return 0;
}

u32 PerfQueryBase::ToEmulatedPixels(u64 samples)
{
  // At twice the EFB's width and height with 4 samples, 1600 samples become 800, 400 and then 100
  // pixels.
  const u64 scaled = samples * EFB_WIDTH / g_framebuffer_manager->GetEFBWidth() * EFB_HEIGHT /
                     g_framebuffer_manager->GetEFBHeight();
  return u32(scaled / std::max(g_active_video_settings.multisamples, 1u));
}
