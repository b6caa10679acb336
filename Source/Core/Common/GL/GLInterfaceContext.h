#pragma once

#include <memory>
#include <string>

#include "Common/Types.h"

struct WindowSystemInfo;

enum class GLInterfaceMode : s32
{
  NotSet = 0,
  OpenGL = 1,
  OpenGLES = 2,
};

/// The window system's side of OpenGL: one context, and the surface that it draws on.
/// A context is current on at most one thread, and only that thread uses it.
class GLInterfaceContext
{
public:
  /// A context on the window's surface, current on this thread; null when there is none to be had.
  static std::unique_ptr<GLInterfaceContext> Create(const WindowSystemInfo& window, bool stereo,
                                                    bool core, bool prefer_gles);

  GLInterfaceContext() = default;
  virtual ~GLInterfaceContext() = default;
  GLInterfaceContext(const GLInterfaceContext&) = delete;
  GLInterfaceContext& operator=(const GLInterfaceContext&) = delete;

  GLInterfaceMode GetMode() const { return m_mode; }
  bool IsGLES() const { return m_mode == GLInterfaceMode::OpenGLES; }
  u32 GetBackbufferWidth() const { return m_backbuffer_width; }
  u32 GetBackbufferHeight() const { return m_backbuffer_height; }

  virtual bool IsHeadless() const { return true; }
  /// A context without a window that shares this one's objects, for another thread; or null.
  virtual std::unique_ptr<GLInterfaceContext> CreateSharedContext() { return nullptr; }
  virtual bool MakeCurrent() { return false; }
  virtual bool ClearCurrent() { return false; }
  /// Reads the size of the window anew. False without one; the first time that it is gone, an alert
  /// says so.
  virtual bool Update() { return !IsHeadless(); }
  /// Moves over to another window, if its colours have the same depth.
  virtual void UpdateSurface(void* /*window_handle*/) {}
  virtual void Swap() {}
  virtual void SwapInterval(int /*interval*/) {}
  virtual void* GetFuncAddress(const std::string& /*name*/) { return nullptr; }
  virtual bool Initialize(const WindowSystemInfo&, bool /*stereo*/, bool /*core*/) { return false; }

protected:
  GLInterfaceMode m_mode = GLInterfaceMode::NotSet;
  u32 m_backbuffer_width = 0;
  u32 m_backbuffer_height = 0;
  bool m_is_shared = false;
};
