/*
 * Checks what a movie shows on screen and which clock the guest gets. The clock comes from the
 * movie if one is active, else from the online game, else from the host. The fixture works on the
 * shared system, so TearDown ends the movie and clears the client and settings that the tests put
 * in place.
 */
#include "Core/Movie.h"

#include <cstdio>
#include <cstdlib>

#include <gtest/gtest.h>

#include "Common/Config/Layers.h"
#include "Core/Config/MainSettings.h"
#include "Core/HW/EXI/EXI_DeviceIPL.h"
#include "Core/HW/SI/SerialInterface.h"
#include "Core/NetPlayClient.h"
#include "Core/System.h"

using Movie::PlayMode;

class MovieTest : public testing::Test
{
protected:
  void TearDown() override
  {
    movie.End();
    NetPlay::SetClient(nullptr);
    Config::ClearLayers();
  }

  Core::System& system = Core::System::GetInstance();
  Movie::MovieManager& movie = system.GetMovie();
};

// Gets the expected text from the date command, in UTC and the C locale, as an independent source.
static std::string AskDate(u32 seconds)
{
  const std::string command = "LC_ALL=C date -u +%c -d @" + std::to_string(seconds);
  std::FILE* const pipe = popen(command.c_str(), "r");
  char line[100] = {};
  const std::size_t size = std::fread(line, 1, sizeof(line), pipe);
  pclose(pipe);
  return std::string(line, size == 0 ? 0 : size - 1);  // without the line's end
}

TEST_F(MovieTest, ShowsTheGuestsClockWithAndWithoutTheUsersLocale)
{
  // The second locale isn't installed anywhere, and the text must come out the same.
  for (const char* const locale : {"C", "xx_XX.UTF-8"})
  {
    setenv("LC_ALL", locale, 1);
    // The start of the epoch, 29 February 2000, and two values beyond a signed 32-bit number.
    for (const u32 now : {0u, 951782400u, 0x80000001u, 0xFFFFFFFFu})
    {
      movie.Begin(PlayMode::Playing, now);
      EXPECT_EQ(movie.GetDateTimeDisplay(), "Date/Time: " + AskDate(now)) << locale;
    }
  }
  unsetenv("LC_ALL");
}

TEST_F(MovieTest, TakesTheClockFromTheMovieThenFromTheOnlineGame)
{
  constexpr u32 YEAR_2000 = 946684800;
  const u32 before = GetEmulatedTime(system, 0);
  const u32 since_2000 = GetEmulatedTime(system, YEAR_2000);
  EXPECT_GT(before, 1'500'000'000u);
  // The host's clock may tick between the calls, so the result has to lie between two readings.
  EXPECT_GE(since_2000 + YEAR_2000, before);
  EXPECT_LE(since_2000 + YEAR_2000, GetEmulatedTime(system, 0));

  NetPlay::SetClient(std::make_shared<NetPlay::NetPlayClient>(
      nullptr, 0, NetPlay::GameSettings{.initial_time = 1000}));
  EXPECT_EQ(GetEmulatedTime(system, 0), 1000u);
  movie.Begin(PlayMode::Recording, 2000);
  // The movie's 2000 wins over the online game's 1000, less the epoch of 500.
  EXPECT_EQ(GetEmulatedTime(system, 500), 1500u);
}

TEST_F(MovieTest, ListsTheInputOfWhatIsPluggedIn)
{
  for (std::size_t i = 0; i < 8; ++i)
    movie.SetInputDisplay(i, std::to_string(i));
  // Texts are stored for all eight places, but none has a device.
  EXPECT_EQ(movie.GetInputDisplay(), "");

  HW::SerialInterfaceUnit& ports = system.GetSerialInterface();
  ports.SetDevice(0, std::make_unique<HW::SerialDevice>(1));
  ports.SetDevice(2, std::make_unique<HW::SerialDevice>(13));
  // Wiimotes follow the four serial ports, so number 1 has place 4 + 1 = 5.
  Config::SetOnLayer(Config::LayerKind::CurrentRun, Config::WiimoteSourceSetting(1), 1);
  EXPECT_EQ(movie.GetInputDisplay(), "0\n2\n5\n");

  // Begin notes which devices are plugged in, and the list keeps to that after the ports are
  // emptied.
  movie.Begin(PlayMode::Playing, 0, 3);
  ports.SetDevice(0, nullptr);
  ports.SetDevice(2, nullptr);
  EXPECT_EQ(movie.GetInputDisplay(), "0\n2\n5\n") << "a movie has its own devices";
  EXPECT_EQ(movie.GetRerecords(), "Rerecords: 3");
  movie.End();
  EXPECT_EQ(movie.GetRerecords(), "Rerecords: N/A");
}
