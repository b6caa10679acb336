#include "Common/GL/GLInterface/GLX.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "Common/Alert.h"
#include "Common/Log.h"
#include "Common/Text.h"
#include "Common/WindowSystemInfo.h"

// Last, because of their macros.
#include <GL/glx.h>
#include <X11/Xlibint.h>

namespace
{
// Held by each call that speaks to the server, so that none gets another's errors. Only Xlib locks
// inside it. It may end the program there, so the end can come within a call.
std::recursive_mutex s_call_mutex;
std::atomic<bool> s_program_ends;

/// GLX takes a lock that Xlib frees as the program ends, and another thread may draw until then. So
/// the end waits for the call that is under way, though not for ever, and later ones are refused.
void EndCalls()
{
  s_program_ends = true;
  for (int wait = 0; wait < 1000; ++wait)
  {
    if (s_call_mutex.try_lock())
      return s_call_mutex.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/// Xlib's own answer to a refused request is to end the process. While a trap lives, the errors of
/// GLX on its display are noted instead, whichever thread meets them; all others go their usual
/// way.
class ErrorTrap
{
public:
  explicit ErrorTrap(Display* display) : m_display(display)
  {
    // With the answer, the errors of earlier requests have come too. They are not ours to swallow.
    int event = 0, error = 0;
    XQueryExtension(display, "GLX", &m_major_opcode, &event, &error);
    LockDisplay(display);
    m_handler.next = display->async_handlers;
    display->async_handlers = &m_handler;
    UnlockDisplay(display);
  }
  ~ErrorTrap()
  {
    LockDisplay(m_display);
    DeqAsyncHandler(m_display, &m_handler);
    UnlockDisplay(m_display);
  }

  bool Failed()
  {
    XSync(m_display, False);
    return m_failed;
  }

private:
  /// True takes the error out. Called with the display locked.
  static Bool Handle(Display*, xReply* reply, char*, int, XPointer self)
  {
    auto* const trap = reinterpret_cast<ErrorTrap*>(self);
    if (reply->error.type != X_Error || reply->error.majorCode != trap->m_major_opcode)
      return False;
    trap->m_failed = true;
    return True;
  }

  Display* const m_display;
  int m_major_opcode = 0;
  _XAsyncHandler m_handler{nullptr, Handle, reinterpret_cast<XPointer>(this)};
  std::atomic<bool> m_failed = false;
};

/// Whether the server took every request of `call`.
template <typename Call>
bool Succeeds(Display* display, Call call)
{
  const std::lock_guard lock(s_call_mutex);
  if (s_program_ends)
    return false;
  ErrorTrap trap(display);
  call();
  return !trap.Failed();
}

/// The result of `call`, or zero when the server refused one of its requests.
template <typename Call>
auto Attempt(Display* display, Call call)
{
  decltype(call()) result{};
  return Succeeds(display, [&] { result = call(); }) ? result : decltype(result){};
}

/// Of a window with a guard. Nothing when it is gone.
std::optional<XWindowAttributes> QueryWindow(Display* display, Window window)
{
  XWindowAttributes attributes;
  if (!XGetWindowAttributes(display, window, &attributes))
    return std::nullopt;
  return attributes;
}

bool HasGLX13(Display* display)
{
  int major = 0, minor = 0;
  return glXQueryVersion(display, &major, &minor) && std::pair(major, minor) >= std::pair(1, 3);
}

std::vector<GLXFBConfig> ListConfigs(Display* display, int screen, const int* attributes)
{
  int count = 0;
  GLXFBConfig* const list =
      Attempt(display, [&] { return glXChooseFBConfig(display, screen, attributes, &count); });
  if (!list)
    return {};
  std::vector<GLXFBConfig> configs(list, list + count);
  XFree(list);
  return configs;
}

/// A window has its visual from birth, so the choice is only among the configurations that use it.
GLXFBConfig ChooseWindowConfig(Display* display, int screen, Visual* visual, bool stereo)
{
  // clang-format off
  const int attributes[] = {GLX_DRAWABLE_TYPE, GLX_WINDOW_BIT | GLX_PBUFFER_BIT,
                            GLX_RENDER_TYPE,   GLX_RGBA_BIT,
                            GLX_DOUBLEBUFFER,  True,
                            GLX_STEREO,        stereo,
                            None};
  // clang-format on
  for (GLXFBConfig config : ListConfigs(display, screen, attributes))
  {
    int visual_id = 0;
    glXGetFBConfigAttrib(display, config, GLX_VISUAL_ID, &visual_id);
    if (VisualID(visual_id) == XVisualIDFromVisual(visual))
      return config;
  }
  return nullptr;
}

Window ToWindow(void* handle)
{
  return Window(reinterpret_cast<std::uintptr_t>(handle));
}

bool Fail(const Common::LocatedPattern<>& text)
{
  Common::ShowWarning(LogType::Alert, text);
  return false;
}
}  // namespace

GLXInterfaceContext::~GLXInterfaceContext()
{
  // A static object may stop the video core so late that every call is refused.
  if (s_program_ends)
    return;
  if (m_rc)
  {
    if (glXGetCurrentContext() == m_rc && !GLXInterfaceContext::ClearCurrent())
      LogNotice(LogType::Video, "Could not release drawing context.");
    DeleteContext();
  }
  if (m_drawable)
    DestroyDrawable(m_drawable);
}

void GLXInterfaceContext::DeleteContext()
{
  if (!Succeeds(m_display, [&] { glXDestroyContext(m_display, m_rc); }))
    LogError(LogType::Video, "Attempt to release rendering context failed.");
  m_rc = nullptr;
}

void GLXInterfaceContext::DestroyDrawable(XID drawable)
{
  const auto destroy = m_is_shared ? glXDestroyPbuffer : glXDestroyWindow;
  if (!Succeeds(m_display, [&] { destroy(m_display, drawable); }))
    LogError(LogType::Video, "Attempt to release device context failed.");
}

bool GLXInterfaceContext::Initialize(const WindowSystemInfo& window, bool stereo, bool core)
{
  m_display = static_cast<Display*>(window.display_connection);
  m_window_handle = ToWindow(window.render_surface);
  if (!m_display || !m_window_handle)
    return false;
  m_window_guard = std::make_unique<LostWindowGuard>(m_display, m_window_handle);
  const auto attributes = QueryWindow(m_display, m_window_handle);
  if (!attributes)
    return false;
  m_backbuffer_width = attributes->width;
  m_backbuffer_height = attributes->height;
  m_window_depth = attributes->depth;
  m_screen = XScreenNumberOfScreen(attributes->screen);

  if (!HasGLX13(m_display))
    return Fail("(1) Can't create an OpenGL Device context. Fail.");
  m_config = ChooseWindowConfig(m_display, m_screen, attributes->visual, stereo);
  if (!m_config)
    return Fail("(2) Can't find a suitable PixelFormat.");
  m_drawable = Attempt(
      m_display, [&] { return glXCreateWindow(m_display, m_config, m_window_handle, nullptr); });
  if (!m_drawable)
    return Fail("(3) Can't set the PixelFormat.");
  m_rc =
      Attempt(m_display, [&]
              { return glXCreateNewContext(m_display, m_config, GLX_RGBA_TYPE, nullptr, True); });
  if (!m_rc)
    return Fail("(4) Can't create an OpenGL rendering context.");
  m_mode = GLInterfaceMode::OpenGL;

  if (core && !UpgradeToCoreContext())
    return false;
  [[maybe_unused]] static const int s_registered = std::atexit(EndCalls);
  return MakeCurrent();
}

bool GLXInterfaceContext::UpgradeToCoreContext()
{
  if (!MakeCurrent())
    return Fail("(5) Can't make dummy GLX context current.");
  LoadExtensions();
  if (!ClearCurrent())
    return Fail("(6) Failed to switch out temporary context");

  if (const Context core = CreateCoreContext(m_config, nullptr))
  {
    DeleteContext();
    m_rc = core;
  }
  else
  {
    LogWarning(LogType::Video, "Failed to create a core OpenGL context. Using fallback context.");
  }
  return true;
}

void GLXInterfaceContext::LoadExtensions()
{
  // The address lookup answers every name, so only the list says what may be called.
  const char* const list = glXQueryExtensionsString(m_display, m_screen);
  const std::vector<std::string> extensions = Common::SplitString(list ? list : "", ' ');
  const auto load = [&]<typename Pointer>(Pointer* pointer, const char* extension, const char* name)
  {
    if (std::ranges::count(extensions, extension) != 0)
      *pointer = reinterpret_cast<Pointer>(GetFuncAddress(name));
  };
  load(&m_swap_interval_ext, "GLX_EXT_swap_control", "glXSwapIntervalEXT");
  load(&m_swap_interval_mesa, "GLX_MESA_swap_control", "glXSwapIntervalMESA");
  load(&m_create_context_attribs, "GLX_ARB_create_context", "glXCreateContextAttribsARB");
  m_create_pbuffer = glXCreatePbuffer;
}

GLXInterfaceContext::Context GLXInterfaceContext::CreateContextWith(Config config, Context share,
                                                                    std::span<const int> attributes)
{
  return Attempt(
      m_display,
      [&] { return m_create_context_attribs(m_display, config, share, True, attributes.data()); });
}

GLXInterfaceContext::Context GLXInterfaceContext::CreateCoreContext(Config config, Context share)
{
  if (!m_create_context_attribs)
  {
    LogWarning(LogType::Video, "Missing GLX_ARB_create_context extension");
    return nullptr;
  }

  constexpr std::pair<int, int> VERSIONS[] = {{4, 6}, {4, 5}, {4, 4}, {4, 3}, {4, 2},
                                              {4, 1}, {4, 0}, {3, 3}, {3, 2}};
  for (const auto& [major, minor] : VERSIONS)
  {
    // clang-format off
    const int attributes[] = {GLX_CONTEXT_PROFILE_MASK_ARB,  GLX_CONTEXT_CORE_PROFILE_BIT_ARB,
                              GLX_CONTEXT_FLAGS_ARB,         GLX_CONTEXT_FORWARD_COMPATIBLE_BIT_ARB,
                              GLX_CONTEXT_MAJOR_VERSION_ARB, major,
                              GLX_CONTEXT_MINOR_VERSION_ARB, minor,
                              None};
    // clang-format on
    if (const Context context = CreateContextWith(config, share, attributes))
    {
      LogInfo(LogType::Video, "GLX: Created a GL {}.{} core context", major, minor);
      return context;
    }
  }
  LogWarning(LogType::Video, "Unable to create a core OpenGL context of an acceptable version");
  return nullptr;
}

std::unique_ptr<GLInterfaceContext> GLXInterfaceContext::CreateSharedContext()
{
  if (!m_create_pbuffer)
  {
    LogError(LogType::Video, "Missing GLX_ARB_pbuffer extension");
    return nullptr;
  }
  constexpr int ANY_PBUFFER[] = {GLX_DRAWABLE_TYPE, GLX_PBUFFER_BIT, None};
  const std::vector<GLXFBConfig> configs = ListConfigs(m_display, m_screen, ANY_PBUFFER);
  if (configs.empty())
  {
    LogError(LogType::Video, "Failed to obtain a compatible pbuffer pixel format");
    return nullptr;
  }

  auto shared = std::make_unique<GLXInterfaceContext>();
  shared->m_mode = m_mode;
  shared->m_is_shared = true;
  shared->m_display = m_display;
  shared->m_screen = m_screen;
  shared->m_config = configs.front();
  constexpr int ONE_PIXEL[] = {GLX_PBUFFER_WIDTH, 1, GLX_PBUFFER_HEIGHT, 1, None};
  shared->m_drawable =
      Attempt(m_display, [&] { return m_create_pbuffer(m_display, shared->m_config, ONE_PIXEL); });
  if (!shared->m_drawable)
  {
    LogError(LogType::Video, "Failed to create pbuffer");
    return nullptr;
  }
  shared->m_rc = CreateCoreContext(shared->m_config, m_rc);
  if (!shared->m_rc)
    return nullptr;
  return shared;
}

bool GLXInterfaceContext::MakeCurrent()
{
  return Attempt(m_display,
                 [&] { return glXMakeContextCurrent(m_display, m_drawable, m_drawable, m_rc); });
}

bool GLXInterfaceContext::ClearCurrent()
{
  return Attempt(m_display, [&] { return glXMakeContextCurrent(m_display, None, None, nullptr); });
}

bool GLXInterfaceContext::Update()
{
  if (m_window_lost)
    return false;
  const auto attributes = QueryWindow(m_display, m_window_handle);
  if (!attributes)
  {
    m_window_lost = true;
    return Fail("The window is gone, so OpenGL can't show the picture any more.");
  }
  m_backbuffer_width = attributes->width;
  m_backbuffer_height = attributes->height;
  return true;
}

void GLXInterfaceContext::UpdateSurface(void* window_handle)
{
  const Window window = ToWindow(window_handle);
  if (window != m_window_handle)
  {
    auto guard = std::make_unique<LostWindowGuard>(m_display, window);
    const auto create = [&] { return glXCreateWindow(m_display, m_config, window, nullptr); };
    // GLX takes another depth, but the server refuses what a driver then draws past GLX.
    const auto attributes = QueryWindow(m_display, window);
    const bool fits = attributes && attributes->depth == m_window_depth;
    const XID drawable = fits ? Attempt(m_display, create) : 0;
    if (!drawable)
    {
      LogError(LogType::Video, "Can't draw on the new window; staying with the old one.");
      return;
    }
    const XID old_drawable = std::exchange(m_drawable, drawable);
    m_window_handle = window;
    MakeCurrent();
    // The old window may be gone already, and its drawable with it.
    Succeeds(m_display, [&] { glXDestroyWindow(m_display, old_drawable); });
    m_window_guard = std::move(guard);
    m_window_lost = false;
    if (m_swap_interval)
      SwapInterval(*m_swap_interval);
  }
}

void GLXInterfaceContext::Swap()
{
  // A frame for a window that was just closed is lost, and no more.
  if (!m_window_lost)
    Succeeds(m_display, [&] { glXSwapBuffers(m_display, m_drawable); });
}

void GLXInterfaceContext::SwapInterval(int interval)
{
  m_swap_interval = interval;
  if (m_swap_interval_ext)
    Succeeds(m_display, [&] { m_swap_interval_ext(m_display, m_drawable, interval); });
  else if (m_swap_interval_mesa)
    m_swap_interval_mesa(interval);
  else
    LogError(LogType::Video,
             "No support for SwapInterval (framerate clamped to monitor refresh rate).");
}

void* GLXInterfaceContext::GetFuncAddress(const std::string& name)
{
  return reinterpret_cast<void*>(
      glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name.c_str())));
}
