#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "Common/GL/GLInterfaceContext.h"
#include "video/Renderers.h"

// Last, because of its macros.
#include <X11/Xlib.h>

/// Errors of ours don't reach the program that we run in, and it hears all of its own.
TEST(OpenGLErrors, LeaveTheProgramItsHandler)
{
  OPENGL.prepare();
  const auto window = OpenX11Window(64, 48);
  const WindowSystemInfo info = window->GetInfo();
  auto* const display = static_cast<Display*>(info.display_connection);
  constexpr XID NO_WINDOW = 1;
  static std::atomic<int> s_own, s_other;
  const auto count = [](Display*, XErrorEvent* error)
  { return ++(error->resourceid == NO_WINDOW ? s_own : s_other); };
  const XErrorHandler before = XSetErrorHandler(count);

  // The newest versions are refused.
  const auto context = GLInterfaceContext::Create(info, false, true, false);
  ASSERT_TRUE(context);
  context->Swap();  // the driver has a handler of its own during the first one
  constexpr int ERRORS = 300;
  std::atomic<bool> done = false;
  std::thread program(
      [display, &done]
      {
        for (int i = 0; i < ERRORS; ++i)
        {
          XMapWindow(display, NO_WINDOW);
          XSync(display, False);
        }
        done = true;
      });
  while (!done)
    context->Swap();
  program.join();
  EXPECT_EQ(s_own, ERRORS);
  EXPECT_EQ(s_other, 0);
  EXPECT_EQ(XSetErrorHandler(before), +count);
}
