/*
 * Small helpers over the loaded OpenGL functions. They need a current context for which
 * `GLExtensions::Init` has run, since they call through its pointers and one of them reads its
 * version.
 */
#include "Common/GL/GLHelpers.h"

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLInterfaceContext.h"

namespace GLHelpers
{
namespace
{
constexpr GLuint RESTART_INDEX = 0xFFFF;

void Compile(GLuint shader, const std::string& source)
{
  const char* const text = source.c_str();
  glShaderSource(shader, 1, &text, nullptr);
  glCompileShader(shader);
}
}  // namespace

GLuint BuildProgram(const std::string& vertex_source, const std::string& fragment_source)
{
  const GLuint vertex_shader = glCreateShader(GL_VERTEX_SHADER);
  const GLuint fragment_shader = glCreateShader(GL_FRAGMENT_SHADER);
  const GLuint program = glCreateProgram();
  Compile(vertex_shader, vertex_source);
  Compile(fragment_shader, fragment_source);
  glAttachShader(program, vertex_shader);
  glAttachShader(program, fragment_shader);
  glLinkProgram(program);
  // They live on until the program goes.
  glDeleteShader(vertex_shader);
  glDeleteShader(fragment_shader);
  return program;
}

void EnablePrimitiveRestart(const GLInterfaceContext* context)
{
  // OpenGL ES has no index to choose: it takes the largest value of the index type, which is
  // 0xFFFF only for 16-bit indices.
  if (context->IsGLES())
  {
    glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
  }
  else if (GLExtensions::GetGLVersion() < 310)
  {
    // Restart became core in 3.1; before that it is client state of an NVIDIA extension.
    glEnableClientState(GL_PRIMITIVE_RESTART_NV);
    glPrimitiveRestartIndexNV(RESTART_INDEX);
  }
  else
  {
    glEnable(GL_PRIMITIVE_RESTART);
    glPrimitiveRestartIndex(RESTART_INDEX);
  }
}

GLint GetInteger(GLenum name)
{
  // A refused query leaves the variable untouched, hence the zero. Ask only for names that yield a
  // single value, as there is room for no more.
  GLint value = 0;
  glGetIntegerv(name, &value);
  return value;
}
}  // namespace GLHelpers
