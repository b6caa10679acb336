/*
 * Ties a pipeline configuration to a linked GL program obtained from ProgramShaderCache, and
 * exports that program's binary for a disk cache. Create gets the program, the pipeline uses it
 * for its lifetime, and the destructor releases it again.
 */
#include "VideoBackends/OGL/Shaders/OGLPipeline.h"

#include <cstring>

#include "VideoBackends/OGL/OGLGfx.h"
#include "VideoBackends/OGL/OGLNativeVertexFormat.h"
#include "VideoBackends/OGL/Shaders/OGLShader.h"
#include "VideoBackends/OGL/Shaders/SharedContextAsyncShaderCompiler.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace OGL
{
namespace
{
// Indexed by PrimitiveKind, so the order must match that enum.
constexpr GLenum PRIMITIVES[] = {GL_POINTS, GL_LINES, GL_TRIANGLES, GL_TRIANGLE_STRIP};
}

std::unique_ptr<OGLPipeline> OGLPipeline::Create(const AbstractPipelineConfig& config,
                                                 std::span<const u8> cache_data)
{
  PipelineProgram* const program = ProgramShaderCache::GetPipelineProgram(
      static_cast<const OGLNativeVertexFormat*>(config.vertex_format),
      static_cast<const OGLShader*>(config.vertex_shader),
      static_cast<const OGLShader*>(config.geometry_shader),
      static_cast<const OGLShader*>(config.pixel_shader), cache_data);
  // A pipeline is made only around a program that exists, as its other methods use m_program
  // without a check.
  return program ? std::make_unique<OGLPipeline>(config, program) : nullptr;
}

OGLPipeline::OGLPipeline(const AbstractPipelineConfig& config, PipelineProgram* program)
    : AbstractPipeline(config),
      m_vertex_format(static_cast<const OGLNativeVertexFormat*>(config.vertex_format)),
      m_program(program),
      m_gl_primitive(PRIMITIVES[u32(PrimitiveKind(config.rasterization_state.primitive_type))])
{
}

OGLPipeline::~OGLPipeline()
{
  // What a worker destroys has never reached the renderer.
  if (!tls_on_worker_context && g_gfx)
    GetOGLGfx()->UnbindPipeline(this);
  // Comes after the unbinding, so the renderer lets go of the pipeline before its program is
  // released.
  ProgramShaderCache::ReleasePipelineProgram(m_program);
}

std::vector<u8> OGLPipeline::GetCacheData() const
{
  // The flag also marks a binary that has been handed out, so the data is returned at most once
  // for a program.
  if (!g_backend_info.supports_pipeline_cache_data || m_program->loaded_from_binary)
    return {};

  const GLuint program = m_program->handles.program;
  GLint length = 0;
  glGetProgramiv(program, GL_PROGRAM_BINARY_LENGTH, &length);
  if (length <= 0)
    return {};

  GLenum format = 0;
  GLsizei written = 0;
  // The format is stored ahead of the binary because GL needs it to load the bytes again. A length
  // of 1000 takes 1004 bytes, and if only 990 are written, the result shrinks to 994.
  std::vector<u8> data(sizeof(format) + length);
  glGetError();  // an earlier error must not pass for this call's
  glGetProgramBinary(program, length, &written, &format, data.data() + sizeof(format));
  if (glGetError() != GL_NO_ERROR || written == 0)
    return {};

  std::memcpy(data.data(), &format, sizeof(format));
  data.resize(sizeof(format) + written);
  // Set only on success, so a failed attempt can be repeated later.
  m_program->loaded_from_binary = true;
  return data;
}
}  // namespace OGL
