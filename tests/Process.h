/*
 * Starts a program, looked up in PATH, and ties its life to an object: what still runs when the
 * object goes is killed and waited for.
 */
#pragma once

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

/// A program that ends with the test.
class Process
{
public:
  explicit Process(std::vector<std::string> command)
  {
    std::vector<char*> arguments;
    for (std::string& argument : command)
      arguments.push_back(argument.data());
    arguments.push_back(nullptr);
    if (posix_spawnp(&m_id, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0)
      std::abort();
  }
  ~Process()
  {
    // Once there is an exit code the process has been reaped, and its id may belong to another.
    if (m_exit_code)
      return;
    kill(m_id, SIGKILL);
    waitpid(m_id, nullptr, 0);
  }
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  void Signal(int signal) const { kill(m_id, signal); }
  std::optional<int> GetExitCode()
  {
    int status;
    // `waitpid` gives 0 while the program runs, so the result stays empty. Death by a signal is
    // told as its negative number, -9 for SIGKILL.
    if (!m_exit_code && waitpid(m_id, &status, WNOHANG) == m_id)
      m_exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    return m_exit_code;
  }

private:
  pid_t m_id;
  std::optional<int> m_exit_code;
};
