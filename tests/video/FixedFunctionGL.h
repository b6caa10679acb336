#pragma once

#include <vector>

#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>

#include "Common/Types.h"

// clang-format off
#define FIXED_FUNCTION_GL_CALLS(X) \
  X(Begin) X(BindFramebuffer) X(BindRenderbuffer) X(BlendEquation) X(BlendFunc) X(Clear) \
  X(ClearColor) X(ClearDepth) X(Color4ubv) X(CullFace) X(DepthFunc) X(Disable) X(Enable) X(End) \
  X(Finish) X(FramebufferRenderbuffer) X(FrontFace) X(GenFramebuffers) X(GenRenderbuffers) \
  X(GetString) X(LogicOp) X(ReadPixels) X(RenderbufferStorage) X(TexCoord2f) X(TexImage2D) \
  X(TexParameteri) X(Vertex4f) X(Viewport)
// clang-format on

/// Mesa's fixed-function OpenGL without a window: a rasteriser that nobody here wrote. It draws
/// into a square whose rows count as the EFB's do. The context is current on the constructing
/// thread.
class FixedFunctionGL
{
public:
  /// A power of two, so that positions on sixteenths of a pixel reach the rasteriser unrounded.
  static constexpr int SIZE = 1024;

  /// `driver` is "llvmpipe" or "softpipe"; the first object of a process decides. Throws
  /// `std::runtime_error` when that driver doesn't start.
  explicit FixedFunctionGL(const char* driver);
  ~FixedFunctionGL();
  FixedFunctionGL(const FixedFunctionGL&) = delete;
  FixedFunctionGL& operator=(const FixedFunctionGL&) = delete;

  /// A vertex at a position in EFB pixels and a depth from 0 to 1, moved so that OpenGL, which
  /// samples at 8/16 of a pixel, sees what the emulated GPU sees at 9/16.
  void PixelVertex(float x, float y, float depth, float w = 1) const;
  /// Red, green, blue and alpha of each pixel of the square's corner at (0, 0).
  std::vector<u8> ReadColours(int width, int height) const;

#define DECLARE_CALL(name) decltype(&gl##name) name = nullptr;
  FIXED_FUNCTION_GL_CALLS(DECLARE_CALL)
#undef DECLARE_CALL

private:
  void Attach(GLenum attachment, GLenum format) const;

  void* m_display;
  void* m_context;
};
