/*
 * Reports an allowed gamepad input that is pressed within ten seconds after Start. The first Poll
 * notes what is held already, and later ones drop an input from that list once it is up, so that
 * its next press counts.
 */
#include "launcher/controllers/ZButtonDetection.h"

#include <algorithm>
#include <utility>

#include "launcher/settings/TextRules.h"

namespace Launcher
{
void ZButtonDetection::Start(Time now)
{
  m_running = true;
  m_first_poll = true;
  m_end = now + std::chrono::seconds(10);
}

std::optional<std::string> ZButtonDetection::Poll(std::span<const std::string> held, Time now)
{
  if (!m_running)
    return std::nullopt;
  if (std::exchange(m_first_poll, false))
    m_never_released.assign(held.begin(), held.end());

  std::erase_if(m_never_released,
                [&](const std::string& input) { return std::ranges::count(held, input) == 0; });
  const auto pressed = std::ranges::find_if(
      held, [&](const std::string& input)
      { return IsAllowedZTrigger(input) && std::ranges::count(m_never_released, input) == 0; });
  // A press seen in the poll at which the time runs out still counts.
  m_running = pressed == held.end() && now < m_end;
  if (pressed == held.end())
    return std::nullopt;
  return *pressed;
}
}  // namespace Launcher
