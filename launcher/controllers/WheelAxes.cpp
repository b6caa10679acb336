/*
 * Turns an axis binding such as "Axis 2-" into how far that axis is pressed, and finds such a
 * binding by watching which axis leaves its rest position. Start remembers where the axes rest;
 * Poll compares later readings with that until one has moved far enough or ten seconds are over.
 */
#include "launcher/controllers/WheelAxes.h"

#include <algorithm>
#include <cmath>

#include "Common/Text.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
float GetAxisPosition(std::string_view binding, std::span<const float> axes)
{
  if (!IsValidAxisBinding(binding))
    return 0;
  const bool is_full = binding.starts_with("Full ");
  const float direction = binding.ends_with('+') ? 1.0f : -1.0f;
  binding.remove_suffix(1);
  int axis = 0;
  Common::ParseText(binding.substr(binding.rfind(' ') + 1), &axis);
  if (std::size_t(axis) >= axes.size())
    return 0;

  // With axis 2 at -0.5, "Axis 2-" gives 0.5 and "Full Axis 2-" gives 0.75; "Axis 2+" would be
  // -0.5 and is clamped to 0.
  const float value = axes[std::size_t(axis)] * direction;
  return std::clamp(is_full ? (value + 1) / 2 : value, 0.0f, 1.0f);
}

void AxisDetection::Start(std::span<const float> axes, Time now)
{
  m_running = true;
  m_rest.assign(axes.begin(), axes.end());
  m_end = now + std::chrono::seconds(10);
}

std::optional<std::string> AxisDetection::Poll(std::span<const float> axes, Time now)
{
  constexpr float MOVED = 0.6f;
  constexpr std::size_t MOST_AXES = 100;  // a binding has two digits for them
  if (!m_running)
    return std::nullopt;
  for (std::size_t i = 0; i < std::min({axes.size(), m_rest.size(), MOST_AXES}); ++i)
  {
    const float change = axes[i] - m_rest[i];
    if (std::abs(change) < MOVED)
      continue;
    m_running = false;
    // A pedal rests at one end of its axis and needs all of it, a wheel rests in the middle.
    const bool is_full = m_rest[i] * change < 0 && std::abs(m_rest[i]) > 0.5f;
    // A pedal that goes from -1 to 0 gives "Full Axis 1+", a wheel that goes from 0 to -0.7 gives
    // "Axis 0-".
    return (is_full ? "Full Axis " : "Axis ") + std::to_string(i) + (change > 0 ? "+" : "-");
  }
  m_running = now < m_end;
  return std::nullopt;
}
}  // namespace Launcher
