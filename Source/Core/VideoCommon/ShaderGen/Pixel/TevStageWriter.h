#pragma once

#include "VideoCommon/ShaderGen/PixelShaderUid.h"

class ShaderCode;

/// The texture environment of a specialised shader, unrolled: from `col0`, `col1`, `layer` and
/// `frag_input` to the last stage's result in `prev` and the last texel in `rawtextemp`.
void WriteTevStages(ShaderCode& out, const pixel_shader_uid_data& uid);

/// The low bits of an indirect texel, which are bump alpha and no part of the offset.
constexpr u32 BumpAlphaBits(IndTexFormat format)
{
  return format == IndTexFormat::ITF_8 ? 0 : u32(format) + 2;
}

/// How far the bump alpha is shifted to stand at the top of its byte.
constexpr u32 BumpAlphaShift(IndTexFormat format)
{
  return format == IndTexFormat::ITF_8 ? 0 : 8 - BumpAlphaBits(format);
}

constexpr int IndirectBias(IndTexFormat format)
{
  return format == IndTexFormat::ITF_8 ? -128 : 1;
}
