#pragma once

#include <map>
#include <string>
#include <vector>

#include "Common/Types.h"

using Bytes = std::vector<u8>;

/// A small GameCube disc, made in memory. Its system data lies at fixed places, so that tests can
/// damage it there.
struct TestDisc
{
  static constexpr u32 EXECUTABLE = 0x3000;
  static constexpr u32 FILE_TABLE = 0x4000;
  static constexpr u32 FIRST_FILE = 0x8000;

  std::string id = "GXQE01";
  std::map<std::string, Bytes> files;  // by path; one that ends in "/" is an empty folder

  Bytes Build() const;
};

/// Bytes that no compression shortens and that differ from place to place.
Bytes MakeNoise(std::size_t size, u32 seed);

/// Nested folders, an empty file and folder, and files across the borders of 32 KiB and 2 MiB.
TestDisc MakeSampleDisc();
