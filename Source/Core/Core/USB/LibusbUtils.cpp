/*
 * Runs libusb's event loop on a thread of its own for the life of a `Context`. The constructor
 * opens libusb and starts the thread; the destructor clears `running`, wakes the thread, joins it
 * and only then closes libusb, whose handle the thread uses until its end.
 */
#include "Core/USB/LibusbUtils.h"

#include <atomic>
#include <thread>

#include <libusb.h>

#include "Common/Log.h"
#include "Common/Threads/Thread.h"

namespace LibusbUtils
{
// Lives on the heap, so the pointer that the thread holds stays valid when a `Context` is moved.
struct Context::Impl
{
  libusb_context* handle = nullptr;
  std::atomic<bool> running = false;
  std::thread thread;
};

Context::Context() : m_impl(std::make_unique<Impl>())
{
  if (const int result = libusb_init(&m_impl->handle); result != LIBUSB_SUCCESS)
  {
    m_impl->handle = nullptr;
    Common::LogError(LogType::USB, "Failed to init libusb: {}", FormatError(result));
    return;
  }
  // Set before the thread starts, or its loop could end at once.
  m_impl->running = true;
  try
  {
    m_impl->thread = std::thread(EventThread, m_impl.get());
  }
  catch (...)
  {
    // The destructor does not run for a constructor that throws.
    libusb_exit(m_impl->handle);
    throw;
  }
}

Context::~Context()
{
  // `m_impl` is null after a move.
  if (!m_impl || !m_impl->handle || !m_impl->running.exchange(false))
    return;
  // Otherwise the thread would wait for its timeout.
  libusb_interrupt_event_handler(m_impl->handle);
  m_impl->thread.join();
  libusb_exit(m_impl->handle);
}

Context::Context(Context&& other) noexcept = default;

libusb_context* Context::GetHandle() const
{
  return m_impl->handle;
}

void Context::EventThread(Impl* impl)
{
  Common::StartThreadBody("libusb thread");
  while (impl->running)
  {
    timeval timeout{5, 0};
    const int result = libusb_handle_events_timeout_completed(impl->handle, &timeout, nullptr);
    if (result != LIBUSB_SUCCESS)
    {
      Common::LogWarning(LogType::USB, "libusb_handle_events_timeout_completed failed: {}",
                         FormatError(result));
    }
  }
}

std::string FormatError(int code)
{
  return fmt::format("{} ({}: {})", libusb_strerror(libusb_error(code)), code,
                     libusb_error_name(code));
}
}  // namespace LibusbUtils
