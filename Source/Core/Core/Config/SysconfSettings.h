#pragma once

#include "Common/Config/Setting.h"

/// The console's own settings, each named after its key.
namespace SysconfSettings
{
using Config::Setting;
using enum Config::SettingSystem;

// [IPL]
inline constinit const Setting<bool> AR{{SYSCONF, "IPL", "AR"}, true};
}  // namespace SysconfSettings
