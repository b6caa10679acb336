#include "VideoCommon/GraphicsModSystem/Runtime/Actions/MoveAction.h"

void MoveAction::OnProjection(ProjectionArguments* projection)
{
  if (!projection || !projection->matrix)
    return;
  Common::Matrix44::Multiply(*projection->matrix, Common::Matrix44::Translate(m_offset),
                             projection->matrix);
}
