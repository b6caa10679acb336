/*
 * Exercises the launcher's edits and generation of the GameCube pad profile, and its search for a
 * Z button. Each profile test has a temporary user directory: it writes or generates
 * Config/GCPadNew.ini, calls the launcher and compares the file or the settings with what it
 * expects. The steps of a test build on each other, so a later expectation rests on the file and
 * the FrontendSettings that earlier calls left. The detection test needs no files and feeds held
 * inputs and made-up times to one object.
 */
#include <chrono>

#include <gmock/gmock.h>

#include "Common/Files/FileUtil.h"
#include "FileTree.h"
#include "TemporaryFolder.h"
#include "launcher/controllers/ControllerProfile.h"
#include "launcher/controllers/ProfileEdits.h"
#include "launcher/controllers/ZButtonDetection.h"
#include "launcher/settings/TextRules.h"

using namespace Launcher;
using testing::ElementsAre;

namespace
{
constexpr char PROFILE[] = "Config/GCPadNew.ini";

/// A profile by a person: comments, two ports of one pad, odd spacing and line ends.
constexpr char HAND_MADE[] =
    "; mine\r\n"
    "[GCPad1]\r\n"
    "Buttons/Z = `Back`\r\n"
    "  Device=Pad\r\n"
    "Buttons/X = `Button X`\r\n"
    "Buttons/Y=`Button Y`\r\n"
    "[GCPad2]\n"
    "Device = Keys\n"
    "Buttons/X = `C`\n"
    "Buttons/Y = `S`\n"
    "Buttons/Z = `D`\n"
    "\n"
    "[GCPad3]\n"
    "[GCPad4]\n"
    "Device = Pad\n"
    "[Hotkeys]\n"
    "Device = Pad\n"
    "Buttons/X = `F1`";

// Applies the pairs in order, each to the first match in the text that the earlier pairs left. A
// text that isn't there makes `find` return npos and `replace` throw std::out_of_range, so a stale
// expectation fails loudly.
std::string Replace(std::string text, const std::vector<std::pair<std::string, std::string>>& edits)
{
  for (const auto& [from, to] : edits)
    text.replace(text.find(from), from.size(), to);
  return text;
}
}  // namespace

TEST(ControllerProfile, ChangesOnlyTheLinesOfAnEdit)
{
  const TemporaryFolder user;
  const std::string path = user.Write(PROFILE, HAND_MADE);
  // Port 3 has no Device line and is left out, and the one under [Hotkeys] doesn't count.
  EXPECT_THAT(ReadProfileDevices(user.Path()), ElementsAre("Pad", "Keys", "Pad"));

  ASSERT_TRUE(ApplyBoostOnX(user.Path(), true));
  // Port 1 swaps `Button X` with `Button Y`, port 2 swaps `C` with `S`. The rewritten Y line of
  // port 1 gets normal spacing but keeps its \r\n. Port 4 has neither binding and is no obstacle.
  // In [Hotkeys] the binding stays; just the missing line end is added.
  const std::string boosted = Replace(HAND_MADE, {{"X = `Button X`", "X = `Button Y`"},
                                                  {"Y=`Button Y`", "Y = `Button X`"},
                                                  {"X = `C`", "X = `S`"},
                                                  {"Y = `S`", "Y = `C`"},
                                                  {"`F1`", "`F1`\n"}});
  EXPECT_EQ(ReadWholeFile(path), boosted);
  // A boost that is on already must not swap the bindings back.
  ASSERT_TRUE(ApplyBoostOnX(user.Path(), true));
  EXPECT_EQ(ReadWholeFile(path), boosted);

  bool found = false;
  ASSERT_TRUE(WriteZBinding(user.Path(), "Pad", "Trigger L", &found));
  EXPECT_TRUE(found);
  // Z moves directly below the Device line in both ports of Pad. Port 1 loses its old line and
  // gets one ending in \r\n like its neighbours; port 4 had none and gets one with \n. Port 2
  // belongs to Keys, and [Hotkeys] is no port, so both stay.
  EXPECT_EQ(ReadWholeFile(path),
            Replace(boosted, {{"Buttons/Z = `Back`\r\n", ""},
                              {"Device=Pad\r\n", "Device=Pad\r\nButtons/Z = `Trigger L`\r\n"},
                              {"[GCPad4]\nDevice = Pad\n",
                               "[GCPad4]\nDevice = Pad\nButtons/Z = `Trigger L`\n"}}));

  const std::string before = ReadWholeFile(path);
  // Case counts in device names, so `pad` matches no port. That is reported through `found` and
  // isn't a failure.
  ASSERT_TRUE(WriteZBinding(user.Path(), "pad", "", &found));
  EXPECT_FALSE(found);
  EXPECT_EQ(ReadWholeFile(path), before);
}

TEST(ControllerProfile, RefusesWhatAnEditWouldBreak)
{
  const TemporaryFolder user;
  std::string error;
  EXPECT_FALSE(ApplyBoostOnX(user.Path(), true, &error));
  EXPECT_EQ(error, "Generate a GameCube controller profile first.");
  // Starts as true to prove that the call sets it to false. A missing profile counts as success
  // here, unlike for the boost above.
  bool found = true;
  EXPECT_TRUE(WriteZBinding(user.Path(), "Pad", "Back", &found));
  EXPECT_FALSE(found);
  EXPECT_FALSE(WriteZBinding(user.Path(), "Pad", "Start", &found, &error));
  EXPECT_EQ(error, "invalid Z button binding");

  // The first case has a binding that isn't a standard one, the second lacks Y, and in the third
  // both stand in a section that is no pad port, so they count as absent.
  const struct
  {
    const char *profile, *error;
  } cases[] = {
      {"[GCPad1]\nButtons/X = `Button A`\nButtons/Y = `Button Y`\n",
       "Custom X/Y bindings detected; edit those manually or generate a standard profile."},
      {"[GCPad1]\nButtons/X = `Button X`\n",
       "Incomplete GameCube X/Y bindings; profile was not changed."},
      {"[GCPad5]\nButtons/X = `Button X`\nButtons/Y = `Button Y`\n",
       "Incomplete GameCube X/Y bindings; profile was not changed."},
  };
  for (const auto& c : cases)
  {
    const std::string path = user.Write(PROFILE, c.profile);
    EXPECT_FALSE(ApplyBoostOnX(user.Path(), true, &error));
    EXPECT_EQ(error, c.error);
    EXPECT_EQ(ReadWholeFile(path), c.profile);
  }
}

TEST(ControllerProfile, IsGeneratedAndThenKept)
{
  const TemporaryFolder user;
  FrontendSettings settings = LoadFrontendSettings(user.Path(), true);
  // The number counts equal names once the blanks at the end are cut off: the two USB joysticks
  // get 0 and 1, and Other starts at 0 again.
  const std::vector<std::string> devices = MakeGamepadDeviceTexts(
      std::vector<std::string>{"USB Joystick          ", "USB Joystick", "Other"});
  EXPECT_THAT(devices, ElementsAre("SDL/0/USB Joystick", "SDL/1/USB Joystick", "SDL/0/Other"));

  std::string status;
  EXPECT_FALSE(EnsureControllerProfile(user.Path(), {}, &settings, &status));
  EXPECT_EQ(status, "Choose a controller first.");
  ASSERT_TRUE(EnsureControllerProfile(user.Path(), devices, &settings, &status)) << status;
  EXPECT_EQ(settings.controllers, devices);
  EXPECT_TRUE(LoadFrontendSettings(user.Path(), false) == settings);
  EXPECT_EQ(ReadProfileDevices(user.Path()), devices);
  settings.controllers.clear();  // as with a new settings file
  ASSERT_TRUE(EnsureControllerProfile(user.Path(), devices, &settings, &status));
  EXPECT_EQ(status, "Using existing GCPadNew.ini");
  EXPECT_EQ(settings.controllers, devices);

  // Whatever the launcher wrote itself needs no copy; what a person wrote does.
  const std::vector<std::string> keyboard{std::string(KEYBOARD_DEVICE)};
  ASSERT_TRUE(EnsureControllerProfile(user.Path(), keyboard, &settings, &status)) << status;
  EXPECT_THAT(ReadWholeFile(user / PROFILE), testing::HasSubstr("Buttons/Z = `D`\n"));
  EXPECT_FALSE(FileUtil::Exists(user / "Config/GCPadNew.ini.bak"));
  user.Write(PROFILE, HAND_MADE);
  // The first call replaces the hand-made text, the second what the launcher wrote in its place.
  // The copy must hold the hand-made text after both.
  ASSERT_TRUE(EnsureControllerProfile(user.Path(), keyboard, &settings, &status)) << status;
  ASSERT_TRUE(EnsureControllerProfile(user.Path(), devices, &settings, &status)) << status;
  EXPECT_EQ(ReadWholeFile(user / "Config/GCPadNew.ini.bak"), HAND_MADE);

  // A file that names no device ends in an error, although usable devices are passed in.
  user.Write(PROFILE, "[GCPad1]\n");
  EXPECT_FALSE(EnsureControllerProfile(user.Path(), devices, &settings, &status));
  EXPECT_EQ(status, "GCPadNew.ini has no configured controller device");
}

TEST(ControllerProfile, FollowsTheChoicesOfTheWindow)
{
  const TemporaryFolder user;
  FrontendSettings settings = LoadFrontendSettings(user.Path(), true);
  const std::vector<std::string> devices{"Pad", "Second pad"};
  std::string status;
  ASSERT_TRUE(GenerateControllerProfile(user.Path(), devices, &settings, &status)) << status;

  ASSERT_TRUE(ApplyZButtonChoice(user.Path(), "Pad", "Trigger L", &settings, &status));
  EXPECT_EQ(status, "Z button set to Trigger L");
  ASSERT_TRUE(ApplyBoostChoice(user.Path(), true, &settings, &status));
  EXPECT_TRUE(LoadFrontendSettings(user.Path(), false) == settings);

  // A fresh profile has the same choices in it.
  const auto get_lines = [&]
  {
    // Only the part before port 2, read anew at each call, so a line of the second pad can't
    // satisfy a check meant for the first.
    const std::string text = ReadWholeFile(user / PROFILE);
    return text.substr(0, text.find("[GCPad2]"));
  };
  EXPECT_THAT(get_lines(), testing::HasSubstr("Buttons/Z = `Trigger L`\n"));
  EXPECT_THAT(get_lines(), testing::HasSubstr("Buttons/X = `Button Y`\n"));
  // The new file has to take Z and the boost from `settings`, or generating would drop both
  // choices.
  ASSERT_TRUE(GenerateControllerProfile(user.Path(), devices, &settings, &status)) << status;
  EXPECT_THAT(get_lines(), testing::HasSubstr("Buttons/Z = `Trigger L`\n"));
  EXPECT_THAT(get_lines(), testing::HasSubstr("Buttons/X = `Button Y`\nButtons/Y = `Button X`\n"));

  ASSERT_TRUE(ApplyZButtonChoice(user.Path(), "Pad", "", &settings, &status));
  EXPECT_EQ(status, "Z button reset to the default");
  EXPECT_THAT(get_lines(), testing::HasSubstr("Buttons/Z = `Shoulder R` | `Shoulder L` | Back\n"));
  // The pad that had the choice may be gone; whoever drives now goes on.
  ASSERT_TRUE(ApplyZButtonChoice(user.Path(), "Old pad", "", &settings, &status));
  EXPECT_EQ(ReadProfileDevices(user.Path()), devices);

  // The keyboard is refused even with the empty binding that was fine for the absent `Old pad`,
  // and Start is refused as a binding. Neither may leave a change in the settings.
  const FrontendSettings before = settings;
  EXPECT_FALSE(ApplyZButtonChoice(user.Path(), KEYBOARD_DEVICE, "", &settings, &status));
  EXPECT_FALSE(ApplyZButtonChoice(user.Path(), "Pad", "Start", &settings, &status));
  EXPECT_TRUE(settings == before);
}

TEST(ControllerProfile, GivesPortOneToTheWheel)
{
  const TemporaryFolder user;
  FrontendSettings settings = LoadFrontendSettings(user.Path(), true);
  std::string error;
  ASSERT_TRUE(GenerateControllerProfile(user.Path(), std::vector<std::string>{"Pad", "Second pad"},
                                        &settings, &error));
  settings.steering_wheel = true;
  EXPECT_FALSE(GenerateControllerProfile(user.Path(), {}, &settings, &error));
  settings.wheel_device = "Wheel";
  settings.wheel_steering = "Full Axis 4+";
  settings.wheel_force_reverse = true;
  // The device list is empty, so port 2 comes from the controllers that the first call left in
  // `settings`; the wheel replaces just Pad.
  ASSERT_TRUE(GenerateControllerProfile(user.Path(), {}, &settings, &error)) << error;

  EXPECT_THAT(settings.controllers, ElementsAre("Wheel", "Second pad"));
  const std::string profile = ReadWholeFile(user / PROFILE);
  // `Full Axis 4+` steers right, so left is the same axis with the opposite sign. The line end in
  // each text makes sure that nothing follows the value.
  for (const char* line :
       {"Main Stick/Left = `Full Axis 4-`\n", "Main Stick/Right = `Full Axis 4+`\n",
        "Buttons/A = `Axis 2-`\n", "Buttons/B = `Axis 3-`\n", "Rumble/Motor = `Motor-`\n"})
  {
    EXPECT_THAT(profile, testing::HasSubstr(line));
  }

  settings.wheel_gas = "Axis";
  EXPECT_FALSE(WriteWheelProfile(user.Path(), settings, &error));
  EXPECT_EQ(ReadWholeFile(user / PROFILE), profile);
}

// The copy of a hand-made profile must outlast the launcher's own ones.
TEST(ControllerProfile, IsCopiedOnlyWhenAPersonWroteIt)
{
  const TemporaryFolder user;
  FrontendSettings settings = LoadFrontendSettings(user.Path(), true);
  settings.steering_wheel = true;
  settings.wheel_device = "Wheel";
  std::string error;
  // Sets the gas axis before each generation, so the file on the disk may come from other settings
  // than the current ones and must still be known as the launcher's own.
  const auto generate = [&](const char* gas)
  {
    settings.wheel_gas = gas;
    return GenerateControllerProfile(user.Path(), std::vector<std::string>{"Pad"}, &settings,
                                     &error);
  };
  const std::string copy = user / "Config/GCPadNew.ini.bak";
  ASSERT_TRUE(generate("Axis 1+") && generate("Axis 2+")) << error;
  EXPECT_FALSE(FileUtil::Exists(copy));

  user.Write(PROFILE, HAND_MADE);
  // The first call copies the hand-made text. The three after it replace profiles of the launcher,
  // for the wheel and then for the pad, and must leave the copy alone.
  ASSERT_TRUE(generate("Axis 1+") && generate("Axis 2+")) << error;
  settings.steering_wheel = false;
  ASSERT_TRUE(generate("Axis 2+") && generate("Axis 2+")) << error;
  EXPECT_EQ(ReadWholeFile(copy), HAND_MADE);

  // One line is enough, also of those that the launcher edits.
  std::filesystem::remove(copy);
  ASSERT_TRUE(ApplyZButtonChoice(user.Path(), "Pad", "Trigger L", &settings, &error));
  ASSERT_TRUE(ApplyBoostChoice(user.Path(), true, &settings, &error) && generate("Axis 2+"));
  EXPECT_FALSE(FileUtil::Exists(copy));
  for (const char* binding : {"`Button X`", "`Button Y`", "`Trigger L`"})
  {
    // One binding changes per round: X or Y, swapped by the boost, or Z. Generating restores it
    // from the settings, so the next round finds its text, and removing the copy forces each round
    // to make its own.
    const std::string mine = Replace(ReadWholeFile(user / PROFILE), {{binding, "`Thumb R`"}});
    user.Write(PROFILE, mine);
    ASSERT_TRUE(generate("Axis 2+") && FileUtil::Exists(copy)) << binding;
    EXPECT_EQ(ReadWholeFile(copy), mine);
    std::filesystem::remove(copy);
  }
}

TEST(ZButtonDetection, WaitsForAPressOfAnAllowedInput)
{
  using Inputs = std::vector<std::string>;
  using std::chrono::seconds;
  // The test passes the time in, so the ten seconds below need no waiting.
  const ZButtonDetection::Time start{};
  ZButtonDetection detection;
  EXPECT_FALSE(detection.Poll(Inputs{"Trigger L"}, start));

  detection.Start(start);
  // Polled in order: Trigger R is held from the beginning and doesn't count, Start is no allowed
  // input, the empty list releases everything, and `Button S` and `Pad N` aren't allowed either.
  const Inputs without_effect[] = {
      {"Trigger R"}, {"Trigger R", "Start"}, {}, {"Button S"}, {"Pad N"}};
  for (const Inputs& held : without_effect)
    EXPECT_FALSE(detection.Poll(held, start));
  // Released once, it may be pressed.
  EXPECT_EQ(detection.Poll(Inputs{"Start", "Trigger R"}, start), "Trigger R");
  EXPECT_FALSE(detection.IsRunning());

  detection.Start(start);
  // After nine seconds the search still runs; at exactly ten it ends without a result.
  EXPECT_FALSE(detection.Poll({}, start + seconds(9)));
  EXPECT_TRUE(detection.IsRunning());
  EXPECT_FALSE(detection.Poll({}, start + seconds(10)));
  EXPECT_FALSE(detection.IsRunning());
}
