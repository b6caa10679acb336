/*
 * Asks in a small window of its own whether to leave the race, and loops until there is an answer.
 * Each turn hands over changed gamepads, draws one frame and then waits for events. An empty
 * optional means that the question still stands; a value ends the loop and becomes the exit code.
 */
#include "launcher/window/ExitDialog.h"

#include <optional>

#include <SDL3/SDL.h>
#include <imgui.h>

#include "launcher/window/Window.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
/// The exit code once the player has answered.
std::optional<int> DrawDialog(bool online)
{
  ImGui::SetNextWindowPos({0, 0});
  ImGui::SetNextWindowSize(ImGui::GetMainViewport()->Size);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {Px(24), Px(20)});
  ImGui::PushStyleColor(ImGuiCol_WindowBg, Color::PANEL);
  ImGui::Begin("exit", nullptr, ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove);
  Widgets::Text("Leave the race?", Color::TEXT, TextSize::TITLE, GetBoldFont());
  if (online)
  {
    Widgets::Text("You leave the room too. If you opened it, it closes for everyone.", Color::MUTED,
                  TextSize::SMALL);
  }
  Widgets::Gap(14);

  std::optional<int> answer;
  // Two equal buttons share the row: with 432 free and a spacing of 8, each is 212 wide.
  const float width = (ImGui::GetContentRegionAvail().x - ImGui::GetStyle().ItemSpacing.x) / 2;
  // Going back counts as resuming, so that only the other button can end the race.
  if (Widgets::Button("Resume", width) || Widgets::IsBackPressed())
    answer = 0;
  ImGui::SameLine();
  if (Widgets::Button("Leave", width))
    answer = EXIT_LEAVE;
  ImGui::End();
  ImGui::PopStyleColor();
  ImGui::PopStyleVar();
  return answer;
}
}  // namespace

int ConfirmExit(const std::filesystem::path& assets, bool online)
{
  Window::Options options{};
  options.title = "Leave the race?";
  options.width = options.least_width = 480;
  options.height = options.least_height = online ? 164 : 138;
  options.on_top = true;
  options.assets = assets;
  Window window(options);
  GamepadList gamepads;
  // Starts out true if SDL's gamepads work, so that the first turn lists those already connected.
  bool gamepads_changed = SDL_InitSubSystem(SDL_INIT_GAMEPAD);

  std::optional<int> answer;
  Widgets::FocusNext();
  window.IgnoreHeldButtons();  // the player may still be accelerating
  while (!answer)
  {
    if (gamepads_changed)
    {
      gamepads.Update();
      window.UseGamepads(gamepads);
      gamepads_changed = false;
    }
    window.BeginFrame();
    answer = DrawDialog(online);
    window.EndFrame();
    const bool open = window.HandleEvents(50,
                                          [&](const SDL_Event& event)
                                          {
                                            gamepads_changed |=
                                                event.type == SDL_EVENT_JOYSTICK_ADDED ||
                                                event.type == SDL_EVENT_JOYSTICK_REMOVED;
                                          });
    // Closing the window resumes the game, but doesn't override an answer from the frame just
    // drawn.
    if (!open && !answer)
      answer = 0;
  }
  // The list is destroyed before the window, which must drop its pointers to the gamepads first.
  window.UseGamepads({});
  return *answer;
}
}  // namespace Launcher
