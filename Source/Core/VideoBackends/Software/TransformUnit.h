#pragma once

#include "VideoBackends/Software/Vertex.h"

/// The steps that a vertex takes, in their order: each reads what those before it wrote.
namespace SW::TransformUnit
{
void TransformPosition(const LoadedVertex& in, TransformedVertex& out);
void TransformNormals(const LoadedVertex& in, TransformedVertex& out);
void LightVertexColors(const LoadedVertex& in, TransformedVertex& out);
void TransformTexCoord(const LoadedVertex& in, TransformedVertex& out);
}  // namespace SW::TransformUnit
