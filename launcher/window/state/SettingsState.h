#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>

#include "launcher/settings/FrontendSettings.h"
#include "launcher/window/state/Message.h"

namespace Launcher
{
/// The player's choices. Each change is on the disk at once, or isn't made.
class SettingsState
{
public:
  SettingsState(std::filesystem::path user_directory, FrontendSettings settings, Message* message);

  const FrontendSettings& Get() const { return m_settings; }
  const std::filesystem::path& GetUserDirectory() const { return m_user_directory; }

  template <typename T>
  bool Set(T FrontendSettings::*field, const std::type_identity_t<T>& value)
  {
    return Change([&](FrontendSettings* settings) { settings->*field = value; });
  }
  bool Change(const std::function<void(FrontendSettings* settings)>& change);

  bool SetResolution(std::string_view resolution);
  bool SetShowFPS(bool show_fps);
  bool SetCheat(std::string_view id, bool enabled);
  // As the player typed them
  bool SetNickname(std::string_view text);
  bool SetAddress(std::string_view text);
  bool SetPort(const std::string& text);

  /// Runs an operation that changes the record and the files together, and shows its text. An
  /// operation may throw `std::filesystem::filesystem_error`.
  using Operation = std::function<bool(FrontendSettings* settings, std::string* text)>;
  bool Run(const Operation& operation);

private:
  bool SaveDisplay(std::string_view resolution, bool show_fps);

  std::filesystem::path m_user_directory;
  FrontendSettings m_settings;
  Message* m_message;
};
}  // namespace Launcher
