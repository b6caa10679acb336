#pragma once

#include <string>
#include <utility>

#include "Common/Types.h"
#include "launcher/window/state/WindowState.h"
#include "launcher/window/widgets/PathPicker.h"

namespace Launcher
{
enum class Section : u8
{
  RaceControl,
  Display,
  Controller,
  Mods,
  Cheats,
  Online,
  GameFiles,
};

/// What the sections draw from and act on.
struct SectionContext
{
  /// Lets the player choose a file or a folder.
  void Pick(PathPicker::Kind kind, PathPicker::OnChosen on_chosen)
  {
    picker->Open(kind, with_gamepad || fullscreen, std::move(on_chosen));
  }

  WindowState* state;
  PathPicker* picker;
  bool fullscreen = false;                 // nothing else of the system can be seen
  Section section = Section::RaceControl;  // set it to show another one
  bool edit_refused = false;               // set it when a field did not take what was typed
  bool with_gamepad = false;               // the player's last input came from one
  std::string gamepad_in_hand{};           // its device then
};

// One function for each section, in a file of its name. They draw into the current window.
void DrawRaceControl(SectionContext* context);
void DrawDisplay(SectionContext* context);
void DrawController(SectionContext* context);
void DrawMods(SectionContext* context);
void DrawCheats(SectionContext* context);
void DrawOnline(SectionContext* context);
void DrawGameFiles(SectionContext* context);

/// Progress of a check or an extraction, with a button to cancel it. Draws nothing else.
void DrawWork(GameState* game);
}  // namespace Launcher
