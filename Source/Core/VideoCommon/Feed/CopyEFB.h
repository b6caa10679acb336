#pragma once

#include "Common/Types.h"
#include "VideoCommon/Registers/TextureFormats.h"

/// What an EFB copy needs beside the copy registers.
struct EFBCopyRequest
{
  u32 address = 0;
  EFBCopyFormat format = EFBCopyFormat::XFB;
  bool intensity = false;  // takes the place of red; not in an XFB
  float gamma = 1.0f;
  float y_scale = 1.0f;  // rows made of one row of the EFB; only in an XFB
};

/// Copies the rectangle of the copy registers to guest memory: the depths while the pixel format is
/// `Z24`, else the colours. One that can't be made is logged and dropped. Video thread.
void CopyEFB(const EFBCopyRequest& request);
