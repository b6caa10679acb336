/*
 * Draws the player's name, the rows that join or host a race, and the connection settings. Each
 * text field works on a copy, and only the setter decides whether it gets into the settings. A
 * refusal is noted in edit_refused, which SectionView::DrawPanel reads and clears once the section
 * is drawn.
 */
#include <cstdlib>
#include <vector>

#include <imgui.h>

#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
void DrawOnline(SectionContext* context)
{
  WindowState& state = *context->state;
  SettingsState& settings = state.settings;

  std::string text = settings.Get().nickname;
  if (Widgets::TextField("nickname", "Nickname", "What the others see, up to 30 letters.", &text,
                         30))
    context->edit_refused |= !settings.SetNickname(text);

  Widgets::Heading("Join a race");
  text = settings.Get().address;
  // The |= keeps a refusal from an earlier field, which a plain assignment would wipe out when
  // this one is accepted.
  if (Widgets::TextField("address", "Room code / Host IP", "The host tells you.", &text, 253))
    context->edit_refused |= !settings.SetAddress(text);
  // Both ways into a session need a game. Without one the rows are locked and say why.
  const bool ready = state.game.GetGame() != nullptr;
  constexpr const char* NOT_READY = "Choose a game first, in GAME FILES & DISC IMAGE.";
  ImGui::BeginDisabled(!ready);
  if (Widgets::ActionRow("join", "Join", ready ? "" : NOT_READY, settings.Get().address,
                         Color::ACCENT))
    state.StartSession(SessionMode::Join, context->gamepad_in_hand);
  ImGui::EndDisabled();

  Widgets::Heading("Host a race");
  ImGui::BeginDisabled(!ready);
  if (Widgets::ActionRow("host", "Open a room",
                         ready ? "The game shows the code for the others." : NOT_READY))
    state.StartSession(SessionMode::Host, context->gamepad_in_hand);
  ImGui::EndDisabled();

  Widgets::Heading("Connection");
  text = std::to_string(settings.Get().port);
  if (Widgets::TextField("port", "UDP port", "The same for all players.", &text, 5, true))
    context->edit_refused |= !settings.SetPort(text);
  // Entry n is the text of the number n, with "auto" at 0. A saved "7" is therefore index 7, and
  // no search is needed.
  std::vector<std::string> buffers{"auto"};
  for (int frames = 1; frames <= 20; ++frames)
    buffers.push_back(std::to_string(frames));
  int chosen = std::atoi(settings.Get().buffer.c_str());  // 0 for "auto"
  if (Widgets::Choice("buffer", "Input buffer",
                      "Frames of delay. More of them smooth out a poor connection.", buffers,
                      &chosen))
    settings.Set(&FrontendSettings::buffer, buffers[std::size_t(chosen)]);
}
}  // namespace Launcher
