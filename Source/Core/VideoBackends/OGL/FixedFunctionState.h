#pragma once

#include "VideoCommon/Gfx/RenderState.h"

namespace OGL
{
/// Turns the state words into calls, and remembers the last of each, so that a word that stays
/// costs none. The main context's.
class FixedFunctionState
{
public:
  void ApplyRasterizationState(RasterizationState state);
  void ApplyDepthState(DepthState state);
  void ApplyBlendingState(BlendingState state);

  // A clear obeys the masks, so it opens them and has them put back.
  void RestoreColorMask() const;
  void RestoreDepthMask() const;

private:
  RasterizationState m_applied_raster_state = RenderState::GetInvalidState<RasterizationState>();
  DepthState m_applied_depth_state = RenderState::GetInvalidState<DepthState>();
  BlendingState m_applied_blend_state = RenderState::GetInvalidState<BlendingState>();
};
}  // namespace OGL
