#pragma once

#include <vector>

#include "Common/Types.h"

/// Where an image lies in guest memory: rows of bytes at a fixed distance, which may overlap.
struct GuestRows
{
  u32 address = 0;  // physical
  u32 bytes_per_row = 0;
  u32 count = 0;
  u32 stride = 0;

  /// From the first byte to the last. The last row has no gap after it.
  u64 GetExtent() const { return count == 0 ? 0 : u64(count - 1) * stride + bytes_per_row; }
  /// Null unless all of the extent is in RAM. The guest chooses these numbers, so that is no alert.
  u8* Find() const;
  /// Whether every byte of `other` is one of these.
  bool Contains(const GuestRows& other) const;
  /// Whether any is.
  bool Overlaps(const GuestRows& other) const;

  /// Row after row, without the gaps. All of the extent must be in RAM.
  std::vector<u8> Read() const;
  void Write(const std::vector<u8>& bytes) const;
};

/// Without the two bits that only choose how the CPU caches it.
constexpr u32 ToPhysicalAddress(u32 address)
{
  return address & 0x3FFFFFFF;
}
