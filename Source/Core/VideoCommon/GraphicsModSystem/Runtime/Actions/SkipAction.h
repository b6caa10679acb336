#pragma once

#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

/// Leaves out a draw or a copy.
class SkipAction final : public GraphicsModAction
{
public:
  void OnDrawStarted(DrawStartedArguments* draw) override { Skip(draw); }
  void OnEFB(EFBArguments* copy) override { Skip(copy); }

private:
  static void Skip(auto* arguments)
  {
    if (arguments && arguments->skip)
      *arguments->skip = true;
  }
};
