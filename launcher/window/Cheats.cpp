/*
 * Draws the cheat switches and passes the player's clicks to the settings. `DrawCheat` draws one
 * switch and says whether the choice may change; `DrawCheats` makes the change, for the unlock set
 * through its own flag and for the others through their ids.
 */
#include <algorithm>

#include <imgui.h>

#include "launcher/settings/BuiltinCheats.h"
#include "launcher/window/Sections.h"
#include "launcher/window/Widgets.h"

namespace Launcher
{
namespace
{
/// Returns true when the player switches it. One whose code we don't have for this disc is grey and
/// can only be switched off.
bool DrawCheat(const BuiltinCheat& cheat, std::string_view disc_id, bool on, Message* message)
{
  // Without a game there is no disc to compare with, so nothing counts as missing.
  const bool missing = !disc_id.empty() && cheat.GetCode(disc_id).empty();
  constexpr std::string_view MISSING = "code not included";
  std::string help(cheat.description);
  if (missing)
    help += " (" + std::string(MISSING) + ")";
  // Only the look changes; the switch still takes clicks, so that a missing cheat can be turned
  // off or explained. The push needs its pop right after the switch, or later widgets would be
  // faded too.
  ImGui::PushStyleVar(ImGuiStyleVar_Alpha, missing ? ImGui::GetStyle().DisabledAlpha : 1);
  const bool pressed = Widgets::Switch(cheat.ini_name.data(), cheat.title, help, on);
  ImGui::PopStyleVar();
  if (pressed && missing && !on)
    message->Tell(std::string(cheat.title) + ": " + std::string(MISSING));
  return pressed && (on || !missing);
}
}  // namespace

void DrawCheats(SectionContext* context)
{
  WindowState& state = *context->state;
  const FrontendSettings& settings = state.settings.Get();
  const ExtractedGame* const game = state.game.GetGame();
  const std::string disc_id = game ? game->disc_id : "";

  if (DrawCheat(GetUnlockSet(), disc_id, settings.cheats, &state.message))
    state.settings.Set(&FrontendSettings::cheats, !settings.cheats);
  std::string_view group;
  for (const BuiltinCheat& cheat : GetBuiltinCheats())
  {
    // Entries of a group must stand together in the catalog, or its heading appears again.
    if (cheat.group != group)
      Widgets::Heading(cheat.group);
    group = cheat.group;
    const bool on = std::ranges::count(settings.gecko_codes, cheat.id) != 0;
    if (DrawCheat(cheat, disc_id, on, &state.message))
      state.settings.SetCheat(cheat.id, !on);
  }
}
}  // namespace Launcher
