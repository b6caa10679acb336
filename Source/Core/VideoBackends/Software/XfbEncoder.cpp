/*
 * Turns a rectangle of the EFB into rows of YUYV. For each output row `CopyToXfb` picks a source
 * row, and `RowEncoder` reads it with its two neighbours, blends the three, applies gamma and
 * converts to YUV. Only then does it write the bytes, since the chroma of a pair also needs the
 * pixels beside it.
 */
#include "VideoBackends/Software/XfbEncoder.h"

#include <array>
#include <cmath>
#include <vector>

#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Software/CopyRegion.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/SWTexture.h"
#include "VideoCommon/Textures/EFBCopy.h"

namespace SW
{
namespace
{
struct Yuv
{
  int y, u, v;
};

// Maps a channel through the power 1 / gamma. 0 and 255 stay where they are; with a gamma of 2, 64
// becomes about 127.7 before the cast.
std::array<u8, 256> MakeGammaTable(float gamma)
{
  std::array<u8, 256> table;
  for (u32 i = 0; i < table.size(); ++i)
    table[i] = Common::SaturatingCast<u8>(std::pow(float(i) / 255, 1 / gamma) * 255);
  return table;
}

/// Red, green and blue.
std::array<u8, 3> FilterCopyRows(const std::array<u32, 3>& colors,
                                 const CopyFilterCoefficients& coefficients)
{
  const std::array weights{coefficients.upper, coefficients.middle, coefficients.lower};
  const auto filter = [&](u32 shift)
  {
    u32 sum = 0;
    for (u32 row = 0; row < 3; ++row)
      sum += (colors[row] >> shift & 0xFF) * weights[row];
    // Weights are in 64ths: 16, 32, 16 over 100, 200, 100 give 9600 >> 6 = 150. They may add up to
    // more than 64, hence the limit of 255.
    return u8(std::min(sum >> 6, 255u));
  };
  return {filter(24), filter(16), filter(8)};
}

// Factors are in 256ths, and the results have no offset yet; `Encode` adds it. White gives y = 219
// and no chroma, pure blue gives u = 112.
Yuv ToYuv(int r, int g, int b)
{
  const auto round = [](int sum) { return (sum + 128) >> 8; };
  return {round(66 * r + 129 * g + 25 * b), round(112 * b - 74 * g - 38 * r),
          round(112 * r - 94 * g - 18 * b)};
}

class RowEncoder
{
public:
  // A pixel takes two bytes of output. The copy is held by reference and must outlive the encoder.
  explicit RowEncoder(const EFBCopy& copy)
      : m_copy(copy),
        m_gamma(MakeGammaTable(copy.gamma)),
        m_pixels(copy.destination.bytes_per_row / 2)
  {
  }

  void Encode(int y, std::span<u8> out)
  {
    ReadRow(y);
    // Even pixels carry U and odd ones V, both smoothed round the even one.
    for (int x = 0; x < int(m_pixels.size()); ++x)
    {
      const int even = x & ~1;
      const auto chroma = x == even ? &Yuv::u : &Yuv::v;
      // Weights 1, 2, 1 over the even pixel and its neighbours, so 10, 20, 30 give 80 >> 2 = 20.
      // At the left edge pixel 0 stands in for the missing one. The row must have an even number
      // of pixels, as the one after the even pixel is always read.
      const int sum = m_pixels[std::max(even - 1, 0)].*chroma + 2 * m_pixels[even].*chroma +
                      m_pixels[even + 1].*chroma;
      out[2 * x] = u8(m_pixels[x].y + 16);
      out[2 * x + 1] = u8(128 + (sum >> 2));
    }
  }

private:
  void ReadRow(int y)
  {
    // Without clamping, the filter takes in rows just outside the rectangle. The clamp in `read`
    // still keeps them inside the EFB.
    const int above = m_copy.clamp_top ? std::max(y - 1, m_copy.source.top) : y - 1;
    const int below = m_copy.clamp_bottom ? std::min(y + 1, m_copy.source.bottom - 1) : y + 1;
    int x = m_copy.source.left;
    for (Yuv& pixel : m_pixels)
    {
      // The output row sets how many pixels are read, not the width of the source, so columns past
      // the EFB's edge repeat its last one.
      const int column = std::clamp(x++, 0, WHOLE_EFB.right - 1);
      const auto read = [&](int row)
      { return ReadColorAt(column, std::clamp(row, 0, WHOLE_EFB.bottom - 1)); };
      const auto [r, g, b] = FilterCopyRows({read(above), read(y), read(below)}, m_copy.filter);
      pixel = ToYuv(m_gamma[r], m_gamma[g], m_gamma[b]);
    }
  }

  const EFBCopy& m_copy;
  const std::array<u8, 256> m_gamma;
  std::vector<Yuv> m_pixels;
};
}  // namespace

void CopyToXfb(SWStagingTexture& xfb, const EFBCopy& copy)
{
  const Common::Rectangle<int>& source = copy.source;
  // Only a warning, the copy goes on. Chroma pairs are counted from the left edge of the source,
  // not from even EFB columns.
  if (source.left % 2 != 0 || source.right % 2 != 0)
    LogWarning(LogType::Video, "Trying to copy XFB to from unaligned EFB source");

  const int height = int(copy.destination.count);
  RowEncoder encoder(copy);
  for (int row = 0; row < height; ++row)
  {
    encoder.Encode(source.top + NearestSourceIndex(row, source.GetHeight(), height),
                   xfb.GetRow(u32(row)));
  }
}
}  // namespace SW
