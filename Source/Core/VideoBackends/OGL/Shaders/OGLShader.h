#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"

class ShaderIncludeHandler;

namespace OGL
{
/// A compiled shader; of the compute stage, a linked program.
class OGLShader final : public AbstractShader
{
public:
  /// Null when the text doesn't compile.
  static std::unique_ptr<OGLShader> CreateFromSource(ShaderStage stage, std::string_view source,
                                                     ShaderIncludeHandler* include_handler,
                                                     std::string_view name);
  OGLShader(ShaderStage stage, std::string source);

  /// Unlike a name of OpenGL, never given to another shader.
  u64 GetId() const { return m_id; }
  GLuint GetGLShader() const { return m_shader; }
  GLuint GetComputeProgram() const { return m_program.program; }
  /// With its includes in place.
  const std::string& GetSource() const { return m_source; }
  /// Held while a program is linked with it: Mesa may compile the shader anew then, under the hands
  /// of another thread's link. Taken in the order vertex, pixel, geometry.
  std::mutex& GetLinkLock() const { return m_link_lock; }

private:
  bool Build(std::string_view name);

  const u64 m_id = ProgramShaderCache::NextShaderUniqueId();
  const std::string m_source;
  GLShader m_shader;
  GLProgramHandles m_program;
  mutable std::mutex m_link_lock;
};
}  // namespace OGL
