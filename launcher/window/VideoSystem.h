#pragma once

#include <functional>
#include <memory>

namespace Common
{
class HangUpWatcher;
}

namespace Launcher
{
/// SDL's video. There is one at a time.
///
/// SDL and libdecor can loop for ever over a connection that the Wayland compositor has closed. So
/// a thread watches it, and ends the program then, whatever call the main thread hangs in.
class VideoSystem
{
public:
  /// `finish` ends what must not be cut off. It is called before SDL goes, on either thread, and
  /// maybe twice. Throws `std::runtime_error` without a display.
  explicit VideoSystem(std::function<void()> finish = {});
  ~VideoSystem();
  VideoSystem(const VideoSystem&) = delete;
  VideoSystem& operator=(const VideoSystem&) = delete;

  /// Stands around each call of the main thread that may wait for the compositor. Only within one
  /// can the program end, so nothing that `finish` touches is used there.
  class Call
  {
  public:
    Call();
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;
  };

private:
  void WatchCompositor();

  std::function<void()> m_finish;
  std::unique_ptr<Common::HangUpWatcher> m_watcher;
};
}  // namespace Launcher
