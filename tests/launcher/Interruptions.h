#pragma once

#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <thread>
#include <utility>

#include <linux/capability.h>
#include <sys/resource.h>
#include <sys/syscall.h>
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

/// While it lives, this thread can't read the file or enter the folder, even as root.
class UnreadableFile
{
public:
  explicit UnreadableFile(std::filesystem::path path)
      : m_path(std::move(path)), m_old_permissions(std::filesystem::status(m_path).permissions())
  {
    std::filesystem::permissions(m_path, std::filesystem::perms::owner_write);
    SetPrivileges(false);
  }
  ~UnreadableFile()
  {
    SetPrivileges(true);
    std::filesystem::permissions(m_path, m_old_permissions);
  }

private:
  static void SetPrivileges(bool on)
  {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[2]{};
    syscall(SYS_capget, &header, sets);
    sets[0].effective = on ? sets[0].permitted : 0;
    syscall(SYS_capset, &header, sets);
  }

  std::filesystem::path m_path;
  std::filesystem::perms m_old_permissions;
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
