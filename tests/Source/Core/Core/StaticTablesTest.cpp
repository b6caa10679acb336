/*
 * Checks constant tables and the few rules that tie their values together. Lookup tables are
 * sampled by their size, a key that exists and often one that doesn't, for which Find returns a
 * null pointer. Descriptors, memory ranges and speaker maps are checked as a whole, because other
 * code may rely on their lengths and sums.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "AudioCommon/AudioLevels.h"
#include "AudioCommon/SurroundMaps.h"
#include "Common/Log.h"
#include "Core/ChatPresence.h"
#include "Core/HW/DSPHLE/DSPUcodeCrcTable.h"
#include "Core/HW/DVD/AMMediaboard.h"
#include "Core/IOS/USB/Emulated/InfinityFigureList.h"
#include "Core/IOS/USB/Emulated/MicrophoneDescriptors.h"
#include "Core/IOS/USB/Emulated/SkylanderFigureList.h"
#include "Core/IOS/USB/KnownUSBDeviceNames.h"
#include "Core/IOS/USB/TransferTypeNames.h"
#include "Core/NumericMaps.h"
#include "Core/SavestateVersionNames.h"

TEST(StaticTables, HoldTheirRows)
{
  using namespace IOS::HLE::USB;
  EXPECT_EQ(KnownUSBDeviceNames.size(), 28u);
  EXPECT_EQ(*KnownUSBDeviceNames.Find({0x12BA, 0x0218}), "Harmonix Drum Kit for PlayStation 3");
  // Differs from the key above in the last digit only, so a lookup that settled for a neighbour
  // would show.
  EXPECT_EQ(KnownUSBDeviceNames.Find({0x12BA, 0x0219}), nullptr);

  EXPECT_EQ(SkylanderFigureNames.size(), 517u);
  EXPECT_EQ(SkylanderFigureNames.back(), "Kaos Trophy");
  EXPECT_EQ(SkylanderFigureList.size(), 11u);
  EXPECT_EQ(SkylanderFigureList.Find({0, 0x1801})->name, "Whirlwind (S2)");
  EXPECT_EQ(SkylanderFigureList.Find({3503, 0x4000})->kind, 7);
  EXPECT_EQ(SkylanderFigureList.Find({0, 0x0001}), nullptr);

  EXPECT_EQ(InfinityFigureList.size(), 104u);
  EXPECT_EQ(*InfinityFigureList.Find(3000003), "Bolt - Bolt's Super Strength - Ability");
  EXPECT_EQ(InfinityFigureList.Find(3000002), nullptr);

  EXPECT_EQ(SavestateVersionNames.size(), 26u);
  EXPECT_EQ(SavestateVersionNames.Find(20)->last, "4.0-704");
  EXPECT_EQ(SavestateVersionNames.Find(43), nullptr);

  EXPECT_EQ(*TransferTypeNames.Find(3), "Interrupt");

  EXPECT_EQ(*NumericMaps::StepOfLevel.Find(0.0), 15);
  EXPECT_EQ(*NumericMaps::ValueOfBytePair.Find({1, 4}), 60u);
  EXPECT_EQ(NumericMaps::ValueOfBytePair.Find({1, 5}), nullptr);
  EXPECT_EQ(*NumericMaps::CharacterOfCode.Find(11), u32{'F'});

  EXPECT_EQ(DSP::HLE::DSPUcodeCrcTable.size(), 14u);
  EXPECT_EQ(*DSP::HLE::DSPUcodeCrcTable.Find(0x24B22038), 0x2BCu);
}

TEST(MicrophoneDescriptors, AddUpToTheLengthThatTheyState)
{
  using namespace IOS::HLE::USB::Microphone;
  // A USB descriptor begins with its own length in bytes.
  EXPECT_EQ(DeviceDescriptorBytes.size(), DeviceDescriptorBytes[0]);

  std::size_t at = 0, count = 0;
  while (at < ConfigurationBytes.size())
  {
    // A length of 0 would keep the loop from advancing, so the test has to end here.
    ASSERT_GT(ConfigurationBytes[at], 0);
    at += ConfigurationBytes[at];
    ++count;
  }
  // The lengths have to lead exactly to the end; a wrong one would make the walk overshoot or
  // miscount.
  EXPECT_EQ(at, ConfigurationBytes.size());
  EXPECT_EQ(count, 12u);
  EXPECT_EQ(Configurations[0].total_length, ConfigurationBytes.size());
  EXPECT_EQ(Interfaces[2].alternate_setting, 1);
  EXPECT_EQ(Endpoints[0].max_packet_size, 0x60);
}

TEST(MediaBoard, MapsNoMoreThanItsBuffersHold)
{
  using namespace AMMediaboard;
  EXPECT_EQ(*MediaBoardGameCodes.Find(GameCode("ZK")), 3);
  for (const MediaBoardRange& range : MediaBoardRanges)
    EXPECT_LE(range.end - range.start, range.buffer_size);
  EXPECT_EQ(MediaBoardRanges[8].end, 0x89200000u);

  std::string log;
  Common::Log::LogDispatcher::Create();
  // The listener refers to the local string, so the dispatcher is destroyed before the test ends.
  Common::Log::LogDispatcher::AddListener([&log](auto, std::string_view line) { log += line; });
  u8 buffer[16];
  EXPECT_EQ(MediaBoardRange(0x89180000, 16, buffer, 16).end, 0x89180010u);
  EXPECT_EQ(log, "");
  // One byte more than the buffer holds: the range is cut to 16 bytes, ends where the previous one
  // did, and the log tells of it.
  EXPECT_EQ(MediaBoardRange(0x89180000, 17, buffer, 16).end, 0x89180010u);
  Common::Log::LogDispatcher::Destroy();
  EXPECT_NE(log.find("Invalid MediaBoardRange: start=0x89180000, size=0x000011, "
                     "buffer_size=0x000010\n"),
            std::string::npos);
}

TEST(SurroundMaps, GiveEachSpeakerItsOwnPlace)
{
  for (const auto& [mask, map] : AudioCommon::SurroundMaps)
  {
    u32 bits = 0;
    for (const u32 speaker : map.speakers)
      bits |= speaker;
    EXPECT_EQ(bits, mask);
    // Has to hold before the grids are indexed below.
    ASSERT_EQ(map.grids.size(), map.speakers.size());
    // The last speaker has a grid of zeros and thus no place in the plane.
    EXPECT_EQ(map.grids.back(), AudioCommon::GainGrid{});
    for (std::size_t i = 0; i < map.x.size(); ++i)
    {
      // Coordinates from -1 to 1 become indices from 0 to 20, so x = -1 is column 0 and y = 1 is
      // row 20. At a speaker's own place its gain is 1 and that of the other placed speakers is 0.
      const auto row = std::size_t(10 + 10 * map.y[i]), column = std::size_t(10 + 10 * map.x[i]);
      for (std::size_t other = 0; other < map.x.size(); ++other)
        EXPECT_EQ(map.grids[other][row][column], other == i ? 1.0f : 0.0f) << mask << " " << i;
    }
  }
  const auto& front_left = AudioCommon::SurroundMaps.Find(AudioCommon::SETUP_5_1)->grids[0];
  EXPECT_EQ(front_left[20][9], 0.14046f);
  EXPECT_EQ(front_left[10][16], 0.0019269f);
}

TEST(StaticTables, HoldTheirConstants)
{
  EXPECT_FLOAT_EQ(AudioCommon::FULL_SCALE_DECIBELS, 20 * std::log10(1.0f));
  // One step of a 16-bit sample, about -90.3 dB.
  EXPECT_FLOAT_EQ(AudioCommon::SMALLEST_STEP_DECIBELS, 20 * std::log10(1.0f / 32767));
  EXPECT_EQ(CHAT_APPLICATION_ID.size(), 18u);
}
