#include "launcher/window/VideoSystem.h"

#include <cstdlib>
#include <mutex>
#include <stdexcept>
#include <string>
#include <utility>

#include <SDL3/SDL.h>

#include "Common/SharedLibrary.h"
#include "Common/Threads/HangUpWatcher.h"

namespace Launcher
{
namespace
{
/// The main thread has it but for its calls of the video system. Whoever has it may end the
/// program.
std::mutex s_work;
}  // namespace

VideoSystem::VideoSystem(std::function<void()> finish) : m_finish(std::move(finish))
{
  // Else SDL keeps the screen from going dark, and on some desktops it can't take that back.
  SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
  if (!SDL_InitSubSystem(SDL_INIT_VIDEO))
    throw std::runtime_error(std::string("no display: ") + SDL_GetError());
  s_work.lock();
  WatchCompositor();
}

VideoSystem::~VideoSystem()
{
  if (m_finish)
    m_finish();
  s_work.unlock();
  SDL_Quit();
}

void VideoSystem::WatchCompositor()
{
  void* const display = SDL_GetPointerProperty(
      SDL_GetGlobalProperties(), SDL_PROP_GLOBAL_VIDEO_WAYLAND_WL_DISPLAY_POINTER, nullptr);
  if (!display)
    return;
  const Common::SharedLibrary wayland("libwayland-client.so.0");
  int (*get_socket)(void* display);
  if (!wayland.FindFunction("wl_display_get_fd", &get_socket))
    return;
  m_watcher = std::make_unique<Common::HangUpWatcher>(get_socket(display),
                                                      [this]
                                                      {
                                                        s_work.lock();
                                                        if (m_finish)
                                                          m_finish();
                                                        std::_Exit(0);
                                                      });
}

VideoSystem::Call::Call()
{
  s_work.unlock();
}

VideoSystem::Call::~Call()
{
  s_work.lock();
}
}  // namespace Launcher
