/*
 * Checks that a watcher calls back when the other side of a socket hangs up, but not for data that
 * nobody reads or for the closing of the program's own descriptor.
 */
#include "Common/Threads/HangUpWatcher.h"

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>

#include <gtest/gtest.h>

#include "Eventually.h"

TEST(HangUpWatcher, TellsOfTheOtherSideOnly)
{
  for (const bool hangs_up : {false, true})
  {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    std::atomic<bool> told = false;
    {
      const Common::HangUpWatcher watcher(ends[0], [&] { told = true; });
      EXPECT_EQ(write(ends[1], "x", 1), 1);  // which nobody reads
      // The watcher was given this descriptor and is still alive, so it must tell this end's
      // closing from the other's.
      close(ends[0]);
      if (hangs_up)
      {
        close(ends[1]);
        EXPECT_TRUE(Eventually([&] { return told.load(); }));
      }
    }
    EXPECT_EQ(told, hangs_up);
    if (!hangs_up)
      close(ends[1]);
  }
}
