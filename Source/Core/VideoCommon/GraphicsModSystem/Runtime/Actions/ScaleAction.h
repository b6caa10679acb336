#pragma once

#include "Common/Math/Matrix.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

/// Stretches what a projection draws, or gives a copy a resolution of its own. Z has no effect.
class ScaleAction final : public GraphicsModAction
{
public:
  explicit ScaleAction(const Common::Vec3& factors) : m_factors(factors) {}

  /// A side whose factor is not above 0 keeps its size.
  void OnEFB(EFBArguments* copy) override;
  void OnProjection(ProjectionArguments* projection) override;
  void OnProjectionAndTexture(ProjectionArguments* projection) override
  {
    OnProjection(projection);
  }

private:
  const Common::Vec3 m_factors;
};
