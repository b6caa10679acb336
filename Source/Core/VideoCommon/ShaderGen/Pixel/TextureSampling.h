#pragma once

#include "VideoCommon/ShaderGen/HostShaderFlags.h"

class ShaderCode;

/// Defines `int4 sampleTexture(uint texmap, sampler2DArray tex, int2 uv, int layer)`, whose `uv` is
/// in 1/128 of a texel. It uses the host's sampler, or with manual sampling does the hardware's own
/// arithmetic on single texels.
void WriteSampleTexture(ShaderCode& out, HostShaderFlags host);

/// Declares `fixpoint_uvN` in those units, from the coordinates named `prefix` + "texN".
void WriteFixedPointCoordinates(ShaderCode& out, const char* prefix, u32 texgens);
