#pragma once

#include "VideoBackends/Software/Vertex.h"
#include "VideoCommon/Draw/GXPrimitive.h"

namespace SW
{
/// Joins a stream of vertices into primitives for the clipper. It keeps those that later primitives
/// share where they were written.
class SetupUnit
{
public:
  /// Drops a primitive that is not complete.
  void Begin(GXPrimitive primitive);
  /// Where the next vertex is to be written, cleared.
  TransformedVertex& NextVertex();
  /// Takes it.
  void AddVertex();

private:
  /// The place of the stream's vertex number `n`.
  TransformedVertex& Slot(u32 n);
  void AddQuadVertex(u32 n);

  GXPrimitive m_primitive = GXPrimitive::Points;
  u32 m_count = 0;
  std::array<TransformedVertex, 3> m_vertices;
};
}  // namespace SW
