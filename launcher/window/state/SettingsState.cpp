/*
 * Keeps the settings record in memory in step with the files on the disk. Setters go through
 * Change or SaveDisplay, which both hand an operation to Run, and Run turns its outcome into the
 * shared message. Both save first and alter the record afterwards, so a save that fails leaves the
 * record as it was. SetNickname and SetPort turn bad input down before any of this and set the
 * message themselves.
 */
#include "launcher/window/state/SettingsState.h"

#include <algorithm>
#include <utility>

#include "Common/Text.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
SettingsState::SettingsState(std::filesystem::path user_directory, FrontendSettings settings,
                             Message* message)
    : m_user_directory(std::move(user_directory)),
      m_settings(std::move(settings)),
      m_message(message)
{
}

// The message is replaced on success too, so an operation that leaves its text empty wipes an
// earlier failure.
bool SettingsState::Run(const Operation& operation)
{
  std::string text;
  bool done = false;
  try
  {
    done = operation(&m_settings, &text);
  }
  catch (const std::filesystem::filesystem_error& error)
  {
    // `done` is still false here, so the exception ends as an ordinary failure with its own text.
    text = error.what();
  }
  *m_message = {std::move(text), !done};
  return done;
}

bool SettingsState::Change(const std::function<void(FrontendSettings*)>& change)
{
  return Run(
      [&](FrontendSettings* settings, std::string* error)
      {
        // The change is made to a copy, which is dropped if the save fails.
        FrontendSettings changed = *settings;
        change(&changed);
        if (!SaveFrontendSettings(m_user_directory, changed, error))
          return false;
        *settings = std::move(changed);
        return true;
      });
}

bool SettingsState::SaveDisplay(std::string_view resolution, bool show_fps)
{
  return Run(
      [&](FrontendSettings* settings, std::string* error)
      {
        // An empty name stands for no controller.
        const std::string first = settings->controllers.empty() ? "" : settings->controllers[0];
        if (!SaveControllerChoice(m_user_directory, resolution, show_fps, first, error))
          return false;
        settings->resolution = resolution;
        settings->show_fps_in_title = show_fps;
        return true;
      });
}

bool SettingsState::SetResolution(std::string_view resolution)
{
  return SaveDisplay(resolution, m_settings.show_fps_in_title);
}

bool SettingsState::SetShowFPS(bool show_fps)
{
  // The copy keeps the view from pointing into the string that SaveDisplay assigns to.
  return SaveDisplay(std::string(m_settings.resolution), show_fps);
}

bool SettingsState::SetCheat(std::string_view id, bool enabled)
{
  return Change(
      [&](FrontendSettings* settings)
      {
        // Erasing first means that enabling a code twice still leaves one entry.
        std::erase(settings->gecko_codes, id);
        if (enabled)
          settings->gecko_codes.emplace_back(id);
      });
}

bool SettingsState::SetNickname(std::string_view text)
{
  const std::string nickname = TrimAscii(text);
  if (!nickname.empty())
    return Set(&FrontendSettings::nickname, nickname);
  m_message->Fail("The others need a name to call you by.");
  return false;
}

bool SettingsState::SetAddress(std::string_view text)
{
  return Set(&FrontendSettings::address, TrimAscii(text));
}

bool SettingsState::SetPort(const std::string& text)
{
  u32 port = 0;
  // The range check comes before the cast: 65536 would turn into 0 as a u16.
  if (Common::ParseUnsigned32(text, &port, 10) && port >= 1 && port <= 65535)
    return Set(&FrontendSettings::port, u16(port));
  m_message->Fail("The UDP port is a number from 1 to 65535.");
  return false;
}
}  // namespace Launcher
