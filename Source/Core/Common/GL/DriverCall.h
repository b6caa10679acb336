#pragma once

struct _XDisplay;

/// A program may end while other threads draw. Drivers and Xlib take themselves down then, and what
/// compiles shaders or shows pictures would crash in them. So it stands in one of these: the
/// program's end waits until it is through, and from then on it is refused.
class DriverCall
{
public:
  /// With a display if the call speaks to one.
  explicit DriverCall(_XDisplay* display = nullptr);
  ~DriverCall();
  DriverCall(const DriverCall&) = delete;
  DriverCall& operator=(const DriverCall&) = delete;

  /// When false, leave the driver alone and go on without.
  explicit operator bool() const { return m_allowed; }

  /// What is registered last for the program's end runs first, so this comes once the driver is
  /// loaded.
  static void HeedProgramEnd();

private:
  const bool m_has_display;
  bool m_allowed;
};
