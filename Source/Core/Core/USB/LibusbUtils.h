#pragma once

#include <memory>
#include <string>

struct libusb_context;

namespace LibusbUtils
{
/// A libusb context with a thread that handles its events, so that asynchronous transfers complete
/// by themselves.
class Context
{
public:
  /// Throws when the thread cannot start. A libusb that does not start is only logged.
  Context();
  /// On any thread but the event thread.
  ~Context();
  Context(Context&& other) noexcept;
  Context& operator=(Context&& other) = delete;

  /// Null when libusb has not started.
  libusb_context* GetHandle() const;

private:
  struct Impl;

  static void EventThread(Impl* impl);

  std::unique_ptr<Impl> m_impl;
};

/// "{description} ({code}: {name})"
std::string FormatError(int code);
}  // namespace LibusbUtils
