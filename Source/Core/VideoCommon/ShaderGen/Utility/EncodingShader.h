#pragma once

#include <string>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/EfbCopyToRamParams.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"
#include "VideoCommon/ShaderGen/Utility/CopyFilter.h"

struct alignas(16) EfbCopyToRamUniforms
{
  int4 position;  // xy: the source's origin; w: the step between samples, both in EFB pixels
  float y_scale;
  float gamma_rcp;
  float2 clamp_tb;  // the top and the bottom of what the filter may read, normalised
  CopyFilterCoefficients filter_coefficients;
};

/// How many texels go into one pixel of the encoder's target. Alerts for an invalid format.
int GetEncodedSampleCount(EFBCopyFormat format);

/// The pixel shader of an EFB copy to guest memory. It draws into an RGBA8 target, whose rows then
/// are the rows of blocks of the guest's texture, byte for byte.
std::string GenerateEncodingShader(const EfbCopyToRamParams& params, APIType api);
