#pragma once

#include <chrono>
#include <csignal>
#include <functional>
#include <thread>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

/// While it lives, files of this process can't grow beyond `size`, as on a disk that is full.
class FullDisk
{
public:
  explicit FullDisk(rlim_t size)
  {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &m_old_limit);
    const rlimit limit{size, m_old_limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_old_limit); }

private:
  rlimit m_old_limit;
};

/// Runs `work` in a process of its own and kills it after `delay`, wherever it is.
inline void RunAndKill(std::chrono::microseconds delay, const std::function<void()>& work)
{
  const pid_t child = fork();
  if (child == 0)
  {
    work();
    _exit(0);
  }
  std::this_thread::sleep_for(delay);
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}
