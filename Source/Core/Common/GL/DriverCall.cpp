#include "Common/GL/DriverCall.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

// Last, because of its macros.
#include <X11/Xlibint.h>

namespace
{
std::atomic<bool> s_program_ends;
// Those without a display, then those with one.
std::atomic<int> s_calls[2];
thread_local int tls_calls[2];
std::atomic<Display*> s_display;  // the last call's

/// Whoever ends the program may do it within a call of its own.
bool AreOthersIn(bool has_display)
{
  return s_calls[has_display] > tls_calls[has_display];
}

/// Xlib ends the program with the display locked, so the others hang in it for good.
bool HasXlibGivenUp()
{
  return s_display.load()->flags & XlibDisplayIOError;
}

void WaitForCalls()
{
  using namespace std::chrono_literals;
  s_program_ends = true;
  // The program may hold a lock too.
  const auto deadline = std::chrono::steady_clock::now() + 1s;
  while ((AreOthersIn(false) || (AreOthersIn(true) && !HasXlibGivenUp())) &&
         std::chrono::steady_clock::now() < deadline)
  {
    std::this_thread::sleep_for(1ms);
  }
}
}  // namespace

DriverCall::DriverCall(Display* display) : m_has_display(display)
{
  if (display)
    s_display = display;
  ++tls_calls[m_has_display];
  // Counted first: either the end sees the call, or the call sees the end.
  ++s_calls[m_has_display];
  m_allowed = !s_program_ends;
}

DriverCall::~DriverCall()
{
  --s_calls[m_has_display];
  --tls_calls[m_has_display];
}

void DriverCall::HeedProgramEnd()
{
  [[maybe_unused]] static const int s_registered = std::atexit(WaitForCalls);
}
