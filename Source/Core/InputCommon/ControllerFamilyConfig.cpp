/*
 * Creates one process-wide object per kind of controller and keeps the controllers that are added
 * to it. AddController takes ownership, and GetController lends a reference by position.
 * LockControllerState supplies the mutex for controller state, which callers must take themselves,
 * since no method here does.
 */
#include "InputCommon/ControllerFamilyConfig.h"

#include <stdexcept>

namespace InputCommon
{
using Family = ControllerFamilyConfig;
// clang-format off
//                                        mapping file          shown as      profile folder        profile key
Family& g_gamecube_pads      = *new Family{"GCPadNew",           "Pad",        "GCPad",              "Pad"};
Family& g_wii_remotes        = *new Family{"WiimoteNew",         "Wii Remote", "Wiimote",            "Wiimote"};
Family& g_free_look          = *new Family{"FreeLookController", "FreeLook",   "FreeLookController", "FreeLookController"};
Family& g_game_boys          = *new Family{"GBA",                "Pad",        "GBA",                "GBA"};
Family& g_gamecube_keyboards = *new Family{"GCKeyNew",           "Keyboard",   "GCKey",              "GCKey"};
Family& g_hotkeys            = *new Family{"Hotkeys",            "Hotkeys",    "Hotkeys",            "Hotkeys"};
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
  // The place in this list is the controller's index, so the order of the calls decides the port.
  m_controllers.push_back(std::move(controller));
}

EmulatedController& ControllerFamilyConfig::GetController(int index) const
{
  // The sign is tested before the cast, which would turn -1 into a huge index. With four
  // controllers, 0 to 3 pass and 4 throws.
  if (index < 0 || index >= GetControllerCount())
    throw std::out_of_range("invalid vector subscript");
  return *m_controllers[std::size_t(index)];
}

std::unique_lock<std::mutex> LockControllerState()
{
  // One mutex serves all families. It isn't recursive, so a thread that holds the lock must not
  // ask for it again.
  static std::mutex mutex;
  return std::unique_lock(mutex);
}
}  // namespace InputCommon
