/*
 * Draws the window of golf mode: who has control now and, if the local player has a controller,
 * buttons to move it. The buttons only send requests to the client; the name shown is what the
 * client reports in that frame.
 */
#include "VideoCommon/Overlay/NetplayGolfWindow.h"

#include <fmt/format.h>
#include <imgui.h>

#include "Core/NetPlayClient.h"

namespace
{
void DrawControlButtons(NetPlay::NetPlayClient& client)
{
  if (ImGui::Button("Take Control"))
    client.RequestGolfControl();

  for (const NetPlay::Player& player : client.GetPlayers())
  {
    // The local player is served by "Take Control" above, and control is offered only to players
    // with a controller.
    if (client.IsLocalPlayer(player.id) || !client.PlayerHasController(player.id))
      continue;
    // Two players may have one name.
    ImGui::PushID(player.id);
    if (ImGui::Button(fmt::format("Give Control to {}", player.name).c_str()))
      client.RequestGolfControlFor(player.id);
    ImGui::PopID();
  }
}
}  // namespace

void NetplayGolfWindow::Draw()
{
  // The shared pointer keeps the client alive until the window is drawn, even if its owner lets go
  // meanwhile.
  const std::shared_ptr<NetPlay::NetPlayClient> client = m_client.lock();
  if (!client)
    return;

  const ImGuiIO& io = ImGui::GetIO();
  const float scale = io.DisplayFramebufferScale.x;
  // Beside the chat.
  ImGui::SetNextWindowPos({240 * scale, 10 * scale}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSizeConstraints({220 * scale, 45 * scale}, io.DisplaySize);
  if (ImGui::Begin("Golf Mode"))
  {
    ImGui::Text("Current Golfer: %s", client->GetCurrentGolferName().c_str());
    if (client->LocalPlayerHasController())
      DrawControlButtons(*client);
  }
  ImGui::End();
}
