#pragma once

#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

/// Logs each call, so that an author sees whether a target matches.
class PrintAction final : public GraphicsModAction
{
public:
  void OnDrawStarted(DrawStartedArguments*) override;
  void OnEFB(EFBArguments* copy) override;
  void OnProjection(ProjectionArguments*) override;
  void OnProjectionAndTexture(ProjectionArguments*) override;
  void OnTextureLoad(TextureLoadArguments* load) override;
};
