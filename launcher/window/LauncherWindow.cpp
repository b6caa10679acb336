/*
 * Runs the launcher one turn at a time, until a turn yields an exit code. A turn handles events
 * first and then shows one of three things: the failure of a session, a session that starts or
 * runs, or the sections. Events only leave notes in the members, which the rest of the turn acts
 * on. While a session runs, the window is hidden and the gamepads are closed; a failure brings
 * both back.
 */
#include "launcher/window/LauncherWindow.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ranges>

#include <SDL3/SDL.h>
#include <imgui.h>

#include "launcher/window/SessionScreens.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
// The context keeps the address of the picker, and the sections that of the context, so the order
// of these members in the class matters.
LauncherWindow::LauncherWindow(const Window::Options& options, WindowState* state)
    : m_window(options),
      m_state(state),
      m_context{.state = state, .picker = &m_picker, .fullscreen = options.fullscreen},
      m_sections(&m_context)
{
  // A variable that is set but empty counts as unset, since later checks only ask whether the path
  // is empty.
  if (const char* const preview = std::getenv("MORVIN_PREVIEW_OUTPUT"))
    m_preview = preview;
}

LauncherWindow::~LauncherWindow()
{
  CloseGamepads();
}

void LauncherWindow::OpenGamepads()
{
  m_gamepads_open = SDL_InitSubSystem(SDL_INIT_GAMEPAD);
  // The list itself is read later, by the next check of this flag in Turn.
  m_gamepads_changed = m_gamepads_open;
  // Someone whose race has failed is still accelerating.
  m_window.IgnoreHeldButtons();
}

void LauncherWindow::ListGamepads()
{
  m_gamepads_changed = false;
  m_gamepads.Update();
  m_window.UseGamepads(m_gamepads);
}

void LauncherWindow::CloseGamepads()
{
  // This runs when the game takes over and again in the destructor. The check keeps each quit
  // paired with one successful start.
  if (!m_gamepads_open)
    return;
  // The order matters: the window forgets its pointers, then the gamepads are closed, then SDL's
  // part for them ends.
  m_window.UseGamepads({});
  m_gamepads.Close();
  SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
  m_gamepads_open = false;
}

std::vector<ConnectedPad> LauncherWindow::ReadPads() const
{
  std::vector<ConnectedPad> pads;
  for (const GamepadList::Entry& entry : m_gamepads.GetEntries())
  {
    // Devices that SDL can't open as a gamepad are listed too, with the third field false.
    pads.push_back({entry.name, entry.device, entry.gamepad != nullptr, entry.GetHeldInputs(),
                    entry.GetAxes()});
  }
  return pads;
}

void LauncherWindow::NoteInput(const SDL_Event& event)
{
  switch (event.type)
  {
    case SDL_EVENT_JOYSTICK_ADDED:
    case SDL_EVENT_JOYSTICK_REMOVED:
      m_gamepads_changed = true;
      break;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
      m_context.with_gamepad = false;
      m_context.gamepad_in_hand.clear();
      break;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
      TakeGamepad(event.gbutton.which);
      break;
    case SDL_EVENT_GAMEPAD_AXIS_MOTION:
      // Half of 32767 is 16383, so a drifting stick at 3000 doesn't take over from the keyboard,
      // but one at 20000 does.
      if (std::abs(event.gaxis.value) > SDL_JOYSTICK_AXIS_MAX / 2)
        TakeGamepad(event.gaxis.which);
      break;
    default:
      break;
  }
}

void LauncherWindow::TakeGamepad(u32 joystick)
{
  m_context.with_gamepad = true;
  for (const GamepadList::Entry& entry : m_gamepads.GetEntries())
  {
    // Without a match in the list, the device noted before stays.
    if (SDL_GetJoystickID(entry.joystick) == joystick)
      m_context.gamepad_in_hand = entry.device;
  }
}

bool LauncherWindow::IsMoving() const
{
  if (m_hidden)
    return false;
  const auto is_held = [](const ConnectedPad& pad)
  {
    // Only the first two axes are asked: 0.2 on one of them is taken for rest, -0.5 for a held
    // direction.
    const auto is_off_center = [](float axis) { return std::abs(axis) > 0.3f; };
    return pad.is_gamepad && (!pad.held.empty() ||
                              std::ranges::any_of(pad.axes | std::views::take(2), is_off_center));
  };
  // A gamepad that is held in one direction sends no events, and a text's cursor blinks.
  return m_frames < 3 || !m_preview.empty() || std::ranges::any_of(ReadPads(), is_held) ||
         ImGui::GetIO().WantTextInput || m_state->controllers.IsDetecting() ||
         m_state->game.IsSearching() || m_state->game.GetWork() != GameState::Work::None ||
         (m_state->GetSession() && !m_failure);
}

void LauncherWindow::UpdateState()
{
  // Read before the update, which may end the detection: the press that ended it has to be ignored
  // as well.
  const bool was_detecting = m_state->controllers.IsDetecting();
  m_state->controllers.Update(ReadPads(), std::chrono::steady_clock::now());
  m_state->Update();
  // What is pressed for a detection must not move the focus too.
  if (was_detecting || m_state->controllers.IsDetecting())
    m_window.IgnoreHeldButtons();
}

std::optional<int> LauncherWindow::Turn()
{
  constexpr int NEXT_FRAME = 16;
  constexpr int AT_REST = 250;
  const bool moving = IsMoving();
  // The first three frames follow each other without a wait. After that this is the longest wait
  // for an event, which the window shortens while frames are still due.
  const int patience = m_frames < 3 ? 0 : moving ? NEXT_FRAME : AT_REST;
  const bool close =
      !m_window.HandleEvents(patience, [this](const SDL_Event& event) { NoteInput(event); });
  // The last picture still holds, so nothing is drawn. A request to close isn't lost here, because
  // any event makes frames due and the window is then not at rest. A hidden window goes on, as its
  // session must still be polled.
  if (!moving && !m_hidden && m_window.IsAtRest())
    return std::nullopt;
  // Looking for gamepads takes a while, which the first frame doesn't wait for.
  if (m_frames == 1 && !m_gamepads_open)
    OpenGamepads();
  if (m_gamepads_changed)
    ListGamepads();

  // Comes before the session, so that one that has failed isn't polled again.
  if (m_failure)
  {
    m_window.BeginFrame();
    const bool seen = DrawSessionFailure(*m_failure);
    m_window.EndFrame();
    return seen || close ? std::optional(1) : std::nullopt;
  }
  if (RunnerSession* const session = m_state->GetSession())
    return FollowSession(session, close);
  if (close)
    return 0;

  UpdateState();
  Widgets::SetGamepadInUse(m_context.with_gamepad);
  m_window.BeginFrame();
  const bool stay = m_sections.Draw(m_window);
  ++m_frames;
  // SavePreview ends the frame itself, so the call below must not follow it.
  if (!m_preview.empty())
    return SavePreview();
  m_window.EndFrame();
  return stay ? std::nullopt : std::optional(0);
}

std::optional<int> LauncherWindow::SavePreview()
{
  // The picture shows the game, not that it is being checked.
  if (m_state->game.GetWork() == GameState::Work::Checking)
    m_frames = std::min(m_frames, 2);
  // The count already includes this frame. A check during frame 3 sets it back to 2, so the next
  // frame is the third again, until the check is over.
  const bool is_third = m_frames == 3;
  // With an empty path the frame is shown but not saved.
  const bool saved = m_window.EndFrame(is_third ? m_preview : "");
  if (!is_third)
    return std::nullopt;
  return saved ? 0 : 1;
}

std::string LauncherWindow::GetLoadingText() const
{
  switch (m_state->GetSessionMode())
  {
    case SessionMode::Host:
      return "Opening your room";
    case SessionMode::Join:
      return "Joining " + m_state->settings.Get().address;
    default:
      return "Starting the race";
  }
}

std::optional<int> LauncherWindow::FollowSession(RunnerSession* session, bool close)
{
  // The launcher doesn't end yet: it keeps polling until the session reports that it has ended.
  if (close)
    session->Stop();
  switch (session->Poll())
  {
    case RunnerSession::State::Starting:
      m_window.BeginFrame();
      DrawLoadingScreen(m_window, GetLoadingText(), m_context.with_gamepad);
      // A host may never come, and a gamepad can't close the window.
      if (Widgets::IsBackPressed())
        session->Stop();
      m_window.EndFrame();
      break;
    case RunnerSession::State::Running:
      // Polling reports this state on every turn, but the handover is done once.
      if (m_hidden)
        break;
      // The game reads the gamepads from now on.
      CloseGamepads();
      m_window.SetVisible(false);
      // From now on IsMoving is false, so a turn may wait up to 250 ms before it polls again.
      m_hidden = true;
      break;
    case RunnerSession::State::Ended:
      const std::string failure = session->GetFailure();
      if (failure.empty())
        return 0;
      std::fprintf(stderr, "Session failed\n%s\n", failure.c_str());
      m_failure = failure;
      // They are still open if the session failed before it ever ran.
      if (!m_gamepads_open)
        OpenGamepads();
      if (std::exchange(m_hidden, false))
        m_window.SetVisible(true);
      Widgets::FocusNext();
  }
  return std::nullopt;
}

}  // namespace Launcher
