#pragma once

#include "Common/Config/Setting.h"

/// The settings of the free-look file, each named after its key.
namespace FreeLookSettings
{
using Config::Setting;
using enum Config::SettingSystem;

// [General]
inline constinit const Setting<bool> Enabled{{FreeLook, "General", "Enabled"}, false};

// [Camera1]
inline constinit const Setting<int> ControlType{{FreeLook, "Camera1", "ControlType"}, 0};
}  // namespace FreeLookSettings
