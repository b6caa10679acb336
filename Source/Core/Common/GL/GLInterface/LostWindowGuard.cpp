#include "Common/GL/GLInterface/LostWindowGuard.h"

// Last, because of its macros. It is the header for extensions of Xlib, and the only way to an
// error handler for one display: the ordinary one belongs to the whole process, and so to the
// program that we run in.
#include <X11/Xlibint.h>

struct LostWindowGuard::Handler
{
  struct Exit
  {
    XIOErrorExitHandler function;
    void* data;
  };

  /// True takes the error out. Called with the display locked.
  static Bool Handle(Display*, xReply* reply, char*, int, XPointer self)
  {
    const xError& error = reply->error;
    return error.type == X_Error &&
           (error.errorCode == BadWindow || error.errorCode == BadDrawable) &&
           error.resourceID == reinterpret_cast<const Handler*>(self)->window;
  }

  /// The connection broke. The earlier handler ends the process, unless the program has its own.
  static void HandleBrokenConnection(Display* display, void* self)
  {
    const Exit& previous = static_cast<const Handler*>(self)->previous;
    previous.function(display, previous.data);
    // Going on, drivers clean up by requests. Xlib drops those, but needs room for them, and has
    // none when xcb met the break first.
    LockDisplay(display);
    display->bufptr = display->buffer;
    if (display->bufmax == display->buffer)
      display->bufmax = display->buffer + BUFSIZE;
    UnlockDisplay(display);
    // Xlib has locked the display for good. Going on, other threads want to take their leave too.
    XUnlockDisplay(display);
  }

  Display* const display;
  const XID window;
  _XAsyncHandler link{};
  Exit previous{};
};

LostWindowGuard::LostWindowGuard(Display* display, XID window)
    : m_handler(new Handler{display, window})
{
  LockDisplay(display);
  m_handler->link = {display->async_handlers, Handler::Handle,
                     reinterpret_cast<XPointer>(m_handler.get())};
  display->async_handlers = &m_handler->link;
  m_handler->previous = {display->exit_handler, display->exit_handler_data};
  display->exit_handler = Handler::HandleBrokenConnection;
  display->exit_handler_data = m_handler.get();
  UnlockDisplay(display);
}

LostWindowGuard::~LostWindowGuard()
{
  Display* const display = m_handler->display;
  XSync(display, False);  // the errors of what has been asked for until now
  LockDisplay(display);
  DeqAsyncHandler(display, &m_handler->link);
  // Later guards stand before this one, unless the program has set another handler since.
  XIOErrorExitHandler* function = &display->exit_handler;
  void** data = &display->exit_handler_data;
  while (*function == Handler::HandleBrokenConnection && *data != m_handler.get())
  {
    Handler::Exit& previous = static_cast<Handler*>(*data)->previous;
    function = &previous.function;
    data = &previous.data;
  }
  if (*data == m_handler.get())
  {
    *function = m_handler->previous.function;
    *data = m_handler->previous.data;
  }
  UnlockDisplay(display);
}
