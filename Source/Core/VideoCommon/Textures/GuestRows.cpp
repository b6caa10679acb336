/*
 * Compares and copies images that lie in guest memory as rows. `Find` turns the address into a
 * pointer, which `Read` and `Write` use as it comes, so callers make sure of the extent first;
 * `Contains` and `Overlaps` compare only numbers and touch no memory.
 */
#include "VideoCommon/Textures/GuestRows.h"

#include <algorithm>

#include "Core/HW/Memmap.h"
#include "Core/System.h"

u8* GuestRows::Find() const
{
  constexpr u32 EXTRA_RAM_START = 0x10000000;

  const auto& memory = Core::System::GetInstance().GetMemory();
  const bool is_extra = address >= EXTRA_RAM_START;
  const auto& region = is_extra ? memory.GetExtraRAM() : memory.GetRAM();
  const u32 offset = is_extra ? address - EXTRA_RAM_START : address;
  // The extent has 64 bits, so the sum cannot wrap round.
  return region.data && offset + GetExtent() <= region.size ? region.data + offset : nullptr;
}

bool GuestRows::Contains(const GuestRows& other) const
{
  if (other.address < address || other.address + other.GetExtent() > address + GetExtent())
    return false;
  // Without gaps, lying within the extent is enough.
  if (stride <= bytes_per_row)
    return true;

  for (u32 row = 0; row < other.count; ++row)
  {
    const u64 offset = other.address - address + u64(row) * other.stride;
    // With rows of 40 bytes every 100, offset 130 leaves 30, so up to 10 bytes still fit.
    if (offset % stride + other.bytes_per_row > bytes_per_row)
      return false;
  }
  return true;
}

bool GuestRows::Overlaps(const GuestRows& other) const
{
  const s64 size = s64(GetExtent()), length = bytes_per_row;
  const s64 distance = s64(other.address) - address;
  // Most lie far apart, and each copy of a frame is compared with every texture near it.
  if (distance >= size || distance + s64(other.GetExtent()) <= 0)
    return false;

  for (u32 row = 0; row < other.count; ++row)
  {
    const s64 begin = distance + s64(row) * other.stride;
    const s64 end = begin + other.bytes_per_row;
    if (end <= 0 || begin >= size)
      continue;
    // The first row that ends behind `begin`.
    const s64 nearest = begin < length || stride == 0 ? 0 : (begin - length) / stride + 1;
    // With such rows, `begin` 150 gives (150 - 40) / 100 + 1 = 2, as row 1 ends at 140; they meet
    // if `end` is beyond 200.
    if (nearest * stride < end)
      return true;
  }
  return false;
}

std::vector<u8> GuestRows::Read() const
{
  std::vector<u8> bytes(std::size_t(bytes_per_row) * count);
  const u8* const memory = Find();
  for (std::size_t row = 0; row < count; ++row)
    std::copy_n(memory + row * stride, bytes_per_row, &bytes[row * bytes_per_row]);
  return bytes;
}

void GuestRows::Write(const std::vector<u8>& bytes) const
{
  u8* const memory = Find();
  // Where rows overlap, the later one wins.
  for (std::size_t row = 0; row < count; ++row)
    std::copy_n(&bytes[row * bytes_per_row], bytes_per_row, memory + row * stride);
}
