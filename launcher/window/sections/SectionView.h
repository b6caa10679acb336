#pragma once

#include "Common/Types.h"
#include "launcher/window/Window.h"
#include "launcher/window/sections/Sections.h"

namespace Launcher
{
/// The list of the sections and the chosen one beside it, with the ways between them.
class SectionView
{
public:
  explicit SectionView(SectionContext* context);

  /// Within a frame of the window. False once the player leaves the launcher.
  bool Draw(const Window& window);

private:
  void ShowSection(Section section);
  /// Unless the player came with the mouse.
  void FocusSection();
  void HandleShortcuts();
  /// Left and right between the list and the section.
  void StepAside();
  /// True when the player leaves.
  bool DrawList(const Window& window, float x, float y, float width, float height);
  void DrawPanel(float x, float y, float width, float height);
  void DrawMessage(float x, float bottom, float width);

  SectionContext* m_context;
  bool m_focus_list = false;
  bool m_busy = false;  // a popup was open in the last frame, or a text was edited
  u32 m_left_from = 0;  // the control that had the focus when left was pressed in the last frame
};
}  // namespace Launcher
