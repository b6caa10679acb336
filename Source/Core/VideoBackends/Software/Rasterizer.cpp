#include "VideoBackends/Software/Rasterizer.h"

#include <bit>
#include <vector>

#include "Common/Alert.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/Tev.h"
#include "VideoCommon/Draw/ScissorAndViewport.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW::Rasterizer
{
namespace
{
using Common::SaturatingCast;
using Triangle = std::array<const TransformedVertex*, 3>;

/// In sixteenths of a pixel, and no further out than lets an edge's products fit 64 bits.
s32 ToFixedPoint(float pixels)
{
  constexpr s32 LIMIT = 1 << 29;
  const float value = 16 * pixels;
  const s32 whole = std::clamp(SaturatingCast<s32>(value), -LIMIT, LIMIT);
  return whole + (value - float(whole) >= 0.5f);
}

/// A value that changes linearly across the screen.
struct InterpolationPlane
{
  float At(int x, int y) const
  {
    return (float(x - x0) + xoff) * dfdx + f0 + (float(y - y0) + yoff) * dfdy;
  }

  float dfdx = 0, dfdy = 0, f0 = 0;
  // A pixel near the first vertex, and how far its sample lies from that vertex.
  int x0 = 0, y0 = 0;
  float xoff = 0, yoff = 0;
};

/// What all planes of one triangle share.
class PlaneMaker
{
public:
  PlaneMaker(const Triangle& triangle, int x_offset, int y_offset)
      : m_triangle(triangle),
        m_side1(triangle[1]->screen_position - triangle[0]->screen_position),
        m_side2(triangle[2]->screen_position - triangle[0]->screen_position),
        m_area(m_side1.y * m_side2.x - m_side2.y * m_side1.x)
  {
    const float x = triangle[0]->screen_position.x - float(x_offset);
    const float y = triangle[0]->screen_position.y - float(y_offset);
    m_origin.x0 = (ToFixedPoint(x) + 6) >> 4;
    m_origin.y0 = (ToFixedPoint(y) + 6) >> 4;
    m_origin.xoff = float(m_origin.x0) - x + 0.495f;
    m_origin.yoff = float(m_origin.y0) - y + 0.495f;
  }

  /// The plane through what `value_of` gives for the three vertices.
  InterpolationPlane Through(auto value_of) const
  {
    InterpolationPlane plane = m_origin;
    plane.f0 = value_of(*m_triangle[0]);
    const float df1 = value_of(*m_triangle[1]) - plane.f0;
    const float df2 = value_of(*m_triangle[2]) - plane.f0;
    plane.dfdx = (m_side1.y * df2 - m_side2.y * df1) / m_area;
    plane.dfdy = (m_side2.x * df1 - m_side1.x * df2) / m_area;
    return plane;
  }

private:
  Triangle m_triangle;
  Vec3 m_side1, m_side2;
  float m_area;
  InterpolationPlane m_origin;
};

/// In sixteenths of a pixel, moved so that the pixels' samples lie on multiples of 16.
struct Corner
{
  s64 x, y;
};

/// The side of a triangle. Sets of the pixels of a 2 x 2 block have bit 2 * row + column.
class Edge
{
public:
  Edge(const Corner& from, const Corner& to)
      : m_step_x(-16 * (from.y - to.y)),
        m_step_y(16 * (from.x - to.x)),
        m_at_origin((from.y - to.y) * from.x - (from.x - to.x) * from.y)
  {
    // A sample on an edge belongs to the triangle whose left or top edge it is.
    if (m_step_x > 0 || (m_step_x == 0 && m_step_y > 0))
      ++m_at_origin;
  }

  u32 PixelsInside(int x, int y) const
  {
    const s64 value = m_at_origin + m_step_x * x + m_step_y * y;
    return (value > 0) | (value + m_step_x > 0) << 1 | (value + m_step_y > 0) << 2 |
           (value + m_step_x + m_step_y > 0) << 3;
  }

private:
  s64 m_step_x, m_step_y, m_at_origin;
};

struct Scissor
{
  Common::Rectangle<int> rect;
  int x_offset, y_offset;  // from the EFB to the screen
};

/// In texels.
struct BlockTexCoord
{
  float s, t;
};

// The registers can name more of each than there are.
struct Counts
{
  u32 tex_coords, channels, indirect_stages;
};

auto& s_scissors = *new std::vector<Scissor>;
InterpolationPlane s_depth;  // outlives its triangle in a depth freeze
Tev s_tev;

// Of the triangle that is being drawn, and of its current block.
Counts s_counts;
InterpolationPlane s_inverse_w;
std::array<std::array<InterpolationPlane, 4>, MAX_COLOR_CHANNELS> s_colors;
std::array<std::array<InterpolationPlane, 3>, MAX_TEXGENS> s_tex_coords;  // s, t and q over w
std::array<std::array<BlockTexCoord, MAX_TEXGENS>, 4> s_block;

void SetUpPlanes(const PlaneMaker& planes)
{
  const GenMode mode = bpmem.genMode;
  s_counts = {.tex_coords = std::min<u32>(mode.numtexgens, MAX_TEXGENS),
              .channels = std::min<u32>(mode.numcolchans, MAX_COLOR_CHANNELS),
              .indirect_stages = std::min<u32>(mode.indirect_stage_count, MAX_INDIRECT_STAGES)};

  const auto inverse_w = [](const TransformedVertex& v) { return 1 / v.projected_position.w; };
  s_inverse_w = planes.Through(inverse_w);

  // Colours know nothing of perspective.
  for (u32 channel = 0; channel < s_counts.channels; ++channel)
  {
    for (u32 i = 0; i < 4; ++i)
      s_colors[channel][i] = planes.Through([&](auto& v) { return float(v.colors[channel][i]); });
  }
  for (u32 i = 0; i < s_counts.tex_coords; ++i)
  {
    const auto over_w = [&](float Vec3::*component)
    { return planes.Through([&](auto& v) { return v.tex_coords[i].*component * inverse_w(v); }); };
    s_tex_coords[i] = {over_w(&Vec3::x), over_w(&Vec3::y), over_w(&Vec3::z)};
  }
}

/// From how far the coordinate moves within the block.
LevelOfDetail ComputeLevelOfDetail(u32 texmap, u32 texcoord)
{
  const TextureUnit unit = bpmem.Texture(texmap);
  const auto change = [&](float BlockTexCoord::*component)
  {
    const float first = s_block[0][texcoord].*component;
    const float along_x = std::abs(first - s_block[1][texcoord].*component);
    const float along_y = std::abs(first - s_block[2][texcoord].*component);
    return unit.mode0.diag_lod ? along_x + along_y : std::max(along_x, along_y);
  };
  const float texels = std::max(change(&BlockTexCoord::s), change(&BlockTexCoord::t));

  // A float's exponent and four bits of its mantissa are its logarithm, roughly, in sixteenths.
  const s32 lod = s32(std::bit_cast<u32>(texels) >> 19) - 127 * 16 + (unit.mode0.lod_bias >> 1);
  const s32 lowest = s32(unit.mode1.min_lod), highest = s32(unit.mode1.max_lod);
  return {.sixteenths = lod > highest ? highest : std::max(lod, lowest),
          .linear = lod <= 0 ? unit.mode0.mag_linear.Value() : unit.mode0.min_linear.Value()};
}

/// Also for the pixels of the block that lie outside the triangle: the level of detail needs them.
void PrepareBlock(int block_x, int block_y)
{
  for (int pixel = 0; pixel < 4; ++pixel)
  {
    const int x = block_x + pixel % 2, y = block_y + pixel / 2;
    const float w = 1 / s_inverse_w.At(x, y);
    for (u32 i = 0; i < s_counts.tex_coords; ++i)
    {
      const auto& [s, t, q_over_w] = s_tex_coords[i];
      const float q = q_over_w.At(x, y) * w;
      const float scale = q == 0 ? w : w / q;
      s_block[pixel][i] = {s.At(x, y) * scale, t.At(x, y) * scale};
    }
  }

  const IndirectReference reference = bpmem.indirect_reference;
  for (u32 i = 0; i < s_counts.indirect_stages; ++i)
    s_tev.IndirectLods[i] = ComputeLevelOfDetail(reference.TexMap(i), reference.TexCoord(i));
  for (u32 stage = 0; stage <= bpmem.genMode.last_tev_stage; ++stage)
  {
    if (const TevStageOrder order = bpmem.StageOrder(stage); order.texture_enabled)
      s_tev.TextureLods[stage] = ComputeLevelOfDetail(order.texmap, order.texcoord);
  }
}

void DrawPixel(int x, int y, int pixel_of_block)
{
  ++g_video_statistics.pixels_rasterized;
  const u32 depth = std::min(SaturatingCast<u32>(s_depth.At(x, y)), MAX_DEPTH);
  if (bpmem.TestsDepthEarly())
  {
    CountQuadPixel(PerfQueryType::EarlyDepthInput);
    if (!DepthTest(x, y, depth))
      return;
    CountQuadPixel(PerfQueryType::EarlyDepthOutput);
  }

  s_tev.Position = {x, y, s32(depth)};
  for (u32 channel = 0; channel < s_counts.channels; ++channel)
  {
    for (u32 i = 0; i < 4; ++i)
      s_tev.ChannelColors[channel][i] = SaturatingCast<u8>(s_colors[channel][i].At(x, y));
  }
  for (u32 i = 0; i < s_counts.tex_coords; ++i)
  {
    const auto [s, t] = s_block[pixel_of_block][i];
    s_tev.TexCoords[i] =
        TexCoord::From24Bits(SaturatingCast<s32>(s * 128), SaturatingCast<s32>(t * 128));
  }
  s_tev.Draw();
}

/// The pixels within `limits` that the corners enclose.
Common::Rectangle<int> BoundsOf(const std::array<Corner, 3>& corners,
                                const Common::Rectangle<int>& limits)
{
  const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x});
  const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
  const auto next_pixel = [](s64 sixteenths) { return int((sixteenths + 15) >> 4); };
  return {std::max(next_pixel(left), limits.left), std::max(next_pixel(top), limits.top),
          std::min(next_pixel(right), limits.right), std::min(next_pixel(bottom), limits.bottom)};
}

void WalkBlocks(const std::array<Corner, 3>& corners, const Common::Rectangle<int>& bounds)
{
  const Edge a(corners[0], corners[1]), b(corners[1], corners[2]), c(corners[2], corners[0]);
  for (int y = bounds.top & ~1; y < bounds.bottom; y += 2)
  {
    const u32 rows = (y >= bounds.top ? 0b0011 : 0) | (y + 1 < bounds.bottom ? 0b1100 : 0);
    for (int x = bounds.left & ~1; x < bounds.right; x += 2)
    {
      const u32 columns = (x >= bounds.left ? 0b0101 : 0) | (x + 1 < bounds.right ? 0b1010 : 0);
      const u32 covered =
          rows & columns & a.PixelsInside(x, y) & b.PixelsInside(x, y) & c.PixelsInside(x, y);
      if (covered == 0)
        continue;
      PrepareBlock(x, y);
      for (int pixel = 0; pixel < 4; ++pixel)
      {
        if (covered >> pixel & 1)
          DrawPixel(x + pixel % 2, y + pixel / 2, pixel);
      }
    }
  }
}

void DrawTriangleFrontFace(const Triangle& triangle, const Scissor& scissor)
{
  UpdateDepthSlope(*triangle[0], *triangle[1], *triangle[2], scissor.x_offset, scissor.y_offset);

  ASSERT(LogType::Video, scissor.rect.left >= 0);
  ASSERT(LogType::Video, scissor.rect.right <= static_cast<int>(EFB_WIDTH));
  ASSERT(LogType::Video, scissor.rect.top >= 0);
  ASSERT(LogType::Video, scissor.rect.bottom <= static_cast<int>(EFB_HEIGHT));

  // A pixel is sampled at 9/16 of its width and height.
  std::array<Corner, 3> corners;
  for (u32 i = 0; i < 3; ++i)
  {
    const Vec3& position = triangle[i]->screen_position;
    corners[i] = {ToFixedPoint(position.x - float(scissor.x_offset)) - 9,
                  ToFixedPoint(position.y - float(scissor.y_offset)) - 9};
  }
  const Common::Rectangle<int> bounds = BoundsOf(corners, scissor.rect.ClampedTo(WHOLE_EFB));
  if (bounds.left >= bounds.right || bounds.top >= bounds.bottom)
    return;

  SetUpPlanes(PlaneMaker(triangle, scissor.x_offset, scissor.y_offset));
  WalkBlocks(corners, bounds);
}
}  // namespace

void Init()
{
  s_depth = {.f0 = 1};
  s_scissors.clear();
}

void UpdateScissorRects()
{
  const ScissorRectSet set = CollectScissorRects(bpmem.scissor_top_left, bpmem.scissor_bottom_right,
                                                 bpmem.scissor_offset, xfmem.viewport);
  s_scissors.clear();
  for (const ScissorRect& r : set.rects)
    s_scissors.push_back({{r.left, r.top, r.right, r.bottom}, r.x_offset, r.y_offset});
}

void LoadTevKonstColors()
{
  s_tev.LoadKonstColors();
}

void UpdateDepthSlope(const TransformedVertex& v0, const TransformedVertex& v1,
                      const TransformedVertex& v2, int x_offset, int y_offset)
{
  if (bpmem.genMode.zfreeze)
    return;
  s_depth = PlaneMaker({&v0, &v1, &v2}, x_offset, y_offset)
                .Through([](const TransformedVertex& v) { return v.screen_position.z; });
}

void DrawTriangle(const TransformedVertex& v0, const TransformedVertex& v1,
                  const TransformedVertex& v2)
{
  ++g_video_statistics.triangles_drawn;
  for (const Scissor& scissor : s_scissors)
    DrawTriangleFrontFace({&v0, &v1, &v2}, scissor);
}
}  // namespace SW::Rasterizer
