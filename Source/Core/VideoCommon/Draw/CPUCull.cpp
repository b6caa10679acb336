/*
 * Decides on the CPU whether a run of triangles can be left out. AreAllCulled has a kernel
 * transform the vertices into a clip-space buffer that is reused between calls, then hands them to
 * a cull function for the primitive and mode. That function stops at the first triangle that may
 * be visible. Init fills both tables of function pointers and must run before the first query.
 */
#include "VideoCommon/Draw/CPUCull.h"

#include <algorithm>
#include <bit>

#include "VideoCommon/Draw/ClipSpaceKernels.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
using ClipVertex = CPUCull::ClipVertex;

/// A bit for each side plane that the vertex is beyond. None for NaN.
u32 GetOutsidePlanes(const ClipVertex& v)
{
  // The upper limits count as outside and the lower ones don't. For x = 3, y = 0, w = 2 the result
  // is 2.
  return (v.x < -v.w) | (v.x >= v.w) << 1 | (v.y < -v.w) << 2 | (v.y >= v.w) << 3;
}

template <CullMode mode>
bool IsCulled(const ClipVertex& a, const ClipVertex& b, const ClipVertex& c)
{
  // The signed area in homogeneous coordinates, which needs no division by w.
  const float area = ((c.w * a.x - a.w * c.x) * b.y + (c.x * a.y - a.x * c.y) * b.w) +
                     (c.y * a.w - a.y * c.w) * b.x;
  // Triangles without area go in every mode, None included. A NaN area fails these comparisons, so
  // such a triangle is kept.
  if (mode == CullMode::Back ? area >= 0 : mode == CullMode::Front ? area <= 0 : area == 0)
    return true;
  // Three vertices beyond one common plane can't reach the volume. Beyond different planes they
  // might span it, so masks 1, 5 and 1 cull while 1, 2 and 1 don't.
  return (GetOutsidePlanes(a) & GetOutsidePlanes(b) & GetOutsidePlanes(c)) != 0;
}

template <CullMode mode>
bool CullQuads(const ClipVertex* v, u32 count)
{
  // Splits a quad along the diagonal from its first to its third vertex. Three vertices left at
  // the end count as a triangle: with 7, the last one is 4, 5, 6.
  for (u32 i = 0; i + 3 <= count; i += 4)
  {
    if (!IsCulled<mode>(v[i], v[i + 1], v[i + 2]) ||
        (i + 3 < count && !IsCulled<mode>(v[i], v[i + 2], v[i + 3])))
    {
      return false;
    }
  }
  return true;
}

template <CullMode mode>
bool CullTriangles(const ClipVertex* v, u32 count)
{
  for (u32 i = 2; i < count; i += 3)
  {
    if (!IsCulled<mode>(v[i - 2], v[i - 1], v[i]))
      return false;
  }
  return true;
}

template <CullMode mode>
bool CullStrip(const ClipVertex* v, u32 count)
{
  for (u32 i = 2; i < count; ++i)
  {
    // Swaps the last two vertices of every second triangle to keep the winding the same: 0, 1, 2
    // and then 1, 3, 2.
    if (!IsCulled<mode>(v[i - 2], v[i - 1 + i % 2], v[i - i % 2]))
      return false;
  }
  return true;
}

template <CullMode mode>
bool CullFan(const ClipVertex* v, u32 count)
{
  for (u32 i = 2; i < count; ++i)
  {
    if (!IsCulled<mode>(v[0], v[i - 1], v[i]))
      return false;
  }
  return true;
}

bool CullAll(const ClipVertex*, u32)
{
  return true;
}

/// The usual viewport has a negative height. One that mirrors the picture turns the facing round.
CullMode AdjustToViewport(CullMode mode)
{
  const bool is_mirrored = xfmem.viewport.half_width * xfmem.viewport.half_height > 0;
  if (!is_mirrored || mode == CullMode::None || mode == CullMode::All)
    return mode;
  return mode == CullMode::Back ? CullMode::Front : CullMode::Back;
}
}  // namespace

void CPUCull::Init(const Common::CPUInfo& cpu)
{
  for (const bool has_z : {false, true})
  {
    for (const bool per_vertex : {false, true})
      m_transform_kernels[has_z][per_vertex] = SelectClipSpaceKernel(cpu, has_z, per_vertex);
  }

  using enum CullMode;
  // The columns follow the values of CullMode and the rows those of GXPrimitive, because
  // AreAllCulled indexes with both.
  m_cull_kernels = {{
      {CullQuads<None>, CullQuads<Back>, CullQuads<Front>, CullAll},
      {CullQuads<None>, CullQuads<Back>, CullQuads<Front>, CullAll},
      {CullTriangles<None>, CullTriangles<Back>, CullTriangles<Front>, CullAll},
      {CullStrip<None>, CullStrip<Back>, CullStrip<Front>, CullAll},
      {CullFan<None>, CullFan<Back>, CullFan<Front>, CullAll},
  }};
}

bool CPUCull::AreAllCulled(GXPrimitive primitive, CullMode mode, const VertexDeclaration& layout,
                           const u8* vertices, u32 count)
{
  if (!FormsTriangles(primitive))
    return false;

  if (count > m_capacity)
  {
    // Grows to a power of two and at least 256, so 300 vertices make room for 512. The old
    // contents can go, as each call rewrites what it reads.
    m_capacity = std::bit_ceil(std::max(count, 256u));
    m_clip_buffer.reset(
        static_cast<ClipVertex*>(Common::AllocateAligned(m_capacity * sizeof(ClipVertex), 32)));
  }
  const TransformFunction transform =
      m_transform_kernels[layout.position.components == 3][layout.position_matrix.enable];
  transform(m_clip_buffer.get(), vertices, layout.stride, count);
  return m_cull_kernels[u32(primitive)][u32(AdjustToViewport(mode))](m_clip_buffer.get(), count);
}
