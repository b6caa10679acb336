/*
 * Turns runs of guest primitives into 16-bit indices for lists of points, lines or triangles, or
 * for triangle strips split by a restart index. `SelectWriters` picks one writer for each
 * primitive, `Start` sets the output buffer, and `AddRun` appends a run and moves the base index
 * past its vertices. Callers size their runs with `GetRemainingIndices` and `GetLongestRun`, as
 * the writers don't check for room.
 */
#include "VideoCommon/Draw/IndexGenerator.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
constexpr u32 RESTART = IndexGenerator::RESTART_INDEX;

// Stores from left to right and returns the new end. Indices are cut to 16 bits, so they must stay
// within `GetVertexLimit`.
template <typename... Indices>
u16* Emit(u16* out, Indices... indices)
{
  ((*out++ = u16(indices)), ...);
  return out;
}

template <bool restart>
u16* EmitTriangle(u16* out, u32 a, u32 b, u32 c)
{
  return restart ? Emit(out, a, b, c, RESTART) : Emit(out, a, b, c);
}

/// The two triangles of the strip a, b, c, d.
template <bool restart>
u16* EmitRectangle(u16* out, u32 a, u32 b, u32 c, u32 d)
{
  return restart ? Emit(out, a, b, c, d, RESTART) : Emit(out, a, b, c, b, c, d);
}

u16* WritePoints(u16* out, u32 count, u32 first)
{
  for (u32 i = 0; i < count; ++i)
    out = Emit(out, first + i);
  return out;
}

/// `step` is 2 for lines and 1 for a line strip.
template <u32 step>
u16* WriteLines(u16* out, u32 count, u32 first)
{
  // `i` is the end of a segment, so a vertex without a partner is dropped: five vertices make two
  // lines, and one makes none.
  for (u32 i = 1; i < count; i += step)
    out = Emit(out, first + i - 1, first + i);
  return out;
}

template <bool restart>
u16* WriteExpandedPoints(u16* out, u32 count, u32 first)
{
  for (u32 i = 0; i < count; ++i)
  {
    // In the expanded buffer vertex v owns corners 4v to 4v + 3.
    const u32 corner = 4 * (first + i);
    out = EmitRectangle<restart>(out, corner, corner + 1, corner + 2, corner + 3);
  }
  return out;
}

/// A segment takes the first two corners of its start and the last two of its end.
template <bool restart, u32 step>
u16* WriteExpandedLines(u16* out, u32 count, u32 first)
{
  for (u32 i = 1; i < count; i += step)
  {
    // The line from vertex 0 to vertex 1 has `end` 4 and takes corners 0, 1, 6 and 7.
    const u32 end = 4 * (first + i);
    out = EmitRectangle<restart>(out, end - 4, end - 3, end + 2, end + 3);
  }
  return out;
}

template <bool restart>
u16* WriteTriangles(u16* out, u32 count, u32 first)
{
  // Vertices left over from the last whole triangle are dropped.
  for (u32 a = first; a + 3 <= first + count; a += 3)
    out = EmitTriangle<restart>(out, a, a + 1, a + 2);
  return out;
}

template <bool restart>
u16* WriteQuads(u16* out, u32 count, u32 first)
{
  u32 a = first;
  for (; a + 4 <= first + count; a += 4)
  {
    // As a strip, 1, 2, 0, 3 gives the same two triangles, with the same winding, as the list 0,
    // 1, 2, 0, 2, 3. Seven vertices make this quad and then the triangle 4, 5, 6.
    out = restart ? Emit(out, a + 1, a + 2, a, a + 3, RESTART)
                  : Emit(out, a, a + 1, a + 2, a, a + 2, a + 3);
  }
  // The hardware draws the first half of a quad that lacks its last corner.
  return WriteTriangles<restart>(out, count % 4, a);
}

template <bool restart>
u16* WriteQuads2(u16* out, u32 count, u32 first)
{
  LogWarning(LogType::Video, "Non-standard primitive drawing command GL_DRAW_QUADS_2");
  return WriteQuads<restart>(out, count, first);
}

// With restart the vertices go out in order, plus one index to end the strip. Without it, four
// vertices give 0, 1, 2 and 1, 3, 2.
template <bool restart>
u16* WriteStrip(u16* out, u32 count, u32 first)
{
  if (restart)
    return Emit(WritePoints(out, count, first), RESTART);

  // Every other triangle is turned round, so that all have the winding of the first.
  for (u32 i = 2; i < count; ++i)
    out = Emit(out, first + i - 2, first + i - 1 + i % 2, first + i - i % 2);
  return out;
}

template <bool restart>
u16* WriteFan(u16* out, u32 count, u32 first)
{
  const u32 end = first + count;
  // `b` is the newest vertex of the next triangle. Five vertices with restart give the strip 1, 2,
  // 0, 3, 4, which holds the triangles 1, 2, 0, then 0, 2, 3 and 0, 3, 4. The second loop runs at
  // most once, and the last one writes a single triangle that remains, or the whole fan without
  // restart.
  u32 b = first + 2;
  if (restart)
  {
    // With the hub as its third vertex, a strip holds up to three triangles of a fan.
    for (; b + 3 <= end; b += 3)
      out = Emit(out, b - 1, b, first, b + 1, b + 2, RESTART);
    for (; b + 2 <= end; b += 2)
      out = Emit(out, b - 1, b, first, b + 1, RESTART);
  }
  for (; b < end; ++b)
    out = EmitTriangle<restart>(out, first, b - 1, b);
  return out;
}

template <bool restart>
auto MakeWriters(bool expand)
{
  // The order must be that of the values of `GXPrimitive`, which index the map.
  return Common::EnumMap<IndexGenerator::Writer, GXPrimitive::Points>(
      WriteQuads<restart>, WriteQuads2<restart>, WriteTriangles<restart>, WriteStrip<restart>,
      WriteFan<restart>, expand ? WriteExpandedLines<restart, 2> : WriteLines<2>,
      expand ? WriteExpandedLines<restart, 1> : WriteLines<1>,
      expand ? WriteExpandedPoints<restart> : WritePoints);
}
}  // namespace

void IndexGenerator::SelectWriters()
{
  SelectWriters(g_backend_info.supports_primitive_restart,
                g_active_video_settings.ExpandsLinesAndPointsInVertexShader());
}

void IndexGenerator::SelectWriters(bool restart, bool expand)
{
  // Kept because the limits below must count as the chosen writers do.
  m_restart = restart;
  m_expand = expand;
  m_writers = restart ? MakeWriters<true>(expand) : MakeWriters<false>(expand);
}

void IndexGenerator::Start(u16* buffer)
{
  m_current = m_base = buffer;
  m_base_index = 0;
}

void IndexGenerator::AddRun(GXPrimitive primitive, u32 vertex_count)
{
  m_current = m_writers[primitive](m_current, vertex_count, m_base_index);
  // Counts guest vertices, also those that no primitive used, since they still take up places in
  // the vertex buffer. The writers apply the factor of four for expansion themselves.
  m_base_index += vertex_count;
}

void IndexGenerator::AppendIndices(const u16* indices, u32 index_count, u32 vertex_count)
{
  // Copied unchanged, so the indices must already include the base index.
  m_current = std::copy_n(indices, index_count, m_current);
  m_base_index += vertex_count;
}

u32 IndexGenerator::GetVertexLimit(GXPrimitive primitive) const
{
  // No vertex, and no corner of an expanded one, may have the restart index.
  return m_expand && !FormsTriangles(primitive) ? RESTART / 4 : RESTART;
}

// The result is a number of vertices. The comparison comes first because the unsigned subtraction
// would wrap round to a huge value.
u32 IndexGenerator::GetRemainingIndices(GXPrimitive primitive) const
{
  const u32 max_index = GetVertexLimit(primitive);
  if (m_base_index <= max_index)
    return max_index - m_base_index;

  Common::ShowWarning(LogType::Video,
                      "GetRemainingIndices would overflow; we've already written too many "
                      "indices? base index {} > max index {}",
                      m_base_index, max_index);
  return 0;
}

// Inverts the writers' output sizes: the result is a run whose indices fit in `index_count`, so a
// change to a writer must be matched here.
u32 IndexGenerator::GetLongestRun(GXPrimitive primitive, u32 index_count) const
{
  // A rectangle or quad takes five indices as a strip with restart, and six as two triangles.
  const u32 rectangles = index_count / (m_restart ? 5 : 6);
  switch (primitive)
  {
    case GXPrimitive::Quads:
    case GXPrimitive::Quads2:
      return rectangles * 4;
    case GXPrimitive::Triangles:
      // Divides first, to count whole triangles: 11 indices with restart hold two, so six
      // vertices.
      return m_restart ? index_count / 4 * 3 : index_count;
    case GXPrimitive::TriangleStrip:
      // A strip with restart needs one index more than it has vertices; `max` keeps zero from
      // wrapping. As a list, 12 indices hold four triangles, so six vertices.
      return m_restart ? std::max(index_count, 1u) - 1 : index_count / 3 + 2;
    case GXPrimitive::TriangleFan:
      // Six indices with restart hold three triangles: 12 give six, so eight vertices.
      return m_restart ? index_count / 6 * 3 + 2 : index_count / 3 + 2;
    case GXPrimitive::Lines:
      return m_expand ? rectangles * 2 : index_count;
    case GXPrimitive::LineStrip:
      // A strip has one vertex more than segments, so 10 indices of plain lines hold six vertices.
      return (m_expand ? rectangles : index_count / 2) + 1;
    case GXPrimitive::Points:
      return m_expand ? rectangles : index_count;
  }
  return 0;
}
