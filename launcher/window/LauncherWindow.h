#pragma once

#include <optional>
#include <string>
#include <vector>

#include "launcher/controllers/GamepadList.h"
#include "launcher/window/PathPicker.h"
#include "launcher/window/Sections.h"
#include "launcher/window/Window.h"
#include "launcher/window/WindowState.h"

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
  int GetPatience() const;
  void NoteInput(const SDL_Event& event);
  void OpenGamepads();
  void ListGamepads();
  void CloseGamepads();
  std::vector<ConnectedPad> ReadPads() const;

  /// False once the player leaves.
  bool DrawSections();
  void DrawList(float x, float y, float width, float height, bool* leave);
  void DrawPanel(float x, float y, float width, float height);
  void DrawMessage(float x, float bottom, float width);
  void HandleShortcuts();
  /// Left and right between the list and the section.
  void StepAside();
  void ShowSection(Section section);

  std::optional<int> FollowSession(RunnerSession* session, bool close);
  void DrawLoadingScreen();
  bool DrawFailure();

  std::optional<int> SavePreview();

  Window m_window;
  WindowState* m_state;
  PathPicker m_picker;
  SectionContext m_context;
  GamepadList m_gamepads;
  bool m_gamepads_open = false;
  bool m_gamepads_changed = false;
  bool m_ignore_gamepads = false;  // until the button that ended a detection is released

  bool m_hidden = false;
  std::optional<std::string> m_failure;  // of the session

  bool m_focus_list = false;
  u32 m_left_from = 0;    // the control that had the focus when left was pressed in the last frame
  bool m_busy = false;    // a popup was open in the last frame, or a text was edited
  std::string m_preview;  // where the picture of the third frame goes
  int m_frames = 0;
};
}  // namespace Launcher
