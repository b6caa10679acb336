#pragma once

#include <cstring>
#include <initializer_list>
#include <string>
#include <utility>

#include "Common/Types.h"

// Makes other files, sound or faulty, of one that a tool has written.

/// Places in the header of a DDS file.
enum DDSField : std::size_t
{
  DDS_MAGIC = 0,
  DDS_SIZE = 4,
  DDS_FLAGS = 8,
  DDS_HEIGHT = 12,
  DDS_WIDTH = 16,
  DDS_PITCH = 20,
  DDS_MIP_COUNT = 28,
  DDS_LAYOUT_SIZE = 76,
  DDS_LAYOUT_FLAGS = 80,
  DDS_FOUR_CC = 84,
  DDS_RED_MASK = 92,
  DDS_BLUE_MASK = 100,
  DDS_ALPHA_MASK = 104,
  DDS_CAPS2 = 112,
  DDS_DATA = 128,
  DDS_DXGI_FORMAT = 128,
  DDS_ARRAY_SIZE = 140,
};

/// Words of 32 bits, by their offset.
using Patches = std::initializer_list<std::pair<std::size_t, u32>>;

inline std::string Patched(std::string file, Patches patches)
{
  for (const auto& [offset, value] : patches)
    std::memcpy(&file.at(offset), &value, sizeof(value));
  return file;
}

/// With the same picture on all six faces.
inline std::string AsCubeMap(const std::string& dds)
{
  std::string cube = Patched(dds, {{DDS_CAPS2, 0xFE00}});
  for (int face = 1; face < 6; ++face)
    cube += dds.substr(DDS_DATA);
  return cube;
}
