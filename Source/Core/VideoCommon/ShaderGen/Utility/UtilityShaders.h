#pragma once

#include <algorithm>
#include <string>

#include "Common/Math/Rectangle.h"
#include "VideoCommon/Registers/EFBReinterpretType.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/ShaderGen/ShaderConstants.h"

// The small fixed shaders with which the video core draws for itself, for the API and the
// capabilities in `g_backend_info`.

/// A size as the shaders of users and mods get it: width and height, and then their reciprocals.
inline float4 ToResolution(int width, int height)
{
  const float x = float(std::max(width, 1)), y = float(std::max(height, 1));
  return {x, y, 1 / x, 1 / y};
}

struct alignas(16) ClearUniforms
{
  float4 clear_color;
  float clear_depth;
};

struct alignas(16) ImGuiUniforms
{
  float2 u_rcp_viewport_size_mul2;  // 2 / size
};

/// The source rectangle, normalised.
struct alignas(16) TextureCopyUniforms
{
  static TextureCopyUniforms ForRegion(const Common::Rectangle<int>& region, u32 texture_width,
                                       u32 texture_height)
  {
    const float x = 1.0f / float(texture_width), y = 1.0f / float(texture_height);
    return {{region.left * x, region.top * y}, {region.GetWidth() * x, region.GetHeight() * y}};
  }

  float2 src_offset;
  float2 src_size;
};

// These three need no vertex buffer: three vertices cover the target.
std::string GenerateClearVertexShader();
std::string GenerateScreenQuadVertexShader();
std::string GenerateTextureCopyVertexShader();

/// Takes a clip-space position whose w is the size of the point, and a colour.
std::string GenerateEfbPokeVertexShader();
/// Takes a position in pixels, a coordinate and a colour.
std::string GenerateImGuiVertexShader();

/// Draws each triangle into both layers of a stereo target. HLSL for Direct3D; empty for Metal.
std::string GeneratePassthroughGeometryShader(u32 texcoords, u32 colors);

std::string GenerateColorPixelShader();
std::string GenerateTextureCopyPixelShader();
std::string GenerateImGuiPixelShader(bool linear_output);
/// Colour from sampler 0, depth from sampler 1.
std::string GenerateEfbRestorePixelShader();
/// The average of the samples.
std::string GenerateColorResolvePixelShader(u32 samples);
/// The least of the samples.
std::string GenerateDepthResolvePixelShader(u32 samples);

/// Reads the EFB's 24 bits of colour in another pixel format.
std::string GenerateFramebufferConversionPixelShader(EFBReinterpretType kind, u32 samples);
/// Reads the bits of a decoded texture as another format of the same texel size. For a format that
/// it doesn't know it logs and gives a text that no compiler takes.
std::string GenerateTextureReinterpretPixelShader(TextureFormat from, TextureFormat to);
