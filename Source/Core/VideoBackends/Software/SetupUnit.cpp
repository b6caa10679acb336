/*
 * Groups a stream of vertices into points, lines and triangles with room for just three vertices.
 * NextVertex gives the slot to fill and AddVertex counts it and draws what it completes, so the
 * calls must alternate. Slot maps stream numbers to places such that a vertex is overwritten only
 * when no later primitive needs it.
 */
#include "VideoBackends/Software/SetupUnit.h"

#include "Common/Log.h"
#include "VideoBackends/Software/Clipper.h"

namespace SW
{
void SetupUnit::Begin(GXPrimitive primitive)
{
  m_primitive = primitive;
  m_count = 0;
}

TransformedVertex& SetupUnit::Slot(u32 n)
{
  // The first vertex of a fan stays while the others take turns, and a quad is a fan of four.
  const bool is_quad = m_primitive == GXPrimitive::Quads || m_primitive == GXPrimitive::Quads2;
  if (!is_quad && m_primitive != GXPrimitive::TriangleFan)
    return m_vertices[n % 3];
  // Vertices 0 to 4 of a fan go to places 0, 1, 2, 1, 2. Those of a quad go to 0, 1, 2, 1, and the
  // next quad starts at 0 again.
  const u32 in_fan = is_quad ? n % 4 : n;
  return m_vertices[in_fan == 0 ? 0 : 2 - in_fan % 2];
}

TransformedVertex& SetupUnit::NextVertex()
{
  // Does not advance the count, so a second call before AddVertex clears the same slot.
  return Slot(m_count) = {};
}

void SetupUnit::AddVertex()
{
  const u32 n = m_count++;
  switch (m_primitive)
  {
    case GXPrimitive::Quads2:
      LogWarning(LogType::Video, "Non-standard primitive drawing command GL_DRAW_QUADS_2");
      [[fallthrough]];
    case GXPrimitive::Quads:
      AddQuadVertex(n);
      break;
    case GXPrimitive::Triangles:
      if (n % 3 == 2)
        Clipper::ProcessTriangle(Slot(n - 2), Slot(n - 1), Slot(n));
      break;
    // Vertex 2 draws 0, 1, 2, and vertex 3 draws 1, 3, 2.
    case GXPrimitive::TriangleStrip:
      // Every second triangle is turned round, so that all face the same way.
      if (n >= 2)
        Clipper::ProcessTriangle(Slot(n - 2), Slot(n - 1 + n % 2), Slot(n - n % 2));
      break;
    case GXPrimitive::TriangleFan:
      if (n >= 2)
        Clipper::ProcessTriangle(Slot(0), Slot(n - 1), Slot(n));
      break;
    // Pairs share nothing: 0 and 1, then 2 and 3.
    case GXPrimitive::Lines:
      if (n % 2 == 1)
        Clipper::ExpandAndDrawLine(Slot(n - 1), Slot(n));
      break;
    case GXPrimitive::LineStrip:
      if (n >= 1)
        Clipper::ExpandAndDrawLine(Slot(n - 1), Slot(n));
      break;
    case GXPrimitive::Points:
      Clipper::ExpandAndDrawPoint(Slot(n));
      break;
  }
}

void SetupUnit::AddQuadVertex(u32 n)
{
  // Vertex 6 draws 4, 5, 6 and vertex 7 draws 4, 6, 7, since Slot(0) is the place of each quad's
  // first vertex.
  if (n % 4 >= 2)
    Clipper::ProcessTriangle(Slot(0), Slot(n - 1), Slot(n));
}
}  // namespace SW
