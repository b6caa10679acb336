/*
 * Dispatches host messages with and without a receiver, and checks how they change its flags.
 */
#include "Core/HostReceiver.h"

#include <gtest/gtest.h>

#include "Core/Core.h"

TEST(HostReceiver, GetsItsTwoMessages)
{
  Core::DispatchHostMessage(Core::HOST_MESSAGE_TAKE_PENDING);  // to nobody

  bool agrees = false;
  int questions = 0;
  Core::HostReceiver receiver;
  receiver.observer = [&]
  {
    ++questions;
    return agrees;
  };
  Core::SetHostReceiver(&receiver);

  receiver.pending = true;
  // An unknown number must leave the flag alone.
  Core::DispatchHostMessage(11);
  EXPECT_TRUE(receiver.pending);
  Core::DispatchHostMessage(Core::HOST_MESSAGE_TAKE_PENDING);
  EXPECT_FALSE(receiver.pending);

  Core::DispatchHostMessage(Core::HOST_MESSAGE_NOTIFY);
  EXPECT_FALSE(receiver.notified);
  agrees = true;
  Core::DispatchHostMessage(Core::HOST_MESSAGE_NOTIFY);  // too early
  // The message that came too early didn't even ask the observer.
  EXPECT_EQ(questions, 1);
  // Sets the clock back instead of sleeping.
  receiver.last_check = std::chrono::steady_clock::now() - std::chrono::milliseconds(300);
  Core::DispatchHostMessage(Core::HOST_MESSAGE_NOTIFY);
  EXPECT_TRUE(receiver.notified);
  // The receiver is a local variable and must be unregistered before it goes.
  Core::SetHostReceiver(nullptr);
}
