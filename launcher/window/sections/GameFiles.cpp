/*
 * Shows the game that is ready, the way to extract another, and the disc images and folders to
 * choose from. While the GameState has work to do, only its progress is drawn below the ready
 * game. Choices end in the GameState, while "Extract and Play" goes through the WindowState. RACE
 * CONTROL uses DrawWork for its waiting step too.
 */
#include <imgui.h>

#include "Common/Text.h"
#include "launcher/window/sections/Sections.h"
#include "launcher/window/widgets/Widgets.h"

namespace Launcher
{
void DrawWork(GameState* game)
{
  const ExtractionProgress::State progress = game->GetProgress();
  float part = 0;
  std::string amount;
  // With a total of 0 the division would have no meaning, so the bar stays empty and no amount is
  // shown.
  if (progress.total != 0)
  {
    // Divided as double, since whole numbers would give 0 until the end: 512 of 2048 is 0.25.
    part = float(double(progress.done) / double(progress.total));
    amount = Common::FormatSize(progress.done, 1) + " of " + Common::FormatSize(progress.total, 1);
  }
  if (Widgets::ProgressCard(
          "next", progress.text.empty() ? "Checking game files..." : progress.text, part, amount))
    game->Cancel();
}

void DrawGameFiles(SectionContext* context)
{
  WindowState& state = *context->state;
  GameState& game = state.game;
  if (const ExtractedGame* const ready = game.GetGame())
  {
    Widgets::Text(game.GetReadyText());
    Widgets::Text(ready->root.string(), Color::MUTED, TextSize::SMALL);
    Widgets::Gap(12);
  }
  // Leaves before the rows below, so that no other image or folder can be chosen here while the
  // work runs.
  if (game.GetWork() != GameState::Work::None)
  {
    DrawWork(&game);
    return;
  }

  // A copy, so the rows of this frame are compared with the same image even after ChooseImage.
  const std::filesystem::path image = game.GetImage();
  if (!image.empty())
  {
    // Who has a game needs this only for another one.
    const std::string name = image.filename().string();
    if (game.GetGame() ? Widgets::ActionRow("next", "Extract and Play", name)
                       : Widgets::PrimaryButton("next", "Extract and Play", name))
      state.ExtractAndPlay(context->gamepad_in_hand);
  }

  Widgets::Heading("Disc images");
  for (std::size_t i = 0; i < game.GetImages().size(); ++i)
  {
    const DiscImage& found = game.GetImages()[i];
    // The rows share the id "image", and the index keeps them apart.
    ImGui::PushID(int(i));
    if (Widgets::ActionRow("image", found.path.filename().string(),
                           found.path.parent_path().string(),
                           found.path == image ? "chosen" : found.disc_id,
                           found.path == image ? Color::ACCENT : Color::MUTED))
      game.ChooseImage(found.path);
    ImGui::PopID();
  }
  if (Widgets::ActionRow("other image", "Choose a disc image...", IMAGE_FORMATS, {}))
  {
    context->Pick(PathPicker::Kind::DiscImage,
                  [&game](const auto& path) { game.ChooseImage(path); });
  }
  if (Widgets::ActionRow("folder", "Choose an extracted game folder...",
                         "One that was extracted earlier, with sys and files in it.", {}))
  {
    context->Pick(PathPicker::Kind::GameFolder,
                  [&game](const auto& path) { game.ChooseFolder(path); });
  }
}
}  // namespace Launcher
