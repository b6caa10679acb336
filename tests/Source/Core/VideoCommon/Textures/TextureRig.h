/*
 * Lets tests drive the texture cache through register writes, as a guest would. A test puts texels
 * in RAM, loads them through unit 0 with Load, or describes a rectangle of the EFB and copies it
 * with Copy. Both set the registers first and call the video code last, and what they write stays
 * set for later calls.
 */
#pragma once

#include <span>

#include "Core/HW/Memmap.h"
#include "Core/System.h"
#include "RandomBytes.h"
#include "VideoCommon/Feed/CopyEFB.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "video/Scene.h"

// What the tests of the texture cache do as a guest.

inline std::span<u8> RAM()
{
  const auto& ram = Core::System::GetInstance().GetMemory().GetRAM();
  return {ram.data, ram.size};
}

struct GuestTexture
{
  u32 address;
  TextureFormat format;
  u32 width = 32, height = 32;  // more than a unit holds while its bank registers are 0
  u32 levels = 1;
};

/// Points unit 0 at it. Its palette is the start of texture memory, in RGB5A3.
inline void SetUnit(const GuestTexture& texture)
{
  WriteBP(BP_TEX_IMAGE0,
          (texture.width - 1) | (texture.height - 1) << 10 | u32(texture.format) << 20);
  WriteBP(BP_TEX_IMAGE3, texture.address / 32);
  WriteBP(BP_TEX_MODE0, texture.levels > 1 ? u32(MipMode::Point) << 5 : 0);
  // The limit is in sixteenths of a level: three levels give 32, the number of the last level
  // times 16.
  WriteBP(BP_TEX_MODE1, (texture.levels - 1) * 16 << 8);
  WriteBP(BP_TEX_PALETTE, u32(TLUTFormat::RGB5A3) << 10);
}

inline TCacheEntry* Load(const GuestTexture& texture)
{
  SetUnit(texture);
  return g_texture_cache->Load(0);
}

inline void SetCopySource(const Cell& cell)
{
  WriteBP(BP_COPY_SOURCE, cell.left | cell.top << 10);
  // The right and bottom edges are exclusive and the size is stored less one, so an empty cell
  // can't be expressed.
  WriteBP(BP_COPY_SIZE, (cell.right - cell.left - 1) | (cell.bottom - cell.top - 1) << 10);
}

struct CopyOptions
{
  bool half = false;
  std::array<u32, 3> weights{0, 64, 0};
  bool clamp_top = true, clamp_bottom = true;
};

inline void Copy(const Cell& source, const EFBCopyRequest& request, u32 stride,
                 const CopyOptions& options = {})
{
  const auto [upper, middle, lower] = options.weights;
  SetCopySource(source);
  WriteBP(BP_COPY_STRIDE, stride / 32);
  WriteBP(BP_COPY_TRIGGER, options.clamp_top | options.clamp_bottom << 1 | options.half << 9);
  // The middle weight is shared by two fields of six bits, since the default of 64 wouldn't fit in
  // one. An odd weight loses one in the halving.
  WriteBP(BP_COPY_FILTER, upper | middle / 2 << 12 | middle / 2 << 18);
  WriteBP(BP_COPY_FILTER + 1, lower << 12);
  CopyEFB(request);
}
