#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/ShaderGen/GeometryShaderUid.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

class AbstractShader;

// Whole shaders made of a shader asset's sources: with a UID for that draw of the emulated GPU,
// without one for a pass over a texture. Null when the renderer refuses the text. `defines` says
// which samplers the material fills. Any thread that may compile.
namespace VideoCommon
{
struct ShaderData;

std::unique_ptr<AbstractShader> GenerateCustomPixelShader(const std::optional<PixelShaderUid>& uid,
                                                          std::string_view defines, APIType api,
                                                          HostShaderFlags host,
                                                          const ShaderData& shader);
std::unique_ptr<AbstractShader> GenerateCustomVertexShader(
    const std::optional<VertexShaderUid>& uid, std::string_view defines, APIType api,
    HostShaderFlags host, const ShaderData& shader);
std::unique_ptr<AbstractShader> CreateCustomGeometryShader(
    const std::optional<GeometryShaderUid>& uid, APIType api, HostShaderFlags host);
}  // namespace VideoCommon
