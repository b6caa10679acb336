#pragma once

#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Launcher
{
/// How far the axis of a binding such as "Axis 2-" is pressed, from 0 to 1. `axes` go from -1 to 1.
float GetAxisPosition(std::string_view binding, std::span<const float> axes);

/// Waits for the player to turn the wheel or press a pedal, to bind that axis. The window polls it
/// each frame.
class AxisDetection
{
public:
  using Time = std::chrono::steady_clock::time_point;

  void Start(std::span<const float> axes, Time now);
  void Cancel() { m_running = false; }
  /// False as well once an axis was found or the time is up.
  bool IsRunning() const { return m_running; }

  /// The binding of the axis that moved, in the direction in which it moved.
  std::optional<std::string> Poll(std::span<const float> axes, Time now);

private:
  bool m_running = false;
  std::vector<float> m_rest;
  Time m_end;
};
}  // namespace Launcher
