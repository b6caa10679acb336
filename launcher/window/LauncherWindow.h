#pragma once

#include <optional>
#include <string>
#include <vector>

#include "launcher/controllers/GamepadList.h"
#include "launcher/window/Window.h"
#include "launcher/window/sections/SectionView.h"
#include "launcher/window/state/WindowState.h"
#include "launcher/window/widgets/PathPicker.h"

namespace Launcher
{
/// The launcher's window: the list of sections, the chosen one beside it, and what takes their
/// place while a session starts and when it has failed.
class LauncherWindow
{
public:
  LauncherWindow(const Window::Options& options, WindowState* state);
  ~LauncherWindow();

  /// One turn of the main loop. The program's exit code once the launcher is to end.
  std::optional<int> Turn();

  Section GetSection() const { return m_context.section; }

private:
  /// Whether the picture changes without an event.
  bool IsMoving() const;
  void NoteInput(const SDL_Event& event);
  void TakeGamepad(u32 joystick);
  void OpenGamepads();
  void ListGamepads();
  void CloseGamepads();
  std::vector<ConnectedPad> ReadPads() const;
  /// Tells the state what the gamepads do, and takes over what went on beside the window.
  void UpdateState();

  std::optional<int> FollowSession(RunnerSession* session, bool close);
  std::string GetLoadingText() const;
  std::optional<int> SavePreview();

  Window m_window;
  WindowState* m_state;
  PathPicker m_picker;
  SectionContext m_context;
  SectionView m_sections;
  GamepadList m_gamepads;
  bool m_gamepads_open = false;
  bool m_gamepads_changed = false;

  bool m_hidden = false;
  std::optional<std::string> m_failure;  // of the session

  std::string m_preview;  // where the picture of the third frame goes
  int m_frames = 0;       // drawn of the sections
};
}  // namespace Launcher
