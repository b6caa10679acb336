#pragma once

#include "Common/Types.h"

/// What a draw command of the guest makes of its vertices.
enum class GXPrimitive : u8
{
  Quads = 0,
  Quads2 = 1,  // undocumented; draws as `Quads` does
  Triangles = 2,
  TriangleStrip = 3,
  TriangleFan = 4,
  Lines = 5,
  LineStrip = 6,
  Points = 7,
};

constexpr bool FormsTriangles(GXPrimitive primitive)
{
  return primitive < GXPrimitive::Lines;
}
