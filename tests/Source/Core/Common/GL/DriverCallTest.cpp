#include "Common/GL/DriverCall.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include <gtest/gtest.h>

/// Ends the process while another thread is in the driver, whose own end comes last and tells what
/// it found.
static void EndDuringACall()
{
  static std::atomic<bool> s_in_driver = false;
  std::atexit([] { _exit(!s_in_driver && !DriverCall() ? 0 : 1); });
  DriverCall::HeedProgramEnd();
  std::thread(
      []
      {
        const DriverCall driver;
        s_in_driver = bool(driver);
        s_in_driver.notify_one();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        s_in_driver = false;
      })
      .detach();
  s_in_driver.wait(false);
  const DriverCall own;  // which nothing waits for
  std::exit(2);
}

TEST(DriverCall, HoldsTheProgramsEndAndIsRefusedAfter)
{
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(EndDuringACall(), testing::ExitedWithCode(0), "");
}
