#include "VideoCommon/GraphicsModSystem/Runtime/Actions/ScaleAction.h"

#include "Common/Math/SaturatingCast.h"

void ScaleAction::OnEFB(EFBArguments* copy)
{
  if (!copy || !copy->scaled_width || !copy->scaled_height)
    return;
  if (m_factors.x > 0)
    *copy->scaled_width = Common::SaturatingCast<u32>(float(copy->unscaled_width) * m_factors.x);
  if (m_factors.y > 0)
    *copy->scaled_height = Common::SaturatingCast<u32>(float(copy->unscaled_height) * m_factors.y);
}

void ScaleAction::OnProjection(ProjectionArguments* projection)
{
  if (!projection || !projection->matrix)
    return;
  projection->matrix->data[0] *= m_factors.x;
  projection->matrix->data[5] *= m_factors.y;
}
