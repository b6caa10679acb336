/*
 * Draws the unlock set as a row of its own and then the built-in cheats under the headings of
 * their groups. DrawCheat picks the kind of row and only reports a press, DrawCheats turns that
 * press into the opposite value in the settings. Nothing is kept between frames, as each row is
 * drawn from the settings.
 */
#include <algorithm>

#include "launcher/settings/BuiltinCheats.h"
#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
/// Returns true when the player switches it. One whose code we don't have for this disc can only be
/// switched off.
bool DrawCheat(const BuiltinCheat& cheat, std::string_view disc_id, bool on)
{
  // The pointer carries no length, so ini_name has to end with a null character.
  const char* const id = cheat.ini_name.data();
  if (cheat.HasCode(disc_id))
    return Widgets::Switch(id, cheat.title, cheat.description, on);
  constexpr char NO_CODE[] = "code not included";
  if (on)
    return Widgets::Switch(id, std::string(cheat.title) + " - " + NO_CODE, cheat.description, on);
  Widgets::UnavailableRow(id, cheat.title, cheat.description, NO_CODE);
  return false;
}
}  // namespace

void DrawCheats(SectionContext* context)
{
  WindowState& state = *context->state;
  const FrontendSettings& settings = state.settings.Get();
  const ExtractedGame* const game = state.game.GetGame();
  const std::string disc_id = game ? game->disc_id : "";

  if (DrawCheat(GetUnlockSet(), disc_id, settings.cheats))
    state.settings.Set(&FrontendSettings::cheats, !settings.cheats);
  std::string_view group;
  for (const BuiltinCheat& cheat : GetBuiltinCheats())
  {
    // Compares only with the cheat before, so the cheats of a group must be neighbours: A, A, B
    // gives two headings, but A, B, A would give three.
    if (cheat.group != group)
      Widgets::Heading(cheat.group);
    group = cheat.group;
    const bool on = std::ranges::count(settings.gecko_codes, cheat.id) != 0;
    if (DrawCheat(cheat, disc_id, on))
      state.settings.SetCheat(cheat.id, !on);
  }
}
}  // namespace Launcher
