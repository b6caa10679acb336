/*
 * Holds the edges of the drawn area in one static array, so that drawing code can grow it without
 * an object.
 */
#pragma once

#include <algorithm>
#include <array>

#include "VideoCommon/Gfx/BoundingBox.h"

namespace SW
{
class SWBoundingBox final : public BoundingBox
{
public:
  bool Initialize() override;
  std::vector<s32> Read(u32 first, u32 count) override;
  void Write(u32 first, std::span<const s32> values) override;

  /// Grows the box round what was drawn.
  static void Update(u16 left, u16 right, u16 top, u16 bottom)
  {
    // From 12, 20, 4, 8 a block of 10, 11, 6, 7 makes 10, 20, 4, 8.
    s_edges = {std::min(s_edges[0], left), std::max(s_edges[1], right), std::min(s_edges[2], top),
               std::max(s_edges[3], bottom)};
  }

private:
  static inline std::array<u16, VALUE_COUNT> s_edges{};
};
}  // namespace SW
