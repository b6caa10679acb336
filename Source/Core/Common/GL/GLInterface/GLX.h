#pragma once

#include <memory>
#include <optional>
#include <span>

#include "Common/GL/GLInterface/LostWindowGuard.h"
#include "Common/GL/GLInterfaceContext.h"

// Xlib's headers stay in the source file: their macros (None, Always, Status) break enumerations.
struct _XDisplay;
struct __GLXcontextRec;
struct __GLXFBConfigRec;

/// A context on an X11 window or, when it is shared, on a pbuffer of one pixel.
/// The display connection is the caller's and must outlive it.
class GLXInterfaceContext : public GLInterfaceContext
{
public:
  ~GLXInterfaceContext() override;

  bool IsHeadless() const override { return m_window_handle == 0; }
  std::unique_ptr<GLInterfaceContext> CreateSharedContext() override;
  bool MakeCurrent() override;
  bool ClearCurrent() override;
  bool Update() override;
  void UpdateSurface(void* window_handle) override;
  void Swap() override;
  void SwapInterval(int interval) override;
  void* GetFuncAddress(const std::string& name) override;
  bool Initialize(const WindowSystemInfo& window, bool stereo, bool core) override;

protected:
  using Config = __GLXFBConfigRec*;
  using Context = __GLXcontextRec*;

  /// The newest core profile from 4.6 down to 3.2, or null.
  virtual Context CreateCoreContext(Config config, Context share);
  /// Null when the driver refuses. The list of attributes ends with 0.
  Context CreateContextWith(Config config, Context share, std::span<const int> attributes);

private:
  using XID = unsigned long;

  void LoadExtensions();
  bool UpgradeToCoreContext();
  void DeleteContext();
  void DestroyDrawable(XID drawable);

  _XDisplay* m_display = nullptr;
  int m_screen = 0;
  /// 0 for a shared context.
  XID m_window_handle = 0;
  /// Of the colours, in bits.
  int m_window_depth = 0;
  std::unique_ptr<LostWindowGuard> m_window_guard;
  bool m_window_lost = false;
  /// What GLX made of the window, or the pbuffer.
  XID m_drawable = 0;
  Config m_config = nullptr;
  Context m_rc = nullptr;
  /// The interval belongs to a drawable, so a new window must be told again.
  std::optional<int> m_swap_interval;

  // Loaded only for a core context; null where the driver lacks the extension.
  void (*m_swap_interval_ext)(_XDisplay*, XID, int) = nullptr;
  int (*m_swap_interval_mesa)(unsigned) = nullptr;
  Context (*m_create_context_attribs)(_XDisplay*, Config, Context, int, const int*) = nullptr;
  XID (*m_create_pbuffer)(_XDisplay*, Config, const int*) = nullptr;
};
