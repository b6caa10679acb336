#pragma once

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/ShaderGen/EfbCopyToRamParams.h"
#include "VideoCommon/ShaderGen/Utility/CopyFilter.h"
#include "VideoCommon/Textures/GuestRows.h"

/// What the encoding texture holds: the EFB's width in blocks of RGBA8, and the tallest XFB.
constexpr u32 MAX_COPY_BYTES_PER_ROW = 10240;
constexpr u32 MAX_COPY_ROWS = 1024;

/// A copy out of the EFB, with all that follows from the registers worked out and checked.
struct EFBCopy
{
  EfbCopyToRamParams params;
  Common::Rectangle<int> source;  // in emulated pixels, from the top
  bool scale_by_half = false;
  bool linear_filter = false;
  float y_scale = 1.0f;
  float gamma = 1.0f;
  bool clamp_top = false;  // the filter reads nothing beyond that edge of the source
  bool clamp_bottom = false;
  CopyFilterCoefficients filter;

  // What it becomes.
  TextureFormat texture_format = TextureFormat::I4;  // one with the same blocks
  u32 native_width = 0;
  u32 native_height = 0;
  u32 scaled_width = 0;  // of the host's texture
  u32 scaled_height = 0;
  GuestRows destination;  // the rows of blocks
};
