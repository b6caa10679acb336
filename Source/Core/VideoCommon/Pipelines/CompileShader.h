#pragma once

#include <memory>

#include "VideoCommon/Pipelines/PipelineUid.h"

class AbstractShader;

// From a UID to the renderer's shader, by the generator of its kind. Null when the renderer refuses
// the text. Any thread that may compile.
namespace VideoCommon
{
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const VertexShaderUid& uid);
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const GeometryShaderUid& uid);
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const PixelShaderUid& uid);
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const UberShader::VertexShaderUid& uid);
std::unique_ptr<AbstractShader> CompileShader(APIType api, HostShaderFlags host,
                                              const UberShader::PixelShaderUid& uid);
}  // namespace VideoCommon
