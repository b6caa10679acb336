/*
 * Checks that a stream hears of a start or stop only when it differs from the last request, by
 * means of a stream that notes each call and reports failure.
 */
#include "AudioCommon/AudioCommon.h"

#include <gtest/gtest.h>

#include "AudioCommon/AudioOutputStream.h"
#include "Core/System.h"

TEST(AudioCommon, TellsTheStreamEachChangeOnce)
{
  struct BrokenStream : AudioOutputStream
  {
    explicit BrokenStream(std::string* calls_) : calls(calls_) {}
    bool SetRunning(bool running) override
    {
      *calls += running ? '+' : '-';
      return false;
    }
    std::string* calls;
  };
  Core::System& system = Core::System::GetInstance();
  AudioCommon::SetAudioStreamRunning(system, true);
  EXPECT_FALSE(system.IsAudioStreamRunning()) << "there is no stream";

  std::string calls;
  system.SetAudioOutputStream(std::make_unique<BrokenStream>(&calls));
  // The first false changes nothing, as the request without a stream left the state at stopped.
  // Then true gives "+", false "-" and the last true "+"; repeats add nothing.
  for (const bool running : {false, true, true, false, false, true})
    AudioCommon::SetAudioStreamRunning(system, running);
  EXPECT_EQ(calls, "+-+") << "a failure is not tried again";

  AudioCommon::SetAudioStreamRunning(system, false);
  // The system outlives this test, but the stream points to the local `calls`.
  system.SetAudioOutputStream(nullptr);
}
