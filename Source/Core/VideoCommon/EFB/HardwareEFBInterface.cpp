/*
 * Answers the guest's reads and writes of single EFB pixels, translating between its values and
 * the framebuffer manager's texels. Pokes are checked, counted and handed over converted. Peeks
 * first draw the pending vertices, then convert the texel back and reduce it to what the pixel
 * format in the registers at that moment can hold.
 */
#include "VideoCommon/EFB/HardwareEFBInterface.h"

#include <algorithm>
#include <bit>

#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Textures/TexelEncodings.h"

namespace
{
using TexelEncodings::SwapRedAndBlue;

/// The bits that the pixel format keeps, with the top ones repeated below them.
u32 AsStored(u32 color, PixelFormat format)
{
  switch (format)
  {
    // Each channel keeps its top 6 bits and repeats the top 2 below them: 0x81 becomes 0x80 | 0x02
    // = 0x82.
    case PixelFormat::RGBA6_Z24:
      return (color & 0xFCFCFCFC) | (color >> 6 & 0x03030303);
    case PixelFormat::RGB565_Z16:
      return 0xFF000000 | (color & 0xF8FCF8) | (color >> 5 & 0x070007) | (color >> 6 & 0x000300);
    default:
      return 0xFF000000 | color;
  }
}

/// To 16 bits. Formats 1 to 3 are floating point, finer towards the far plane: the exponent counts
/// the leading ones.
u32 CompressDepth(u32 depth, u32 format)
{
  if (format < 1 || format > 3)
    return depth >> 8;

  constexpr int LARGEST_EXPONENTS[] = {3, 7, 12};
  const int largest = LARGEST_EXPONENTS[format - 1];
  const int mantissa_bits = 15 - int(format);
  // The shift puts the 24-bit depth at the top of the word, so that its own leading ones are
  // counted. In format 1, 0xD00000 (binary 1101...) has exponent 2; the bits 110 are implied, the
  // remaining 1 leads the 14-bit mantissa, and the result is 0x8000 | 0x2000 = 0xA000.
  const int exponent = std::min(std::countl_one(depth << 8), largest);
  // Below the largest exponent, the zero that ends the ones goes without saying.
  const int known_bits = exponent < largest ? exponent + 1 : exponent;
  return exponent << mantissa_bits | depth << (8 + known_bits) >> (32 - mantissa_bits);
}

/// False when there is nothing to read.
bool BeginPeek()
{
  // Vertices still in the batch would otherwise be missing from the pixel read.
  g_vertex_manager->Flush();
  g_video_statistics.efb_peeks++;
  return g_framebuffer_manager->HasEFB();
}
}  // namespace

void HardwareEFBInterface::ReinterpretPixelData(EFBReinterpretType type)
{
  g_framebuffer_manager->ReinterpretPixelData(type);
}

void HardwareEFBInterface::PokeColor(u16 x, u16 y, u32 color)
{
  if (!MayAccess(x, y) || !g_framebuffer_manager->HasEFB())
    return;
  g_video_statistics.efb_pokes++;
  g_framebuffer_manager->PokeEFBColor(x, y, SwapRedAndBlue(color));
}

void HardwareEFBInterface::PokeDepth(u16 x, u16 y, u32 depth)
{
  if (!MayAccess(x, y) || !g_framebuffer_manager->HasEFB())
    return;
  g_video_statistics.efb_pokes++;
  g_framebuffer_manager->PokeEFBDepth(x, y, AbstractGfx::ToHostDepth(depth));
}

u32 HardwareEFBInterface::PeekColorInternal(u16 x, u16 y)
{
  if (!BeginPeek())
    return 0;
  return AsStored(SwapRedAndBlue(g_framebuffer_manager->PeekEFBColor(x, y)),
                  bpmem.pe_control.pixel_format);
}

u32 HardwareEFBInterface::PeekDepthInternal(u16 x, u16 y)
{
  if (!BeginPeek())
    return 0;
  const float host_depth = g_framebuffer_manager->PeekEFBDepth(x, y);
  const float fraction =
      g_backend_info.supports_reversed_depth_range ? host_depth : 1.0f - host_depth;
  // A fraction of 1.0 gives 0x1000000, one more than 24 bits hold, hence the upper limit.
  const u32 depth = std::min(Common::SaturatingCast<u32>(fraction * 0x1p24f), 0xFFFFFFu);
  return bpmem.pe_control.pixel_format == PixelFormat::RGB565_Z16
             ? CompressDepth(depth, bpmem.pe_control.depth_compression)
             : depth;
}
