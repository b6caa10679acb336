/*
 * Draws the start page: the one button that leads on, a problem with the game if there is one, the
 * save state to start from, and links that sum up the settings. The step is asked from the
 * WindowState in each frame, so the button changes as a game is chosen and extracted. A link only
 * writes context->section, and SectionView::DrawPanel makes the real switch from it after the
 * section is drawn.
 */
#include <chrono>
#include <ctime>
#include <vector>

#include <imgui.h>

#include "Common/Text.h"
#include "launcher/controllers/ControllerProfile.h"
#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
namespace
{
/// "/home/me/games/race.iso" as "race.iso"
std::string GetName(const std::filesystem::path& path)
{
  return path.filename().string();
}

void DrawNextStep(SectionContext* context)
{
  WindowState& state = *context->state;
  // The buttons and the card of DrawWork share the id "next", so the focus stays in place while
  // one step follows another.
  switch (state.GetNextStep())
  {
    case WindowState::NextStep::Wait:
      DrawWork(&state.game);
      break;
    case WindowState::NextStep::ChooseImage:
      if (Widgets::PrimaryButton("next", "Choose a disc image",
                                 std::string(IMAGE_FORMATS) + " of the game"))
      {
        context->Pick(PathPicker::Kind::DiscImage,
                      [&state](const auto& path) { state.game.ChooseImage(path); });
      }
      break;
    case WindowState::NextStep::ExtractAndPlay:
      if (Widgets::PrimaryButton("next", "Extract and Play", GetName(state.game.GetImage())))
        state.ExtractAndPlay(context->gamepad_in_hand);
      break;
    case WindowState::NextStep::Race:
      if (Widgets::PrimaryButton("next", "Race", state.game.GetReadyText()))
        state.StartSession(SessionMode::Solo, context->gamepad_in_hand);
      break;
  }
}

std::string FormatTime(std::filesystem::file_time_type time)
{
  // File times count from an epoch of their own, so they are moved to the system clock first. The
  // cast is needed because to_time_t takes that clock's own duration, which may be coarser.
  const std::time_t seconds = std::chrono::system_clock::to_time_t(
      std::chrono::time_point_cast<std::chrono::system_clock::duration>(
          std::chrono::file_clock::to_sys(time)));
  std::tm local{};
  // Fills a tm of our own, where localtime would use a shared one. The player reads local time.
  localtime_r(&seconds, &local);
  char text[64];
  std::strftime(text, sizeof(text), "%e %b %Y, %H:%M", &local);
  return text;
}

void DrawStartPoint(GameState* game)
{
  // The normal start takes index 0, so each save state sits one further on than in
  // GetSaveStates().
  std::vector<std::string> options{"Normal start"};
  int chosen = 0;
  for (const SaveState& save : game->GetSaveStates())
  {
    // The size before the push is the index of this save: for the second one the list holds two
    // entries and chosen becomes 2. The way back below takes 2 - 1 = 1, the second save again.
    if (save.path == game->GetSaveState())
      chosen = int(options.size());
    options.push_back(save.name + " - " + FormatTime(save.time));
  }
  // Without save states there is nothing to choose, so the row is left out.
  if (options.size() == 1)
    return;
  if (Widgets::Choice("start", "Start from",
                      "A save state takes you right back to where it was made.", options, &chosen))
  {
    // An empty path stands for the normal start.
    game->ChooseSaveState(chosen == 0 ? std::filesystem::path()
                                      : game->GetSaveStates()[std::size_t(chosen) - 1].path);
  }
}

// Describes the devices that a race would get if it were started with starting_device. Beyond one
// device only the number of players is given. It reads devices[0], so GetRaceDevices has to name
// at least one.
std::string GetControllerText(const ControllerState& controllers, std::string_view starting_device)
{
  const std::vector<std::string> devices = controllers.GetRaceDevices(starting_device);
  if (devices.size() > 1)
    return std::to_string(devices.size()) + " players";
  return controllers.GetName(devices[0]) +
         (controllers.IsConnected(devices[0]) ? "" : " - not connected");
}
}  // namespace

void DrawRaceControl(SectionContext* context)
{
  WindowState& state = *context->state;
  DrawNextStep(context);
  Widgets::Gap(16);

  if (const std::string& problem = state.game.GetProblem(); !problem.empty())
  {
    Widgets::Text("The game that was found can't be played: " + problem, Color::ERROR_TEXT,
                  TextSize::SMALL);
    Widgets::Gap(8);
  }
  DrawStartPoint(&state.game);

  // What a race starts with, each a way to its section.
  const auto link = [&](const char* label, const std::string& value, Section section)
  {
    // The label is the id as well, so each link needs its own.
    if (Widgets::ActionRow(label, label, {}, value))
      context->section = section;
  };
  const FrontendSettings& settings = state.settings.Get();
  link("Controller", GetControllerText(state.controllers, context->gamepad_in_hand),
       Section::Controller);
  link("Display", settings.resolution + (settings.fullscreen ? ", fullscreen" : ", window"),
       Section::Display);
  link("Play online", settings.nickname, Section::Online);
  // A long folder may take half of the row, which leaves the rest for the label.
  const float room = ImGui::GetContentRegionAvail().x * 0.5f;
  const std::filesystem::path& image = state.game.GetImage();
  // The folder of a ready game comes first, then the name of a chosen image, so an image picked
  // for another game doesn't show here.
  link("Game files",
       state.game.GetGame() ? Widgets::ShortenPath(state.game.GetGame()->root, room, TextSize::BODY)
       : image.empty()      ? "none yet"
                            : GetName(image),
       Section::GameFiles);
}
}  // namespace Launcher
