#pragma once

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace HW
{
class AudioInterfaceUnit
{
public:
  explicit AudioInterfaceUnit(Core::System& system) : m_system(system) {}

private:
  // What the audio clock is divided by for 48 and for 32 kHz.
  u32 m_sample_rate_divisor_48khz = 2250;
  u32 m_sample_rate_divisor_32khz = 3375;
  Core::System& m_system;
};
}  // namespace HW
