#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/ShaderGen/Spirv.h"

// From the generators' GLSL through SPIR-V to HLSL, on any thread. A step that fails has said why.
namespace D3DCommon
{
/// The text of a geometry shader is HLSL already, and comes back as it is.
std::optional<std::string> TranslateToHLSL(D3D_FEATURE_LEVEL level, ShaderStage stage,
                                           std::string_view source, ShaderIncludeHandler* includes);

/// Nothing for a geometry shader.
std::optional<Spirv::Code> CompileGlslToSpirv(ShaderStage stage, std::string_view source,
                                              ShaderIncludeHandler* includes);
/// Nothing when the code uses what the level's shader model lacks.
std::optional<std::string> ConvertSpirvToHLSL(Spirv::Code code, D3D_FEATURE_LEVEL level);

/// 40 for 4.0.
u32 GetShaderModel(D3D_FEATURE_LEVEL level);
}  // namespace D3DCommon
