#pragma once

#include <array>
#include <memory>

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace HW
{
/// What is plugged into a controller port.
class SerialDevice
{
public:
  explicit SerialDevice(u32 type) : m_type(type) {}
  virtual ~SerialDevice() = default;

  u32 GetType() const { return m_type; }

private:
  u32 m_type;
};

class SerialInterfaceUnit
{
public:
  static constexpr int CHANNEL_COUNT = 4;

  explicit SerialInterfaceUnit(Core::System& system) : m_system(system) {}

  /// 0 where there is no device or no such channel.
  u32 GetDeviceType(int channel) const;
  void SetDevice(int channel, std::unique_ptr<SerialDevice> device);

private:
  std::array<std::unique_ptr<SerialDevice>, CHANNEL_COUNT> m_devices;
  Core::System& m_system;
};
}  // namespace HW
