#pragma once

#include "Core/HW/Memmap.h"
#include "Core/PowerPC/MMU/PageTable.h"

/// A page table as a guest's operating system keeps it: it knows from the hash where each page's
/// entry may stand.
class GuestPageTable
{
public:
  /// `mask` is the hash mask of SDR1: the table has `mask + 1` times 64 KiB.
  GuestPageTable(Memory::MemoryManager& memory, u32 base, u32 mask)
      : m_memory(memory), m_base(base), m_mask(mask)
  {
  }

  u32 GetSDR1() const { return m_base | m_mask; }

  u32 GetEntryAddress(u32 vsid, u32 address, bool secondary, u32 slot) const
  {
    const u32 hash = (vsid & 0x7FFFF) ^ (address >> 12 & 0xFFFF);
    const u32 group = (secondary ? ~hash : hash) & (m_mask << 10 | 0x3FF);
    return m_base + group * 64 + slot * 8;
  }

  static u32 GetFirstWord(u32 vsid, u32 address, bool secondary)
  {
    return 0x80000000 | vsid << 7 | u32(secondary) << 6 | (address >> 22 & 0x3F);
  }

  void Map(u32 vsid, u32 address, bool secondary, u32 slot, u32 pte2)
  {
    const u32 entry = GetEntryAddress(vsid, address, secondary, slot);
    m_memory.WriteU32(GetFirstWord(vsid, address, secondary), entry);
    m_memory.WriteU32(pte2, entry + 4);
  }

  /// The address of the entry that counts, or 0.
  u32 Find(u32 vsid, u32 address) const
  {
    for (const bool secondary : {false, true})
    {
      for (u32 slot = 0; slot < 8; ++slot)
      {
        const u32 entry = GetEntryAddress(vsid, address, secondary, slot);
        if (m_memory.ReadU32(entry) == GetFirstWord(vsid, address, secondary))
          return entry;
      }
    }
    return 0;
  }

private:
  Memory::MemoryManager& m_memory;
  const u32 m_base, m_mask;
};
