/*
 * Holds the devices of the controller ports, each owned by its slot.
 */
#include "Core/HW/SI/SerialInterface.h"

namespace HW
{
u32 SerialInterfaceUnit::GetDeviceType(int channel) const
{
  if (channel < 0 || channel >= CHANNEL_COUNT || !m_devices[channel])
    return 0;
  return m_devices[channel]->GetType();
}

void SerialInterfaceUnit::SetDevice(int channel, std::unique_ptr<SerialDevice> device)
{
  // Throws for a bad channel; null unplugs.
  m_devices.at(channel) = std::move(device);
}
}  // namespace HW
