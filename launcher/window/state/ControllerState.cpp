/*
 * Works out which device each player drives with, and writes that choice to the settings and the
 * controller profile. Update swaps in the frame's list of pads and then polls the detections, so
 * the other methods answer from the last list they were given. GetDevices turns the stored choice,
 * or the devices found in the profile, into the list that the choices, the races and the changes
 * start from. Changes to the settings run as callbacks in SettingsState::Run, which return false
 * when they fail. The detections for the Z button and for a wheel axis end in such a change too.
 */
#include "launcher/window/state/ControllerState.h"

#include <algorithm>

#include "Common/Files/FileUtil.h"
#include "Common/Text.h"
#include "launcher/controllers/ControllerProfile.h"
#include "launcher/controllers/ProfileEdits.h"

namespace Launcher
{
// The profile's devices are read just once, here. GetDevices stops using them as soon as the
// settings hold a list of controllers.
ControllerState::ControllerState(SettingsState* settings, Message* message)
    : m_settings(settings),
      m_message(message),
      m_found_devices(ReadProfileDevices(settings->GetUserDirectory()))
{
}

// The pads are replaced before the polls, so that these see the input of this frame. Each call
// invalidates pointers from GetWheel and references to single pads.
void ControllerState::Update(std::vector<ConnectedPad> pads, Time now)
{
  m_pads = std::move(pads);
  PollZDetection(now);
  PollAxisDetection(now);
}

// The keyboard counts as connected at all times, because it isn't among the pads.
bool ControllerState::IsConnected(std::string_view device) const
{
  return device == KEYBOARD_DEVICE ||
         std::ranges::find(m_pads, device, &ConnectedPad::device) != m_pads.end();
}

// "SDL/1/Name" gives number_at 4 and name_at 6, so the number is the one character at 4 and the
// result is "Name (2)". "SDL/0/Name" stays "Name", since the count in the device starts at zero.
std::string ControllerState::GetName(std::string_view device) const
{
  if (device == KEYBOARD_DEVICE)
    return "Keyboard";
  // "SDL/1/Name" is the second one of that name.
  const std::size_t number_at = device.find('/') + 1;
  // Without a slash, find returns npos, and adding one wraps it to 0. The check for 0 below
  // therefore catches a device of another form, which is shown as it is.
  const std::size_t name_at = device.find('/', number_at) + 1;
  if (number_at == 0 || name_at == 0)
    return std::string(device);
  std::string name(device.substr(name_at));
  u32 number;
  if (Common::ParseUnsigned32(std::string(device.substr(number_at, name_at - 1 - number_at)),
                              &number, 10) &&
      number > 0)
    name += " (" + std::to_string(number + 1) + ")";
  return name;
}

// The result is never empty, which callers rely on when they read devices[0]. Unplugged devices
// are replaced only if a gamepad can step in: with A chosen but unplugged and B connected the list
// is {B}, while with nothing connected it stays {A}.
std::vector<std::string> ControllerState::GetDevices() const
{
  const std::vector<std::string>& chosen = m_settings->Get().controllers;
  const std::vector<std::string>& devices = chosen.empty() ? m_found_devices : chosen;
  const std::string spare = GetSpareDevice();
  const bool anyone_there =
      std::ranges::any_of(devices, [this](const auto& device) { return IsConnected(device); });
  if (anyone_there || (!devices.empty() && spare == KEYBOARD_DEVICE))
    return devices;
  return {spare};
}

std::vector<std::string> ControllerState::GetDeviceChoices(std::size_t player) const
{
  const FrontendSettings& settings = m_settings->Get();
  std::vector<std::string> choices{std::string(KEYBOARD_DEVICE)};
  for (const ConnectedPad& pad : m_pads)
  {
    // The device in use as the wheel isn't offered as a gamepad. The first player still gets it
    // from the loop below if it is in the list of devices.
    if (pad.is_gamepad && !(settings.steering_wheel && pad.device == settings.wheel_device))
      choices.push_back(pad.device);
  }
  for (const std::string& device : GetDevices())
  {
    if (std::ranges::count(choices, device) == 0)
      choices.push_back(device);
  }
  if (IsWheelOfAnother(player, settings.wheel_device))
    std::erase(choices, settings.wheel_device);
  return choices;
}

bool ControllerState::IsWheelOfAnother(std::size_t player, std::string_view device) const
{
  const FrontendSettings& settings = m_settings->Get();
  return player != 0 && settings.steering_wheel && device == settings.wheel_device;
}

// Takes the first gamepad in the list and passes over wheels; the keyboard is the last resort.
std::string ControllerState::GetSpareDevice() const
{
  const auto pad = std::ranges::find(m_pads, true, &ConnectedPad::is_gamepad);
  return pad == m_pads.end() ? std::string(KEYBOARD_DEVICE) : pad->device;
}

bool ControllerState::WriteProfile(const std::vector<std::string>& devices)
{
  return m_settings->Run(
      [&](FrontendSettings* settings, std::string* error)
      { return GenerateAllPorts(m_settings->GetUserDirectory(), devices, settings, error); });
}

void ControllerState::SetDevice(std::size_t player, const std::string& device)
{
  if (IsWheelOfAnother(player, device))
    return;
  // The list is grown before the search, because resize may move the strings and leave an iterator
  // dangling. From {A, B}, giving B to player 0 makes {B, A}. From {A}, giving A to player 1 makes
  // {"", A}, and erasing the gap leaves {A}.
  std::vector<std::string> devices = GetDevices();
  devices.resize(std::max(devices.size(), player + 1));
  const auto other = std::ranges::find(devices, device);
  if (!device.empty() && other != devices.end())
    *other = devices[player];
  devices[player] = device;
  std::erase(devices, "");
  WriteProfile(devices);
}

void ControllerState::SetBoostOnX(bool boost_on_x)
{
  // The choice is applied to a profile that exists, so one is written first if there is none. If
  // that fails, the choice isn't applied.
  if (!FileUtil::Exists(GetProfilePath(m_settings->GetUserDirectory())) &&
      !WriteProfile(GetDevices()))
    return;
  m_settings->Run(
      [&](FrontendSettings* settings, std::string* error)
      { return ApplyBoostChoice(m_settings->GetUserDirectory(), boost_on_x, settings, error); });
}

void ControllerState::ResetProfile()
{
  if (WriteProfile(GetDevices()))
    m_message->Tell("The controls are set up anew.");
}

std::vector<std::string> ControllerState::GetRaceDevices(std::string_view starting_device) const
{
  // Only a first player on the keyboard gives way, and only to a device that nobody has:
  // {keyboard} started with pad A becomes {A}, but {B, keyboard} stays.
  std::vector<std::string> devices = GetDevices();
  // It may have been unplugged during an extraction.
  if (IsConnected(starting_device) && devices[0] == KEYBOARD_DEVICE &&
      std::ranges::count(devices, starting_device) == 0)
    devices[0] = starting_device;
  return devices;
}

bool ControllerState::PrepareRace(std::string_view starting_device)
{
  // One usable device is enough to go on; the race is refused only if none of them may drive.
  const std::vector<std::string> devices = GetRaceDevices(starting_device);
  // Someone's own profile may name devices that aren't listed here.
  const auto may_drive = [this](const std::string& device)
  { return IsConnected(device) || !device.starts_with("SDL/"); };
  if (std::ranges::none_of(devices, may_drive))
  {
    const FrontendSettings& settings = m_settings->Get();
    const bool is_wheel = settings.steering_wheel && devices[0] == settings.wheel_device;
    m_message->Fail(
        GetName(devices[0]) + " isn't connected. Switch it on, or " +
        (is_wheel ? "choose to drive without a steering wheel" : "choose the keyboard") +
        " in CONTROLLER.");
    return false;
  }
  const std::filesystem::path& user_directory = m_settings->GetUserDirectory();
  return m_settings->Run(
      [&](FrontendSettings* settings, std::string* status)
      {
        // Changes go to a copy, so that a failed profile leaves the settings untouched. The &= can
        // switch the wheel off but never on.
        FrontendSettings changed = *settings;
        // Another device took the place of a wheel that isn't plugged in.
        changed.steering_wheel &= std::ranges::count(devices, settings->wheel_device) != 0;
        if (EnsureControllerProfile(user_directory, devices, &changed, status))
        {
          *settings = std::move(changed);
          return true;
        }
        // The advice is added to this one error only; others reach the player unchanged.
        if (*status == NO_CONFIGURED_DEVICE)
          *status += ". Set the controls up anew in CONTROLLER.";
        return false;
      });
}

void ControllerState::StartZDetection(Time now)
{
  CancelDetection();
  const std::vector<std::string> devices = GetDevices();
  // If a connected pad has a player, only gamepads with a player are listened to. If none has,
  // each connected gamepad is, so that someone can set the button before choosing a device.
  const bool anyone_drives =
      std::ranges::any_of(m_pads, [&](const ConnectedPad& pad)
                          { return std::ranges::count(devices, pad.device) != 0; });
  for (const ConnectedPad& pad : m_pads)
  {
    if (!pad.is_gamepad || (anyone_drives && std::ranges::count(devices, pad.device) == 0))
      continue;
    m_z_detections.emplace_back(pad.device, ZButtonDetection()).second.Start(now);
  }
  if (m_z_detections.empty())
    m_message->Fail("Connect a gamepad first. On the keyboard, D is the Z button.");
  else
    m_message->Clear();
}

void ControllerState::PollZDetection(Time now)
{
  for (auto& [device, detection] : m_z_detections)
  {
    const auto pad = std::ranges::find(m_pads, device, &ConnectedPad::device);
    if (pad == m_pads.end())
    {
      // An unplugged pad is only cancelled here, because erasing from the list would break the
      // loop over it. The erase_if at the end removes it.
      detection.Cancel();
      continue;
    }
    const std::optional<std::string> input = detection.Poll(pad->held, now);
    if (!input)
      continue;
    m_settings->Run(
        [&](FrontendSettings* settings, std::string* status) {
          return ApplyZButtonChoice(m_settings->GetUserDirectory(), device, *input, settings,
                                    status);
        });
    // Clearing comes after Run, since the callback reads device out of this list. It also destroys
    // what the loop walks over, hence the return. The first input found settles it for all the
    // pads.
    m_z_detections.clear();
    return;
  }
  std::erase_if(m_z_detections, [](const auto& entry) { return !entry.second.IsRunning(); });
}

void ControllerState::ResetZButton()
{
  // A copy, because the callback may change the settings that this string comes from.
  const std::string device = m_settings->Get().z_button_device;
  m_settings->Run(
      [&](FrontendSettings* settings, std::string* status)
      { return ApplyZButtonChoice(m_settings->GetUserDirectory(), device, {}, settings, status); });
}

void ControllerState::ChangeWheel(const std::function<void(FrontendSettings*)>& change)
{
  m_settings->Run(
      [&](FrontendSettings* settings, std::string* error)
      {
        const std::filesystem::path& user_directory = m_settings->GetUserDirectory();
        // GetDevices still sees the old settings here, as the change is made on a copy. The list
        // must not be empty further down, where devices[0] and begin() + 1 are used.
        std::vector<std::string> devices = GetDevices();
        FrontendSettings changed = *settings;
        change(&changed);
        if (settings->steering_wheel && !changed.steering_wheel)
          std::erase(devices, settings->wheel_device);
        if (devices.empty())
          devices = {GetSpareDevice()};
        // Who drove with the new wheel gets the device that it replaces, unless that was a wheel.
        const auto other = std::find(devices.begin() + 1, devices.end(), changed.wheel_device);
        // Say the list is {A, W} and W becomes the wheel. If no wheel was in use, the second
        // player gets A; if A was itself the wheel in use, the second entry is dropped. The
        // generator learns of W through changed, not from the list.
        const bool was_taken = changed.steering_wheel && other != devices.end();
        if (was_taken && settings->steering_wheel)
          devices.erase(other);
        else if (was_taken)
          *other = devices[0];
        // The profile is written from the settings file. It changes only where the wheel drives.
        const bool concerns_profile = changed.steering_wheel || settings->steering_wheel;
        // All ports are written only when another player's device changed too. With the wheel off
        // before and after, saving the settings is enough.
        const auto generate = was_taken ? GenerateAllPorts : GenerateControllerProfile;
        if (!(concerns_profile ? generate(user_directory, devices, &changed, error)
                               : SaveFrontendSettings(user_directory, changed, error)))
          return false;
        *settings = std::move(changed);
        return true;
      });
}

void ControllerState::SetWheel(bool enabled)
{
  // The stored wheel is kept while it is connected. Otherwise the first connected wheel replaces
  // it, and if there is none the stored name stays, so a known wheel can be switched on while
  // unplugged.
  std::string device = m_settings->Get().wheel_device;
  if (device.empty() || !IsConnected(device))
  {
    const auto wheel = std::ranges::find(m_pads, false, &ConnectedPad::is_gamepad);
    if (wheel != m_pads.end())
      device = wheel->device;
  }
  if (enabled && device.empty())
  {
    m_message->Fail("Connect a steering wheel first.");
    return;
  }
  ChangeWheel(
      [&](FrontendSettings* settings)
      {
        settings->steering_wheel = enabled;
        settings->wheel_device = device;
      });
}

void ControllerState::SetWheelDevice(const std::string& device)
{
  ChangeWheel([&](FrontendSettings* settings) { settings->wheel_device = device; });
}

void ControllerState::SetWheelReverse(bool reverse)
{
  ChangeWheel([&](FrontendSettings* settings) { settings->wheel_force_reverse = reverse; });
}

// The pointer leads into m_pads and holds only until the next Update.
const ConnectedPad* ControllerState::GetWheel() const
{
  const auto pad = std::ranges::find(m_pads, m_settings->Get().wheel_device, &ConnectedPad::device);
  return pad == m_pads.end() ? nullptr : &*pad;
}

// The axis is a pointer to the settings field that will take the binding. The wheel's present axis
// values go to Start, so a wheel must be there; without one, this only ends an earlier detection.
void ControllerState::StartAxisDetection(Axis axis, Time now)
{
  CancelDetection();
  if (const ConnectedPad* const wheel = GetWheel())
  {
    m_message->Clear();
    m_axis = axis;
    m_axis_detection.Start(wheel->axes, now);
  }
}

void ControllerState::PollAxisDetection(Time now)
{
  if (!m_axis_detection.IsRunning())
    return;
  const ConnectedPad* const wheel = GetWheel();
  if (!wheel)
  {
    m_axis_detection.Cancel();
    return;
  }
  // Writing through m_axis lets one poll serve whichever field was asked for.
  if (const auto binding = m_axis_detection.Poll(wheel->axes, now))
    ChangeWheel([&](FrontendSettings* settings) { settings->*m_axis = *binding; });
}

// Both kinds of detection start by calling this, so they never run side by side.
void ControllerState::CancelDetection()
{
  m_z_detections.clear();
  m_axis_detection.Cancel();
}
}  // namespace Launcher
