#pragma once

#include <string_view>

#include "VideoCommon/ShaderGen/LightingUid.h"

class ShaderCode;

// The transform unit's lighting, for vertex shaders and, with per-pixel lighting, for pixel
// shaders. All of these texts need `VSBlock`.

/// Defines `pelorin_calculate_lighting_chn0` and `pelorin_calculate_lighting_chn1`.
void WriteChannelLightingFunctions(ShaderCode& out, const lighting_channels_uid_data& uid);

/// Fills in the lights, materials and ambient colours of `frag_input` for a mod's pixel shader.
void WriteCustomLightingData(ShaderCode& out, const lighting_channels_uid_data& uid);

/// Defines `CalculateLighting`, which the loop calls.
void WriteUberCalculateLighting(ShaderCode& out);

/// Expressions of the shader that the loop stands in.
struct UberLightingOperands
{
  std::string_view pos;
  std::string_view normal;
  std::string_view in_color_0, in_color_1;
  std::string_view out_color_0, out_color_1;
};
/// Lights both channels as the registers in the uniforms say.
void WriteUberLightingLoop(ShaderCode& out, const UberLightingOperands& operands);
