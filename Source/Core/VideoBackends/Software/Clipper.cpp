/*
 * Turns triangles, lines and points in clip space into triangles on the screen and hands them to
 * the rasteriser. A triangle is rejected when one plane has it wholly outside, then tested for its
 * facing, clipped plane by plane into a polygon, projected, and drawn as a fan. Lines are cut at
 * their ends, projected and widened into two triangles; points become two triangles around their
 * projected centre. Clipping works on `projected_position`, and `Project` derives
 * `screen_position` from it, so a vertex must pass through `Project` before it is drawn.
 */
#include "VideoBackends/Software/Clipper.h"

#include <optional>

#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Software/Rasterizer.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW::Clipper
{
namespace
{
/// The bits of a clip code.
enum Plane : u32
{
  // `ClipCode` shifts by these values, and `LineDistance` uses them as indexes into its array, so
  // the order here and there must agree.
  PositiveX,
  NegativeX,
  PositiveY,
  NegativeY,
  PositiveZ,
  NegativeZ,
  PLANE_COUNT,
};

/// The corners of a fan of twelve triangles. Six planes make nine of three; the rest is for corners
/// that lie on a plane and come out twice.
constexpr u32 MAX_CORNERS = 14;

struct Polygon
{
  /// False when it is full.
  bool Add(TransformedVertex* corner)
  {
    if (size == MAX_CORNERS)
      return false;
    corners[size++] = corner;
    return true;
  }

  std::array<TransformedVertex*, MAX_CORNERS> corners{};
  u32 size = 0;
};

/// The vertices that clipping one triangle makes.
class VertexPool
{
public:
  // The vertices handed out before will be overwritten, so a polygon has to be drawn before the
  // next one is clipped.
  void Reset() { m_used = 0; }
  /// Null when it is empty.
  TransformedVertex* Add(const TransformedVertex& vertex)
  {
    return m_used < m_vertices.size() ? &(m_vertices[m_used++] = vertex) : nullptr;
  }

private:
  std::array<TransformedVertex, 33> m_vertices;
  u32 m_used = 0;
};

VertexPool s_pool;

/// A bit for each plane that the vertex is outside of.
u32 ClipCode(const TransformedVertex& vertex)
{
  const auto [x, y, z, w] = vertex.projected_position;
  return (w - x < 0) << PositiveX | (x + w < 0) << NegativeX | (w - y < 0) << PositiveY |
         (y + w < 0) << NegativeY | (z * w > 0) << PositiveZ | (z + w < 0) << NegativeZ;
}

// Negative outside. Neither cuts at z = 0, where the clip code has its plane.
float LineDistance(const TransformedVertex& vertex, u32 plane)
{
  const auto [x, y, z, w] = vertex.projected_position;
  return std::array{w - x, w + x, w - y, w + y, w - z, w + z}[plane];
}

float TriangleDistance(const TransformedVertex& vertex, u32 plane)
{
  // The clip code marks a vertex with z = 2 and w = 3, but its distance here is 3, so it is kept.
  // Only what has a negative w is cut away at this plane.
  return plane == PositiveZ ? vertex.projected_position.w : LineDistance(vertex, plane);
}

void Project(TransformedVertex& vertex)
{
  const auto [x, y, z, w] = vertex.projected_position;
  const Viewport& viewport = xfmem.viewport;
  const float inverse_w = 1 / w;
  vertex.screen_position = {x * inverse_w * viewport.half_width + viewport.x_origin,
                            y * inverse_w * viewport.half_height + viewport.y_origin,
                            z * inverse_w * viewport.z_range + viewport.far_z};
}

TransformedVertex LerpVertex(float t, const TransformedVertex& from, const TransformedVertex& to)
{
  const auto lerp = [t](float a, float b) { return a + (b - a) * t; };
  const auto lerp3 = [&](const Vec3& a, const Vec3& b) {
    return Vec3{lerp(a.x, b.x), lerp(a.y, b.y), lerp(a.z, b.z)};
  };

  // `screen_position` is left unset, since it depends on a division by the new w; `Project` must
  // fill it in.
  TransformedVertex result;
  result.view_position = lerp3(from.view_position, to.view_position);
  const Vec4 &a = from.projected_position, &b = to.projected_position;
  result.projected_position = {lerp(a.x, b.x), lerp(a.y, b.y), lerp(a.z, b.z), lerp(a.w, b.w)};
  std::ranges::transform(from.normals, to.normals, result.normals.begin(), lerp3);
  std::ranges::transform(from.tex_coords, to.tex_coords, result.tex_coords.begin(), lerp3);

  // Colours are blended in steps of 1/256. With t = 0.25 the weight is 64, and 100 towards 200
  // gives 100 + (100 * 64 >> 8) = 125; t = 1 gives 256 and thus exactly the far colour.
  const s32 weight = u16(Common::SaturatingCast<s32>(t * 256));
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    std::ranges::transform(from.colors[channel], to.colors[channel], result.colors[channel].begin(),
                           [weight](u8 c0, u8 c1) { return u8(c0 + ((c1 - c0) * weight >> 8)); });
  }
  return result;
}

bool AllOutsideOnePlane(const TransformedVertex& v0, const TransformedVertex& v1,
                        const TransformedVertex& v2)
{
  // Vertices that are outside of different planes share no bit; their triangle may still cross the
  // screen, so it goes on.
  return (ClipCode(v0) & ClipCode(v1) & ClipCode(v2)) != 0;
}

bool IsFrontFacing(const Vec4& p0, const Vec4& p1, const Vec4& p2)
{
  // The sign of this determinant of x, y and w tells the winding without dividing by w, so it can
  // be taken before clipping. The sign of the viewport's height decides how it is read, and a
  // determinant of 0 counts as front only when that height isn't positive.
  const float determinant = p1.x * (p0.w * p2.y - p0.y * p2.w) +
                            p1.y * (p0.x * p2.w - p0.w * p2.x) + p1.w * (p0.y * p2.x - p0.x * p2.y);
  return xfmem.viewport.half_height > 0 ? determinant > 0 : determinant <= 0;
}

bool IsCulled(bool front_facing)
{
  const CullMode mode = bpmem.genMode.cull_mode;
  return mode == CullMode::All || mode == (front_facing ? CullMode::Front : CullMode::Back);
}

/// What lies inside the plane. Nothing when the corners outgrow their room.
Polygon ClipToPlane(const Polygon& polygon, u32 plane)
{
  Polygon inside;
  for (u32 i = 0; i < polygon.size; ++i)
  {
    TransformedVertex* const start = polygon.corners[i];
    TransformedVertex* const end = polygon.corners[(i + 1) % polygon.size];
    const float d_start = TriangleDistance(*start, plane), d_end = TriangleDistance(*end, plane);
    if (d_start >= 0 && !inside.Add(start))
      return {};
    // One distance is positive and the other isn't, so the divisor below can't be 0. With
    // distances of 3 and -1 the cut lies at t = -1 / (-1 - 3) = 0.25 from the end towards the
    // start. A distance of 0 beside a positive one also makes a cut, at the corner itself.
    if ((d_start <= 0 && d_end > 0) || (d_start > 0 && d_end <= 0))
    {
      // From the outer end, so that two triangles cut the edge that they share at the same point.
      TransformedVertex* const cut =
          s_pool.Add(d_end < 0 ? LerpVertex(d_end / (d_end - d_start), *end, *start)
                               : LerpVertex(d_start / (d_start - d_end), *start, *end));
      if (!cut || !inside.Add(cut))
        return {};
    }
  }
  return inside;
}

/// Turns a triangle into what is visible of it.
void ClipPolygon(Polygon& polygon)
{
  const u32 planes =
      ClipCode(*polygon.corners[0]) | ClipCode(*polygon.corners[1]) | ClipCode(*polygon.corners[2]);
  if (planes == 0)
    return;

  s_pool.Reset();
  for (u32 plane = 0; plane < PLANE_COUNT; ++plane)
  {
    if (planes >> plane & 1)
      polygon = ClipToPlane(polygon, plane);
    // Also the way out when the pool or the polygon ran full: `ClipToPlane` gives no corners then,
    // and the caller draws nothing.
    if (polygon.size < 3)
      return;
  }
  ++g_video_statistics.triangles_clipped;
}

/// The ends of what is visible.
std::optional<std::array<TransformedVertex, 2>> ClipLineSegment(const TransformedVertex& v0,
                                                                const TransformedVertex& v1)
{
  const u32 code0 = ClipCode(v0), code1 = ClipCode(v1);
  // Each is measured from its own end towards the other, so the greatest value is the deepest cut.
  // With d0 = -1 and d1 = 3, t0 becomes 0.25.
  float t0 = 0, t1 = 0;
  for (u32 plane = 0; plane < PLANE_COUNT; ++plane)
  {
    if (!((code0 | code1) >> plane & 1))
      continue;
    const float d0 = LineDistance(v0, plane), d1 = LineDistance(v1, plane);
    if (d0 < 0 && d1 < 0)
      return std::nullopt;
    if (d0 < 0)
      t0 = std::max(t0, d0 / (d0 - d1));
    else if (d1 < 0)
      t1 = std::max(t1, d1 / (d1 - d0));
  }
  return std::array{code0 ? LerpVertex(t0, v0, v1) : v0, code1 ? LerpVertex(t1, v1, v0) : v1};
}

TransformedVertex OffsetVertex(TransformedVertex vertex, float dx, float dy)
{
  vertex.screen_position.x += dx;
  vertex.screen_position.y += dy;
  return vertex;
}

/// In texels: how far a coordinate moves across a line or point.
float TextureOffset(TexCoordScale scale, u32 offset_field)
{
  const s32 divisor = LINE_POINT_OFFSET_DIVISORS[offset_field];
  // A divisor of 0 means no offset. A `scale_minus_1` of 63 with a divisor of 16 gives 64 / 16 =
  // 4.
  return divisor == 0 ? 0 : float(scale.scale_minus_1 + 1) / float(divisor);
}
}  // namespace

void ProcessTriangle(TransformedVertex& v0, TransformedVertex& v1, TransformedVertex& v2)
{
  ++g_video_statistics.triangles_in;
  if (AllOutsideOnePlane(v0, v1, v2))
  {
    ++g_video_statistics.triangles_rejected;
    return;
  }

  // The rasteriser knows one winding only.
  const bool front_facing =
      IsFrontFacing(v0.projected_position, v1.projected_position, v2.projected_position);
  Polygon polygon{{&v0, front_facing ? &v2 : &v1, front_facing ? &v1 : &v2}, 3};
  // A reference, so that the loops below see the new corners after `ClipPolygon` has replaced the
  // polygon.
  const auto& corners = polygon.corners;

  if (IsCulled(front_facing))
  {
    // Games set the plane of a depth freeze with a triangle that nobody sees.
    for (TransformedVertex* vertex : {&v0, &v1, &v2})
      Project(*vertex);
    Rasterizer::UpdateDepthSlope(*corners[0], *corners[1], *corners[2],
                                 int(bpmem.scissor_offset.x * 2), int(bpmem.scissor_offset.y * 2));
    ++g_video_statistics.triangles_culled;
    return;
  }

  // Clipping may be skipped only while no w is negative; otherwise the division in `Project` would
  // mirror the vertex to the other side of the screen.
  const bool before_the_eye =
      v0.projected_position.w >= 0 && v1.projected_position.w >= 0 && v2.projected_position.w >= 0;
  if (!xfmem.clip_disable.enabled || !before_the_eye)
    ClipPolygon(polygon);

  for (u32 i = 0; i < polygon.size; ++i)
    Project(*corners[i]);
  // Clipping keeps the corners in order, so the triangles of the fan wind alike: five corners give
  // 0-1-2, 0-2-3 and 0-3-4.
  for (u32 i = 2; i < polygon.size; ++i)
    Rasterizer::DrawTriangle(*corners[0], *corners[i - 1], *corners[i]);
}

void ExpandAndDrawLine(const TransformedVertex& v0, const TransformedVertex& v1)
{
  auto ends = ClipLineSegment(v0, v1);
  if (!ends)
    return;
  auto& [a, b] = *ends;
  Project(a);
  Project(b);

  // A line grows along one axis of the screen only: its ends are upright or level.
  const LinePointSize size = bpmem.line_point_size;
  const float half_width = float(size.line_width) / 12;
  const Vec3 along = b.screen_position - a.screen_position;
  const bool is_flat = std::abs(along.x) > std::abs(along.y);
  // The sign follows the line's direction, so that both triangles wind the same way whichever end
  // comes first. A line at exactly 45 degrees counts as upright and grows sideways.
  const float dx = is_flat ? 0 : along.y > 0 ? half_width : -half_width;
  const float dy = !is_flat ? 0 : along.x > 0 ? -half_width : half_width;

  const TransformedVertex a_first = OffsetVertex(a, dx, dy), b_first = OffsetVertex(b, dx, dy);
  TransformedVertex a_second = OffsetVertex(a, -dx, -dy), b_second = OffsetVertex(b, -dx, -dy);
  for (u32 i = 0; i < TexGenCount(); ++i)
  {
    if (const TexCoordScale scale = bpmem.texcoord_scales[i].s; scale.line_offset)
    {
      // Only the second side moves, so the texture runs across the width.
      a_second.tex_coords[i].x += TextureOffset(scale, size.line_tex_offset);
      b_second.tex_coords[i].x += TextureOffset(scale, size.line_tex_offset);
    }
  }
  Rasterizer::DrawTriangle(b_second, b_first, a_first);
  Rasterizer::DrawTriangle(a_first, a_second, b_second);
}

void ExpandAndDrawPoint(const TransformedVertex& vertex)
{
  TransformedVertex centre = vertex;
  Project(centre);

  const LinePointSize size = bpmem.line_point_size;
  const float half = float(size.point_size) / 12;
  const auto corner = [&](bool right, bool bottom)
  {
    TransformedVertex result = OffsetVertex(centre, right ? half : -half, bottom ? half : -half);
    for (u32 i = 0; i < TexGenCount(); ++i)
    {
      // The flag of `s` switches both axes, while each axis takes its own scale.
      const TexCoordScales scales = bpmem.texcoord_scales[i];
      if (scales.s.point_offset && right)
        result.tex_coords[i].x += TextureOffset(scales.s, size.point_tex_offset);
      if (scales.s.point_offset && bottom)
        result.tex_coords[i].y += TextureOffset(scales.t, size.point_tex_offset);
    }
    return result;
  };
  const TransformedVertex top_right = corner(true, false), bottom_left = corner(false, true);
  Rasterizer::DrawTriangle(corner(false, false), bottom_left, top_right);
  Rasterizer::DrawTriangle(corner(true, true), top_right, bottom_left);
}
}  // namespace SW::Clipper
