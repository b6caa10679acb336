/*
 * Holds the parts of the main settings that need run-time work: a processor query and a lookup by
 * slot.
 */
#include "Core/Config/MainSettings.h"

#include <array>

#include "Common/CPUInfo.h"

bool MainSettings::Detail::HostHasFMA()
{
  return cpu_info.has_fma;
}

const Config::Setting<int>& Config::WiimoteSourceSetting(int index)
{
  static constinit const std::array<Setting<int>, 4> settings{{
      {{SettingSystem::Main, "Wiimote1", "Source"}, 0},
      {{SettingSystem::Main, "Wiimote2", "Source"}, 0},
      {{SettingSystem::Main, "Wiimote3", "Source"}, 0},
      {{SettingSystem::Main, "Wiimote4", "Source"}, 0},
  }};
  // Index 2 gives "Wiimote3". A negative index turns into a huge size_t, so at() throws
  // std::out_of_range for it as for 4.
  return settings.at(std::size_t(index));
}
