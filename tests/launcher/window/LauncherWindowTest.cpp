/*
 * Drives the launcher's window in the test's own process, with SDL's dummy video driver, virtual
 * joysticks and events handed to imgui. The fixture opens the state and then the window over a
 * prepared desk of folders, and its helpers send input and turn frames so that the window can
 * react. Work in the background is awaited with TurnUntil. The tests then look at the section
 * shown, the state, the saved settings, the arguments of the race and the exit code, after which
 * the window is turned no more.
 */
#include "launcher/window/LauncherWindow.h"

#include <chrono>
#include <functional>

#include <SDL3/SDL.h>
#include <gmock/gmock.h>
#include <imgui.h>
#include <imgui_internal.h>

#include "Eventually.h"
#include "ImageMagick.h"
#include "PlayersDesk.h"
#include "launcher/game/SmallGame.h"
#include "launcher/window/ExitDialog.h"
#include "launcher/window/VideoSystem.h"

using namespace Launcher;
using testing::HasSubstr;

namespace
{
/// The launcher's window without a screen, and a gamepad.
struct Launchers : testing::Test
{
  // The hints must be set before the video starts, as SDL picks its drivers then. That is why the
  // video is an optional filled in here.
  Launchers()
  {
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    SDL_SetHint(SDL_HINT_RENDER_DRIVER, "software");
    video.emplace();
  }
  // The window holds a plain pointer to the state, so it goes first. The video goes last because
  // the window draws with it.
  ~Launchers() override
  {
    SDL_CloseJoystick(pad);
    window.reset();
    state.reset();
    video.reset();
  }

  void Open()
  {
    state = std::make_unique<WindowState>(WindowState::Places{desk.user, desk.launcher},
                                          LoadFrontendSettings(desk.user, true), false);
    window = std::make_unique<LauncherWindow>(
        Window::Options{"Test", 1100, 700, 640, 480, false, false, 0.8f, desk.launcher / "Assets"},
        state.get());
    // On a busy machine the few frames of a press can last long enough to count as a held button.
    ImGui::GetIO().KeyRepeatDelay = 1000;
    Turn(3);
  }
  void OpenAt(const char* section)
  {
    // The environment belongs to the whole process, so the variable is taken back once the window
    // is open. Otherwise the windows of later tests would open at this section too.
    setenv("MORVIN_PREVIEW_SECTION", section, 1);
    Open();
    unsetenv("MORVIN_PREVIEW_SECTION");
  }

  SDL_Joystick* PlugIn(SDL_JoystickType type, const char* name,
                       void (*play)(void* joystick) = nullptr)
  {
    SDL_VirtualJoystickDesc description;
    // Clears the description and records its size, so it has to come before the fields are set.
    SDL_INIT_INTERFACE(&description);
    description.type = type;
    // With the full set of gamepad axes and buttons, an SDL_GamepadButton can serve directly as
    // the number of a virtual button.
    description.naxes = SDL_GAMEPAD_AXIS_COUNT;
    description.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
    description.name = name;
    description.Update = play;
    // The callback gets the address of the member and not its value, because the joystick is
    // stored there only after it was opened. A callback has to read through the pointer each time.
    description.userdata = &pad;
    return SDL_OpenJoystick(SDL_AttachVirtualJoystick(&description));
  }
  void PlugInGamepad(void (*play)(void* joystick) = nullptr)
  {
    pad = PlugIn(SDL_JOYSTICK_TYPE_GAMEPAD, "Test pad", play);
    // One test plugs the pad in without opening this window, so there may be nothing to turn.
    if (window)
      Turn(3);
  }

  void Turn(int times)
  {
    for (int i = 0; i < times && !exit_code; ++i)
      exit_code = window->Turn();
  }
  /// For input that went straight to imgui: the window draws only while something happens.
  void Draw(int frames)
  {
    for (int i = 0; i < frames; ++i)
    {
      SDL_Event event{.type = SDL_EVENT_USER};
      SDL_PushEvent(&event);
      Turn(1);
    }
  }
  // Checks the condition before each turn and stops early when the window ends. The condition is
  // then asked once more, so that a window which ended without meeting it counts as a failure. It
  // must therefore still hold when asked again.
  bool TurnUntil(const std::function<bool()>& condition)
  {
    return Eventually(
               [&]
               {
                 const bool is_over = condition() || exit_code;
                 if (!is_over)
                   Turn(1);
                 return is_over;
               }) &&
           condition();
  }
  void Press(SDL_GamepadButton button, int times = 1)
  {
    // Even steps press and odd steps release, each followed by three frames. Two times means down,
    // up, down, up.
    for (int i = 0; i < 2 * times; ++i)
    {
      SDL_SetJoystickVirtualButton(pad, button, i % 2 == 0);
      Turn(3);
    }
  }
  void PressKey(ImGuiKey key)
  {
    for (const bool down : {true, false})
    {
      ImGui::GetIO().AddKeyEvent(key, down);
      Draw(3);
    }
  }
  /// As fast as the window can see it.
  void Click(ImVec2 at)
  {
    // The mouse gets two frames to hover before the button goes down. Press and release are then
    // queued together, and imgui spreads them over separate frames.
    ImGui::GetIO().AddMousePosEvent(at.x, at.y);
    Draw(2);
    for (const bool down : {true, false})
      ImGui::GetIO().AddMouseButtonEvent(ImGuiMouseButton_Left, down);
    Draw(4);
  }
  /// The middle of each of the section's first controls.
  std::vector<ImVec2> FindControls(int count)
  {
    std::vector<ImVec2> places;
    for (int i = 0; i < count; ++i)
    {
      if (i > 0)
        PressKey(ImGuiKey_DownArrow);
      ImGuiWindow* const panel = ImGui::GetCurrentContext()->NavWindow;
      places.push_back(ImGui::WindowRectRelToAbs(panel, panel->NavRectRel[0]).GetCenter());
    }
    return places;
  }

  // Declared first and so destroyed last, after everything that works in its folders.
  PlayersDesk desk;
  std::optional<VideoSystem> video;
  std::unique_ptr<WindowState> state;
  std::unique_ptr<LauncherWindow> window;
  SDL_Joystick* pad = nullptr;
  std::optional<int> exit_code;
};
}  // namespace

TEST_F(Launchers, AreDrivenByAGamepadAlone)
{
  WriteWholeFile(desk.home / "race.iso", MakeSampleDisc().Build());
  Open();
  PlugInGamepad();
  // The next step is settled only when the search for a game is over.
  ASSERT_TRUE(TurnUntil([&] { return state->game.GetWork() == GameState::Work::None; }));
  ASSERT_EQ(state->GetNextStep(), WindowState::NextStep::ChooseImage);

  // Along the list of sections to the one whose second option is the fullscreen mode.
  Press(SDL_GAMEPAD_BUTTON_DPAD_LEFT);
  for (const Section section : {Section::Display, Section::Controller, Section::Mods,
                                Section::Cheats, Section::Online, Section::GameFiles})
  {
    Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
    EXPECT_EQ(window->GetSection(), section);
  }
  Press(SDL_GAMEPAD_BUTTON_DPAD_UP, 5);
  EXPECT_EQ(window->GetSection(), Section::Display);
  Press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_TRUE(LoadFrontendSettings(desk.user, false).fullscreen);

  // The shoulder buttons change the section from anywhere: the left one goes back from the display
  // to the race.
  Press(SDL_GAMEPAD_BUTTON_LEFT_SHOULDER);
  EXPECT_EQ(window->GetSection(), Section::RaceControl);
  // The list of files opens in the downloads; the image lies one folder up.
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(state->game.GetImage(), desk.home / "race.iso");
  ASSERT_EQ(state->GetNextStep(), WindowState::NextStep::ExtractAndPlay);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);

  ASSERT_TRUE(TurnUntil([&] { return exit_code.has_value(); }));
  EXPECT_EQ(exit_code, 0);
  EXPECT_THAT(desk.GetArguments(), HasSubstr("--controller\nSDL/0/Test pad\n"));
}

TEST_F(Launchers, LetAGamepadCloseTheMessageOfAFailedRace)
{
  WriteWholeFile(desk.home / "race.iso", MakeSampleDisc().Build());
  // Makes the race end with code 3. The launcher itself ends with 1 once its message is closed.
  WriteWholeFile(desk.user / "runner-orders", std::string("code=3"));
  SDL_InitSubSystem(SDL_INIT_GAMEPAD);  // the pad outlasts the race, for which the window lets go
  Open();
  PlugInGamepad();
  ASSERT_TRUE(TurnUntil([&] { return state->game.GetWork() == GameState::Work::None; }));
  // The state is told directly what to do, since this test is about the message after the race and
  // not about the way there.
  state->game.ChooseImage(desk.home / "race.iso");
  state->ExtractAndPlay();
  // The race begins while the player chooses a button.
  state->controllers.StartZDetection(std::chrono::steady_clock::now());
  ASSERT_TRUE(TurnUntil([&] { return state->GetSession() != nullptr; }));
  ASSERT_TRUE(
      TurnUntil([&] { return state->GetSession()->Poll() == RunnerSession::State::Ended; }));
  Turn(2);
  // A gamepad that was just opened takes a moment to tell what is held.
  SDL_SetJoystickVirtualButton(pad, SDL_GAMEPAD_BUTTON_SOUTH, true);
  Turn(20);
  EXPECT_FALSE(exit_code) << "the player was still accelerating";
  // The button is still down, so the first round brings just its release. A fresh press after that
  // may close the message.
  for (int i = 0; i < 100 && !exit_code; ++i)
    Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_EQ(exit_code, 1);
}

TEST_F(Launchers, LetAGamepadGiveUpOnAHostThatNeverAnswers)
{
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  // A runner that only sleeps keeps the session at Starting, as if the host did not answer.
  WriteWholeFile(desk.user / "runner-orders", std::string("exec sleep 600"));
  Open();
  PlugInGamepad();
  ASSERT_TRUE(TurnUntil([&] { return state->GetNextStep() == WindowState::NextStep::Race; }));
  state->StartSession(SessionMode::Join);
  // The arguments appear once the runner has started, so there is something to give up on.
  ASSERT_TRUE(TurnUntil([&] { return !desk.GetArguments().empty(); }));
  Turn(3);
  ASSERT_EQ(state->GetSession()->Poll(), RunnerSession::State::Starting);
  Press(SDL_GAMEPAD_BUTTON_EAST);
  ASSERT_TRUE(TurnUntil([&] { return exit_code.has_value(); }));
  EXPECT_EQ(exit_code, 0);
}

TEST_F(Launchers, StartFromTheSaveStateThatIsChosen)
{
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  const std::filesystem::path save = desk.folder.Write("user/StateSaves/GXQE01.s01", "state");
  Open();
  PlugInGamepad();
  ASSERT_TRUE(TurnUntil([&] { return state->GetNextStep() == WindowState::NextStep::Race; }));
  // The row below the large button, and the second line of its list.
  for (int i = 0; i < 2; ++i)
  {
    Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
    Press(SDL_GAMEPAD_BUTTON_SOUTH);
  }
  // Back to the large button, which now starts from the chosen state.
  Press(SDL_GAMEPAD_BUTTON_DPAD_UP);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_TRUE(TurnUntil([&] { return exit_code.has_value(); }));
  EXPECT_THAT(desk.GetArguments(), HasSubstr("--load-state\n" + save.string() + "\n"));
}

TEST_F(Launchers, LetTheScreenGoDarkButDuringARace)
{
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  // The race has to outlast the check below.
  WriteWholeFile(desk.user / "runner-orders", std::string("seconds=600"));
  Open();
  ASSERT_TRUE(TurnUntil([&] { return state->GetNextStep() == WindowState::NextStep::Race; }));
  EXPECT_TRUE(SDL_ScreenSaverEnabled());
  state->StartSession(SessionMode::Solo);
  EXPECT_TRUE(TurnUntil([] { return !SDL_ScreenSaverEnabled(); }));
}

TEST_F(Launchers, LetAGamepadTypeOnTheScreen)
{
  OpenAt("online");
  PlugInGamepad();
  // The last letter takes two bytes in UTF-8. "Delete" must remove both, or the result would not
  // be "Zon".
  state->settings.Set(&FrontendSettings::nickname, "Zoë");
  const auto get_nickname = [&] { return LoadFrontendSettings(desk.user, false).nickname; };

  // The keyboard opens at "g". What is typed counts only when it is done.
  Press(SDL_GAMEPAD_BUTTON_SOUTH, 2);
  // The first press opened the keyboard and the second typed a letter. This one cancels, so the
  // saved name stays.
  Press(SDL_GAMEPAD_BUTTON_EAST);
  EXPECT_EQ(get_nickname(), "Zoë");

  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN, 2);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);  // "Delete"
  Press(SDL_GAMEPAD_BUTTON_DPAD_UP);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);  // "n"
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);  // "Done"
  EXPECT_EQ(get_nickname(), "Zon");
}

TEST_F(Launchers, SetAWheelUp)
{
  OpenAt("controller");
  PlugIn(SDL_JOYSTICK_TYPE_WHEEL, "First wheel");
  SDL_Joystick* const wheel = PlugIn(SDL_JOYSTICK_TYPE_WHEEL, "Second wheel");
  PlugInGamepad();
  // The switch stands below two players and three rows of buttons; the list of devices below it.
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN, 5);
  // Switching the wheel on takes the first one found. The loop then opens the list and chooses its
  // second line.
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(state->settings.Get().wheel_device, "SDL/0/First wheel");
  for (int i = 0; i < 2; ++i)
  {
    Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
    Press(SDL_GAMEPAD_BUTTON_SOUTH);
  }
  ASSERT_EQ(state->settings.Get().wheel_device, "SDL/0/Second wheel");

  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  // The steering is being detected, and pushing axis 2 to its positive end makes it "Axis 2+".
  SDL_SetJoystickVirtualAxis(wheel, 2, SDL_JOYSTICK_AXIS_MAX);
  // The gamepad steers the window again a moment after the axis was found.
  ASSERT_TRUE(TurnUntil(
      [] { return (ImGui::GetIO().ConfigFlags & ImGuiConfigFlags_NavEnableGamepad) != 0; }));
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN, 3);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  const FrontendSettings saved = LoadFrontendSettings(desk.user, false);
  EXPECT_EQ(saved.wheel_steering, "Axis 2+");
  EXPECT_TRUE(saved.wheel_force_reverse);
  // The chosen wheel becomes the one controller that is saved, although a gamepad is plugged in as
  // well.
  EXPECT_THAT(saved.controllers, testing::ElementsAre("SDL/0/Second wheel"));
}

TEST_F(Launchers, SaveAPictureOfThemselvesAndEnd)
{
  const std::filesystem::path picture = desk.home / "preview.png";
  setenv("MORVIN_PREVIEW_OUTPUT", picture.c_str(), 1);
  setenv("MORVIN_PREVIEW_SIZE", "800x600", 1);
  Open();
  unsetenv("MORVIN_PREVIEW_OUTPUT");
  unsetenv("MORVIN_PREVIEW_SIZE");
  ASSERT_TRUE(TurnUntil([&] { return exit_code.has_value(); }));
  EXPECT_EQ(exit_code, 0);
  // Four bytes for each pixel show that the picture has the size asked for.
  EXPECT_EQ(ReadWithImageMagick(picture).size(), 800 * 600 * 4u);
}

TEST_F(Launchers, AskSomeoneWhoIsStillAcceleratingWhetherToLeave)
{
  // Holds the button at first, then goes to the right one and presses it.
  const auto play = [](void* joystick)
  {
    // The dialog runs its own loop, so the test cannot turn frames and the pad plays by itself,
    // guided by the frame number. Before imgui has a context this counts as frame 0, with the
    // button held.
    const int frame = ImGui::GetCurrentContext() ? ImGui::GetFrameCount() : 0;
    SDL_Joystick* const played = *static_cast<SDL_Joystick**>(joystick);
    // Held up to frame 19, released, then pressed again in frames 60 to 69. The step to the right
    // comes in between, in frames 40 to 49. Taking the held button for an answer would choose
    // before that step.
    SDL_SetJoystickVirtualButton(played, SDL_GAMEPAD_BUTTON_SOUTH, frame < 20 || frame / 10 == 6);
    SDL_SetJoystickVirtualButton(played, SDL_GAMEPAD_BUTTON_DPAD_RIGHT, frame / 10 == 4);
  };
  // No window has been opened here, so the gamepad support must be started before a pad can be
  // attached.
  SDL_InitSubSystem(SDL_INIT_GAMEPAD);
  PlugInGamepad(play);
  EXPECT_EQ(ConfirmExit(desk.launcher / "Assets", false), EXIT_LEAVE);
}

TEST_F(Launchers, KeepTheFocusWhenTheGameIsFound)
{
  OpenAt("mods");
  PlugInGamepad();
  ASSERT_TRUE(TurnUntil([&] { return state->game.GetWork() == GameState::Work::None; }));
  // Finding the game changes what the open section can offer. The focus must still be on the first
  // control afterwards.
  state->game.ChooseFolder(SmallGame().Write(desk.folder, "game"));
  ASSERT_TRUE(TurnUntil([&] { return state->game.GetGame(); }));
  Turn(3);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_TRUE(
      ImGui::IsPopupOpen(nullptr, ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel))
      << "the first control adds a mod";
}

TEST_F(Launchers, KeepTheFocusWhereItIsNeeded)
{
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  for (const char* name : {"A", "B"})
    desk.folder.Write(std::string("mods/") + name + "/tex1_1.png", "");
  Open();
  PlugInGamepad();
  ASSERT_TRUE(TurnUntil([&] { return state->GetNextStep() == WindowState::NextStep::Race; }));

  // From the large button to the way to the display options, then to the second of them.
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(window->GetSection(), Section::Display);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_TRUE(LoadFrontendSettings(desk.user, false).fullscreen);

  // The small button that brings the default back goes with it.
  state->settings.Set(&FrontendSettings::z_button_device, "SDL/0/Test pad");
  state->settings.Set(&FrontendSettings::z_button, "Trigger R");
  Press(SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN, 3);
  Press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(state->settings.Get().z_button, "");
  // The button just pressed is gone, so the focus must have moved to its neighbour. Pressing again
  // then starts the detection.
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_TRUE(state->controllers.IsDetecting());
  // Ends the detection, so that the presses below steer the window again.
  state->controllers.CancelDetection();
  Turn(3);

  // The last mod goes, and the one above it can be switched.
  state->mods.Add(desk.folder / "mods/A");
  state->mods.Add(desk.folder / "mods/B");
  Press(SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER);
  ASSERT_EQ(window->GetSection(), Section::Mods);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  Press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(state->mods.Get().size(), 1u);
  // Mod B is gone, and the focus has to be on A for this press to switch it off.
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_FALSE(state->mods.Get()[0].enabled);
}

TEST_F(Launchers, StartNothingByTheClickThatEndsARefusedEdit)
{
  SmallGame().Write(desk.folder, "user/games/GXQE01");
  OpenAt("online");
  ASSERT_TRUE(TurnUntil([&] { return state->GetNextStep() == WindowState::NextStep::Race; }));
  // The order in which the down arrow reaches the controls; the values index the places found
  // below.
  enum
  {
    NICKNAME,
    ADDRESS,
    JOIN,
    HOST,
    PORT
  };
  const std::vector<ImVec2> controls = FindControls(5);
  // Selects the old text so that the new one replaces it. The edit is left open on purpose: the
  // next click elsewhere has to end it.
  const auto type = [&](int field, const char* text)
  {
    Click(controls[std::size_t(field)]);
    ImGui::GetCurrentContext()->InputTextState.SelectAll();
    ImGui::GetIO().AddInputCharactersUTF8(text);
    Draw(3);
  };

  // An address with a port in it, a port below 1 and a blank nickname are all refused when the
  // edit ends.
  const struct
  {
    int field;
    const char* text;
    std::size_t button;
  } cases[] = {{ADDRESS, "192.168.1.20:2626", JOIN}, {PORT, "0", JOIN}, {NICKNAME, " ", HOST}};
  for (const auto& c : cases)
  {
    // Cleared so that an error seen below belongs to this case.
    state->message.Clear();
    type(c.field, c.text);
    Click(controls[c.button]);
    ASSERT_FALSE(state->GetSession()) << c.text;
    EXPECT_TRUE(state->message.is_error) << c.text;
  }

  // The same clicks with a valid address do start a session, which shows that the refusals above
  // were not clicks that missed.
  type(ADDRESS, "192.168.1.20");
  Click(controls[JOIN]);
  EXPECT_TRUE(state->GetSession());
  EXPECT_EQ(state->settings.Get().address, "192.168.1.20");
}

TEST_F(Launchers, SwitchOnNoCheatThatHasNoCode)
{
  OpenAt("cheats");
  const ImVec2 unlock_everything = FindControls(1)[0];
  // The first click switches the cheats off. The second would switch them on again, which must be
  // refused without a code.
  state->settings.Set(&FrontendSettings::cheats, true);
  for (int i = 0; i < 2; ++i)
  {
    Click(unlock_everything);
    EXPECT_FALSE(state->settings.Get().cheats) << i;
  }
}
