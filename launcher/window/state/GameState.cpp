/*
 * Finds, checks and extracts the game in background tasks and hands the results to the window.
 * Start replaces the running task, and Update, called by the window, collects a finished one and
 * decides whether its game is taken over. A failed check or extraction later on leaves the earlier
 * game in place. The search for disc images runs as a task of its own and only suggests an image.
 * The tasks report to m_progress, which therefore has to outlive them.
 */
#include "launcher/window/state/GameState.h"

#include <cstdlib>
#include <utility>

#include <SDL3/SDL_filesystem.h>

#include "DiscIO/Volume.h"
#include "launcher/game/DefaultGame.h"
#include "launcher/game/PatchCustomizeModule.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

/// Readies a game folder and checks it. The result's error is for the player.
ExtractedGameCheck CheckGame(const fs::path& folder, ExtractionProgress* progress)
{
  // Whatever is thrown in here becomes the error of the result, so the callers handle a single
  // kind of failure.
  try
  {
    // The folder is patched before it is validated, so the check sees the files as they will be
    // played.
    PatchCustomizeModule(folder, true);
    ExtractedGameCheck check = ValidateExtractedGame(
        folder, [progress](u64 done, u64 total) { return progress->Advance(done, total); });
    if (check.IsValid())
    {
      if (std::string error = CheckExtractedDiscId(check); !error.empty())
        return {std::nullopt, std::move(error)};
    }
    return check;
  }
  catch (const std::exception& error)
  {
    return {std::nullopt, error.what()};
  }
}

std::vector<fs::path> GetImageFolders(const fs::path& user_directory,
                                      const fs::path& launcher_folder)
{
  // With an error code, current_path gives an empty path on failure instead of throwing.
  std::error_code ignored;
  std::vector<fs::path> folders{launcher_folder, fs::current_path(ignored),
                                user_directory / "games"};
  if (const char* const home = std::getenv("HOME"))
    folders.push_back(fs::path(home) / "Downloads");
  // It may have a name in the player's language.
  if (const char* const downloads = SDL_GetUserFolder(SDL_FOLDER_DOWNLOADS))
    folders.emplace_back(downloads);
  return folders;
}
}  // namespace

GameState::GameState(fs::path user_directory, fs::path launcher_folder, Message* message)
    : m_user_directory(std::move(user_directory)), m_message(message)
{
  Start(Work::Checking, "game check",
        [this, launcher_folder]() -> ExtractedGameCheck
        {
          const fs::path folder = FindExtractedGame(m_user_directory, launcher_folder);
          // Finding no folder is not a problem to report: the empty result has neither a game nor
          // an error.
          if (folder.empty())
            return {};
          ExtractedGameCheck check = CheckGame(folder, m_progress.get());
          if (!check.IsValid())
          {
            check.error = folder.string() + ": " +
                          (m_progress->IsCancelled() ? "its check was cancelled" : check.error);
          }
          return check;
        });
  m_image_search = std::make_unique<BackgroundTask<std::vector<DiscImage>>>(
      "image search", [folders = GetImageFolders(m_user_directory, launcher_folder)]
      { return FindDiscImages(folders); });
}

GameState::~GameState()
{
  // Members are destroyed in reverse order, so after this the tasks go first and m_progress after
  // them.
  Cancel();
}

void GameState::Start(Work work, const char* thread, std::function<ExtractedGameCheck()> task)
{
  if (m_task)
    Cancel();
  m_task.reset();  // its progress must outlive it
  m_work = work;
  // The new progress has to exist before the task, which reads m_progress as soon as it runs.
  m_progress = std::make_unique<ExtractionProgress>();
  m_task = std::make_unique<BackgroundTask<ExtractedGameCheck>>(thread, std::move(task));
}

void GameState::Accept(ExtractedGameCheck check)
{
  m_check = std::move(check);
  // Save states belong to one game, so the list and the chosen one go with the old game.
  m_save_states.clear();
  m_save_state.clear();
  if (m_check.IsValid())
    m_save_states = ListSaveStates(m_user_directory, m_check.game->disc_id);
}

bool GameState::Update()
{
  if (m_image_search)
  {
    if (auto images = m_image_search->TakeResult())
    {
      m_images = std::move(*images);
      // An image that the player chose during the search is kept.
      if (m_image.empty() && !m_images.empty())
        m_image = m_images[0].path;
      m_image_search.reset();
    }
  }

  std::optional<ExtractedGameCheck> check = m_task ? m_task->TakeResult() : std::nullopt;
  if (!check)
    return false;
  // From here GetWork says None, but m_work and m_progress still describe the finished task and
  // are read below.
  m_task.reset();
  const bool at_start = std::exchange(m_at_start, false);
  // The first result is accepted even if it failed, so that GetProblem can tell why. Later
  // failures only give a message.
  if (check->IsValid() || at_start)
  {
    Accept(std::move(*check));
    // A cancel that came too late still says that the player doesn't want to race now.
    return m_check.IsValid() && m_work == Work::Extracting && !m_progress->IsCancelled();
  }
  // What was there before can still be played.
  if (m_progress->IsCancelled())
    m_message->Tell("Cancelled.");
  else
    m_message->Fail(std::move(check->error));
  return false;
}

std::string GameState::GetReadyText() const
{
  return m_check.game ? "Ready: " + m_check.game->game_name + " [" + m_check.game->disc_id + "]"
                      : "";
}

void GameState::ChooseImage(fs::path image)
{
  std::string error;
  // The error comes either from opening the image or from its disc ID. In both cases m_image keeps
  // its earlier value.
  if (const auto volume = DiscIO::OpenVolume(image, &error))
    error = CheckDiscId(volume->GetGameID());
  if (!error.empty())
  {
    m_message->Fail(image.filename().string() + " can't be played: " + error);
    return;
  }
  m_image = std::move(image);
  m_message->Clear();
}

void GameState::ChooseFolder(const fs::path& folder)
{
  m_message->Clear();
  Start(Work::Checking, "game check",
        [this, folder]
        {
          ExtractedGameCheck check = CheckGame(folder, m_progress.get());
          std::string error;
          // Only a valid folder is saved as the default. If saving fails, the whole result counts
          // as failed and Update doesn't take the game.
          if (check.IsValid() && !SaveDefaultGame(m_user_directory, check.game->root, &error))
            return ExtractedGameCheck{std::nullopt, std::move(error)};
          return check;
        });
}

void GameState::Extract()
{
  m_message->Clear();
  Start(Work::Extracting, "extraction",
        [this, image = m_image] { return ExtractDisc(image, m_user_directory, m_progress.get()); });
}
}  // namespace Launcher
