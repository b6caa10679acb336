#include "Core/IOS/USB/Emulated/MicrophoneDescriptors.h"

namespace IOS::HLE::USB::Microphone
{
namespace
{
constexpr u8 DEVICE[] = {0x12, 0x01, 0x00, 0x02, 0x00, 0x00, 0x00, 0x08, 0x6D,
                         0x04, 0x03, 0x0A, 0x01, 0x00, 0x01, 0x02, 0x00, 0x01};

constexpr u8 CONFIGURATION[] = {
    // Configuration: total length 121, two interfaces, value 1, string 3, bus powered, 120 mA.
    0x09, 0x02, 0x79, 0x00, 0x02, 0x01, 0x03, 0x80, 0x3C,
    // Interface 0: audio control, no endpoints.
    0x09, 0x04, 0x00, 0x00, 0x00, 0x01, 0x01, 0x00, 0x00,
    // Audio-control header: class release 1.00, class-specific length 39, one streaming
    // interface: 1.
    0x09, 0x24, 0x01, 0x00, 0x01, 0x27, 0x00, 0x01, 0x01,
    // Input terminal: terminal 13, microphone (0x0201), one channel.
    0x0C, 0x24, 0x02, 0x0D, 0x01, 0x02, 0x00, 0x01, 0x00, 0x00, 0x00, 0x00,
    // Feature unit: unit 2, source 13, master controls mute and volume.
    0x09, 0x24, 0x06, 0x02, 0x0D, 0x01, 0x03, 0x00, 0x00,
    // Output terminal: terminal 10, USB streaming (0x0101), source 2.
    0x09, 0x24, 0x03, 0x0A, 0x01, 0x01, 0x00, 0x02, 0x00,
    // Interface 1, setting 0: audio streaming, no endpoints (idle).
    0x09, 0x04, 0x01, 0x00, 0x00, 0x01, 0x02, 0x00, 0x00,
    // Interface 1, setting 1: audio streaming, one endpoint.
    0x09, 0x04, 0x01, 0x01, 0x01, 0x01, 0x02, 0x00, 0x00,
    // Streaming general: linked to terminal 10, PCM.
    0x07, 0x24, 0x01, 0x0A, 0x00, 0x01, 0x00,
    // Format type I: one channel, 2-byte samples of 16 bits, five rates: 8000, 11025, 22050, 44100,
    // 48000 Hz.
    0x17, 0x24, 0x02, 0x01, 0x01, 0x02, 0x10, 0x05, 0x40, 0x1F, 0x00, 0x11, 0x2B, 0x00, 0x22, 0x56,
    0x00, 0x44, 0xAC, 0x00, 0x80, 0xBB, 0x00,
    // Endpoint: IN endpoint 4, isochronous and synchronous, 96-byte packets, every frame.
    0x09, 0x05, 0x84, 0x0D, 0x60, 0x00, 0x01, 0x00, 0x00,
    // Class-specific endpoint: sampling-frequency control, lock delay 1 in units 2.
    0x07, 0x25, 0x01, 0x01, 0x02, 0x01, 0x00};

constexpr u16 Word(const u8* bytes)
{
  return u16(bytes[0] | bytes[1] << 8);
}

constexpr void Parse(const u8* b, ConfigurationDescriptor* out)
{
  *out = {b[0], b[1], Word(b + 2), b[4], b[5], b[6], b[7], b[8]};
}

constexpr void Parse(const u8* b, InterfaceDescriptor* out)
{
  *out = {b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8]};
}

constexpr void Parse(const u8* b, EndpointDescriptor* out)
{
  *out = {b[0], b[1], b[2], b[3], Word(b + 4), b[6]};
}

/// All descriptors of one type, found by walking from length to length.
template <typename Record, std::size_t N>
consteval std::array<Record, N> ParseAll(DescriptorType type)
{
  std::array<Record, N> records{};
  std::size_t count = 0;
  for (std::size_t at = 0; at < std::size(CONFIGURATION); at += CONFIGURATION[at])
  {
    if (CONFIGURATION[at + 1] == u8(type))
      Parse(&CONFIGURATION[at], &records.at(count++));
  }
  if (count != N)
    throw "the configuration holds fewer";
  return records;
}
}  // namespace

constinit const std::span<const u8> DeviceDescriptorBytes{DEVICE};
constinit const std::span<const u8> ConfigurationBytes{CONFIGURATION};

constinit const std::array<ConfigurationDescriptor, 1> Configurations =
    ParseAll<ConfigurationDescriptor, 1>(DescriptorType::Configuration);
constinit const std::array<InterfaceDescriptor, 3> Interfaces =
    ParseAll<InterfaceDescriptor, 3>(DescriptorType::Interface);
constinit const std::array<EndpointDescriptor, 1> Endpoints =
    ParseAll<EndpointDescriptor, 1>(DescriptorType::Endpoint);
}  // namespace IOS::HLE::USB::Microphone
