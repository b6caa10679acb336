/*
 * Turns a shader's UID into a shader object of the renderer. The type of the UID picks the
 * overload; each one generates source text from the UID's data, the API and the host flags, and
 * passes it to `g_gfx` with the matching stage. Nothing is cached, so each call generates and
 * compiles anew, and the caller owns the result. `g_gfx` must exist before the first call.
 */
#include "VideoCommon/Pipelines/CompileShader.h"

#include <fmt/core.h>

#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"

namespace VideoCommon
{
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const VertexShaderUid& uid)
{
  // The generated code is a temporary that lives until the whole statement ends, so its buffer
  // outlasts the call.
  return g_gfx->CreateShaderFromSource(ShaderStage::Vertex,
                                       GenerateVertexShaderCode(api, host, *uid).GetBuffer());
}

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const GeometryShaderUid& uid)
{
  // The name is the fourth argument, so the third has to be given as null to reach it.
  return g_gfx->CreateShaderFromSource(
      ShaderStage::Geometry, GenerateGeometryShaderCode(api, host, *uid).GetBuffer(), nullptr,
      fmt::format("Geometry shader: {}", FormatGeometryShaderUid(host, *uid)));
}

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const PixelShaderUid& uid)
{
  return g_gfx->CreateShaderFromSource(ShaderStage::Pixel,
                                       GeneratePixelShaderCode(api, host, *uid).GetBuffer());
}

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const UberShader::VertexShaderUid& uid)
{
  // The UID's data serves twice: as input of the generator and, formatted, as the shader's name.
  return g_gfx->CreateShaderFromSource(ShaderStage::Vertex,
                                       UberShader::GenVertexShader(api, host, *uid).GetBuffer(),
                                       nullptr, fmt::format("{}", *uid));
}

std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const UberShader::PixelShaderUid& uid)
{
  return g_gfx->CreateShaderFromSource(ShaderStage::Pixel,
                                       UberShader::GenPixelShader(api, host, *uid).GetBuffer(),
                                       nullptr, fmt::format("{}", *uid));
}
}  // namespace VideoCommon
