#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>

#include "launcher/session/RunnerArguments.h"

struct SDL_Process;

namespace Launcher
{
/// One run of the game in its own process. The window polls it and draws meanwhile; nothing but the
/// destructor blocks.
class RunnerSession
{
public:
  enum class State : u8
  {
    Starting,  // show the loading screen
    Running,   // the game has its window: hide ours
    Ended,
  };

  /// Starts `runner` with its output in `Logs/Vantorel.log`. Null with a text for the player when
  /// it can't be started. Write the files for it first (`WriteSessionFiles`).
  static std::unique_ptr<RunnerSession> Start(const std::filesystem::path& runner,
                                              const std::filesystem::path& user_directory,
                                              const SessionRequest& request,
                                              const FrontendSettings& settings, std::string* error);
  /// Ends the runner if it still runs, as `Stop` does.
  ~RunnerSession();
  RunnerSession(const RunnerSession&) = delete;
  RunnerSession& operator=(const RunnerSession&) = delete;

  State Poll();

  /// Asks the runner to end; one that doesn't within some seconds of polling is killed.
  void Stop();

  /// Once ended: empty when all went well or it was stopped, else why the session failed and what
  /// to do. It ends with the log's path.
  std::string GetFailure() const;

private:
  RunnerSession() = default;

  SDL_Process* m_process = nullptr;
  SessionMode m_mode = SessionMode::Solo;
  std::filesystem::path m_ready_file;
  std::filesystem::path m_log;
  State m_state = State::Starting;
  int m_exit_code = 0;
  bool m_stopping = false;
  std::chrono::steady_clock::time_point m_kill_time;
};

/// Removes the ready files that a launcher left behind which was killed.
void RemoveStaleReadyFiles(const std::filesystem::path& user_directory);
}  // namespace Launcher
