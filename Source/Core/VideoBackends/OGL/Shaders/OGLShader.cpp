/*
 * Turns shader text into a GL object in two steps, first putting the includes in place and then
 * building, and drops the half-made shader when the driver refuses it, so that callers get a
 * finished one or null.
 */
#include "VideoBackends/OGL/Shaders/OGLShader.h"

#include "VideoBackends/OGL/Driver/DebugOutput.h"
#include "VideoBackends/OGL/Shaders/ShaderIncludes.h"

namespace OGL
{
std::unique_ptr<OGLShader> OGLShader::CreateFromSource(ShaderStage stage, std::string_view source,
                                                       ShaderIncludeHandler* include_handler,
                                                       std::string_view name)
{
  auto shader = std::make_unique<OGLShader>(stage, ResolveShaderIncludes(include_handler, source));
  return shader->Build(name) ? std::move(shader) : nullptr;
}

OGLShader::OGLShader(ShaderStage stage, std::string source)
    : AbstractShader(stage), m_source(std::move(source))
{
}

bool OGLShader::Build(std::string_view name)
{
  // Compute has no other stage to be paired with, so it is linked at once and m_shader is not set.
  if (m_stage == ShaderStage::Compute)
  {
    if (!ProgramShaderCache::BuildComputeProgram(m_program, m_source))
      return false;
    LabelObject(GL_PROGRAM, m_program.program, name);
    return true;
  }

  m_shader = ProgramShaderCache::CompileShaderObject(m_stage, m_source);
  if (!m_shader)
    return false;
  LabelObject(GL_SHADER, m_shader, name);
  return true;
}
}  // namespace OGL
