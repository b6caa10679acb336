#include "Common/Threads/HangUpWatcher.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "Common/Threads/Thread.h"

namespace Common
{
HangUpWatcher::HangUpWatcher(int socket, std::function<void()> on_hang_up)
    : m_on_hang_up(std::move(on_hang_up)),
      // Its number may soon be that of another file.
      m_socket(fcntl(socket, F_DUPFD_CLOEXEC, 0)),
      m_stop_event(eventfd(0, EFD_CLOEXEC))
{
  // Without it the thread would never end.
  if (m_stop_event != -1)
    m_thread = std::thread([this] { Run(); });
}

HangUpWatcher::~HangUpWatcher()
{
  if (m_thread.joinable())
  {
    eventfd_write(m_stop_event, 1);
    m_thread.join();
    close(m_stop_event);
  }
  if (m_socket != -1)
    close(m_socket);
}

void HangUpWatcher::Run() const
{
  StartThreadBody("Hang-up watcher");
  // A hang-up is told unasked.
  pollfd sources[]{{m_socket, 0, 0}, {m_stop_event, POLLIN, 0}};
  while (poll(sources, 2, -1) == -1 && errno == EINTR)
  {
  }
  if (sources[0].revents & (POLLHUP | POLLERR))
    m_on_hang_up();
}
}  // namespace Common
