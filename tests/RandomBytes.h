#pragma once

#include <random>
#include <span>
#include <vector>

#include "Common/Types.h"

// The same bytes for a seed on every machine.

inline void FillWithNoise(std::span<u8> bytes, u32 seed)
{
  std::mt19937 random(seed);
  for (u8& byte : bytes)
    byte = u8(random());
}

inline std::vector<u8> RandomBytes(std::size_t size, u32 seed)
{
  std::vector<u8> bytes(size);
  FillWithNoise(bytes, seed);
  return bytes;
}
