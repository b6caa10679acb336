#pragma once

#include <compare>
#include <string_view>

#include "Common/ConstantMap.h"
#include "Common/Types.h"

namespace IOS::HLE::USB
{
struct DeviceKey
{
  u16 vendor;
  u16 product;

  friend constexpr auto operator<=>(const DeviceKey&, const DeviceKey&) = default;
};

/// The devices that games are known to use. Some products share a name.
extern const Common::ConstantMap<DeviceKey, std::string_view> KnownUSBDeviceNames;
}  // namespace IOS::HLE::USB
