/*
 * Flattens the BAT registers into two tables, one for data and one for instructions, with an entry
 * per logical block that holds its physical address and flags. A rebuild starts from zero, enters
 * the register pairs in order and then the fixed fake VMEM ranges, so a later source overwrites an
 * earlier one. The registers are read as they stand, so they must be written before the rebuild is
 * called. The data table also goes to the memory map, and both rebuilds end by clearing the
 * compiled blocks.
 */
#include "Common/Log.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace PowerPC
{
namespace
{
constexpr u32 BAT_BLOCK_SIZE = 1 << BAT_BLOCK_SHIFT;
constexpr u32 HID4_SECOND_BATS = 0x02000000;

constexpr u32 FAKE_VMEM_ADDRESS = 0x7E000000;
// Where games expect their virtual memory, and how much of it.
constexpr u32 FAKE_VMEM_LOGICAL_ADDRESSES[] = {0x40000000, 0x70000000};
constexpr u32 FAKE_VMEM_LOGICAL_SIZE = 0x10000000;
}  // namespace

// The top four address bits choose the region and the rest is compared with its size, so a region
// of size 0 accepts nothing. Fake VMEM is matched by its top seven bits instead, which admits
// 0x7E000000 to 0x7FFFFFFF.
bool MMU::IsPhysicalRAMAddress(u32 address)
{
  const u32 offset = address & 0x0FFFFFFF;
  switch (address >> 28)
  {
    case 0x0:
      return offset < m_memory.GetRAM().size;
    case 0x1:
      return offset < m_memory.GetExtraRAM().size;
    case 0x7:
      return m_memory.GetFakeVMEM().data && (address & 0xFE000000) == FAKE_VMEM_ADDRESS;
    case 0xE:
      return offset < m_memory.GetL1Cache().size;
    default:
      return false;
  }
}

/// The entry of a block that is valid and neither write-through nor inhibited.
u32 MMU::MakePlainBATEntry(u32 logical_address, u32 physical_address) const
{
  // What a debugger watches needs the check that a view of the host doesn't make.
  const MemoryBreakPoints& checks = m_power_pc.GetMemoryBreakPoints();
  // One watched byte takes BAT_PLAIN_RAM from the whole block. The answer is stored in the entry,
  // so a check added later counts only after a rebuild.
  const bool watched = checks.HasAny() && checks.OverlapsRange(logical_address, BAT_BLOCK_SIZE);
  return physical_address | BAT_VALID | (watched ? 0 : BAT_PLAIN_RAM);
}

void MMU::FillBATTable(BatTable& table, u32 first_spr)
{
  for (u32 spr = first_spr; spr < first_spr + 8; spr += 2)
  {
    const u32 upper = m_state.spr[spr];
    const u32 lower = m_state.spr[spr + 1];
    if ((upper & 3) == 0)
      continue;  // valid for nobody

    // BL masks the block bits that vary: 0 maps one block, 7 maps eight in a row.
    const u32 length_mask = upper >> 2 & 0x7FF;
    const u32 logical_block = upper >> BAT_BLOCK_SHIFT;
    const u32 physical_block = lower >> BAT_BLOCK_SHIFT;
    const bool uncached = (lower & 0x60) != 0;
    if (logical_block & length_mask)
      LogWarning(LogType::PowerPC, "Bad BAT setup: BEPI overlaps BL");
    if (physical_block & length_mask)
      LogWarning(LogType::PowerPC, "Bad BAT setup: BPRN overlaps BL");
    if ((length_mask + 1) & length_mask)
      LogWarning(LogType::PowerPC, "Bad BAT setup: invalid mask in BL");

    for (u32 i = 0; i <= length_mask; ++i)
    {
      // Only combinations of the mask's bits are mapped: a mask of 5 takes 0, 1, 4 and 5 and skips
      // 2 and 3.
      if ((i & length_mask) != i)
        continue;
      const u32 logical = (logical_block | i) << BAT_BLOCK_SHIFT;
      const u32 physical = (physical_block | i) << BAT_BLOCK_SHIFT;
      u32& entry = table[logical >> BAT_BLOCK_SHIFT];
      if (uncached)
        entry = physical | BAT_VALID | BAT_UNCACHED;
      else if (IsPhysicalRAMAddress(physical))
        entry = MakePlainBATEntry(logical, physical);
      else
        entry = physical | BAT_VALID;
    }
  }
}

void MMU::RebuildBATTable(BatTable& table, u32 first_spr, u32 second_bats_spr)
{
  table.fill(0);
  FillBATTable(table, first_spr);
  if (m_system.IsWii() && (m_state.spr[SPR_HID4] & HID4_SECOND_BATS))
    FillBATTable(table, second_bats_spr);

  if (!m_memory.GetFakeVMEM().data)
    return;
  // Last, so that no register can move it.
  for (const u32 start : FAKE_VMEM_LOGICAL_ADDRESSES)
  {
    for (u32 offset = 0; offset < FAKE_VMEM_LOGICAL_SIZE; offset += BAT_BLOCK_SIZE)
    {
      // The mask wraps the offset, so a smaller memory repeats through the whole range.
      table[(start + offset) >> BAT_BLOCK_SHIFT] = MakePlainBATEntry(
          start + offset, FAKE_VMEM_ADDRESS | (offset & m_memory.GetFakeVMEM().mask));
    }
  }
}

void MMU::RebuildDataBATTable()
{
  RebuildBATTable(m_data_bat_table, SPR_DBAT0U, SPR_DBAT4U);
  m_memory.UpdateDBATMappings(m_data_bat_table.data());
  // That has also removed the views of pages, and other pages may deserve one now.
  if (!m_page_table.empty())
    ReparsePageTable();
  m_system.GetJitInterface().ClearBlockCache();
}

void MMU::RebuildInstructionBATTable()
{
  RebuildBATTable(m_instruction_bat_table, SPR_IBAT0U, SPR_IBAT4U);
  m_system.GetJitInterface().ClearBlockCache();
}
}  // namespace PowerPC
