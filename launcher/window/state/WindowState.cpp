/*
 * Ties the game, settings, controllers and mods together and takes the player from a disc image to
 * a running session. ExtractAndPlay notes the gamepad and sets the extraction going; Update polls
 * the game and, once that reports an extraction, calls StartSession with the noted gamepad.
 * StartSession writes the session files and starts the runner inside settings.Run, so a failure of
 * either ends up in the shared message.
 */
#include "launcher/window/state/WindowState.h"

#include <utility>

#include "launcher/session/SessionFiles.h"

namespace Launcher
{
WindowState::WindowState(const Places& places, FrontendSettings loaded_settings, bool wayland)
    : settings(places.user_directory, std::move(loaded_settings), &message),
      game(places.user_directory, places.launcher_folder, &message),
      controllers(&settings, &message),
      mods(&settings),
      m_runner(places.launcher_folder / "vantorel-run"),
      m_wayland(wayland)
{
}

void WindowState::Update()
{
  const bool extracted = game.Update();
  // The mods must know the disc before StartSession loads them below.
  if (const ExtractedGame* const ready = game.GetGame())
    mods.SetGame(ready->disc_id);
  if (extracted)
    StartSession(SessionMode::Solo, m_extracting_device);
}

void WindowState::ExtractAndPlay(std::string_view starting_device)
{
  m_extracting_device = starting_device;
  game.Extract();
}

WindowState::NextStep WindowState::GetNextStep() const
{
  if (game.GetWork() != GameState::Work::None)
    return NextStep::Wait;
  if (game.GetGame())
    return NextStep::Race;
  return game.GetImage().empty() ? NextStep::ChooseImage : NextStep::ExtractAndPlay;
}

void WindowState::StartSession(SessionMode mode, std::string_view starting_device)
{
  const ExtractedGame* const ready = game.GetGame();
  // A session that has been started stays in m_session, so a second press does nothing.
  if (!ready || m_session)
    return;
  std::error_code unreadable;
  // With the error code, a path that can't be read counts as gone and doesn't throw.
  if (!std::filesystem::is_regular_file(ready->dol_path, unreadable))
  {
    message.Fail(
        "The game has gone from " + ready->root.string() +
        ". Connect the disk that it is on, or extract it again in GAME FILES & DISC IMAGE.");
    return;
  }
  if (!mods.Load() || !controllers.PrepareRace(starting_device))
    return;
  settings.Run(
      [&](FrontendSettings* record, std::string* error)
      {
        const std::filesystem::path& user_directory = settings.GetUserDirectory();
        if (!WriteSessionFiles(user_directory, ready->disc_id, mods.Get(), record, error))
          return false;
        const SessionRequest request{
            mode, ready->dol_path, mode == SessionMode::Solo ? game.GetSaveState() : "", m_wayland};
        m_session_mode = mode;
        // Start gives null on failure; m_session then stays null and the player can try again.
        m_session = RunnerSession::Start(m_runner, user_directory, request, *record, error);
        return m_session != nullptr;
      });
}
}  // namespace Launcher
