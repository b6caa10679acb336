#pragma once

#include <type_traits>
#include <utility>

#include "Common/GL/GLExtensions/GLFunctions.h"

namespace OGL
{
/// Owns one object of OpenGL, or none. A context that knows the object must be current when it
/// goes. The parameters are the entry points that delete and generate its kind.
template <typename Name, auto* destroy, auto generate = nullptr>
class GLObject
{
public:
  GLObject() = default;
  explicit GLObject(Name name) : m_name(name) {}
  GLObject(GLObject&& other) noexcept : m_name(std::exchange(other.m_name, {})) {}
  GLObject& operator=(GLObject other) noexcept
  {
    std::swap(m_name, other.m_name);
    return *this;
  }
  ~GLObject()
  {
    if (!m_name)
      return;
    if constexpr (std::is_invocable_v<decltype(*destroy), Name>)
      (*destroy)(m_name);
    else
      (*destroy)(1, &m_name);
  }

  static GLObject Generate()
  {
    GLObject object;
    (*generate)(1, &object.m_name);
    return object;
  }

  /// Zero when there is none.
  operator Name() const { return m_name; }

private:
  Name m_name{};
};

using GLBuffer = GLObject<GLuint, &glDeleteBuffers, &glGenBuffers>;
using GLFramebuffer = GLObject<GLuint, &glDeleteFramebuffers, &glGenFramebuffers>;
using GLSampler = GLObject<GLuint, &glDeleteSamplers, &glGenSamplers>;
using GLTexture = GLObject<GLuint, &glDeleteTextures, &glGenTextures>;
using GLVertexArray = GLObject<GLuint, &glDeleteVertexArrays, &glGenVertexArrays>;
using GLProgram = GLObject<GLuint, &glDeleteProgram>;
using GLShader = GLObject<GLuint, &glDeleteShader>;
using GLFence = GLObject<GLsync, &glDeleteSync>;

/// A fence behind all commands so far.
inline GLFence InsertFence()
{
  return GLFence(glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0));
}

/// Waits for the fence, if there is one, and deletes it.
inline void ConsumeFence(GLFence& fence)
{
  if (fence)
    glClientWaitSync(fence, GL_SYNC_FLUSH_COMMANDS_BIT, GL_TIMEOUT_IGNORED);
  fence = {};
}
}  // namespace OGL
