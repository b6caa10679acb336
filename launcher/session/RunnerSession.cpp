/*
 * Runs the game as a child process and follows it without blocking the caller. Start checks the
 * request and the runner, then launches it; from there Poll alone moves the state on, up to Ended,
 * and takes the exit code. Stop merely asks and sets a deadline, so it needs further calls of Poll
 * to have its full effect. The runner reports its window through a ready file whose path it gets
 * as an argument. GetFailure counts once Poll has returned Ended.
 */
#include "launcher/session/RunnerSession.h"

#include <string_view>

#include <SDL3/SDL_iostream.h>
#include <SDL3/SDL_process.h>
#include <SDL3/SDL_properties.h>
#include <SDL3/SDL_timer.h>

#include "launcher/session/SessionFailure.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

constexpr std::string_view READY_FILE_PREFIX = ".startup-ready-";
constexpr std::chrono::seconds TIME_TO_END(5);

/// Starts a program without a shell, its output in `log`. Null on failure, with SDL's error set.
SDL_Process* StartProcess(const fs::path& program, const std::vector<std::string>& arguments,
                          const fs::path& log)
{
  // SDL gets bare pointers into `program` and `arguments`, so neither may change or go away before
  // the process is created. The list has to end with a null.
  std::vector<const char*> command{program.c_str()};
  for (const std::string& argument : arguments)
    command.push_back(argument.c_str());
  command.push_back(nullptr);

  SDL_IOStream* const output = SDL_IOFromFile(log.c_str(), "wb");
  if (!output)
    return nullptr;
  const SDL_PropertiesID properties = SDL_CreateProperties();
  SDL_SetPointerProperty(properties, SDL_PROP_PROCESS_CREATE_ARGS_POINTER, command.data());
  SDL_SetNumberProperty(properties, SDL_PROP_PROCESS_CREATE_STDOUT_NUMBER,
                        SDL_PROCESS_STDIO_REDIRECT);
  SDL_SetPointerProperty(properties, SDL_PROP_PROCESS_CREATE_STDOUT_POINTER, output);
  SDL_SetBooleanProperty(properties, SDL_PROP_PROCESS_CREATE_STDERR_TO_STDOUT_BOOLEAN, true);
  // It is no background process: SDL would report every end of one as success.
  SDL_Process* const process = SDL_CreateProcessWithProperties(properties);
  SDL_DestroyProperties(properties);
  // The child holds the log by itself now; our handle goes, also after a failed start.
  SDL_CloseIO(output);
  return process;
}
}  // namespace

std::unique_ptr<RunnerSession> RunnerSession::Start(const fs::path& runner,
                                                    const fs::path& user_directory,
                                                    const SessionRequest& request,
                                                    const FrontendSettings& settings,
                                                    std::string* error)
{
  // A host name may start with a dash, but the runner would take that for an option.
  if (request.mode == SessionMode::Join &&
      (!IsValidHostName(settings.address) || settings.address.starts_with('-')))
  {
    *error = "Room code / Host IP must be a room code, IP address or host name";
    return nullptr;
  }

  std::error_code failure;
  if (!fs::is_regular_file(runner, failure))
  {
    *error = "The game runner is missing: put " + runner.filename().string() + " into the folder " +
             runner.parent_path().string();
    return nullptr;
  }

  // Tests the owner's bit, so mode 0644 ends here with advice and 0755 goes on.
  if ((fs::status(runner, failure).permissions() & fs::perms::owner_exec) == fs::perms::none)
  {
    *error = "can't start " + runner.string() + ": make that file executable first";
    return nullptr;
  }

  std::unique_ptr<RunnerSession> session(new RunnerSession);
  session->m_mode = request.mode;
  session->m_log = user_directory / "Logs/Vantorel.log";
  // A new number for each start keeps a leftover file from making this runner look ready at once.
  // The prefix lets RemoveStaleReadyFiles find it.
  session->m_ready_file = user_directory / (std::string(READY_FILE_PREFIX) +
                                            std::to_string(SDL_GetPerformanceCounter()));
  fs::create_directories(session->m_log.parent_path(), failure);  // else opening the log fails
  session->m_process = StartProcess(
      runner, BuildRunnerArguments(request, settings, user_directory, session->m_ready_file),
      session->m_log);
  if (!session->m_process)
  {
    *error = "can't start " + runner.string() + ": " + SDL_GetError();
    return nullptr;
  }
  return session;
}

RunnerSession::~RunnerSession()
{
  if (!m_process)
    return;
  Stop();
  // Poll has to go on here because it does the killing: a runner that ignores the request holds
  // this up for about five seconds. Destroying the handle wouldn't end the process.
  while (Poll() != State::Ended)
    SDL_Delay(10);
  SDL_DestroyProcess(m_process);
  std::error_code ignored;
  fs::remove(m_ready_file, ignored);
}

RunnerSession::State RunnerSession::Poll()
{
  if (m_state == State::Ended)
    return m_state;

  std::error_code unreadable;
  // The exit is checked first, so a runner seen to have ended isn't reported as Running, even if
  // its ready file exists. After a kill the state stays as it was until a later call sees the
  // exit.
  if (SDL_WaitProcess(m_process, false, &m_exit_code))
    m_state = State::Ended;
  else if (m_stopping && std::chrono::steady_clock::now() >= m_kill_time)
    SDL_KillProcess(m_process, true);
  else if (m_state == State::Starting && fs::exists(m_ready_file, unreadable))
    m_state = State::Running;
  return m_state;
}

void RunnerSession::Stop()
{
  // A second call mustn't push the deadline back, or repeated calls would keep the runner alive.
  if (m_stopping || m_state == State::Ended)
    return;
  m_stopping = true;
  m_kill_time = std::chrono::steady_clock::now() + TIME_TO_END;
  SDL_KillProcess(m_process, false);
}

std::string RunnerSession::GetFailure() const
{
  // A runner ended on request may leave a non-zero code, which is no failure to the player.
  return m_stopping ? "" : DescribeSessionFailure(m_mode, m_exit_code, m_log);
}

void RemoveStaleReadyFiles(const fs::path& user_directory)
{
  // Gathers the paths before deleting, as removing files during a listing may or may not change
  // what it yields. A live session's file has the same prefix, so call this while none is
  // starting, or Poll would miss the file and stay at Starting.
  std::vector<fs::path> stale;
  std::error_code error;
  fs::directory_iterator listing(user_directory, error);
  for (; !error && listing != fs::end(listing); listing.increment(error))
  {
    if (listing->path().filename().native().starts_with(READY_FILE_PREFIX))
      stale.push_back(listing->path());
  }
  for (const fs::path& file : stale)
    fs::remove(file, error);
}
}  // namespace Launcher
