#pragma once

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Registers/BPEnums.h"
#include "VideoCommon/Registers/EFBSize.h"

// The embedded frame buffer: a plane of colours and one of depths, 24 bits to a pixel, and the
// pixel engine that writes them. A colour travels as 0xRRGGBBAA. Every (x, y) lies inside the
// buffer. Video thread only, unless a function says otherwise.
namespace SW
{
constexpr u32 MAX_DEPTH = 0xFFFFFF;
constexpr Common::Rectangle<int> WHOLE_EFB = {0, 0, EFB_WIDTH, EFB_HEIGHT};

/// Black, at depth 0, with no pixel counted.
void ResetEFB();

/// The 24 bits as they are stored, whatever the pixel format.
u32 ReadStoredPixel(int x, int y, bool depth_plane);
u32 ReadColorAt(int x, int y);
u32 ReadDepthAt(int x, int y);

/// These two store what the update enables let through, without blending or dither.
void StoreColor(int x, int y, u32 color);
void StoreDepth(int x, int y, u32 depth);

/// Blends, dithers and stores.
void WriteTevOutput(int x, int y, u32 color);
/// Also stores a depth that passes, if updates are on.
bool DepthTest(int x, int y, u32 depth);

void CountQuadPixel(PerfQueryType type);
/// Any thread.
u32 GetPixelCount(PerfQueryType type);
void ResetPixelCounts();

/// Of the depth test and the alpha test. A mode's bits stand for less, equal and greater.
constexpr bool Compare(CompareMode mode, u32 value, u32 reference)
{
  return u32(mode) >> ((value >= reference) + (value > reference)) & 1;
}
}  // namespace SW
