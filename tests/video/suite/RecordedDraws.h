#pragma once

#include <vector>

#include "video/Picture.h"
#include "video/direct3d/Layer.h"

/// Keeps what the stand-in for Direct3D is asked to draw while this lives. On other rows it stays
/// empty.
class RecordedDraws
{
public:
  RecordedDraws();
  ~RecordedDraws();

  /// All since the last call. It waits for the GPU first.
  std::vector<Direct3DLayer::Draw> Take();

private:
  std::vector<Direct3DLayer::Draw> m_draws;
};

// What the states of a draw do to one pixel, by the meaning of their names.

/// `second_alpha` is that of the shader's second output.
Colour WorkOutColour(const Direct3DLayer::Draw& draw, Colour source, u8 second_alpha,
                     Colour behind);
/// Of depths as the host holds them.
bool PassesDepthTest(const Direct3DLayer::Draw& draw, float source, float behind);
bool WritesDepth(const Direct3DLayer::Draw& draw);
bool IsCulled(const Direct3DLayer::Draw& draw, bool clockwise);
