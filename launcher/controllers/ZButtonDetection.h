#pragma once

#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace Launcher
{
/// Waits for the player to press the gamepad input that is to be the Z button. The window polls it
/// each frame.
class ZButtonDetection
{
public:
  using Time = std::chrono::steady_clock::time_point;

  void Start(Time now);
  void Cancel() { m_running = false; }
  /// False as well once an input was found or the time is up.
  bool IsRunning() const { return m_running; }

  /// `held` names the inputs that are down now, as `IsAllowedZTrigger` knows them. One that was
  /// down from the start, such as a resting pedal, counts only after its release.
  std::optional<std::string> Poll(std::span<const std::string> held, Time now);

private:
  bool m_running = false;
  bool m_first_poll = false;
  Time m_end;
  std::vector<std::string> m_never_released;
};
}  // namespace Launcher
