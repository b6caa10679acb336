#pragma once

#include <memory>

struct _XDisplay;

/// A window can be destroyed at any time, by its program or by the user's desktop, while a driver
/// still draws into it. Xlib's own answer to the errors of that is to end the process. While a
/// guard lives, those errors are dropped, whichever thread meets them; all others go their usual
/// way. A broken connection ends the process too, unless the program has set handlers that return.
class LostWindowGuard
{
public:
  LostWindowGuard(_XDisplay* display, unsigned long window);
  ~LostWindowGuard();
  LostWindowGuard(const LostWindowGuard&) = delete;
  LostWindowGuard& operator=(const LostWindowGuard&) = delete;

private:
  struct Handler;
  const std::unique_ptr<Handler> m_handler;
};
