#include <utility>

#include <imgui.h>

#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
void DrawMods(SectionContext* context)
{
  WindowState& state = *context->state;
  // Both first lines have one id, so that the focus stays when the game is found.
  if (!state.game.GetGame())
  {
    if (Widgets::ActionRow("first", "Choose a game first",
                           "Mods belong to the game that they change."))
      context->section = Section::GameFiles;
    return;
  }

  if (Widgets::ActionRow("first", "Add mod folder...",
                         "A folder with a texture pack or a graphics mod. It stays where it is."))
  {
    context->Pick(PathPicker::Kind::ModFolder,
                  [&state](const auto& folder) { state.mods.Add(folder); });
  }
  ImGuiID above = ImGui::GetItemID(), above_last = above;
  Widgets::Gap(8);
  // A change gives the list another length, so it waits for the end of the loop.
  std::size_t switched = state.mods.Get().size(), removed = switched;
  for (std::size_t i = 0; i < state.mods.Get().size(); ++i)
  {
    const ModEntry& mod = state.mods.Get()[i];
    ImGui::PushID(int(i));
    std::string kind(ModKindName(mod.kind));
    if (!state.mods.IsFound(i))
      kind += " - folder not found";
    if (Widgets::Switch("mod", mod.path.filename().string(), kind, mod.enabled,
                        Widgets::CROSS_ROOM))
      switched = i;
    above_last = std::exchange(above, ImGui::GetItemID());
    if (Widgets::Cross("remove", mod.in_load_folder
                                     ? "Remove from the list. The folder moves from Load to Mods."
                                     : "Remove from the list. The folder stays."))
      removed = i;
    ImGui::PopID();
  }
  if (switched < state.mods.Get().size())
    state.mods.Switch(switched, !state.mods.Get()[switched].enabled);
  else if (removed < state.mods.Get().size())
  {
    state.mods.Remove(removed);
    // The focus stays where it is, which the next mod moves to. Behind the last one there is none.
    if (removed == state.mods.Get().size())
      Widgets::PassFocusTo(above_last);
  }
}
}  // namespace Launcher
