#pragma once

#include <span>
#include <string_view>

#include "Common/GL/GLExtensions/GLFunctions.h"
#include "VideoCommon/Gfx/AbstractShader.h"

namespace OGL::ProgramShaderCache
{
// What the driver says is logged. On a failure the texts go into a file, which an alert names.
// Any thread with a context.
bool VerifyShaderCompile(GLuint shader, ShaderStage stage, std::string_view header,
                         std::string_view source);
bool VerifyProgramLink(GLuint program, std::string_view header,
                       std::span<const std::string_view> sources);
}  // namespace OGL::ProgramShaderCache
