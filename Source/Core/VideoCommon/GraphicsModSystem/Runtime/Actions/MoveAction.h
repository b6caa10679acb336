#pragma once

#include "Common/Math/Matrix.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

/// Shifts what a projection draws, in the units of the eye's space.
class MoveAction final : public GraphicsModAction
{
public:
  explicit MoveAction(const Common::Vec3& offset) : m_offset(offset) {}

  void OnProjection(ProjectionArguments* projection) override;
  void OnProjectionAndTexture(ProjectionArguments* projection) override
  {
    OnProjection(projection);
  }

private:
  const Common::Vec3 m_offset;
};
