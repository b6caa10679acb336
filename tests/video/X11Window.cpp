/*
 * Opens windows on an X server that belongs to this process, lets backends present into them and
 * reads back what they show. The windows share the single connection of GetDisplay, so what breaks
 * it for one breaks it for the others. Requests that create, change or destroy a window are
 * followed by XSync, so the server has handled them when the function returns.
 * OutliveX11Connection has to run before the connection breaks if the process is to go on.
 */
#include <cstdlib>

#include "Common/SharedLibrary.h"
#include "VirtualScreen.h"
#include "video/TestWindow.h"

// These define words such as None and Bool, so they come last.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace
{
/// Never closed: closing a display that GLX has used unloads the driver, whose memory the leak
/// check would then report. The server ends when the process has gone.
Display* GetDisplay()
{
  static const auto* const connection = []
  {
    struct Connection
    {
      // The members are set up in this order: XOpenDisplay(nullptr) takes the display's name from
      // the environment and needs a server that runs.
      VirtualScreen screen{2048, 1200};
      Display* display = XOpenDisplay(nullptr);
    };
    // Has to come before other Xlib calls, as it sets up the locks for a display that several
    // threads use.
    XInitThreads();
    return new Connection;
  }();
  if (!connection->display)
    std::abort();
  return connection->display;
}

class X11Window final : public TestWindow
{
public:
  explicit X11Window(Window window) : m_window(window)
  {
    // Raised, because XGetImage reads the screen, and a window on top would spoil the picture.
    XMapRaised(m_display, m_window);
    XSync(m_display, False);
  }
  ~X11Window() override
  {
    XDestroyWindow(m_display, m_window);
    XSync(m_display, False);
  }

  WindowSystemInfo GetInfo() const override
  {
    // An X window is a number, not an address. DrawOnX11Window casts it back in the same way.
    void* const handle = reinterpret_cast<void*>(m_window);
    return {WindowSystemType::X11, m_display, handle, handle};
  }

  void Resize(int width, int height) override
  {
    XResizeWindow(m_display, m_window, width, height);
    XSync(m_display, False);
  }

  Picture Read() const override
  {
    XWindowAttributes window;
    XGetWindowAttributes(m_display, m_window, &window);
    XImage* const image =
        XGetImage(m_display, m_window, 0, 0, window.width, window.height, AllPlanes, ZPixmap);
    Picture picture(window.width, window.height);
    for (int y = 0; y < picture.height; y++)
    {
      // The top byte is set to make the pixel opaque, whatever the window holds there: 0x00336699
      // becomes 0xFF336699.
      for (int x = 0; x < picture.width; x++)
        picture.At(x, y) = Colour::FromARGB(u32(XGetPixel(image, x, y)) | 0xFF000000);
    }
    XDestroyImage(image);
    return picture;
  }

  void CutConnection() const override
  {
    // Stays open: the server ends with its last client.
    Display* const other = XOpenDisplay(nullptr);
    // This closes the connection of the client that made the window, which is the one of
    // GetDisplay and not `other`.
    XKillClient(other, m_window);
    XSync(other, False);
  }

  void SpeakXcb() const override
  {
    const Common::SharedLibrary bridge("libX11-xcb.so.1"), xcb("libxcb.so.1");
    void* (*get_connection)(Display*);
    unsigned (*ask)(void* connection);
    void* (*wait)(void* connection, unsigned question, void* error);
    if (!bridge.FindFunction("XGetXCBConnection", &get_connection) ||
        !xcb.FindFunction("xcb_get_input_focus", &ask) ||
        !xcb.FindFunction("xcb_get_input_focus_reply", &wait))
    {
      std::abort();
    }
    void* const connection = get_connection(m_display);
    // The reply was allocated by xcb with malloc, and freeing it is up to the caller.
    std::free(wait(connection, ask(connection), nullptr));
  }

private:
  Display* const m_display = GetDisplay();
  const Window m_window;
};
}  // namespace

std::unique_ptr<TestWindow> OpenX11Window(int width, int height)
{
  Display* const display = GetDisplay();
  return std::make_unique<X11Window>(
      XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, width, height, 0, 0, 0));
}

std::unique_ptr<TestWindow> OpenDeepX11Window(int width, int height)
{
  Display* const display = GetDisplay();
  const Window root = DefaultRootWindow(display);
  XVisualInfo visual;
  XMatchVisualInfo(display, DefaultScreen(display), 32, TrueColor, &visual);
  XSetWindowAttributes attributes{};  // its parent's would be of the wrong depth
  // A window whose visual differs from its parent's needs a colormap made for that visual, or the
  // server refuses it with BadMatch.
  attributes.colormap = XCreateColormap(display, root, visual.visual, AllocNone);
  return std::make_unique<X11Window>(XCreateWindow(display, root, 0, 0, width, height, 0,
                                                   visual.depth, InputOutput, visual.visual,
                                                   CWBorderPixel | CWColormap, &attributes));
}

void DrawOnX11Window(const WindowSystemInfo& window)
{
  XClearWindow(GetDisplay(), reinterpret_cast<Window>(window.render_surface));
  XSync(GetDisplay(), False);
}

void OutliveX11Connection()
{
  XSetIOErrorHandler([](Display*) { return 0; });
  // Xlib calls this after the handler above has returned, and its default ends the process, so
  // both have to be replaced.
  XSetIOErrorExitHandler(
      GetDisplay(), [](Display*, void*) {}, nullptr);
}
