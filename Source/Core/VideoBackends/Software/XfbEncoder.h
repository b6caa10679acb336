#pragma once

#include <span>

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"

namespace SW
{
/// Filters a rectangle of the EFB, stretches it vertically and writes it as YUYV, in rows that lie
/// `stride` bytes apart. What doesn't fit `xfb` is left out.
void CopyToXfb(std::span<u8> xfb, std::size_t stride, const Common::Rectangle<int>& source,
               float y_scale, float gamma);
}  // namespace SW
