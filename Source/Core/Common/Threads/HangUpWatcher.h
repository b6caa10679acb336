#pragma once

#include <functional>
#include <thread>

namespace Common
{
/// Tells, on a thread of its own, that the other side of a socket has closed it. A side that is
/// only slow hasn't.
class HangUpWatcher
{
public:
  /// The socket may be closed here before this object goes, but stays open for the other side.
  HangUpWatcher(int socket, std::function<void()> on_hang_up);
  ~HangUpWatcher();
  HangUpWatcher(const HangUpWatcher&) = delete;
  HangUpWatcher& operator=(const HangUpWatcher&) = delete;

private:
  void Run() const;

  std::function<void()> m_on_hang_up;
  int m_socket;
  int m_stop_event;
  std::thread m_thread;
};
}  // namespace Common
