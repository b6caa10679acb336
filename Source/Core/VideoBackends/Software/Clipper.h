#pragma once

#include "VideoBackends/Software/Vertex.h"

/// Takes primitives in clip space and gives the rasteriser triangles on the screen. Writes the
/// screen positions of the vertices that it is given.
namespace SW::Clipper
{
/// Rejects, culls and clips.
void ProcessTriangle(TransformedVertex& v0, TransformedVertex& v1, TransformedVertex& v2);
/// Only clips.
void ExpandAndDrawLine(const TransformedVertex& v0, const TransformedVertex& v1);
/// Does none of the three.
void ExpandAndDrawPoint(const TransformedVertex& vertex);
}  // namespace SW::Clipper
