#include "launcher/window/ExitDialog.h"

#include <SDL3/SDL.h>
#include <imgui.h>

#include "launcher/window/Widgets.h"
#include "launcher/window/Window.h"

namespace Launcher
{
int ConfirmExit(const std::filesystem::path& assets, bool online)
{
  Window::Options options{};
  options.title = "Leave the race?";
  options.width = options.least_width = 460;
  options.height = options.least_height = online ? 220 : 190;
  options.on_top = true;
  options.assets = assets;
  Window window(options);
  SDL_InitSubSystem(SDL_INIT_GAMEPAD);

  int answer = -1;
  Widgets::FocusNext();
  while (answer < 0)
  {
    if (!window.HandleEvents(50))
      return 0;
    window.BeginFrame();
    ImGui::SetNextWindowPos({0, 0});
    ImGui::SetNextWindowSize(ImGui::GetMainViewport()->Size);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Px(24), Px(22)});
    ImGui::PushStyleColor(ImGuiCol_WindowBg, Color::PANEL);
    ImGui::Begin("exit", nullptr, ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove);
    Widgets::Text("Leave the race?", Color::TEXT, TextSize::TITLE, GetBoldFont());
    if (online)
    {
      Widgets::Text("You leave the room too. If you opened it, it closes for everyone.",
                    Color::MUTED, TextSize::SMALL);
    }
    Widgets::Gap(14);
    if (Widgets::Button("Resume") || ImGui::IsKeyPressed(ImGuiKey_Escape, false) ||
        ImGui::IsKeyPressed(ImGuiKey_GamepadFaceRight, false))
      answer = 0;
    ImGui::SameLine();
    if (Widgets::Button("Leave"))
      answer = EXIT_LEAVE;
    ImGui::End();
    ImGui::PopStyleColor();
    ImGui::PopStyleVar();
    window.EndFrame();
  }
  return answer;
}
}  // namespace Launcher
