#include "VideoCommon/Draw/ScissorAndViewport.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"

namespace
{
constexpr s32 WRAP_PERIOD = 1024;
constexpr s32 MAX_WRAPS = 4;

/// A host's depth 1 would be 2^24, which the guest's 24 bits don't reach.
constexpr float DEPTH_UNIT = 0x1p-24f;
constexpr float HIGHEST_DEPTH = 1 - DEPTH_UNIT;

struct ScissorRange
{
  s32 offset, start, end;
};

/// The places at which the scissor meets the EFB along one axis.
class ScissorRanges
{
public:
  ScissorRanges(u32 first, u32 last, u32 offset_field, s32 size)
  {
    for (s32 wraps = -MAX_WRAPS; wraps <= MAX_WRAPS; ++wraps)
    {
      const s32 offset = wraps * WRAP_PERIOD + 2 * s32(offset_field);
      const s32 start = std::clamp(s32(first) - offset, 0, size);
      const s32 end = std::clamp(s32(last) + 1 - offset, 0, size);
      if (start < end)
        m_ranges[m_count++] = {offset, start, end};
    }
  }

  auto begin() const { return m_ranges.begin(); }
  auto end() const { return m_ranges.begin() + m_count; }

private:
  std::array<ScissorRange, 2 * MAX_WRAPS + 1> m_ranges;
  u32 m_count = 0;
};

/// How much of the span from `start` to `end` lies between the two edges.
s32 Overlap(s32 start, s32 end, float low_edge, float high_edge)
{
  const s32 low = Common::SaturatingCast<s32>(low_edge);
  // An edge that is no number has become 0, which may be on the wrong side.
  const s32 high = std::max(low, Common::SaturatingCast<s32>(high_edge));
  return std::clamp(end, low, high) - std::clamp(start, low, high);
}

/// `low` also for what is no number.
float Limit(float value, float low, float high)
{
  return value > low ? std::min(value, high) : low;
}

/// The host's near and far depth.
std::pair<float, float> GetDepthRange(const Viewport& viewport)
{
  const bool can_reverse = g_backend_info.supports_reversed_depth_range;
  float near = viewport.far_z * DEPTH_UNIT;
  float far = (viewport.far_z - viewport.z_range) * DEPTH_UNIT;
  if (!g_backend_info.supports_depth_clamp)
  {
    near = Limit(near, 0, HIGHEST_DEPTH);
    far = Limit(far, 0, HIGHEST_DEPTH);
  }
  if (VertexShaderManager::UsesVertexDepthRange())
  {
    near = HIGHEST_DEPTH;
    far = 0;
    if (viewport.z_range < 0 && can_reverse)
      std::swap(near, far);
  }
  return can_reverse ? std::pair(near, far) : std::pair(1 - near, 1 - far);
}

/// A host's viewport can't be mirrored: the vertex shader does that.
void MakeSizePositive(float& start, float& size)
{
  if (size < 0)
  {
    start += size;
    size = -size;
  }
}

/// Every API lets a viewport be as long as its largest texture, and reach twice as far. A longer
/// one shrinks towards its centre, with all that is drawn through it: a clear by a huge quad still
/// covers the EFB, a picture comes out too small.
void FitToHost(float& start, float& size)
{
  const float longest = float(g_backend_info.max_texture_size);
  const float length = Limit(size, 0, longest);
  start = Limit(start + (size - length) / 2, -2 * longest, 2 * longest - 1 - length);
  size = length;
}

AbstractGfx::HostViewport GetHostViewport(const FramebufferManager& framebuffers,
                                          const Viewport& viewport, const ScissorRect& scissor)
{
  const bool rounded = HostShaderFlags::FromActiveConfig().vertex_rounding;
  const auto round = [rounded](float value) { return rounded ? std::round(value) : value; };
  float x = framebuffers.ScaleEFBXFloat(
      round(viewport.x_origin - float(scissor.x_offset) - viewport.half_width));
  float y = framebuffers.ScaleEFBYFloat(
      round(viewport.y_origin - float(scissor.y_offset) + viewport.half_height));
  float width = framebuffers.ScaleEFBXFloat(round(2 * viewport.half_width));
  float height = framebuffers.ScaleEFBYFloat(round(-2 * viewport.half_height));

  MakeSizePositive(x, width);
  MakeSizePositive(y, height);
  if (g_backend_info.uses_lower_left_origin)
    y = float(g_gfx->GetCurrentFramebuffer()->GetHeight()) - y - height;
  FitToHost(x, width);
  FitToHost(y, height);

  const auto [near, far] = GetDepthRange(viewport);
  return {x, y, width, height, near, far};
}
}  // namespace

s32 ScissorRectSet::ViewportArea(const ScissorRect& rect) const
{
  const auto [left, top, right, bottom, x, y] = rect;
  return Overlap(left + x, right + x, viewport_left, viewport_right) *
         Overlap(top + y, bottom + y, viewport_top, viewport_bottom);
}

ScissorRect ScissorRectSet::Best() const
{
  constexpr ScissorRect outside_the_efb = {1000, 1000, 1001, 1001, 0, 0};
  return rects.empty() ? outside_the_efb : rects.back();
}

ScissorRectSet CollectScissorRects(ScissorCorner top_left, ScissorCorner bottom_right,
                                   ScissorOffset offset, const Viewport& viewport)
{
  const float half_width = std::abs(viewport.half_width);
  const float half_height = std::abs(viewport.half_height);
  ScissorRectSet set{.scissor_tl = top_left,
                     .scissor_br = bottom_right,
                     .scissor_offset = offset,
                     .viewport_left = viewport.x_origin - half_width,
                     .viewport_right = viewport.x_origin + half_width,
                     .viewport_top = viewport.y_origin - half_height,
                     .viewport_bottom = viewport.y_origin + half_height,
                     .rects = {}};

  // Corners that are the wrong way round give no range.
  const ScissorRanges rows(top_left.y, bottom_right.y, offset.y, EFB_HEIGHT);
  for (const ScissorRange& x : ScissorRanges(top_left.x, bottom_right.x, offset.x, EFB_WIDTH))
  {
    for (const ScissorRange& y : rows)
      set.rects.push_back({x.start, y.start, x.end, y.end, x.offset, y.offset});
  }

  std::ranges::sort(set.rects, {},
                    [&set](const ScissorRect& rect) {
                      return std::pair(set.ViewportArea(rect),
                                       (rect.right - rect.left) * (rect.bottom - rect.top));
                    });
  return set;
}

void ApplyScissorAndViewport(const FramebufferManager& framebuffers, ScissorCorner top_left,
                             ScissorCorner bottom_right, ScissorOffset offset,
                             const Viewport& viewport)
{
  const ScissorRect best = CollectScissorRects(top_left, bottom_right, offset, viewport).Best();
  const Common::Rectangle<int> scissor = g_gfx->ConvertFramebufferRectangle(
      framebuffers.ScaleEFBRectangle({best.left, best.top, best.right, best.bottom}),
      g_gfx->GetCurrentFramebuffer());
  g_gfx->SetScissorRect(scissor);

  const AbstractGfx::HostViewport host = GetHostViewport(framebuffers, viewport, best);
  const auto [x, y, width, height, near, far] = host;
  g_gfx->SetViewport(x, y, width, height, near, far);
  g_gfx->RememberViewportAndScissor(scissor, host);
}
