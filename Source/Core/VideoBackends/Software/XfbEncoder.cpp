#include "VideoBackends/Software/XfbEncoder.h"

#include <array>
#include <cmath>
#include <vector>

#include "Common/Align.h"
#include "Common/Log.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoBackends/Software/CopyRegion.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/ShaderGen/Utility/CopyFilter.h"

namespace SW
{
namespace
{
struct Yuv
{
  int y, u, v;
};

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
    return u8(std::min(sum >> 6, 255u));
  };
  return {filter(24), filter(16), filter(8)};
}

Yuv ToYuv(int r, int g, int b)
{
  const auto round = [](int sum) { return (sum + 128) >> 8; };
  return {round(66 * r + 129 * g + 25 * b), round(112 * b - 74 * g - 38 * r),
          round(112 * r - 94 * g - 18 * b)};
}

class RowEncoder
{
public:
  RowEncoder(const Common::Rectangle<int>& source, float gamma)
      : m_source(source), m_gamma(MakeGammaTable(gamma)), m_pixels(source.GetWidth())
  {
  }

  void Encode(int y, std::span<u8> out)
  {
    ReadRow(y);
    // Even pixels carry U and odd ones V, both smoothed round the even one.
    const int width = int(m_pixels.size());
    for (int x = 0; x < width && std::size_t(2 * x + 2) <= out.size(); ++x)
    {
      const int even = x & ~1;
      const auto chroma = x == even ? &Yuv::u : &Yuv::v;
      const int sum = m_pixels[std::max(even - 1, 0)].*chroma + 2 * m_pixels[even].*chroma +
                      m_pixels[std::min(even + 1, width - 1)].*chroma;
      out[2 * x] = u8(m_pixels[x].y + 16);
      out[2 * x + 1] = u8(128 + (sum >> 2));
    }
  }

private:
  void ReadRow(int y)
  {
    const CopyTrigger trigger = bpmem.copy_trigger;
    const int above = trigger.clamp_top ? std::max(y - 1, m_source.top) : y - 1;
    const int below = trigger.clamp_bottom ? std::min(y + 1, m_source.bottom - 1) : y + 1;
    int x = m_source.left;
    for (Yuv& pixel : m_pixels)
    {
      const int column = std::clamp(x++, 0, WHOLE_EFB.right - 1);
      const auto read = [&](int row)
      { return ReadColorAt(column, std::clamp(row, 0, WHOLE_EFB.bottom - 1)); };
      const auto [r, g, b] = FilterCopyRows({read(above), read(y), read(below)}, m_weights);
      pixel = ToYuv(m_gamma[r], m_gamma[g], m_gamma[b]);
    }
  }

  const Common::Rectangle<int> m_source;
  const CopyFilterCoefficients m_weights = CopyFilterCoefficients::FromBP(bpmem);
  const std::array<u8, 256> m_gamma;
  std::vector<Yuv> m_pixels;
};
}  // namespace

void CopyToXfb(std::span<u8> xfb, std::size_t stride, const Common::Rectangle<int>& source,
               float y_scale, float gamma)
{
  if (xfb.empty())
  {
    LogWarning(LogType::Video, "Tried to copy to invalid XFB address");
    return;
  }
  if (source.left % 2 != 0 || source.right % 2 != 0)
    LogWarning(LogType::Video, "Trying to copy XFB to from unaligned EFB source");

  const int height = Common::SaturatingCast<int>(float(source.GetHeight()) * y_scale);
  const std::size_t rows_that_fit = stride == 0 ? 1 : Common::DivideRoundingUp(xfb.size(), stride);
  RowEncoder encoder(source, gamma);
  for (int row = 0; row < height && std::size_t(row) < rows_that_fit; ++row)
  {
    encoder.Encode(source.top + NearestSourceIndex(row, source.GetHeight(), height),
                   xfb.subspan(row * stride));
  }
}
}  // namespace SW
