/*
 * Puts a finished picture on the screen by uploading it to a texture and drawing that over the
 * whole viewport. Create hands out a window only after Initialize has made the context, loaded the
 * OpenGL functions and built the program, texture and vertex array. ShowImage relies on all of
 * these and repeats the upload for each picture.
 */
#include "VideoBackends/Software/SWOGLWindow.h"

#include <string>

#include "Common/Alert.h"
#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Common/Log.h"
#include "VideoBackends/Software/SWTexture.h"

namespace
{
// The texture repeats, so negative coordinates turn it: its rows count from the top.
constexpr const char* VERTEX_SHADER = R"(out vec2 TexCoord;
void main() {
	vec2 rawpos = vec2(gl_VertexID & 1, (gl_VertexID & 2) >> 1);
	gl_Position = vec4(rawpos * 2.0 - 1.0, 0.0, 1.0);
	TexCoord = vec2(rawpos.x, -rawpos.y);
}
)";

constexpr const char* FRAGMENT_SHADER = R"(in vec2 TexCoord;
out vec4 ColorOut;
uniform sampler2D samp;
void main() {
	ColorOut = texture(samp, TexCoord);
}
)";
}  // namespace

std::unique_ptr<SWOGLWindow> SWOGLWindow::Create(const WindowSystemInfo& window_system)
{
  auto window = std::make_unique<SWOGLWindow>();
  if (window->Initialize(window_system))
    return window;
  // The half-built window is destroyed on return, with the context if it got that far.
  Common::ShowWarning(LogType::Video, "Failed to create OpenGL window");
  return nullptr;
}

SWOGLWindow::~SWOGLWindow() = default;

bool SWOGLWindow::IsHeadless() const
{
  return m_context->IsHeadless();
}

bool SWOGLWindow::Initialize(const WindowSystemInfo& window_system)
{
  m_context = GLInterfaceContext::Create(window_system, /*stereo=*/false, /*core=*/true,
                                         /*prefer_gles=*/false);
  if (!m_context)
    return false;
  if (!GLExtensions::Init(m_context.get()))
  {
    LogError(LogType::Video, "GLExtensions::Init failed!Does your video card support OpenGL 2.0?");
    return false;
  }
  if (GLExtensions::GetGLVersion() < 310)
  {
    LogError(LogType::Video, "OpenGL Version {} detected, but at least 3.1 is required.",
             GLExtensions::GetGLVersion());
    return false;
  }

  // GLSL wants the version line first, so it is joined on here, and the same shader bodies serve
  // both dialects.
  const std::string header =
      m_context->IsGLES() ? "#version 300 es\nprecision highp float;\n" : "#version 140\n";
  m_program = GLHelpers::BuildProgram(header + VERTEX_SHADER, header + FRAGMENT_SHADER);
  glUseProgram(m_program);
  // Sets the program in use, so it has to follow glUseProgram.
  glUniform1i(glGetUniformLocation(m_program, "samp"), 0);

  glGenTextures(1, &m_texture);
  // A new context has unit 0 active, so the texture stays bound where the sampler looks.
  glBindTexture(GL_TEXTURE_2D, m_texture);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
  // The default filter expects mipmaps; with level 0 alone the texture would be incomplete.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);

  // It stays empty, but a core context draws nothing without one.
  glGenVertexArrays(1, &m_vertex_array);
  return true;
}

void SWOGLWindow::ShowImage(const SW::SWTexture& image)
{
  if (!m_context->Update())
    return;
  glViewport(0, 0, m_context->GetBackbufferWidth(), m_context->GetBackbufferHeight());

  // Unit 0, which the shader reads, holds the same texture.
  glActiveTexture(GL_TEXTURE0 + 9);
  glBindTexture(GL_TEXTURE_2D, m_texture);
  glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
  // Counted in texels, not bytes.
  glPixelStorei(GL_UNPACK_ROW_LENGTH, image.GetWidth());
  // Storage is specified anew each time, so pictures may differ in size.
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, image.GetWidth(), image.GetHeight(), 0, GL_RGBA,
               GL_UNSIGNED_BYTE, image.GetData(0, 0).data());

  glUseProgram(m_program);
  glBindVertexArray(m_vertex_array);
  // Vertices 0 to 3 become the corners (0,0), (1,0), (0,1) and (1,1). Vertex 2, at the top left,
  // samples at height -1, which repeats to 0, the first row.
  glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
  m_context->Swap();
}
