#include "VideoBackends/Software/TextureEncoder.h"

#include <algorithm>
#include <array>
#include <span>

#include "Common/Alert.h"
#include "VideoBackends/Software/EFB.h"
#include "VideoBackends/Software/SWTexture.h"
#include "VideoBackends/Software/XfbEncoder.h"
#include "VideoCommon/Textures/EFBCopy.h"

namespace SW::TextureEncoder
{
namespace
{
/// A depth has its high byte in red and its low one in blue.
struct Texel
{
  u32 r, g, b, a;
};

struct Format
{
  int block_width, block_height, bits_per_texel;
  bool takes_intensity, takes_depth;
  /// The first byte in memory is the highest.
  u32 (*pack)(Texel);
};

u32 PackRgb5A3(Texel t)
{
  if (t.a >= 224)
    return 0x8000 | t.r >> 3 << 10 | t.g >> 3 << 5 | t.b >> 3;
  return t.a >> 5 << 12 | t.r >> 4 << 8 | t.g >> 4 << 4 | t.b >> 4;
}

// clang-format off
constexpr std::array<Format, u32(EFBCopyFormat::GB8) + 1> FORMATS = {{
//              block  bits  intensity  depth
    /* R4     */ {8, 8,  4,  true,      true,  [](Texel t) { return t.r >> 4; }},
    /* R8     */ {8, 4,  8,  true,      true,  [](Texel t) { return t.r; }},
    /* RA4    */ {8, 4,  8,  true,      false, [](Texel t) { return (t.a & 0xF0) | t.r >> 4; }},
    /* RA8    */ {4, 4, 16,  true,      false, [](Texel t) { return t.a << 8 | t.r; }},
    /* RGB565 */ {4, 4, 16,  false,     false, [](Texel t) { return t.r >> 3 << 11 | t.g >> 2 << 5 | t.b >> 3; }},
    /* RGB5A3 */ {4, 4, 16,  false,     false, PackRgb5A3},
    /* RGBA8  */ {4, 4, 32,  false,     true,  [](Texel t) { return t.a << 24 | t.r << 16 | t.g << 8 | t.b; }},
    /* A8     */ {8, 4,  8,  false,     false, [](Texel t) { return t.a; }},
    /* R8     */ {8, 4,  8,  true,      true,  [](Texel t) { return t.r; }},
    /* G8     */ {8, 4,  8,  false,     true,  [](Texel t) { return t.g; }},
    /* B8     */ {8, 4,  8,  false,     true,  [](Texel t) { return t.b; }},
    /* RG8    */ {4, 4, 16,  false,     true,  [](Texel t) { return t.g << 8 | t.r; }},
    /* GB8    */ {4, 4, 16,  false,     true,  [](Texel t) { return t.b << 8 | t.g; }},
}};
// clang-format on

/// The texels of a copy, counted from its top left.
struct Source
{
  /// The pixel's four fields as they are stored. Outside the EFB, those of the nearest inside.
  Texel ReadFields(int x, int y) const
  {
    const u32 bits = ReadStoredPixel(std::clamp(left + x, 0, WHOLE_EFB.right - 1),
                                     std::clamp(top + y, 0, WHOLE_EFB.bottom - 1), params.depth);
    if (params.efb_format == PixelFormat::RGBA6_Z24)
      return {bits >> 18, bits >> 12 & 63, bits >> 6 & 63, bits & 63};
    return {bits >> 16, bits >> 8 & 255, bits & 255, 255};
  }

  /// Of four pixels, or of one four times.
  Texel SumFields(int x, int y) const
  {
    if (!half)
    {
      const Texel t = ReadFields(x, y);
      return {4 * t.r, 4 * t.g, 4 * t.b, 4 * t.a};
    }
    Texel sum{};
    for (int i = 0; i < 4; ++i)
    {
      const Texel t = ReadFields(2 * x + i % 2, 2 * y + i / 2);
      sum = {sum.r + t.r, sum.g + t.g, sum.b + t.b, sum.a + t.a};
    }
    return sum;
  }

  Texel Read(int x, int y) const
  {
    const auto to_byte = [&](u32 sum)
    { return params.efb_format == PixelFormat::RGBA6_Z24 ? sum + (sum >> 6) : sum >> 2; };
    const Texel sum = SumFields(x, y);
    Texel t = {to_byte(sum.r), to_byte(sum.g), to_byte(sum.b), to_byte(sum.a)};

    if (!IsDepth() && params.yuv && format.takes_intensity)
      t.r = (66 * t.r + 129 * t.g + 25 * t.b + 4096) >> 8;
    // Half-size depth copies of several bytes have them in the other order.
    if (IsDepth() && half && format.bits_per_texel > 8)
      std::swap(t.r, t.b);
    return t;
  }

  bool IsDepth() const { return params.efb_format == PixelFormat::Z24; }

  const EfbCopyToRamParams& params;
  const Format& format;
  int left, top;
  bool half;
};

/// A block of 32-bit texels is twice as long as the others.
using Block = std::array<u8, 64>;

Block EncodeBlock(const Source& source, int left, int top)
{
  const Format& format = source.format;
  Block block{};
  for (int i = 0; i < format.block_width * format.block_height; ++i)
  {
    const u32 bits =
        format.pack(source.Read(left + i % format.block_width, top + i / format.block_width));
    const auto store_16 = [&](int at, u32 value)
    {
      block[at] = u8(value >> 8);
      block[at + 1] = u8(value);
    };
    switch (format.bits_per_texel)
    {
      case 4:
        block[i / 2] |= u8(i % 2 == 0 ? bits << 4 : bits);
        break;
      case 8:
        block[i] = u8(bits);
        break;
      case 16:
        store_16(2 * i, bits);
        break;
      default:
        store_16(2 * i, bits >> 16);
        store_16(32 + 2 * i, bits);
    }
  }
  return block;
}

/// Whole blocks, so the last ones show pixels beyond the copy.
void EncodeBlocks(SWStagingTexture& out, const Source& source, const GuestRows& rows)
{
  const Format& format = source.format;
  const u32 block_size = format.block_width * format.block_height * format.bits_per_texel / 8;
  for (u32 row = 0; row < rows.count; ++row)
  {
    const std::span<u8> bytes = out.GetRow(row).first(rows.bytes_per_row);
    for (u32 i = 0; i < rows.bytes_per_row / block_size; ++i)
    {
      const Block block =
          EncodeBlock(source, int(i) * format.block_width, int(row) * format.block_height);
      std::copy_n(block.begin(), block_size, &bytes[i * block_size]);
    }
  }
}
}  // namespace

bool Encode(AbstractStagingTexture& staging, const EFBCopy& copy)
{
  auto& out = static_cast<SWStagingTexture&>(staging);
  if (copy.params.copy_format == EFBCopyFormat::XFB)
  {
    CopyToXfb(out, copy);
    return true;
  }
  if (copy.params.efb_format > PixelFormat::Z24)
    return false;

  const u32 code = u32(copy.params.copy_format);
  if (code >= FORMATS.size() ||
      (copy.params.efb_format == PixelFormat::Z24 && !FORMATS[code].takes_depth))
  {
    Common::ShowWarning(LogType::Video, "Unknown texture copy format: {}\n",
                        copy.params.copy_format);
    return false;
  }
  EncodeBlocks(out,
               {copy.params, FORMATS[code], copy.source.left, copy.source.top, copy.scale_by_half},
               copy.destination);
  return true;
}
}  // namespace SW::TextureEncoder
