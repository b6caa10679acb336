#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "launcher/session/RunnerSession.h"
#include "launcher/window/state/ControllerState.h"
#include "launcher/window/state/GameState.h"
#include "launcher/window/state/ModsState.h"
#include "launcher/window/state/SettingsState.h"

namespace Launcher
{
/// All that the window shows and all that a player does in it. The window draws this and decides
/// nothing.
class WindowState
{
public:
  struct Places
  {
    std::filesystem::path user_directory;
    std::filesystem::path launcher_folder;  // of the runner, the artwork and the like
  };

  /// What the large button does.
  enum class NextStep : u8
  {
    Wait,  // the game is being checked
    ChooseImage,
    ExtractAndPlay,
    Race,
  };

  WindowState(const Places& places, FrontendSettings loaded_settings, bool wayland);

  /// Each frame.
  void Update();
  NextStep GetNextStep() const;

  // `starting_device` is the gamepad whose button was pressed, if any.
  void ExtractAndPlay(std::string_view starting_device = {});
  void StartSession(SessionMode mode, std::string_view starting_device = {});
  /// Null unless a session was started. There is one in each run of the launcher.
  RunnerSession* GetSession() const { return m_session.get(); }
  SessionMode GetSessionMode() const { return m_session_mode; }

  Message message;
  SettingsState settings;
  GameState game;
  ControllerState controllers;
  ModsState mods;

private:
  std::filesystem::path m_runner;
  std::string m_extracting_device;  // the gamepad that will start the race
  std::unique_ptr<RunnerSession> m_session;
  SessionMode m_session_mode = SessionMode::Solo;
  bool m_wayland;
};
}  // namespace Launcher
