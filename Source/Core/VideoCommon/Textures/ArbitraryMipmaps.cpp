#include "VideoCommon/Textures/ArbitraryMipmaps.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Common/Alert.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// Beyond an edge, the texel at the edge.
const u8* TexelAt(const MipLevel& image, u32 x, u32 y)
{
  const std::size_t row = std::min(y, image.height - 1);
  return image.pixels + (row * image.row_length + std::min(x, image.width - 1)) * 4;
}

/// The averages of 2 x 2 texels of `source`, as an image of the shape of `shape` at `out`.
MipLevel Downsample(const MipLevel& source, const MipLevel& shape, u8* out)
{
  for (u32 y = 0; y < shape.height; ++y)
  {
    u8* texel = out + std::size_t(y) * shape.row_length * 4;
    for (u32 x = 0; x < shape.width; ++x, texel += 4)
    {
      const u8 *a = TexelAt(source, 2 * x, 2 * y), *b = TexelAt(source, 2 * x + 1, 2 * y);
      const u8 *c = TexelAt(source, 2 * x, 2 * y + 1), *d = TexelAt(source, 2 * x + 1, 2 * y + 1);
      for (int channel = 0; channel < 4; ++channel)
        texel[channel] = u8((a[channel] + b[channel] + c[channel] + d[channel] + 2) >> 2);
    }
  }
  return {shape.width, shape.height, shape.row_length, out};
}

/// The root of the mean square, in per cent of a channel's range.
float Difference(const MipLevel& a, const MipLevel& b)
{
  u64 sum = 0;
  for (u32 y = 0; y < a.height; ++y)
  {
    const u8 *row_a = TexelAt(a, 0, y), *row_b = TexelAt(b, 0, y);
    for (u32 i = 0; i < a.width * 4; ++i)
      sum += (row_a[i] - row_b[i]) * (row_a[i] - row_b[i]);
  }
  return std::sqrt(float(sum) / (float(a.width) * float(a.height) * 4)) / 2.56f;
}
}  // namespace

bool HasArbitraryMipmaps(std::span<const MipLevel> levels, u8* scratch)
{
  const VideoSettings& settings = g_active_video_settings;
  if (levels.size() < 2 || !settings.arbitrary_mipmap_detection)
    return false;

  // Each level is judged by what the first would have become, not by the level before it.
  u8 *buffer = scratch + levels[1].GetSize(), *other_buffer = scratch;
  MipLevel expected = levels[0];
  float total = 0;
  for (const MipLevel& level : levels.subspan(1))
  {
    ASSERT(LogType::Video, u64(expected.width) * expected.height <
                               std::numeric_limits<u64>::max() / (255 * 255 * 4));
    expected = Downsample(expected, level, buffer);
    total += Difference(level, expected);
    std::swap(buffer, other_buffer);
  }
  return settings.arbitrary_mipmap_detection_threshold < total / float(levels.size() - 1);
}
