/*
 * Runs the output stream on ALSA with a default device that writes raw samples to a file, so that
 * a test can read back what was played. The fixture points ALSA to that device through the
 * environment, which must happen before a stream is started. The tests cover the samples
 * themselves, recovery from a device that fails, and a start without one.
 */
#include "AudioCommon/CubebOutputStream.h"

#include <atomic>
#include <cmath>
#include <fstream>
#include <vector>

#include <gtest/gtest.h>

#include "Eventually.h"
#include "TemporaryFolder.h"

/// The sound library keeps some of its configuration.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions()
{
  return "leak:libasound.so";
}

using Frame = CubebOutputStream::Frame;

// A sine of 48 frames a period, so frame 12 is {10000, -10000}. The opposite signs reveal swapped
// channels.
static Frame Tone(std::size_t at)
{
  const auto sample = s16(10000 * std::sin(double(at) * 2 * M_PI * 1000 / 48000));
  return {sample, s16(-sample)};
}

/// Makes a file of the default sound device for the life of the test.
class CubebOutputStreamTest : public testing::Test
{
protected:
  void SetUp() override
  {
    const std::string config = m_folder.Write(
        "asound.conf", "pcm.!default { type file slave.pcm { type null } format raw file \"" +
                           (m_folder / "out.raw") + "\" }\n");
    // Overwrites what is there, since one of the tests sets another path.
    setenv("ALSA_CONFIG_PATH", config.c_str(), 1);
    // Should the null sink fail, no other sound system may step in.
    setenv("PULSE_SERVER", "unix:/nonexistent", 1);
    setenv("JACK_NO_START_SERVER", "1", 1);
    setenv("AUDIODEVICE", "none", 1);
  }

  std::vector<Frame> Played() const
  {
    std::ifstream file(m_folder / "out.raw", std::ios::binary);
    std::vector<Frame> frames;
    // Stops at the first incomplete frame. A file that doesn't exist gives an empty result.
    for (Frame frame; file.read(reinterpret_cast<char*>(&frame), sizeof(frame));)
      frames.push_back(frame);
    return frames;
  }

  TemporaryFolder m_folder;
};

TEST_F(CubebOutputStreamTest, PlaysWhatTheSourceWrites)
{
  std::atomic<std::size_t> count = 0;
  {
    CubebOutputStream stream(
        [&](std::span<Frame> frames)
        {
          for (Frame& frame : frames)
            frame = Tone(count++);
          count.notify_one();
        },
        "alsa");
    ASSERT_TRUE(stream.SetRunning(true));
    // `wait` returns once the count is no longer `seen`, so this sleeps between blocks until a
    // second's worth of frames, 48000, has been asked for.
    for (std::size_t seen = 0; seen < 48000; seen = count)
      count.wait(seen);
    EXPECT_TRUE(stream.SetRunning(false));
  }
  const std::vector<Frame> played = Played();
  // The count above is of frames written by the source, not of those in the file, so the bound is
  // lower.
  ASSERT_GT(played.size(), 40000u);
  for (std::size_t i = 0; i < played.size(); ++i)
  {
    ASSERT_EQ(played[i].left, Tone(i).left) << i;
    ASSERT_EQ(played[i].right, Tone(i).right) << i;
  }
}

/// As after the restart of a sound server.
TEST_F(CubebOutputStreamTest, OpensTheDeviceAnewAfterItWasLost)
{
  const std::filesystem::path file = m_folder / "out.raw";
  // Opening /dev/full works, but each write to it fails as on a full disk.
  std::filesystem::create_symlink("/dev/full", file);
  CubebOutputStream stream(
      [](std::span<Frame>) { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }, "alsa");
  EXPECT_TRUE(stream.SetRunning(true));
  // Removes only the link. A device still open keeps writing to /dev/full, so frames can turn up
  // under this name only after it is opened again.
  std::filesystem::remove(file);
  const auto restart = [&]
  {
    EXPECT_TRUE(stream.SetRunning(false));
    EXPECT_TRUE(stream.SetRunning(true));
    return !Played().empty();
  };
  EXPECT_TRUE(Eventually(restart));
}

TEST_F(CubebOutputStreamTest, FailsToStartWithoutADevice)
{
  // Replaces the path from `SetUp`, so ALSA finds no configuration and thus no default device.
  setenv("ALSA_CONFIG_PATH", "/nonexistent", 1);
  CubebOutputStream stream({}, "alsa");
  EXPECT_FALSE(stream.SetRunning(true));
  // Stopping succeeds even though nothing was started.
  EXPECT_TRUE(stream.SetRunning(false));
}
