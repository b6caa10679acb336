/*
 * Drives a whole WindowState without a window, on real files in a temporary folder. The fixture
 * opens the state, feeds it gamepads through PlugIn, and calls Update until background work has
 * ended, since results of that work arrive through Update. Tests then compare three things: what
 * the state says in memory, its message to the player, and what was written to disk. Opening again
 * on the same desk acts as a restart of the launcher, with files as the memory between the two.
 */
#include "launcher/window/state/WindowState.h"

#include <chrono>
#include <thread>

#include <gmock/gmock.h>

#include "Eventually.h"
#include "launcher/Interruptions.h"
#include "launcher/controllers/ControllerProfile.h"
#include "launcher/controllers/ProfileEdits.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/SmallGame.h"
#include "launcher/window/PlayersDesk.h"

using namespace Launcher;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
namespace fs = std::filesystem;

const std::string KEYBOARD(KEYBOARD_DEVICE);

struct WindowStates : testing::Test
{
  // Can be called again within a test. The settings are read from disk first, then emplace
  // destroys the old state and builds the new one over the same folders.
  void Open()
  {
    state.emplace(WindowState::Places{desk.user, desk.launcher},
                  LoadFrontendSettings(desk.user, true), false);
    FinishWork();
  }
  // Updates at least once, even if no work is reported yet, so that what is already finished gets
  // taken in. It has no time limit: work that never ends would hang the test.
  void FinishWork()
  {
    do
    {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      state->Update();
    } while (state->game.GetWork() != GameState::Work::None);
  }
  // The assertion leaves only this helper, not the test that called it, so a test goes on after a
  // failure here.
  void OpenWithGame()
  {
    SmallGame().Write(desk.folder, "user/games/GXQE01");
    Open();
    ASSERT_TRUE(state->game.GetGame()) << state->game.GetProblem();
  }
  /// What is plugged in, and for the first one what is pressed.
  void PlugIn(const std::vector<std::string>& names, const std::vector<std::string>& held = {},
              std::vector<float> axes = {})
  {
    std::vector<ConnectedPad> pads;
    // A device is named after its pad, so "A" becomes "SDL/0/A". The name "Wheel" alone gets false
    // in the third field.
    for (const std::string& name : names)
      pads.push_back({name, "SDL/0/" + name, name != "Wheel", {}, {}});
    if (!pads.empty())
    {
      pads[0].held = held;
      pads[0].axes = std::move(axes);
    }
    state->controllers.Update(std::move(pads), {});
  }
  // Reads the file again rather than asking the state, which shows that a change was really saved.
  FrontendSettings Load() const { return LoadFrontendSettings(desk.user, false); }

  // Members are destroyed in reverse order, so the state goes before the folders in which it
  // works.
  PlayersDesk desk;
  std::optional<WindowState> state;
};
}  // namespace

TEST_F(WindowStates, TakeBackWhatCannotBeSaved)
{
  Open();
  // The spaces around a nickname are cut off: " Ace " is kept as "Ace". A name of nothing but a
  // space is refused, and the former one stays.
  EXPECT_TRUE(state->settings.SetNickname(" Ace "));
  EXPECT_FALSE(state->settings.Set(&FrontendSettings::nickname, " "));
  EXPECT_EQ(state->settings.Get().nickname, "Ace");
  EXPECT_TRUE(state->message.is_error);
  // 0 and 65536 are the nearest numbers outside the range from 1 to 65535; the other two aren't
  // whole numbers at all.
  for (const char* port : {"", "0", "65536", "1.5"})
    EXPECT_FALSE(state->settings.SetPort(port)) << port;
  EXPECT_EQ(state->message.text, "The UDP port is a number from 1 to 65535.");

  EXPECT_TRUE(state->settings.SetResolution("1280x800"));
  EXPECT_TRUE(state->settings.SetCheat("mute_bgm", true));
  // A change that succeeds also clears the error that the refused ports left behind.
  EXPECT_EQ(state->message.text, "");
  EXPECT_EQ(Load().nickname, "Ace");
  EXPECT_EQ(Load().resolution, "1280x800");
  EXPECT_THAT(Load().gecko_codes, ElementsAre("mute_bgm"));
}

TEST_F(WindowStates, KeepTheGameWhenAnotherFolderIsNone)
{
  OpenWithGame();
  EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::Race);
  state->game.ChooseSaveState("GXQE01.s01");
  SmallGame("GXQJ01").Write(desk.folder, "other");
  // Both folders are refused for different reasons: the home has no game in it, and the other
  // holds a game whose ID isn't among the two accepted ones. After either, the game and its chosen
  // save state must be as before.
  for (const auto& [folder, error] :
       {std::pair(desk.home, "missing sys/main.dol"),
        std::pair(desk.folder.Path() / "other", "expected disc ID GXQE01,GXQP01, found GXQJ01")})
  {
    state->game.ChooseFolder(folder);
    // ChooseFolder only starts the check. Until an Update has taken in its result, the player can
    // do nothing but wait.
    EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::Wait);
    FinishWork();
    EXPECT_EQ(state->message.text, error);
    EXPECT_EQ(state->game.GetGame()->disc_id, "GXQE01");
    EXPECT_EQ(state->game.GetSaveState(), "GXQE01.s01");
  }

  // An accepted game does replace the old one. The save state is dropped with it, and the new
  // folder is stored as the default by its canonical path.
  const fs::path european = SmallGame("GXQP01").Write(desk.folder, "european");
  state->game.ChooseFolder(european);
  FinishWork();
  EXPECT_EQ(state->game.GetGame()->disc_id, "GXQP01");
  EXPECT_EQ(state->game.GetSaveState(), "") << "it belongs to the other game";
  EXPECT_EQ(LoadDefaultGame(desk.user), fs::canonical(european));
}

TEST_F(WindowStates, OfferNoImageOfAnotherGame)
{
  Open();
  TestDisc disc = MakeSampleDisc();
  WriteWholeFile(desk.home / "race.iso", disc.Build());
  // The two images differ in nothing but this ID, so it alone decides which one is refused.
  disc.id = "GABE01";
  WriteWholeFile(desk.home / "other.iso", disc.Build());
  state->game.ChooseImage(desk.home / "other.iso");
  EXPECT_EQ(state->message.text,
            "other.iso can't be played: expected disc ID GXQE01,GXQP01, found GABE01");
  // A refused image isn't kept: the next step is still to choose one. The good image then clears
  // the message as well.
  EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::ChooseImage);
  state->game.ChooseImage(desk.home / "race.iso");
  EXPECT_EQ(state->message.text, "");
  EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::ExtractAndPlay);
}

TEST_F(WindowStates, LeaveNothingWhenClosedDuringAnExtraction)
{
  TestDisc disc = MakeSampleDisc();
  // 50 << 20 is 52,428,800 bytes, enough for the extraction to be still running when the test
  // closes the state.
  disc.files["large.bin"] = Bytes(50 << 20);
  WriteWholeFile(desk.home / "Downloads/race.iso", disc.Build());
  Open();
  // Nobody chooses an image here. The state finds the one in Downloads by itself, which can take
  // several updates.
  const auto can_extract = [&]
  {
    state->Update();
    return state->GetNextStep() == WindowState::NextStep::ExtractAndPlay;
  };
  ASSERT_TRUE(Eventually(can_extract));
  state->ExtractAndPlay();
  ASSERT_TRUE(Eventually([&] { return fs::exists(desk.home / "Downloads/GXQE01.extracting"); }));
  // Destroying the state in the middle of the work has to stop it and remove the unfinished
  // folder. The single entry that may remain is the image.
  state.reset();
  EXPECT_EQ(ReadFileTree(desk.home / "Downloads").size(), 1u);
}

TEST_F(WindowStates, StartNoRaceThatWasCancelledAtTheLastMoment)
{
  WriteWholeFile(desk.home / "race.iso", MakeSampleDisc().Build());
  Open();
  state->game.ChooseImage(desk.home / "race.iso");
  state->ExtractAndPlay();
  // The test watches for the file instead of calling Update, so the work is done while the state
  // hasn't heard of it. An Update before Cancel could already start the race.
  ASSERT_TRUE(Eventually([&] { return fs::exists(desk.user / "default-game.txt"); }));
  // The extraction has ended, which the player can't see yet.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  state->game.Cancel();
  FinishWork();
  EXPECT_FALSE(state->GetSession());
  // Cancelling gives up the race but not the extracted game, which is ready to be raced.
  EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::Race);
}

TEST_F(WindowStates, StayUsableWithoutTheRunner)
{
  fs::remove(desk.launcher / "vantorel-run");
  OpenWithGame();
  state->StartSession(SessionMode::Solo);
  EXPECT_FALSE(state->GetSession());
  EXPECT_EQ(state->message.text, "The game runner is missing: put vantorel-run into the folder " +
                                     desk.launcher.string());
  // The failed start changes nothing else, so the player can add the runner and try again.
  EXPECT_EQ(state->GetNextStep(), WindowState::NextStep::Race);
}

TEST_F(WindowStates, WaitForAGameThatWasUnplugged)
{
  OpenWithGame();
  // The path is copied while the game is known, as it's needed to move the folder back and to
  // check the message.
  const fs::path game = state->game.GetGame()->root;
  fs::rename(game, desk.folder / "unplugged");
  state->StartSession(SessionMode::Solo);
  EXPECT_FALSE(state->GetSession());
  EXPECT_THAT(state->message.text, HasSubstr("The game has gone from " + game.string()));
  fs::rename(desk.folder / "unplugged", game);
  // The same state starts the race once the folder is back, without choosing the game again.
  state->StartSession(SessionMode::Solo);
  EXPECT_TRUE(state->GetSession()) << state->message.text;
}

TEST_F(WindowStates, GiveEachPlayerADevice)
{
  Open();
  ControllerState& controllers = state->controllers;
  // With no gamepad the first player gets the keyboard. As long as nobody has chosen, the first
  // gamepad plugged in takes over from it.
  EXPECT_THAT(controllers.GetDevices(), ElementsAre(KEYBOARD));
  PlugIn({"A", "B"});
  EXPECT_THAT(controllers.GetDevices(), ElementsAre("SDL/0/A")) << "nobody chose yet";

  // The list grows from A to A, B and then A, B, keyboard. Giving B to the first player swaps it
  // with A, since a device can have only one player: B, A, keyboard.
  controllers.SetDevice(1, "SDL/0/B");
  controllers.SetDevice(2, KEYBOARD);
  controllers.SetDevice(0, "SDL/0/B");
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/B", "SDL/0/A", KEYBOARD));
  // An empty device removes the player and moves the later ones up, which leaves A, keyboard in
  // the profile.
  controllers.SetDevice(0, "");
  EXPECT_THAT(ReadProfileDevices(desk.user), ElementsAre("SDL/0/A", KEYBOARD));

  controllers.SetDevice(1, "");
  PlugIn({});
  EXPECT_THAT(controllers.GetDevices(), ElementsAre("SDL/0/A")) << "it may only be asleep";
  // A is kept while nothing is plugged in, but gives way once another gamepad is there.
  PlugIn({"B"});
  EXPECT_THAT(controllers.GetDevices(), ElementsAre("SDL/0/B"));

  // Whoever starts the race with a gamepad wants to drive with it.
  controllers.SetDevice(0, KEYBOARD);
  // An empty name means that no gamepad started the race, so the keyboard stays.
  EXPECT_TRUE(controllers.PrepareRace(""));
  EXPECT_THAT(Load().controllers, ElementsAre(KEYBOARD));
  EXPECT_TRUE(controllers.PrepareRace("SDL/0/B"));
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/B"));
  controllers.SetDevice(0, KEYBOARD);
  EXPECT_TRUE(controllers.PrepareRace("SDL/0/A"));
  EXPECT_THAT(Load().controllers, ElementsAre(KEYBOARD)) << "it was unplugged since";
}

TEST_F(WindowStates, StartNoRaceThatNobodyCanDrive)
{
  const std::string pad_is_missing =
      "Test Pad isn't connected. Switch it on, or choose the keyboard in CONTROLLER.";
  // An empty message means that the race starts. It's refused when none of the listed devices is
  // there and no other gamepad can step in; one usable device is enough. The keyboard counts as
  // present, and the device that isn't of SDL is let through.
  const struct
  {
    std::vector<std::string> devices;
    std::vector<std::string> plugged_in;
    std::string message;
  } cases[] = {
      {{"SDL/0/Test Pad"}, {}, pad_is_missing},
      {{"SDL/0/Test Pad", "SDL/0/Other"}, {}, pad_is_missing},
      {{"SDL/1/Test Pad"}, {}, "Test Pad (2)" + pad_is_missing.substr(8)},
      {{"SDL/0/Test Pad"}, {"Test Pad"}, ""},
      {{"SDL/0/Test Pad", "SDL/0/Other"}, {"Other"}, ""},
      {{"SDL/0/Test Pad"}, {"Other"}, ""},  // which takes its place
      {{"SDL/0/Test Pad", KEYBOARD}, {}, ""},
      {{"evdev/0/Arcade stick"}, {}, ""},  // of a profile that someone wrote
  };
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  for (const auto& c : cases)
  {
    for (const SessionMode mode : {SessionMode::Solo, SessionMode::Host, SessionMode::Join})
    {
      // The profile has to be there before opening, because the state takes its first devices from
      // it.
      ASSERT_TRUE(WriteControllerProfile(desk.user, c.devices));
      Open();
      PlugIn(c.plugged_in);
      state->StartSession(mode);
      EXPECT_EQ(state->GetSession() ? "" : state->message.text, c.message) << c.devices[0];
      // Settings saved in one round would otherwise carry its devices into the next, which should
      // come from the new profile.
      fs::remove(desk.user / "config.ini");
    }
  }

  Open();
  PlugIn({"Wheel"});
  state->controllers.SetWheel(true);
  PlugIn({});
  // The keyboard doesn't stand in for a missing steering wheel. It does so once the wheel is
  // switched off.
  EXPECT_FALSE(state->controllers.PrepareRace(""));
  EXPECT_EQ(state->message.text,
            "Wheel isn't connected. Switch it on, or choose to drive without a steering wheel in "
            "CONTROLLER.");
  state->controllers.SetWheel(false);
  EXPECT_TRUE(state->controllers.PrepareRace("")) << "with the keyboard";
}

TEST_F(WindowStates, DetectTheZButtonAndTheWheel)
{
  Open();
  ControllerState& controllers = state->controllers;
  controllers.StartZDetection({});
  EXPECT_FALSE(controllers.IsDetecting()) << "there is no gamepad";
  PlugIn({"A"});
  controllers.StartZDetection({});
  // The gamepad is first seen at rest, then with the trigger held, and that change ends the
  // detection.
  PlugIn({"A"});
  PlugIn({"A"}, {"Trigger R"});
  EXPECT_EQ(Load().z_button, state->settings.Get().z_button);
  EXPECT_FALSE(controllers.IsDetecting()) << state->message.text;
  EXPECT_THAT(state->message.text, HasSubstr("Z button set to "));

  PlugIn({"Wheel", "A"}, {}, {0, 0, 1, 1});
  controllers.SetWheel(true);
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/Wheel"));
  controllers.StartAxisDetection(&FrontendSettings::wheel_gas, {});
  PlugIn({"Wheel", "A"}, {}, {0, 0, 1, 1});
  // Axes count from 0. Axis 3 rests at 1 and goes to -1, its full way in the negative direction,
  // hence "Full Axis 3-". Axis 2 also rests at 1 but doesn't move, so it isn't taken.
  PlugIn({"Wheel", "A"}, {}, {0, 0, 1, -1});
  EXPECT_EQ(Load().wheel_gas, "Full Axis 3-");
  controllers.SetDevice(1, KEYBOARD);
  // The wheel stays with the first player. Unlike two gamepads, it isn't swapped when the second
  // player asks for it.
  controllers.SetDevice(1, "SDL/0/Wheel");
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/Wheel", KEYBOARD)) << "it has a player";
  EXPECT_TRUE(Load().steering_wheel);
  state->settings.Set(&FrontendSettings::wheel_gas, "no axis");
  // The bad binding comes to light when the profile is written, and the profile's error becomes
  // the message.
  controllers.ResetProfile();
  EXPECT_EQ(state->message.text, "invalid wheel axis binding");
  EXPECT_TRUE(state->settings.Get().steering_wheel) << "a failure changes nothing";
  state->settings.Set(&FrontendSettings::wheel_gas, "Axis 2-");
  controllers.SetDevice(1, "");
  controllers.SetWheel(false);
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/A"));

  // A gamepad that another player has becomes the wheel.
  controllers.SetDevice(0, KEYBOARD);
  controllers.SetDevice(1, "SDL/0/A");
  // The list is keyboard, A before this. Once the wheel is on, its device must be first, so the
  // two trade places: A, keyboard.
  controllers.SetWheelDevice("SDL/0/A");
  controllers.SetWheel(true);
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/A", KEYBOARD));
  controllers.SetWheelDevice("SDL/0/Wheel");
  controllers.SetDevice(1, "SDL/0/A");
  // The second player's A becomes the wheel here. That player is dropped rather than handed the
  // old wheel, so A is alone in the list.
  controllers.SetWheelDevice("SDL/0/A");
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/A"));
  controllers.SetWheelDevice("SDL/0/Wheel");

  PlugIn({"A"});
  // With the wheel gone, the remaining gamepad takes its place for the race.
  EXPECT_TRUE(controllers.PrepareRace(""));
  EXPECT_THAT(Load().controllers, ElementsAre("SDL/0/A")) << "the wheel is unplugged";
}

TEST_F(WindowStates, ChangeTheListOfMods)
{
  OpenWithGame();
  const fs::path mod = fs::path(desk.folder.Write("mods/Neon/tex1_1.png", "")).parent_path();
  EXPECT_FALSE(state->mods.Add(desk.home));
  EXPECT_TRUE(state->mods.Add(mod));
  // A mod is linked into the game's texture folder, not copied. Adding one also turns custom
  // textures on, and switching it off takes the link away.
  EXPECT_TRUE(fs::is_symlink(desk.user / "Load/Textures/GXQE01/Neon"));
  EXPECT_TRUE(Load().custom_textures);
  state->mods.Switch(0, false);
  EXPECT_FALSE(fs::exists(desk.user / "Load/Textures/GXQE01/Neon"));

  EXPECT_TRUE(state->mods.IsFound(0));
  fs::rename(mod, desk.home / "elsewhere");
  // The list doesn't notice by itself that a folder was moved; it has to be told to look.
  state->mods.LookForFolders();
  EXPECT_FALSE(state->mods.IsFound(0));
  fs::rename(desk.home / "elsewhere", mod);

  state->mods.Remove(0);
  EXPECT_TRUE(state->mods.Get().empty());
  EXPECT_EQ(ReadWholeFile(desk.user / "Config/morvin-mods.txt"), "");
  // Removing a mod clears its entry in the list but leaves the player's own files alone.
  EXPECT_TRUE(fs::exists(mod / "tex1_1.png"));

  // This one is a real folder among the textures, not a link. The new state lists it on opening,
  // and removing it gives a message that names a place under Mods.
  desk.folder.Write("user/Load/Textures/GXQE01/Old/tex1_1.png", "");
  Open();
  state->mods.Remove(0);
  EXPECT_THAT(state->message.text, HasSubstr((desk.user / "Mods/Old").string()));
}

TEST_F(WindowStates, NeverReplaceAFileThatCannotBeRead)
{
  OpenWithGame();
  desk.folder.Write("mods/Neon/metadata.json", "{}");
  ASSERT_TRUE(state->mods.Add(desk.folder / "mods/Neon"));
  // Writes the controller profile, as a file must exist before it can be made unreadable.
  state->controllers.ResetProfile();
  const std::function<void()> race = [&] { state->StartSession(SessionMode::Solo); };
  // Each action reaches the state through the fixture, so it still works after a case has opened a
  // new one.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"Config/GCPadNew.ini", [&] { state->controllers.ResetProfile(); }},
      {"Config/GCPadNew.ini", [&] { state->controllers.SetBoostOnX(true); }},
      {"Config/GCPadNew.ini", race},
      {"Config/GraphicMods/GXQE01.json", race},
      {"config.ini", [&] { state->settings.SetShowFPS(false); }},
      {"Config/morvin-mods.txt", [&] { Open(); }},
  };
  for (const auto& [name, act] : cases)
  {
    const fs::path file = desk.user / name;
    const std::string before = ReadWholeFile(file);
    {
      // Lasts only for this block, so the file can be read again when its contents are compared.
      const UnreadableFile unreadable(file);
      act();
    }
    EXPECT_EQ(state->message.text, "can't read " + file.string());
    EXPECT_EQ(ReadWholeFile(file), before) << name;
  }

  {
    // Now the whole directory is closed while the state opens. The race afterwards must not
    // replace the list of mods on disk with one that lacks Neon.
    const UnreadableFile closed(desk.user / "Config");
    Open();
  }

  // The player has put that right.
  race();
  EXPECT_THAT(ReadWholeFile(desk.user / "Config/morvin-mods.txt"), HasSubstr("Neon"));
}

TEST_F(WindowStates, WriteAProfileWhenBoostOnXFindsNone)
{
  Open();
  // A new desk has no profile to change, so a complete one is written with the button in it, and
  // the setting is saved too.
  state->controllers.SetBoostOnX(true);
  ASSERT_EQ(state->message.text, "");
  EXPECT_THAT(ReadWholeFile(GetProfilePath(desk.user)), HasSubstr("Buttons/X = `S`"));
  EXPECT_TRUE(Load().boost_on_x);
}

TEST_F(WindowStates, StartFromTheDevicesOfAProfileThatIsThere)
{
  // The second header lacks its bracket, yet the device below it is still found. Preparing the
  // race must leave the text as it is, byte for byte.
  const std::string profile = "[GCPad1]\n[unfinished\nDevice = SDL/0/A\n";
  desk.folder.Write("user/Config/GCPadNew.ini", profile);
  Open();
  EXPECT_THAT(state->controllers.GetDevices(), ElementsAre("SDL/0/A"));
  PlugIn({"A"});
  EXPECT_TRUE(state->controllers.PrepareRace(""));
  EXPECT_EQ(ReadWholeFile(GetProfilePath(desk.user)), profile);
}
