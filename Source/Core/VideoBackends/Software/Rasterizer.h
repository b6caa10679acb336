#pragma once

#include "VideoBackends/Software/Vertex.h"

/// Turns triangles on the screen into pixels for the texture environment. Video thread only.
namespace SW::Rasterizer
{
void Init();
/// Reads the scissor's registers again.
void UpdateScissorRects();
/// Before each batch.
void LoadTevKonstColors();

/// Sets the plane that a depth freeze keeps, unless one is on. The offsets are the scissor's.
void UpdateDepthSlope(const TransformedVertex& v0, const TransformedVertex& v1,
                      const TransformedVertex& v2, int x_offset, int y_offset);
/// Only a triangle that runs anticlockwise on the screen covers pixels.
void DrawTriangle(const TransformedVertex& v0, const TransformedVertex& v1,
                  const TransformedVertex& v2);
}  // namespace SW::Rasterizer
