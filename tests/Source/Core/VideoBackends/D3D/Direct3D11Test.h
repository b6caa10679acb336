/*
 * Gives the Direct3D 11 tests a fixture that starts the backend on a test layer and can keep what
 * each draw had bound.
 */
#pragma once

#include <gmock/gmock.h>

#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "video/direct3d/Layer.h"
#include "video/suite/Canvas.h"

class Direct3D11 : public testing::Test
{
protected:
  bool Start() { return video.Start(DIRECT3D_11); }

  /// Keeps the latest draw in `last`, and counts.
  void RecordDraws()
  {
    // The handler writes to this fixture, so it must not be called after the fixture is gone.
    Direct3DLayer::GetSettings().on_draw = [this](const Direct3DLayer::Draw& draw)
    {
      last = draw;
      draws++;
    };
  }

  Direct3DLayer::Draw last;
  u32 draws = 0;
  TestVideo video;
};
