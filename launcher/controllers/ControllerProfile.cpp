/*
 * Builds the text of the controller profile from a table of default bindings, the devices and the
 * settings, and keeps the settings file in step with it. MakePortLines makes one port, MakeProfile
 * joins four of them, and ReplacePortOne puts the wheel's lines in. To generate, the old profile
 * is compared with what the launcher would have written and copied if it differs, then the new one
 * is written, and then its devices are read back into the settings. The comparison needs the old
 * file, so it has to come before the write.
 */
#include "launcher/controllers/ControllerProfile.h"

#include <algorithm>
#include <array>

#include "Common/Text.h"
#include "launcher/Failure.h"
#include "launcher/FreePath.h"
#include "launcher/UserFile.h"
#include "launcher/controllers/ProfileEdits.h"
#include "launcher/settings/IniLines.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

// The bindings bring their own backticks, since they go into the profile as they stand. An empty
// one gives the control no line at all, as for the motor on the keyboard.
struct Control
{
  std::string_view key;
  std::string_view gamepad;
  std::string_view keyboard;
};

/// What drives each part of the GameCube controller.
constexpr Control CONTROLS[] = {
    {"Buttons/A", "`Button A`", "`X`"},
    {"Buttons/B", "`Button B`", "`Z`"},
    {"Buttons/X", "`Button X`", "`C`"},
    {"Buttons/Y", "`Button Y`", "`S`"},
    {"Buttons/Z", DEFAULT_Z_BINDING, "`D`"},
    {"Buttons/Start", "`Start`", "`Return`"},
    {"Main Stick/Up", "`Left Y+`", "`Up`"},
    {"Main Stick/Down", "`Left Y-`", "`Down`"},
    {"Main Stick/Left", "`Left X-`", "`Left`"},
    {"Main Stick/Right", "`Left X+`", "`Right`"},
    {"C-Stick/Up", "`Right Y+`", "`I`"},
    {"C-Stick/Down", "`Right Y-`", "`K`"},
    {"C-Stick/Left", "`Right X-`", "`J`"},
    {"C-Stick/Right", "`Right X+`", "`L`"},
    {"Triggers/L", "`Trigger L`", "`Q`"},
    {"Triggers/R", "`Trigger R`", "`W`"},
    {"D-Pad/Up", "`Pad N`", "`T`"},
    {"D-Pad/Down", "`Pad S`", "`G`"},
    {"D-Pad/Left", "`Pad W`", "`F`"},
    {"D-Pad/Right", "`Pad E`", "`H`"},
    {"Rumble/Motor", "`Motor`", ""},
};

/// The lines of one port: `Device` and a binding for each control.
std::vector<std::string> MakePortLines(std::string_view device, const FrontendSettings& settings)
{
  const bool is_keyboard = device == KEYBOARD_DEVICE;
  const auto get_binding = [&](std::string_view key)
  {
    // The result is used without a test for the end, so a key must be in the table. Those asked
    // for below are the key of a table entry, "Buttons/X" and "Buttons/Y".
    const Control& control = *std::ranges::find(CONTROLS, key, &Control::key);
    return is_keyboard ? control.keyboard : control.gamepad;
  };

  std::vector<std::string> lines{"Device = " + std::string(device)};
  for (const Control& control : CONTROLS)
  {
    std::string binding(get_binding(control.key));
    // With boost on X the two controls trade bindings: on a gamepad Buttons/X gets `Button Y` and
    // Buttons/Y gets `Button X`, on the keyboard `S` and `C`. The chosen Z button goes only to the
    // gamepad that it was chosen on; other devices keep the binding of the table.
    if (settings.boost_on_x && control.key == "Buttons/X")
      binding = get_binding("Buttons/Y");
    else if (settings.boost_on_x && control.key == "Buttons/Y")
      binding = get_binding("Buttons/X");
    else if (control.key == "Buttons/Z" && !is_keyboard && !settings.z_button.empty() &&
             settings.z_button_device == device)
      binding = "`" + settings.z_button + "`";

    if (!binding.empty())
      lines.push_back(std::string(control.key) + " = " + binding);
  }
  return lines;
}

std::string MakeProfile(std::span<const std::string> devices, const FrontendSettings& settings)
{
  std::vector<std::string> lines;
  // All four headers are written in any case. A port past the end of `devices`, or with an empty
  // text, gets nothing but its header, and a fifth device is ignored.
  for (std::size_t port = 0; port < 4; ++port)
  {
    lines.push_back("[GCPad" + std::to_string(port + 1) + "]");
    if (port < devices.size() && !devices[port].empty())
      std::ranges::move(MakePortLines(devices[port], settings), std::back_inserter(lines));
  }
  return JoinLines(lines);
}

// The writers ask this before they hand their settings to MakeWheelLines, which builds on the last
// character of the steering binding.
bool CheckWheel(const FrontendSettings& settings, std::string* error)
{
  if (settings.wheel_device.empty())
    return Fail(error, "Choose a steering wheel first.");
  if (!IsValidAxisBinding(settings.wheel_steering) || !IsValidAxisBinding(settings.wheel_gas) ||
      !IsValidAxisBinding(settings.wheel_brake))
    return Fail(error, "invalid wheel axis binding");
  return true;
}

/// A wheel is a gamepad whose stick and pedals are the axes that the player chose.
std::vector<std::string> MakeWheelLines(const FrontendSettings& settings)
{
  std::string steer_left = settings.wheel_steering;
  // The player's steering binding is the one for right. Left is the same axis the other way: a
  // final '+' becomes '-', and any other last character becomes '+'. The text needs at least one
  // character for that.
  steer_left.back() = steer_left.ends_with('+') ? '-' : '+';
  const std::pair<std::string_view, std::string> axes[] = {
      {"Main Stick/Left", steer_left},
      {"Main Stick/Right", settings.wheel_steering},
      {"Buttons/A", settings.wheel_gas},
      {"Buttons/B", settings.wheel_brake},
      {"Rumble/Motor", settings.wheel_force_reverse ? "Motor-" : "Motor+"},
  };

  std::vector<std::string> lines = MakePortLines(settings.wheel_device, settings);
  for (std::string& line : lines)
  {
    for (const auto& [key, input] : axes)
    {
      // Compares with the " =" that MakePortLines writes, so the whole key has to match. Lines are
      // only replaced and not added; the controls without an axis here keep their usual bindings.
      if (line.starts_with(std::string(key) + " ="))
        line = std::string(key) + " = `" + input + "`";
    }
  }
  return lines;
}

/// The profile with other lines for port 1.
std::string ReplacePortOne(std::string_view profile, const std::vector<std::string>& port_lines)
{
  std::vector<std::string> lines = Common::SplitString(profile, '\n');
  ReplaceSectionLines(
      &lines, "GCPad1", [](std::string_view) { return true; }, port_lines);
  return JoinLines(lines);
}

/// The profile without those lines for X, Y and Z that the launcher writes with these settings: its
/// edits leave them elsewhere than a fresh profile has them.
std::string RemoveOwnButtonLines(std::string_view profile, std::span<const std::string> devices,
                                 const FrontendSettings& settings)
{
  std::vector<std::string> lines = Common::SplitString(profile, '\n');
  for (const std::string& device : devices)
  {
    for (const std::string& own : MakePortLines(device, settings))
    {
      // Whole lines are compared, wherever they stand in the profile. A line that someone changed,
      // such as Buttons/X = `Back`, is not the launcher's own, so it stays and makes the two texts
      // differ.
      if (own.starts_with("Buttons/X") || own.starts_with("Buttons/Y") ||
          own.starts_with("Buttons/Z"))
        std::erase(lines, own);
    }
  }
  return JoinLines(lines);
}

/// Keeps a copy of the profile if a person wrote what will be replaced: port 1 or all of it.
bool BackUpHandMadeProfile(const fs::path& user_directory, bool only_port_one, std::string* error)
{
  const fs::path profile = GetProfilePath(user_directory);
  std::string text;
  if (!ReadUserFile(profile, &text, error))
    return false;
  // No file or an empty one: there is nothing to lose.
  if (text.empty())
    return true;

  // The settings file still says what the launcher wrote last.
  const FrontendSettings settings = LoadFrontendSettings(user_directory, false);
  const std::vector<std::string> devices = ReadProfileDevices(user_directory);
  std::vector<std::string> port_one;
  if (settings.steering_wheel)
    port_one = MakeWheelLines(settings);
  else if (!devices.empty())
    port_one = MakePortLines(devices[0], settings);
  // If only port 1 will be replaced, the file's own text serves for the rest. A line changed by
  // hand under [GCPad2] is then in both texts and causes no backup, while one under [GCPad1] does.
  const std::string own_text =
      ReplacePortOne(only_port_one ? text : MakeProfile(devices, settings), port_one);
  if (RemoveOwnButtonLines(text, devices, settings) ==
      RemoveOwnButtonLines(own_text, devices, settings))
    return true;

  const fs::path backup =
      MakeUniqueLinkPath(profile.parent_path(), profile.filename().string() + ".bak");
  // If the copy fails, the callers stop and leave the profile as it is.
  return WriteUserFile(backup, text, error);
}

/// The settings name the devices that the profile has, since the runner is told them.
bool StoreProfileDevices(const fs::path& user_directory, FrontendSettings* settings,
                         std::string* error)
{
  // Works on a copy, so that a failed save leaves the caller's record as it was.
  FrontendSettings changed = *settings;
  changed.controllers = ReadProfileDevices(user_directory);
  changed.controller = changed.controllers.empty() ? "" : changed.controllers[0];
  if (!SaveFrontendSettings(user_directory, changed, error))
    return false;
  *settings = std::move(changed);
  return true;
}
}  // namespace

std::vector<std::string> MakeGamepadDeviceTexts(std::span<const std::string> names)
{
  std::vector<std::string> texts;
  for (const std::string& name : names)
  {
    // Real pads report blanks at the end, which no settings file would give back.
    std::string trimmed = TrimAscii(name);
    // The text becomes a single `Device` line of the profile, which a line break within the name
    // would split.
    std::ranges::replace_if(
        trimmed, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    std::string text;
    std::size_t number = 0;
    // Counts up until the text is free: two pads named "Pad" become "SDL/0/Pad" and "SDL/1/Pad",
    // and a pad of another name starts at 0 again. The trimmed names are compared, so blanks at
    // the end make no difference. The order of `names` decides who gets which number.
    do
    {
      text = "SDL/" + std::to_string(number++) + "/" + (trimmed.empty() ? "Gamepad" : trimmed);
    } while (std::ranges::count(texts, text) != 0);
    texts.push_back(std::move(text));
  }
  return texts;
}

bool WriteControllerProfile(const fs::path& user_directory, std::span<const std::string> devices,
                            std::string* error)
{
  // Boost and the Z button are taken from the file, so a caller that changes them has to save them
  // before this.
  const FrontendSettings settings = LoadFrontendSettings(user_directory, false);
  return WriteUserFile(GetProfilePath(user_directory), MakeProfile(devices, settings), error);
}

bool WriteWheelProfile(const fs::path& user_directory, const FrontendSettings& settings,
                       std::string* error)
{
  const fs::path profile = GetProfilePath(user_directory);
  // Used only if there is no file, as ReadUserFile then leaves the text alone. The chain below
  // stops at the first failure, so MakeWheelLines doesn't run on axes that CheckWheel turned down.
  std::string text = MakeProfile({}, settings);  // unless there is one
  return CheckWheel(settings, error) && ReadUserFile(profile, &text, error) &&
         WriteUserFile(profile, ReplacePortOne(text, MakeWheelLines(settings)), error);
}

bool GenerateControllerProfile(const fs::path& user_directory, std::span<const std::string> devices,
                               FrontendSettings* settings, std::string* error)
{
  if (devices.empty() && !settings->steering_wheel)
    return Fail(error, "Choose a controller first.");
  // A wheel replaces only port 1, so only that port is compared.
  if (!BackUpHandMadeProfile(user_directory, settings->steering_wheel, error))
    return false;
  const bool written = settings->steering_wheel
                           ? WriteWheelProfile(user_directory, *settings, error)
                           : WriteControllerProfile(user_directory, devices, error);
  if (!written)
    return false;

  // The devices come from the file just written. After a wheel profile they thus include those of
  // the other ports, which were kept.
  return StoreProfileDevices(user_directory, settings, error);
}

bool GenerateAllPorts(const fs::path& user_directory, std::span<const std::string> devices,
                      FrontendSettings* settings, std::string* error)
{
  if (!settings->steering_wheel)
    return GenerateControllerProfile(user_directory, devices, settings, error);
  // Checked at once, since the text with the wheel's lines is made before the backup.
  if (!CheckWheel(*settings, error))
    return false;
  // The wheel takes the place of the first device: of two devices, only the second keeps its port.
  const std::string text =
      ReplacePortOne(MakeProfile(devices, *settings), MakeWheelLines(*settings));
  return BackUpHandMadeProfile(user_directory, false, error) &&
         WriteUserFile(GetProfilePath(user_directory), text, error) &&
         StoreProfileDevices(user_directory, settings, error);
}

bool EnsureControllerProfile(const fs::path& user_directory, std::span<const std::string> devices,
                             FrontendSettings* settings, std::string* status)
{
  // An unreadable file has to end here. ReadProfileDevices returns the same empty list for it as
  // for a missing one, and that would lead on to a new profile.
  if (std::string text; !ReadUserFile(GetProfilePath(user_directory), &text, status))
    return false;
  // Empty without a wheel and a device. It then equals no device of the profile, since
  // ReadProfileDevices drops empty ones, and GenerateControllerProfile refuses.
  const std::string selected = settings->steering_wheel ? settings->wheel_device
                               : devices.empty()        ? ""
                                                        : devices[0];
  const std::vector<std::string> profile_devices = ReadProfileDevices(user_directory);
  // A profile that is there but names no device is reported, not replaced. Only a missing one goes
  // on to be generated.
  if (profile_devices.empty() && fs::exists(GetProfilePath(user_directory)))
    return Fail(status, NO_CONFIGURED_DEVICE);
  if (!profile_devices.empty() && profile_devices[0] == selected)
  {
    // The result doesn't matter: with custom X and Y bindings the swap is refused, and the profile
    // is used as it is.
    ApplyBoostOnX(user_directory, settings->boost_on_x);
    if (!StoreProfileDevices(user_directory, settings, status))
      return false;
    *status = "Using existing GCPadNew.ini";
    return true;
  }
  if (!GenerateControllerProfile(user_directory, devices, settings, status))
    return false;
  *status = "Controls set up for " + selected;
  return true;
}

bool ApplyZButtonChoice(const fs::path& user_directory, std::string_view device,
                        std::string_view binding, FrontendSettings* settings, std::string* status)
{
  if (device == KEYBOARD_DEVICE)
    return Fail(status, "On the keyboard, D is the Z button.");

  const FrontendSettings old_settings = *settings;
  settings->z_button_device = device;
  settings->z_button = binding;
  // Has to be saved before the profile is made, because WriteControllerProfile reads the Z button
  // from the settings file.
  if (!SaveFrontendSettings(user_directory, *settings, status))
  {
    *settings = old_settings;
    return false;
  }

  bool found;
  bool written = WriteZBinding(user_directory, device, binding, &found, status);
  // A pad that drives no port has nothing to reset; one that was just pressed takes over.
  if (written && !found && !binding.empty())
  {
    const std::string devices[] = {std::string(device)};
    // Without a wheel, the new profile has this pad alone, on port 1.
    written = GenerateControllerProfile(user_directory, devices, settings, status);
  }
  if (!written)
  {
    *settings = old_settings;
    // The file was saved ahead of the profile, so it has to go back as well. No `status` is
    // passed, which keeps the message of the first failure.
    SaveFrontendSettings(user_directory, *settings);
    return false;
  }
  *status =
      binding.empty() ? "Z button reset to the default" : "Z button set to " + std::string(binding);
  return true;
}

bool ApplyBoostChoice(const fs::path& user_directory, bool boost_on_x, FrontendSettings* settings,
                      std::string* error)
{
  // The profile goes first because it may refuse, and then there is nothing to undo.
  if (!ApplyBoostOnX(user_directory, boost_on_x, error))
    return false;
  FrontendSettings changed = *settings;
  changed.boost_on_x = boost_on_x;
  if (!SaveFrontendSettings(user_directory, changed, error))
  {
    // Puts the old choice back. The edit sets a wanted state and doesn't toggle, so it does no
    // harm if the profile has it already.
    ApplyBoostOnX(user_directory, settings->boost_on_x);
    return false;
  }
  *settings = std::move(changed);
  return true;
}
}  // namespace Launcher
