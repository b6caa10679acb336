#include "InputCommon/ControllerFamilyConfig.h"

#include <stdexcept>

namespace InputCommon
{
// clang-format off
//                                          mapping file          shown as      profile folder        profile key
ControllerFamilyConfig g_gamecube_pads     {"GCPadNew",           "Pad",        "GCPad",              "Pad"};
ControllerFamilyConfig g_wii_remotes       {"WiimoteNew",         "Wii Remote", "Wiimote",            "Wiimote"};
ControllerFamilyConfig g_free_look         {"FreeLookController", "FreeLook",   "FreeLookController", "FreeLookController"};
ControllerFamilyConfig g_game_boys         {"GBA",                "Pad",        "GBA",                "GBA"};
ControllerFamilyConfig g_gamecube_keyboards{"GCKeyNew",           "Keyboard",   "GCKey",              "GCKey"};
ControllerFamilyConfig g_hotkeys           {"Hotkeys",            "Hotkeys",    "Hotkeys",            "Hotkeys"};
// clang-format on

ControllerFamilyConfig::ControllerFamilyConfig(std::string ini_name, std::string display_name,
                                               std::string profile_folder_name,
                                               std::string profile_key)
    : m_ini_name(std::move(ini_name)),
      m_display_name(std::move(display_name)),
      m_profile_folder_name(std::move(profile_folder_name)),
      m_profile_key(std::move(profile_key))
{
}

void ControllerFamilyConfig::AddController(std::unique_ptr<EmulatedController> controller)
{
  m_controllers.push_back(std::move(controller));
}

EmulatedController& ControllerFamilyConfig::GetController(int index) const
{
  if (index < 0 || index >= GetControllerCount())
    throw std::out_of_range("invalid vector subscript");
  return *m_controllers[std::size_t(index)];
}

std::unique_lock<std::mutex> LockControllerState()
{
  static std::mutex mutex;
  return std::unique_lock(mutex);
}
}  // namespace InputCommon
