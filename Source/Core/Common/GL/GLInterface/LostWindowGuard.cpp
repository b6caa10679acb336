#include "Common/GL/GLInterface/LostWindowGuard.h"

// Last, because of its macros. It is the header for extensions of Xlib, and the only way to an
// error handler for one display: the ordinary one belongs to the whole process, and so to the
// program that we run in.
#include <X11/Xlibint.h>

struct LostWindowGuard::Handler
{
  /// True takes the error out. Called with the display locked.
  static Bool Handle(Display*, xReply* reply, char*, int, XPointer self)
  {
    const xError& error = reply->error;
    return error.type == X_Error &&
           (error.errorCode == BadWindow || error.errorCode == BadDrawable) &&
           error.resourceID == reinterpret_cast<const Handler*>(self)->window;
  }

  Display* const display;
  const XID window;
  _XAsyncHandler link{};
};

LostWindowGuard::LostWindowGuard(Display* display, XID window)
    : m_handler(new Handler{display, window})
{
  LockDisplay(display);
  m_handler->link = {display->async_handlers, Handler::Handle,
                     reinterpret_cast<XPointer>(m_handler.get())};
  display->async_handlers = &m_handler->link;
  UnlockDisplay(display);
}

LostWindowGuard::~LostWindowGuard()
{
  Display* const display = m_handler->display;
  XSync(display, False);  // the errors of what has been asked for until now
  LockDisplay(display);
  DeqAsyncHandler(display, &m_handler->link);
  UnlockDisplay(display);
}
