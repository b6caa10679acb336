#pragma once

#include "Common/Types.h"

namespace IOS::HLE::USB
{
enum class DescriptorType : u8
{
  Device = 1,
  Configuration = 2,
  Interface = 4,
  Endpoint = 5,
};

// Standard descriptors, their fields in the order of the wire format.

struct ConfigurationDescriptor
{
  u8 length;
  u8 type;
  u16 total_length;
  u8 interface_count;
  u8 value;
  u8 name_string;
  u8 attributes;
  u8 max_power;  // in units of 2 mA
};

struct InterfaceDescriptor
{
  u8 length;
  u8 type;
  u8 number;
  u8 alternate_setting;
  u8 endpoint_count;
  u8 interface_class;
  u8 interface_subclass;
  u8 interface_protocol;
  u8 name_string;
};

struct EndpointDescriptor
{
  u8 length;
  u8 type;
  u8 address;
  u8 attributes;
  u16 max_packet_size;
  u8 interval;
};
}  // namespace IOS::HLE::USB
