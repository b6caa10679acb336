#include "VideoCommon/Textures/GuestRows.h"

#include "Core/HW/Memmap.h"
#include "Core/System.h"

u8* GuestRows::Find() const
{
  constexpr u32 EXTRA_RAM_START = 0x10000000;

  const auto& memory = Core::System::GetInstance().GetMemory();
  const bool is_extra = address >= EXTRA_RAM_START;
  const auto& region = is_extra ? memory.GetExtraRAM() : memory.GetRAM();
  const u32 offset = is_extra ? address - EXTRA_RAM_START : address;
  return region.data && offset + GetExtent() <= region.size ? region.data + offset : nullptr;
}

bool GuestRows::Contains(const GuestRows& other) const
{
  if (other.address < address || other.address + other.GetExtent() > address + GetExtent())
    return false;
  if (stride <= bytes_per_row)
    return true;

  for (u32 row = 0; row < other.count; ++row)
  {
    const u64 offset = other.address - address + u64(row) * other.stride;
    if (offset % stride + other.bytes_per_row > bytes_per_row)
      return false;
  }
  return true;
}
