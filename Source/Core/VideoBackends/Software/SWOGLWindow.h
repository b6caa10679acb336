#pragma once

#include <memory>

#include "Common/Types.h"

class GLInterfaceContext;
struct WindowSystemInfo;
namespace SW
{
class SWTexture;
}

/// Shows the software renderer's pictures, through a little OpenGL.
class SWOGLWindow
{
public:
  /// Null, after an alert, when there is no OpenGL 3.1.
  static std::unique_ptr<SWOGLWindow> Create(const WindowSystemInfo& window_system);
  ~SWOGLWindow();

  GLInterfaceContext& GetContext() const { return *m_context; }
  bool IsHeadless() const;
  void ShowImage(const SW::SWTexture& image);

private:
  bool Initialize(const WindowSystemInfo& window_system);

  // They go with the context.
  u32 m_program = 0;
  u32 m_texture = 0;
  u32 m_vertex_array = 0;
  std::unique_ptr<GLInterfaceContext> m_context;
};
