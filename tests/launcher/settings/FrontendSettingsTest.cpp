/*
 * Checks how settings travel between FrontendSettings and config.ini. Two tests draw random
 * settings from a Chooser: one demands that a saved file loads back as the cleaned settings, the
 * other that whatever the writer accepts the reader accepts too. The rest use fixed texts to pin
 * the layout of the file, the error for each bad line, the older spellings still understood, the
 * creation of a missing file, and the partial update made by SaveControllerChoice. Tests that load
 * repeatedly reuse one folder, each round writing config.ini anew.
 */
#include "launcher/settings/FrontendSettings.h"

#include <random>

#include <gmock/gmock.h>

#include "FileTree.h"
#include "TemporaryFolder.h"

using namespace Launcher;

namespace
{
// The seed is fixed, so each run draws the same values and a failure can be repeated. One more
// draw anywhere shifts all the later ones.
class Chooser
{
public:
  std::size_t Below(std::size_t count) { return m_random() % count; }
  template <typename T>
  T OneOf(std::initializer_list<T> values)
  {
    return values.begin()[Below(values.size())];
  }
  // A newline is left out because it would end the line in the file. Two of the six choices are
  // empty, so about a third of the draws add nothing.
  std::string Blanks() { return OneOf<std::string>({"", "", " ", "\t ", "\r", " \v\f"}); }

private:
  std::mt19937 m_random{1};
};

/// Settings as the reader gives them.
FrontendSettings MakeCleanSettings(Chooser* choose)
{
  // Scale, width and height have no line of their own in the file. The reader derives them from
  // the resolution, so they must be filled in here or the comparison with the loaded settings
  // would fail.
  const ResolutionPreset& preset = GetResolutionPresets()[choose->Below(9)];
  FrontendSettings settings;
  settings.resolution = preset.key;
  settings.scale = preset.scale;
  settings.width = preset.width;
  settings.height = preset.height;
  for (const auto flag : {&FrontendSettings::vsync, &FrontendSettings::boost_on_x,
                          &FrontendSettings::show_fps_in_title, &FrontendSettings::fullscreen,
                          &FrontendSettings::custom_textures, &FrontendSettings::graphics_mods,
                          &FrontendSettings::cheats, &FrontendSettings::steering_wheel,
                          &FrontendSettings::wheel_force_reverse})
  {
    settings.*flag = choose->Below(2);
  }
  settings.anti_aliasing = choose->OneOf({"off", "fxaa", "msaa4"});
  settings.anisotropy = choose->OneOf({1, 2, 4, 8, 16});
  settings.backend = GetBackendChoices()[choose->Below(4)].value;
  // Zero to four names, as the file has four ports. They contain the file's own signs: in
  // "controller1=SDL/0/Pad = #1" just the first "=" may separate, and "#" must not begin a
  // comment. The last name ends in a byte that is not valid UTF-8.
  for (std::size_t i = choose->Below(5); i > 0; --i)
    settings.controllers.push_back(
        choose->OneOf({"SDL/0/Pad = #1", "DInput/0/Keyboard Mouse", "[pad]", "\xC3\xA4\xFF"}));
  // The single controller repeats the first of the list. With an empty list it stays at its
  // default.
  if (!settings.controllers.empty())
    settings.controller = settings.controllers[0];
  settings.wheel_device = choose->OneOf({"", "SDL/0/Wheel"});
  settings.wheel_gas = choose->OneOf({"Axis 2-", "Full Axis 12+"});
  settings.z_button_device = choose->OneOf({"", "SDL/0/Pad"});
  settings.z_button = choose->OneOf({"", "Trigger L", "Button 12"});
  if (choose->Below(2))
    settings.gecko_codes = {"mute_bgm", "track_restore"};
  // Empty means that the ratio is preserved; the file spells this out as "preserve". An empty
  // value in the file is an error.
  settings.aspect_ratio = choose->OneOf({"", "16:9", "21:9", "4:3"});
  settings.nickname = choose->OneOf({"A", "Player = 1", "#;[", "123456789012345678901234567890"});
  settings.address = choose->OneOf({"red-fox-9", "10.0.0.1"});
  settings.port = choose->OneOf<u16>({1, 2626, 65535});
  settings.buffer = choose->OneOf({"auto", "1", "20"});
  return settings;
}
}  // namespace

TEST(FrontendSettings, GiveBackWhatWasSaved)
{
  const TemporaryFolder user;
  Chooser choose;
  for (int i = 0; i < 60; ++i)
  {
    const FrontendSettings clean = MakeCleanSettings(&choose);
    // What a player may have typed: the clean settings with blanks around them. Saving and loading
    // must take the blanks off again, so the result is compared with the clean settings and not
    // with these.
    FrontendSettings typed = clean;
    for (std::string* text : {&typed.resolution, &typed.backend, &typed.wheel_device,
                              &typed.wheel_gas, &typed.z_button_device, &typed.nickname})
    {
      *text = choose.Blanks() + *text + choose.Blanks();
    }
    for (std::string& device : typed.controllers)
      device += choose.Blanks();
    // A blank entry must vanish and the others move up. It is added just while the list still fits
    // the four ports.
    if (typed.controllers.size() < 4)
      typed.controllers.insert(typed.controllers.begin(), " ");
    // Not a valid binding, as the number and direction are missing. The clean settings keep the
    // default brake, so that is what must come back.
    typed.wheel_brake = "Axis";

    std::string error;
    ASSERT_TRUE(SaveFrontendSettings(user.Path(), typed, &error)) << error;
    const FrontendSettings loaded = LoadFrontendSettings(user.Path(), false);
    ASSERT_EQ(loaded.error, "");
    ASSERT_TRUE(loaded == clean) << ReadWholeFile(user / "config.ini");
  }
}

// A file that only the writer accepts would keep the window from ever opening again.
TEST(FrontendSettings, SaveOnlyWhatCanBeRead)
{
  const TemporaryFolder user;
  Chooser choose;
  int saved = 0;
  for (int i = 0; i < 200; ++i)
  {
    FrontendSettings settings = MakeCleanSettings(&choose);
    const auto text = [&]
    {
      // Each text suits some members and not others: "21" is one above the largest buffer,
      // "641x528" is no multiple of 640x528, and 31 letters are one too many for a nickname. The
      // last one is a single zero byte, which needs its length given to be more than an empty
      // string.
      return choose.OneOf<std::string>({"", " ", "\n", "a\nb", "auto", "0", "21", "640x528",
                                        "641x528", "off", "16:9", "Start", "x y", "8",
                                        std::string(31, 'x'), std::string("\0", 1)});
    };
    for (const auto member :
         {&FrontendSettings::resolution, &FrontendSettings::anti_aliasing,
          &FrontendSettings::aspect_ratio, &FrontendSettings::nickname, &FrontendSettings::address,
          &FrontendSettings::buffer, &FrontendSettings::z_button, &FrontendSettings::wheel_device,
          &FrontendSettings::wheel_steering, &FrontendSettings::backend})
    {
      // With one chance in ten for each of ten members, about 35 of 100 rounds leave them all
      // valid (0.9 to the power of 10). Changing more of them would leave few saves to check.
      if (choose.Below(10) == 0)
        settings.*member = text();
    }
    settings.controllers.push_back(text());
    // A refusal is a right answer here. What counts is that an accepted file can be read.
    if (!SaveFrontendSettings(user.Path(), settings))
      continue;
    ++saved;
    ASSERT_EQ(LoadFrontendSettings(user.Path(), false).error, "")
        << ReadWholeFile(user / "config.ini");
  }
  // Without this, a writer that refused everything would pass.
  EXPECT_GT(saved, 25);
}

TEST(FrontendSettings, AreWrittenLineByLine)
{
  const TemporaryFolder user;
  FrontendSettings settings;
  // Some values are not written as given: "opengl" becomes OGL, the fifth pad has no port, and the
  // unknown cheat is dropped.
  settings.resolution = "2560x1440";
  settings.backend = "opengl";
  settings.controllers = {"Pad 1", "Pad 2", "Pad 3", "Pad 4", "Pad 5"};
  settings.gecko_codes = {"mute_bgm", "no_such_cheat", "track_restore"};
  settings.z_button_device = "Pad 1";
  settings.z_button = "Trigger L";
  ASSERT_TRUE(SaveFrontendSettings(user.Path(), settings));
  EXPECT_EQ(ReadWholeFile(user / "config.ini"),
            R"(# Vantorel frontend settings
# Resolution presets select output dimensions and a matching internal render scale.
[Video]
resolution=2560x1440
aspect_ratio=preserve
vsync=false
anti_aliasing=off
anisotropy=1
boost_on_x=false
backend=OGL
fullscreen=false
show_fps_in_title=true
[Mods]
custom_textures=false
graphics_mods=false
[Gameplay]
cheats=false
gecko_codes=mute_bgm,track_restore
[Input]
controller1=Pad 1
controller2=Pad 2
controller3=Pad 3
controller4=Pad 4
steering_wheel=false
wheel_device=
wheel_steering=Axis 0+
wheel_gas=Axis 2-
wheel_brake=Axis 3-
wheel_force_reverse=false
z_button_device=Pad 1
z_button=Trigger L
[Netplay]
nickname=Player
address=127.0.0.1
port=2626
buffer=auto
)");
}

TEST(FrontendSettings, TellWhichLineIsBad)
{
  const TemporaryFolder user;
  const std::string unsupported =
      "unsupported Pelorin internal resolution '8320x6864'; use a listed display resolution or an "
      "exact 640x528 multiple up to 12x";
  // The message quotes the line without its outer blanks but keeps the inner ones. The port
  // 4294967297 is 2^32 + 1, which would pass as 1 if it were cut to 32 bits.
  const struct
  {
    std::string line, error;
  } cases[] = {
      {"resolution", "invalid config.ini line: resolution"},
      {" Nickname :  x ", "invalid config.ini line: Nickname :  x"},
      {"resolution=", "config.ini is missing resolution=<width>x<height>"},
      {"resolution=8320x6864", unsupported},
      {"backend=metal", "graphics_backend must be D3D, D3D12, Vulkan or OGL"},
      {"VSYNC=maybe", "vsync must be true or false"},
      {"wheel_force_reverse=", "wheel_force_reverse must be true or false"},
      {"anti_aliasing=msaa8", "anti_aliasing must be off, fxaa or msaa4"},
      {"anisotropy=3", "anisotropy must be 1, 2, 4, 8 or 16"},
      {"anisotropy=08", "anisotropy must be 1, 2, 4, 8 or 16"},
      {"aspect_ratio=", "aspect_ratio must be preserve, 16:9, 21:9 or 4:3"},
      {"nickname=", "netplay nickname cannot be empty"},
      {"nickname=1234567890123456789012345678901", "netplay nickname cannot exceed 30 characters"},
      {"address=a b", "netplay address must be an IPv4 address or hostname"},
      {"port=0", "netplay port must be between 1 and 65535"},
      {"port=65536", "netplay port must be between 1 and 65535"},
      {"port=4294967297", "netplay port must be between 1 and 65535"},
      {"port=+5", "netplay port must be between 1 and 65535"},
      {"buffer=0", "netplay buffer must be auto or a value from 1 to 20"},
      {"buffer=21", "netplay buffer must be auto or a value from 1 to 20"},
  };
  for (const auto& c : cases)
  {
    // The case comes after a valid resolution and replaces it where it names the same key. The
    // switched-on vsync stands before the bad line, to show that an error also discards what was
    // already read.
    user.Write("config.ini", "vsync=true\nresolution=1920x1080\n" + c.line + "\nbuffer=auto\n");
    const FrontendSettings settings = LoadFrontendSettings(user.Path(), false);
    EXPECT_EQ(settings.error, c.error);
    EXPECT_FALSE(settings.vsync) << "the rest is at its default";
  }
}

TEST(FrontendSettings, ReadWhatPeopleAndOlderVersionsWrote)
{
  const TemporaryFolder user;
  const auto load = [&](const std::string& text)
  {
    // Each text follows lines that must be passed over: an unknown section, indented and empty
    // comments and a bracket that is not closed. Line ends are mixed, and the resolution has
    // blanks and a capital X.
    user.Write("config.ini", "[Any]\r\n  # note\r\n;\n[open\nResolution = 1920X1080 \r\n" + text);
    const FrontendSettings settings = LoadFrontendSettings(user.Path(), false);
    EXPECT_EQ(settings.error, "");
    return settings;
  };
  using testing::ElementsAre;

  const FrontendSettings plain = load("VSync=YES\nunknown=1\nport=08\nbuffer=AUTO");
  EXPECT_TRUE(plain.vsync);
  EXPECT_EQ(plain.port, 8);
  EXPECT_EQ(plain.buffer, "auto");
  EXPECT_EQ(plain.scale, 3);
  EXPECT_EQ(plain.height, 1080);

  // 7680 / 640 and 6336 / 528 both give 12. The plain 640x528 sets no output size, so its width is
  // 0.
  EXPECT_EQ(load("resolution=7680x6336").scale, 12);
  EXPECT_EQ(load("resolution=5120x2880").scale, 8);
  EXPECT_EQ(load("resolution=640x528").width, 0);
  EXPECT_EQ(load("graphics_backend=Direct3D 11").backend, "D3D");
  // Case does not matter; repeated, unknown and empty entries are dropped.
  EXPECT_THAT(load("gecko_codes=MUTE_BGM, mute_bgm,nothing,,").gecko_codes,
              ElementsAre("mute_bgm"));
  EXPECT_THAT(load("controller=Old pad").controllers, ElementsAre("Old pad"));
  // Gaps close up: a pad on port 3 alone becomes the first one.
  EXPECT_THAT(load("controller3=Pad").controllers, ElementsAre("Pad"));
  EXPECT_EQ(load("controller3=Pad").controller, "Pad");
  // Bindings that no longer work are no reason to stop.
  EXPECT_EQ(load("z_button=Start\nwheel_gas=Axis 2").wheel_gas, "Axis 2-");
  EXPECT_EQ(load("z_button=Start").z_button, "");
}

TEST(FrontendSettings, AreCreatedWhenMissing)
{
  const TemporaryFolder folder;
  // Neither of the two folders exists, so both have to be made along with the file.
  const std::filesystem::path user = folder / "new/user";
  EXPECT_EQ(LoadFrontendSettings(user, false).error,
            "can't open " + (user / "config.ini").string());

  const FrontendSettings settings = LoadFrontendSettings(user, true);
  EXPECT_EQ(settings.error, "");
  EXPECT_EQ(settings.resolution, "1920x1080");
  EXPECT_EQ(settings.aspect_ratio, "");

  const std::string path = folder.Write("no-folder", "");
  EXPECT_THAT(LoadFrontendSettings(path, true).error,
              testing::StartsWith("can't create user directory: "));
}

TEST(FrontendSettings, KeepTheOtherPortsWhenTheirFirstStays)
{
  const TemporaryFolder user;
  FrontendSettings settings;
  settings.resolution = "640x480";
  settings.nickname = "Ann";
  settings.controllers = {"Pad 1", "Pad 2", "Pad 3"};
  ASSERT_TRUE(SaveFrontendSettings(user.Path(), settings));

  // The first pad is unchanged, so pads 2 and 3 stay. A different first pad, as below, replaces
  // the whole list, while unrelated settings such as the nickname survive.
  ASSERT_TRUE(SaveControllerChoice(user.Path(), "1280x720", false, "Pad 1"));
  settings = LoadFrontendSettings(user.Path(), false);
  EXPECT_EQ(settings.resolution, "1280x720");
  EXPECT_FALSE(settings.show_fps_in_title);
  EXPECT_EQ(settings.controllers.size(), 3u);

  ASSERT_TRUE(SaveControllerChoice(user.Path(), "1280x720", false, "Keyboard"));
  settings = LoadFrontendSettings(user.Path(), false);
  EXPECT_THAT(settings.controllers, testing::ElementsAre("Keyboard"));
  EXPECT_EQ(settings.nickname, "Ann");

  // A file that cannot be read is replaced and does not block the choice.
  user.Write("config.ini", "garbage");
  ASSERT_TRUE(SaveControllerChoice(user.Path(), "1280x720", true, "Pad 1"));
  EXPECT_EQ(LoadFrontendSettings(user.Path(), false).error, "");
}
