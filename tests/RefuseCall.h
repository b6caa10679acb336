#pragma once

#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <iterator>

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <unistd.h>

inline void FilterCall(unsigned int call, unsigned int answer)
{
  sock_filter filter[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, answer),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(filter), filter};
  if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
      prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0)
    std::abort();
}

/// From now on the system answers `call` with `error`, as some drives do. There is no way back, so
/// this is for a process of its own, as is the next.
inline void RefuseCall(unsigned int call, unsigned int error)
{
  FilterCall(call, SECCOMP_RET_ERRNO | error);
}

/// From now on `call` never returns, as on a drive that hangs.
inline void HoldCall(unsigned int call)
{
  const auto wait = [](int)
  {
    while (true)
      pause();
  };
  std::signal(SIGSYS, wait);
  FilterCall(call, SECCOMP_RET_TRAP);
}
