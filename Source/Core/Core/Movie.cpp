/*
 * Holds the movie mode that a recording or replay begins with, and builds the texts of the
 * on-screen display. Controller texts are stored under a mutex as they arrive and joined when the
 * display asks for them. Which controllers appear is read from the running configuration, except
 * during a movie.
 */
#include "Core/Movie.h"

#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>

#include <fmt/format.h>

#include "Core/Config/MainSettings.h"
#include "Core/HW/EXI/EXI_DeviceIPL.h"
#include "Core/HW/SI/SerialInterface.h"
#include "Core/System.h"

namespace Movie
{
namespace
{
constexpr u32 SERIAL_DEVICE_GBA = 13;

PadKind GetPadKind(u32 serial_device)
{
  // Zero is an empty port; every other number except the GBA's counts as an ordinary controller.
  if (serial_device == 0)
    return PadKind::None;
  return serial_device == SERIAL_DEVICE_GBA ? PadKind::GBA : PadKind::Controller;
}

std::locale GetUserLocale()
{
  try
  {
    // The empty name selects the locale of the user's environment, and the constructor throws if
    // the system can't provide it.
    return std::locale("");
  }
  catch (const std::runtime_error&)
  {
    // The user's language is set but not installed.
    return std::locale::classic();
  }
}
}  // namespace

void MovieManager::Begin(PlayMode mode, u64 recording_start_time, u32 rerecords)
{
  m_play_mode = mode;
  m_recording_start_time = recording_start_time;
  m_rerecords = rerecords;
}

std::string MovieManager::GetRerecords() const
{
  return IsMovieActive() ? fmt::format("Rerecords: {}", m_rerecords) : "Rerecords: N/A";
}

void MovieManager::SetInputDisplay(std::size_t controller, std::string text)
{
  std::lock_guard lock(m_input_display_mutex);
  // An index of 8 or more throws std::out_of_range.
  m_input_display.at(controller) = std::move(text);
}

std::string MovieManager::GetInputDisplay()
{
  // A movie brings its own devices.
  if (!IsMovieActive())
  {
    for (int i = 0; i < 4; ++i)
    {
      m_pads[i] = GetPadKind(m_system.GetSerialInterface().GetDeviceType(i));
      m_wiimotes[i] = Config::WiimoteSourceSetting(i).Get() != 0;
    }
  }

  std::lock_guard lock(m_input_display_mutex);
  std::string text;
  for (std::size_t i = 0; i < 4; ++i)
  {
    if (m_pads[i] != PadKind::None)
      text += m_input_display[i] + '\n';
  }
  for (std::size_t i = 0; i < 4; ++i)
  {
    // Remote texts follow the four pads, so remote 1 has its text at index 5.
    if (m_wiimotes[i])
      text += m_input_display[4 + i] + '\n';
  }
  return text;
}

std::string MovieManager::GetDateTimeDisplay() const
{
  // The emulated clock carries the time zone's offset already.
  const std::time_t now = GetEmulatedTime(m_system, 0);
  std::tm calendar{};
  gmtime_r(&now, &calendar);

  std::ostringstream text;
  // The locale must be set before the time is written, because %c takes its layout and language
  // from the stream.
  text.imbue(GetUserLocale());
  text << "Date/Time: " << std::put_time(&calendar, "%c");
  return text.str();
}
}  // namespace Movie
