#pragma once

#include <array>
#include <span>

#include "Common/Types.h"
#include "Core/IOS/USB/Descriptors.h"

/// What the emulated USB microphone says of itself: a capture device of USB Audio Class 1.0 with
/// one channel.
namespace IOS::HLE::USB::Microphone
{
extern const std::span<const u8> DeviceDescriptorBytes;
/// The configuration and all that belongs to it, as sent to the guest.
extern const std::span<const u8> ConfigurationBytes;

// The same, parsed.
extern const std::array<ConfigurationDescriptor, 1> Configurations;
extern const std::array<InterfaceDescriptor, 3> Interfaces;
extern const std::array<EndpointDescriptor, 1> Endpoints;
}  // namespace IOS::HLE::USB::Microphone
