#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "launcher/BackgroundTask.h"
#include "launcher/game/ExtractDisc.h"
#include "launcher/game/ExtractedGame.h"
#include "launcher/game/FindGames.h"
#include "launcher/session/SaveStates.h"
#include "launcher/window/state/Message.h"

namespace Launcher
{
/// The game that will be played, and how it gets here: looked for, checked or extracted, all of
/// which goes on beside the window.
class GameState
{
public:
  enum class Work : u8
  {
    None,
    Checking,
    Extracting,
  };

  /// Starts to look for games and disc images.
  GameState(std::filesystem::path user_directory, std::filesystem::path launcher_folder,
            Message* message);
  /// Cancels what goes on, and waits until it has cleaned up.
  ~GameState();

  /// Takes over what was finished meanwhile. True once when an extraction has brought a game to
  /// play at once.
  bool Update();

  /// Null until a game has passed its check.
  const ExtractedGame* GetGame() const { return m_check.game ? &*m_check.game : nullptr; }
  /// The game's name and disc ID for the player, while there is one.
  std::string GetReadyText() const;
  /// Why the game that was found can't be played; empty when there is none.
  const std::string& GetProblem() const { return m_check.error; }
  const std::vector<SaveState>& GetSaveStates() const { return m_save_states; }
  /// The one that a solo race starts from; empty: a normal start. Another game has none yet.
  const std::filesystem::path& GetSaveState() const { return m_save_state; }
  void ChooseSaveState(std::filesystem::path state) { m_save_state = std::move(state); }

  const std::vector<DiscImage>& GetImages() const { return m_images; }
  /// Empty until the player chose one or one was found.
  const std::filesystem::path& GetImage() const { return m_image; }
  /// Unless it is none of our game.
  void ChooseImage(std::filesystem::path image);
  /// Takes a folder that was extracted earlier, unless it fails its check.
  void ChooseFolder(const std::filesystem::path& folder);
  void Extract();

  Work GetWork() const { return m_task ? m_work : Work::None; }
  /// Disc images are looked for.
  bool IsSearching() const { return m_image_search != nullptr; }
  ExtractionProgress::State GetProgress() const { return m_progress->Get(); }
  void Cancel() { m_progress->Cancel(); }

private:
  void Start(Work work, const char* thread, std::function<ExtractedGameCheck()> task);
  void Accept(ExtractedGameCheck check);

  std::filesystem::path m_user_directory;
  Message* m_message;
  ExtractedGameCheck m_check;
  std::vector<SaveState> m_save_states;
  std::filesystem::path m_save_state;
  std::vector<DiscImage> m_images;
  std::filesystem::path m_image;

  Work m_work = Work::None;
  bool m_at_start = true;  // the task looks for a game that nobody asked for
  std::unique_ptr<ExtractionProgress> m_progress;
  std::unique_ptr<BackgroundTask<ExtractedGameCheck>> m_task;
  std::unique_ptr<BackgroundTask<std::vector<DiscImage>>> m_image_search;
};
}  // namespace Launcher
