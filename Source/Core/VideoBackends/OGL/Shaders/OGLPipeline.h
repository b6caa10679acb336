#pragma once

#include <memory>
#include <span>

#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"

namespace OGL
{
/// OpenGL has no pipelines: this is a program, and the state that the renderer sets with it.
/// Its vertex format must live for as long as it is drawn with.
class OGLPipeline final : public AbstractPipeline
{
public:
  static std::unique_ptr<OGLPipeline> Create(const AbstractPipelineConfig& config,
                                             std::span<const u8> cache_data);
  /// Takes one reference to the program over.
  OGLPipeline(const AbstractPipelineConfig& config, PipelineProgram* program);
  ~OGLPipeline() override;

  /// The binary's format word, then the binary. Of the pipelines that share a program only the
  /// first that is asked answers.
  std::vector<u8> GetCacheData() const override;

  const OGLNativeVertexFormat* GetVertexFormat() const { return m_vertex_format; }
  const GLProgramHandles& GetProgram() const { return m_program->handles; }
  GLenum GetGLPrimitive() const { return m_gl_primitive; }

private:
  const OGLNativeVertexFormat* const m_vertex_format;
  PipelineProgram* const m_program;
  const GLenum m_gl_primitive;
};
}  // namespace OGL
