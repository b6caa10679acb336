#include <algorithm>
#include <cstring>
#include <span>

#include "Common/Alert.h"
#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/MMU/PageTable.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

// Recompiled code reaches a page of guest memory directly when the host has a view of it. These
// views follow the guest's page table: a copy of the table tells which entries have changed since.
namespace PowerPC
{
namespace
{
constexpr u32 TABLE_GRANULARITY = 0x10000;

u32 GetPriority(u32 pte1, u32 offset)
{
  return (pte1 & PTE1_SECONDARY ? 8 : 0) | (offset / PTE_SIZE % PTES_IN_GROUP);
}

/// Calls `function` with the offset of each entry in which `table` differs from `copy`, which has
/// the same size. The offsets are those that a hash can reach.
template <typename Function>
void ForEachChange(std::span<const u8> table, std::span<const u8> copy, u32 base, u32 hash_mask,
                   Function function)
{
  for (u32 chunk = 0; chunk < table.size(); chunk += TABLE_GRANULARITY)
  {
    if ((chunk & hash_mask) != chunk || chunk & base)
      continue;
    for (u32 group = chunk; group < chunk + TABLE_GRANULARITY; group += PTE_GROUP_SIZE)
    {
      if (std::memcmp(&table[group], &copy[group], PTE_GROUP_SIZE) == 0)
        continue;
      for (u32 offset = group; offset < group + PTE_GROUP_SIZE; offset += PTE_SIZE)
      {
        if (std::memcmp(&table[offset], &copy[offset], PTE_SIZE) != 0)
          function(offset);
      }
    }
  }
}
}  // namespace

/// Calls `function` with every effective page that a valid entry of the table maps. An entry whose
/// page index does not fit its place is never found by a walk, and maps none.
template <typename Function>
void MMU::ForEachPageOfEntry(u32 pte1, u32 offset, Function function) const
{
  const u32 vsid = pte1 >> 7 & SEGMENT_VSID;
  const u32 page_index = pte1 & PTE1_PAGE_INDEX;
  u32 page = vsid ^ offset / PTE_GROUP_SIZE;
  if (pte1 & PTE1_SECONDARY)
    page = ~page;

  // The bits of the hash that the place in a larger table gives as well.
  const u32 known = (~m_state.page_table_base & m_state.page_table_hash_mask) >> 16;
  if ((known & page_index) != (known & page >> 10 & PTE1_PAGE_INDEX))
    return;

  const u32 in_segment = page_index << 22 | (page & 0x3FF) << 12;
  for (u32 i = 0; i < m_state.sr.size(); ++i)
  {
    if ((m_state.sr[i] & (SEGMENT_VSID | SEGMENT_DIRECT_STORE)) == vsid)
      function(i << 28 | in_segment);
  }
}

void MMU::DropPageTableMappings()
{
  m_memory.RemoveAllPageTableMappings();
  m_page_mappings.clear();
  m_page_table.clear();
}

void MMU::RefreshPageTableMappings()
{
  m_state.page_table_refresh_due = false;
  if (!m_system.GetJitInterface().UsesPageTableMappings())
  {
    DropPageTableMappings();
    return;
  }
  const u32 start = m_state.page_table_base;
  const u32 end =
      ((start | m_state.page_table_hash_mask) + TABLE_GRANULARITY - 1) & ~(TABLE_GRANULARITY - 1);
  const u8* const table = m_memory.GetPointerForRange(start, end - start);
  if (!table)
  {
    LogWarning(LogType::PowerPC, "Failed to read page table at {:#010x}-{:#010x}", start, end);
    DropPageTableMappings();
    return;
  }
  UpdatePageTableMappings({table, end - start});
}

void MMU::ReparsePageTable()
{
  m_page_mappings.clear();
  m_spare_page_table.clear();
  m_page_table.swap(m_spare_page_table);
  if (m_system.GetJitInterface().UsesPageTableMappings())
    UpdatePageTableMappings(m_spare_page_table);
  else
    m_memory.RemoveAllPageTableMappings();
}

void MMU::SegmentRegistersChanged()
{
  m_state.instruction_cache.ForgetLastLine();
  m_system.GetJitInterface().ForgetPages(std::nullopt);
  m_memory.RemoveAllPageTableMappings();
  ReparsePageTable();
}

void MMU::UpdatePageTableMappings(std::span<const u8> table)
{
  if (table.size() % TABLE_GRANULARITY != 0)
  {
    Common::ShowWarning(LogType::Alert, "Impossible page table size {}", table.size());
    DropPageTableMappings();
    return;
  }
  m_pages_to_unmap.clear();
  m_readonly_pages_to_map.clear();
  m_writeable_pages_to_map.clear();
  if (m_page_table.size() != table.size())
  {
    DropPageTableMappings();
    m_page_table.resize(table.size());
  }

  const auto take_entry = [&](u32 offset)
  {
    const u32 pte1 = Common::ReadBigEndian<u32>(&table[offset]);
    if (pte1 & PTE1_VALID)
      MapPageTableEntry(pte1, Common::ReadBigEndian<u32>(&table[offset + 4]), offset);
    std::memcpy(&m_page_table[offset], &table[offset], PTE_SIZE);
  };

  // Primary entries take their pages first; the secondary ones come in a pass of their own.
  bool second_pass = false;
  ForEachChange(table, m_page_table, m_state.page_table_base, m_state.page_table_hash_mask,
                [&](u32 offset)
                {
                  ForgetPageTableEntry(table, offset, &second_pass);
                  const u32 pte1 = Common::ReadBigEndian<u32>(&table[offset]);
                  if (pte1 & PTE1_VALID && pte1 & PTE1_SECONDARY)
                    second_pass = true;
                  else
                    take_entry(offset);
                });
  if (second_pass)
  {
    ForEachChange(table, m_page_table, m_state.page_table_base, m_state.page_table_hash_mask,
                  take_entry);
  }

  if (!m_pages_to_unmap.empty())
    m_memory.RemovePageTableMappings(m_pages_to_unmap);
  for (const auto& [page, physical] : m_readonly_pages_to_map)
    m_memory.AddGuestPageMapping(page, physical, false);
  for (const auto& [page, physical] : m_writeable_pages_to_map)
    m_memory.AddGuestPageMapping(page, physical, true);
}

/// Takes back the pages that the copy's entry at `offset` provides, and has the entry that provides
/// them now visited even if it hasn't changed.
void MMU::ForgetPageTableEntry(std::span<const u8> table, u32 offset, bool* second_pass)
{
  const u32 old_pte1 = Common::ReadBigEndian<u32>(&m_page_table[offset]);
  if (!(old_pte1 & PTE1_VALID))
    return;

  const auto find_successor = [&](u32 first, u32 end, u32 pte1)
  {
    for (u32 candidate = first; candidate != end; candidate += PTE_SIZE)
    {
      if (Common::ReadBigEndian<u32>(&table[candidate]) != pte1)
        continue;
      if (std::memcmp(&table[candidate], &m_page_table[candidate], PTE_SIZE) == 0)
        m_page_table[candidate + 7] ^= 4;  // a bit without a meaning here
      return true;
    }
    return false;
  };

  ForEachPageOfEntry(
      old_pte1, offset,
      [&](u32 page)
      {
        const auto mapping = m_page_mappings.find(page);
        if (mapping == m_page_mappings.end() ||
            (mapping->second & PAGE_PRIORITY) != GetPriority(old_pte1, offset))
        {
          return;
        }
        if (mapping->second & PAGE_MAPPABLE)
          m_pages_to_unmap.insert(page);
        m_page_mappings.erase(mapping);

        const u32 group = offset & ~(PTE_GROUP_SIZE - 1);
        if (find_successor(offset, group + PTE_GROUP_SIZE, old_pte1) || old_pte1 & PTE1_SECONDARY)
          return;
        const u32 base = m_state.page_table_base;
        const u32 secondary_group = ((m_state.page_table_hash_mask & ~group) | base) - base;
        if (find_successor(secondary_group, secondary_group + PTE_GROUP_SIZE,
                           old_pte1 | PTE1_SECONDARY))
        {
          *second_pass = true;
        }
      });
}

void MMU::MapPageTableEntry(u32 pte1, u32 pte2, u32 offset)
{
  const u32 priority = GetPriority(pte1, offset);
  const u32 physical = pte2 & PTE2_PAGE;
  ForEachPageOfEntry(
      pte1, offset,
      [&](u32 page)
      {
        const bool mappable = !(pte2 & PTE2_UNCACHED) &&
                              !(m_data_bat_table[page >> BAT_BLOCK_SHIFT] & BAT_VALID) &&
                              !m_memory_checks.OverlapsRange(page, Memory::GUEST_PAGE_SIZE);
        const u32 word = physical | (mappable ? PAGE_MAPPABLE : 0) | priority;
        const auto [mapping, is_new] = m_page_mappings.try_emplace(page, word);
        if (!is_new)
        {
          if ((mapping->second & PAGE_PRIORITY) < priority)
            return;
          if (mapping->second & PAGE_MAPPABLE)
            m_pages_to_unmap.insert(page);
          mapping->second = word;
        }
        // The first use of a page has to reach the page table, so it gets its view only then.
        if (mappable && pte2 & PTE2_REFERENCED)
        {
          auto& pages = pte2 & PTE2_CHANGED ? m_writeable_pages_to_map : m_readonly_pages_to_map;
          pages.try_emplace(page, physical);
        }
      });
}

bool MMU::MayHavePageView(u32 address) const
{
  const auto mapping = m_page_mappings.find(address & ~(Memory::GUEST_PAGE_SIZE - 1));
  return mapping != m_page_mappings.end() && mapping->second & PAGE_MAPPABLE;
}

/// The host's view of a page begins with its first use, and lets writes through after the first.
void MMU::UpdatePageViews(u32 offset, u32 pte1, u32 pte2)
{
  const u32 provided = (pte2 & PTE2_PAGE) | PAGE_MAPPABLE | GetPriority(pte1, offset);
  ForEachPageOfEntry(pte1, offset,
                     [&](u32 page)
                     {
                       const auto mapping = m_page_mappings.find(page);
                       if (mapping == m_page_mappings.end() || mapping->second != provided)
                         return;
                       Common::WriteBigEndian<u32>(&m_page_table[offset], pte1);
                       Common::WriteBigEndian<u32>(&m_page_table[offset + 4], pte2);
                       m_memory.AddGuestPageMapping(page, pte2 & PTE2_PAGE, pte2 & PTE2_CHANGED);
                     });
}
}  // namespace PowerPC
