/*
 * Runs Mesa's software OpenGL on a surfaceless EGL display and draws into a framebuffer object, as
 * no window supplies one. The constructor works in a fixed order: environment, display, context,
 * function pointers, then the attachments, since each step needs those before it. A caller then
 * issues the loaded calls itself, places vertices with PixelVertex and fetches the result with
 * ReadColours.
 */
#include "video/FixedFunctionGL.h"

#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string>

#include <EGL/egl.h>
#include <EGL/eglext.h>

FixedFunctionGL::FixedFunctionGL(const char* driver)
{
  // Mesa reads both variables while it starts, so they must be set before eglInitialize.
  setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
  setenv("GALLIUM_DRIVER", driver, 1);
  m_display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
  if (!eglInitialize(m_display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API))
    throw std::runtime_error("Mesa's surfaceless EGL display doesn't start");
  m_context = eglCreateContext(m_display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, nullptr);
  if (!m_context || !eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, m_context))
    throw std::runtime_error("Mesa gives no OpenGL context");

#define LOAD_CALL(name) name = reinterpret_cast<decltype(name)>(eglGetProcAddress("gl" #name));
  FIXED_FUNCTION_GL_CALLS(LOAD_CALL)
#undef LOAD_CALL
  if (!std::strstr(reinterpret_cast<const char*>(GetString(GL_RENDERER)), driver))
    throw std::runtime_error(std::string("The OpenGL driver is not ") + driver);

  GLuint framebuffer;
  GenFramebuffers(1, &framebuffer);
  BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
  Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8);
  Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24);
  Viewport(0, 0, SIZE, SIZE);
  Disable(GL_DITHER);
}

FixedFunctionGL::~FixedFunctionGL()
{
  // The display stays open: closing it unloads the driver, whose memory then counts as leaked.
  eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  eglDestroyContext(m_display, m_context);
}

void FixedFunctionGL::Attach(GLenum attachment, GLenum format) const
{
  GLuint buffer;
  GenRenderbuffers(1, &buffer);
  BindRenderbuffer(GL_RENDERBUFFER, buffer);
  RenderbufferStorage(GL_RENDERBUFFER, format, SIZE, SIZE);
  FramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
}

void FixedFunctionGL::PixelVertex(float x, float y, float depth, float w) const
{
  // A position of 8 9/16 becomes 8.5, the centre that OpenGL samples. Multiplying by w below
  // undoes the later perspective division, so the vertex stays on its pixel.
  const auto normalised = [](float pixels) { return (pixels - 1.0f / 16) * 2 / SIZE - 1; };
  Vertex4f(normalised(x) * w, normalised(y) * w, (depth * 2 - 1) * w, w);
}

std::vector<u8> FixedFunctionGL::ReadColours(int width, int height) const
{
  std::vector<u8> bytes(std::size_t(width) * height * 4);
  // Four-byte pixels fit OpenGL's default row alignment of 4, so the rows arrive without padding.
  ReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
  return bytes;
}
