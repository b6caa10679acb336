#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "Common/Alert.h"
#include "Common/Math/Rectangle.h"

namespace SW
{
/// Which of `source_size` rows or columns number `index` shows when they are scaled to
/// `scaled_size`.
inline int NearestSourceIndex(int index, int source_size, int scaled_size)
{
  const double ratio = double(source_size) / scaled_size;
  return std::min(int(std::lround(index * ratio)), source_size - 1);
}

/// Scales a rectangle of one image into a rectangle of another, each element from the nearest one.
/// Copies nothing when a rectangle leaves its image.
template <typename T>
void CopyRegion(const T* src, const Common::Rectangle<int>& srcrect, int src_width, int src_height,
                T* dst, const Common::Rectangle<int>& dstrect, int dst_width, int dst_height)
{
  ASSERT(LogType::Video, srcrect.top >= 0 && srcrect.bottom <= src_height);
  ASSERT(LogType::Video, srcrect.left >= 0 && srcrect.right <= src_width);
  ASSERT(LogType::Video, dstrect.top >= 0 && dstrect.bottom <= dst_height);
  ASSERT(LogType::Video, dstrect.left >= 0 && dstrect.right <= dst_width);

  // A rectangle counts from `left` and `top` whichever way round its edges lie.
  const auto fits = [](const Common::Rectangle<int>& rect, int width, int height)
  {
    return rect.left >= 0 && rect.top >= 0 && rect.GetWidth() <= width - rect.left &&
           rect.GetHeight() <= height - rect.top;
  };
  if (!fits(srcrect, src_width, src_height) || !fits(dstrect, dst_width, dst_height) ||
      srcrect.GetWidth() == 0 || srcrect.GetHeight() == 0)
  {
    return;
  }

  for (int y = 0; y < dstrect.GetHeight(); ++y)
  {
    const int source_y = NearestSourceIndex(y, srcrect.GetHeight(), dstrect.GetHeight());
    const T* from = src + std::ptrdiff_t(srcrect.top + source_y) * src_width + srcrect.left;
    T* to = dst + std::ptrdiff_t(dstrect.top + y) * dst_width + dstrect.left;
    for (int x = 0; x < dstrect.GetWidth(); ++x)
      to[x] = from[NearestSourceIndex(x, srcrect.GetWidth(), dstrect.GetWidth())];
  }
}
}  // namespace SW
