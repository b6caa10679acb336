#pragma once

#include <array>
#include <string>

#include "Common/Types.h"
#include "VideoCommon/ShaderGen/CustomShaderTexts.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

// The shaders of a pass that draws a mod's material over a whole texture. The mod's code defines
// `process_vertex` or `process_fragment`; where there is no code, the pass copies `samp0`.

/// The start of their uniform block. The mod's own members follow.
struct MaterialPassUniforms
{
  // Width, height and their reciprocals.
  float4 source_resolution;
  float4 target_resolution;
  float4 window_resolution;
  float4 source_region;  // x, y, width, height
  alignas(16) s32 source_layer;
  alignas(16) u32 time;  // emulated milliseconds
  alignas(16) s32 graphics_api;
  alignas(16) u32 efb_scale;
};
static_assert(sizeof(MaterialPassUniforms) == 128);

std::string GeneratePostProcessingVertexShader(const CustomShaderTexts& custom);
std::string GeneratePostProcessingPixelShader(const CustomShaderTexts& custom);
