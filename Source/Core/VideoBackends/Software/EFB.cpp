#include "VideoBackends/Software/EFB.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "Common/EnumMap.h"
#include "Common/Log.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW
{
namespace
{
constexpr u32 PLANE_SIZE = EFB_WIDTH * EFB_HEIGHT * 3;
constexpr u32 ALPHA_MASK = 0xFF;

struct PixelCounter
{
  std::atomic<u32> quads = 0;
  u32 pixels = 0;  // since the last quad
};

std::array<u8, 2 * PLANE_SIZE> s_memory;
Common::EnumMap<PixelCounter, PerfQueryType::CopyClocks> s_counters;

u8* PixelAddress(int x, int y, bool depth_plane)
{
  return &s_memory[(depth_plane ? PLANE_SIZE : 0) + (x + y * EFB_WIDTH) * 3];
}

void WriteStoredPixel(int x, int y, bool depth_plane, u32 value)
{
  u8* const bytes = PixelAddress(x, y, depth_plane);
  bytes[0] = u8(value);
  bytes[1] = u8(value >> 8);
  bytes[2] = u8(value >> 16);
}

/// Logs the formats of video pictures, which can't be read or written.
bool CheckPixelFormat()
{
  const PixelFormat format = bpmem.pe_control.pixel_format;
  if (format <= PixelFormat::Z24) [[likely]]
    return true;
  LogError(LogType::Video, "Unsupported pixel format: {}", format);
  return false;
}

/// All other formats are stored with eight bits of red, green and blue.
bool StoresAlpha()
{
  return bpmem.pe_control.pixel_format == PixelFormat::RGBA6_Z24;
}

/// The fields of an RGBA6 pixel as a colour, each with its top bits repeated below it.
u32 ExpandRgba6(u32 stored)
{
  const u32 top_bits = (stored & 0xFC0000) << 8 | (stored & 0x3F000) << 6 | (stored & 0xFC0) << 4 |
                       (stored & 0x3F) << 2;
  return top_bits | (top_bits >> 6 & 0x03030303);
}

u32 PackRgba6(u32 color)
{
  return (color >> 8 & 0xFC0000) | (color >> 6 & 0x3F000) | (color >> 4 & 0xFC0) |
         (color >> 2 & 0x3F);
}

/// A colour of what `combine` makes of the bytes that stand at one place in all `colors`.
u32 ForEachComponent(auto combine, auto... colors)
{
  const auto at = [&](u32 shift) { return u32(combine((colors >> shift & 0xFF)...)) << shift; };
  return at(0) | at(8) | at(16) | at(24);
}

/// The factors of source and destination are numbered alike, but for the colour that each can
/// name: the other's. Every odd factor is the inverse of the one before it.
u32 BlendFactor(u32 factor, u32 other, u32 source, u32 destination)
{
  const std::array<u32, 4> even_factors = {0, other, (source & ALPHA_MASK) * 0x01010101,
                                           (destination & ALPHA_MASK) * 0x01010101};
  return factor % 2 == 0 ? even_factors[factor / 2] : ~even_factors[factor / 2];
}

u32 ApplyBlendFactors(u32 source, u32 destination)
{
  const BlendModeRegister mode = bpmem.blend_mode;
  const auto weigh = [](u32 value, u32 factor) { return value * (factor + (factor >> 7)); };
  return ForEachComponent(
      [&](u32 s, u32 s_factor, u32 d, u32 d_factor)
      { return std::min((weigh(s, s_factor) + weigh(d, d_factor)) >> 8, 255u); },
      source, BlendFactor(u32(mode.src_factor.Value()), destination, source, destination),
      destination, BlendFactor(u32(mode.dst_factor.Value()), source, source, destination));
}

/// An operation's number is its truth table.
u32 ApplyLogicOp(LogicOp op, u32 s, u32 d)
{
  const auto if_bit = [op](u32 bit, u32 bits) { return u32(op) >> bit & 1 ? bits : 0; };
  return if_bit(0, s & d) | if_bit(1, s & ~d) | if_bit(2, ~s & d) | if_bit(3, ~s & ~d);
}

u32 Blend(u32 source, u32 destination)
{
  const BlendModeRegister mode = bpmem.blend_mode;
  if (!mode.blend_enable)
    return mode.logic_op_enable ? ApplyLogicOp(mode.logic_op, source, destination) : source;
  if (mode.subtract)
    return ForEachComponent([](u32 s, u32 d) { return d - std::min(s, d); }, source, destination);
  return ApplyBlendFactors(source, destination);
}

u32 Dither(int x, int y, u32 color)
{
  const u32 threshold = std::array{0, 2, 3, 1}[(y & 1) * 2 + (x & 1)];
  const u32 dithered =
      ForEachComponent([&](u32 c) { return (c - (c >> 6) + threshold) & 0xFC; }, color);
  return (dithered & ~ALPHA_MASK) | (color & ALPHA_MASK);
}
}  // namespace

void ResetEFB()
{
  s_memory.fill(0);
  ResetPixelCounts();
  for (PixelCounter& counter : s_counters)
    counter.pixels = 0;
}

u32 ReadStoredPixel(int x, int y, bool depth_plane)
{
  const u8* const bytes = PixelAddress(x, y, depth_plane);
  return bytes[0] | bytes[1] << 8 | bytes[2] << 16;
}

u32 ReadColorAt(int x, int y)
{
  if (!CheckPixelFormat())
    return 0;
  const u32 stored = ReadStoredPixel(x, y, false);
  return StoresAlpha() ? ExpandRgba6(stored) : stored << 8 | ALPHA_MASK;
}

u32 ReadDepthAt(int x, int y)
{
  return CheckPixelFormat() ? ReadStoredPixel(x, y, true) : 0;
}

void StoreColor(int x, int y, u32 color)
{
  const BlendModeRegister mode = bpmem.blend_mode;
  if ((!mode.color_update && !mode.alpha_update) || !CheckPixelFormat())
    return;

  if (StoresAlpha())
  {
    const u32 mask = (mode.color_update ? 0xFFFFC0 : 0) | (mode.alpha_update ? 0x3F : 0);
    const u32 kept = ReadStoredPixel(x, y, false) & ~mask;
    WriteStoredPixel(x, y, false, kept | (PackRgba6(color) & mask));
  }
  else if (mode.color_update)
  {
    WriteStoredPixel(x, y, false, color >> 8);
  }
}

void StoreDepth(int x, int y, u32 depth)
{
  if (bpmem.depth_mode.update_enable && CheckPixelFormat())
    WriteStoredPixel(x, y, true, depth);
}

void WriteTevOutput(int x, int y, u32 color)
{
  color = Blend(color, ReadColorAt(x, y));
  if (bpmem.constant_alpha.enable)
    color = (color & ~ALPHA_MASK) | bpmem.constant_alpha.alpha;
  if (bpmem.blend_mode.dither && StoresAlpha())
    color = Dither(x, y, color);
  StoreColor(x, y, color);
}

bool DepthTest(int x, int y, u32 depth)
{
  if (!Compare(bpmem.depth_mode.func, depth, ReadDepthAt(x, y)))
    return false;
  StoreDepth(x, y, depth);
  return true;
}

void CountQuadPixel(PerfQueryType type)
{
  // The hardware counts every block of four that a triangle touches, and many are partly empty.
  PixelCounter& counter = s_counters[type];
  if (++counter.pixels < 3)
    return;
  counter.pixels = 0;
  counter.quads.store(GetPixelCount(type) + 1, std::memory_order_relaxed);
}

u32 GetPixelCount(PerfQueryType type)
{
  return s_counters[type].quads.load(std::memory_order_relaxed);
}

void ResetPixelCounts()
{
  for (PixelCounter& counter : s_counters)
    counter.quads = 0;
}
}  // namespace SW
