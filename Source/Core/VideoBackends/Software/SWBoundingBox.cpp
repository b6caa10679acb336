/*
 * Hands out or replaces a stretch of the shared edges, which are stored as left, right, top,
 * bottom.
 */
#include "VideoBackends/Software/SWBoundingBox.h"

namespace SW
{
bool SWBoundingBox::Initialize()
{
  s_edges = {};
  return true;
}

std::vector<s32> SWBoundingBox::Read(u32 first, u32 count)
{
  const std::span edges = std::span(s_edges).subspan(first, count);
  return {edges.begin(), edges.end()};
}

void SWBoundingBox::Write(u32 first, std::span<const s32> values)
{
  // The upper half of a value is dropped: 0x10005 is stored as 5.
  for (const s32 value : values)
    s_edges[first++] = u16(value);
}
}  // namespace SW
