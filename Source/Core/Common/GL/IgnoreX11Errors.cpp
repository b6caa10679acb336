/*
 * Swaps Xlib's error handler for one that does nothing while a callback runs.
 */
#include "Common/GL/IgnoreX11Errors.h"

// Last, because of its macros.
#include <X11/Xlib.h>

void IgnoreX11Errors(const std::function<void()>& call)
{
  const XErrorHandler previous = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
  call();
  XSetErrorHandler(previous);
}
