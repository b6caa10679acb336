/*
 * Keeps the compiled blocks and every way to reach one: the dispatcher's table, the indexes by
 * line, the links from other blocks. `m_blocks` owns the blocks, and the other maps only point
 * into it, so `Add` enters a block in all of them and `DestroyBlock` takes it out of all before
 * the block itself goes. Invalidations turn a guest range into lines and end in `DestroyBlocksIn`.
 * `Init` has to come first, because the table and the bitmap have no memory before it.
 */
#include "Core/PowerPC/Jit64/JitBlockCache.h"

#include <algorithm>
#include <bit>
#include <new>

#include "Core/PowerPC/Jit64/Jit64.h"
#include "Core/PowerPC/MMU/MMU.h"

namespace
{
constexpr u32 LINE_SIZE = PowerPC::Cache::LINE_SIZE;
constexpr u64 ADDRESS_SPACE_SIZE = u64(1) << 32;
constexpr u32 PAGE_SIZE = 0x1000;
constexpr u32 BAT_BLOCK_SIZE = 1 << PowerPC::BAT_BLOCK_SHIFT;
constexpr std::size_t LINK_SIZE = 5;
// So the pages that share a TLB set share a stretch of the dispatcher's table.
static_assert(JitBlockCache::TABLE_ENTRIES * 4 == PowerPC::TLB_SETS * PAGE_SIZE);

/// A bit for the stretch of the dispatcher's table that an address's page shares with others.
constexpr u64 GetStretch(u32 address)
{
  // With 64 sets, 0x80043000 is page 0x80043 and gives bit 3, which stands for the table's entries
  // 0xC00 to 0xFFF.
  return u64(1) << address / PAGE_SIZE % PowerPC::TLB_SETS;
}

template <typename Multimap, typename Key, typename Value>
void EraseEntry(Multimap& map, Key key, Value* value)
{
  // Several values can share a key, so the pointer decides. The value must be in the map, since
  // `erase` gets whatever position the search ends at.
  const auto [first, last] = map.equal_range(key);
  map.erase(std::find_if(first, last, [&](const auto& entry) { return entry.second == value; }));
}
}  // namespace

void JitBlockCache::Init()
{
  // One bit for each 32 bytes of 4 GiB makes a bitmap of 16 MiB.
  if (!m_code_lines.Reserve(ADDRESS_SPACE_SIZE / LINE_SIZE / 8) ||
      !m_table.Reserve(TABLE_ENTRIES * sizeof(TableEntry)))
  {
    throw std::bad_alloc();
  }
}

void JitBlockCache::Clear()
{
  for (auto& addresses : m_jit.m_exception_check_addresses)
    addresses.clear();
  // The exits live inside the blocks, so their jumps are turned back to the dispatcher before
  // either container is emptied.
  for (const auto& [key, exit] : m_exits)
    SetLink(*exit, nullptr);
  m_exits.clear();
  m_unpaged_blocks.clear();
  m_by_physical_line.clear();
  m_by_effective_line.clear();
  m_blocks.clear();
  m_code_lines.Clear();
  m_table.Clear();
  m_paged_stretches = 0;
}

const JitBlock& JitBlockCache::Add(JitBlock new_block)
{
  const u64 key = MakeKey(new_block.address, new_block.mode_flags);
  const auto place = std::tuple(key, new_block.physical_address);
  // `emplace` would keep an earlier block with the same key and physical address, so that one has
  // to go first.
  if (const auto earlier = m_blocks.find(place); earlier != m_blocks.end())
    DestroyBlock(earlier->second);
  // From here on only the map's copy counts. The indexes keep pointers to it and to its exits,
  // which works because a `std::map` doesn't move its elements.
  JitBlock& block = m_blocks.emplace(place, std::move(new_block)).first->second;

  for (const JitBlock::Line& line : block.lines)
  {
    m_by_physical_line.emplace(line.physical_address, &block);
    m_by_effective_line.emplace(line.effective_address, &block);
    // Physical address 0x1460 sets bit 3 of word 5.
    CodeLineBitmap()[line.physical_address >> 10] |= 1u << (line.physical_address >> 5 & 31);
  }
  for (JitBlock::ExitLink& exit : block.exits)
  {
    const u64 destination = MakeKey(exit.destination, block.mode_flags);
    m_exits.emplace(destination, &exit);
    // Only unpaged blocks are targets. A link skips translation, so it would still lead to a paged
    // block after its page had changed.
    if (const auto target = m_unpaged_blocks.find(destination); target != m_unpaged_blocks.end())
      SetLink(exit, target->second);
  }
  ShowToDispatcher(block);
  if (!block.is_paged)
  {
    m_unpaged_blocks[key] = &block;
    // This also links a block that jumps to itself, as its own exits are already in `m_exits`.
    SetLinksTo(block, &block);
  }
  return block;
}

const JitBlock* JitBlockCache::Find(u32 address, u32 mode_flags)
{
  const u64 key = MakeKey(address, mode_flags);
  const JitBlock* block = nullptr;
  if (const auto unpaged = m_unpaged_blocks.find(key); unpaged != m_unpaged_blocks.end())
  {
    block = unpaged->second;
  }
  else if (mode_flags & PowerPC::MODE_INSTRUCTION_TRANSLATION)
  {
    // A fetch, which marks the page as used.
    const PowerPC::TranslationOutcome translation = m_mmu.TranslateForFetch(address);
    // The physical address tells apart blocks that share a key.
    const auto found = m_blocks.find({key, translation.address});
    if (translation.Success() && found != m_blocks.end())
      block = &found->second;
  }
  // Another block may have taken the entry, or `ForgetPages` may have wiped it. Addresses 0x40000
  // apart share one.
  if (block)
    ShowToDispatcher(*block);
  return block;
}

void JitBlockCache::ShowToDispatcher(const JitBlock& block)
{
  GetTableEntry(block.address) = {~MakeKey(block.address, block.mode_flags), block.code};
  if (block.is_paged)
    m_paged_stretches |= GetStretch(block.address);
}

/// A null target is the dispatcher.
void JitBlockCache::SetLink(JitBlock::ExitLink& exit, const JitBlock* target)
{
  // An exit that isn't linked already leads to the dispatcher, so there is nothing to undo.
  if (!m_jit.GetOptions().link_blocks || (!target && !exit.is_linked))
    return;
  const u8* const code = target ? target->code : m_jit.GetSharedRoutines().dispatch_entry_linked;
  // Both forms take exactly five bytes, an opcode and a 32-bit distance, so an exit can be patched
  // again and again in place.
  X64::X64Emitter emitter(exit.patch_point, exit.patch_point + LINK_SIZE);
  if (exit.is_call)
    emitter.CALL(code);
  else
    emitter.JMP(code, true);
  exit.is_linked = target != nullptr;
}

void JitBlockCache::SetLinksTo(const JitBlock& block, const JitBlock* target)
{
  const auto [first, last] = m_exits.equal_range(MakeKey(block.address, block.mode_flags));
  std::for_each(first, last, [&](const auto& entry) { SetLink(*entry.second, target); });
}

// The passes may overlap: a block that the first one destroys is simply not found by the second.
void JitBlockCache::InvalidateICache(u32 address, u32 length, bool forced)
{
  // A debugger means the address as the code knows it, also while an exception handler runs
  // without translation.
  if (forced)
    DestroyBlocksIn(m_by_effective_line, address, length);
  else
    InvalidateTranslated(&PowerPC::MMU::TranslateForCacheInstruction, address, length, forced);
  // A guest's cache instruction names data. But its instruction cache finds a line by the low bits
  // of the address, which are the same for what runs there.
  InvalidateTranslated(&PowerPC::MMU::TranslateForInstructionCache, address, length, forced);
}

void JitBlockCache::InvalidateTranslated(Translation translate, u32 address, u32 length,
                                         bool forced)
{
  while (length != 0)
  {
    const PowerPC::ICacheTranslation translation = (m_mmu.*translate)(address);
    const u32 page_size = translation.from_bat ? BAT_BLOCK_SIZE : PAGE_SIZE;
    // Each page may lie elsewhere in physical memory, so the range is cut at page ends. With small
    // pages, 0x40 bytes from 0x1FE0 become 0x20 in each of two pages.
    const u32 part = std::min(length, page_size - address % page_size);
    if (translation.valid)
      InvalidateRange(translation.physical_address, address, part, forced);
    address += part;
    length -= part;
  }
}

void JitBlockCache::InvalidateICacheLine(u32 address)
{
  InvalidateICache(address & ~(LINE_SIZE - 1), LINE_SIZE, false);
}

void JitBlockCache::ForgetPages(std::optional<u32> address)
{
  // Stretches that never got a paged block are left alone. Unpaged entries in a wiped stretch are
  // lost too, but `Find` shows them again.
  const u64 forgotten = m_paged_stretches & (address ? GetStretch(*address) : ~u64(0));
  for (u64 rest = forgotten; rest != 0; rest &= rest - 1)
  {
    const u32 first_address = u32(std::countr_zero(rest)) * PAGE_SIZE;
    std::fill_n(&GetTableEntry(first_address), PAGE_SIZE / 4, TableEntry());
  }
  m_paged_stretches &= ~forgotten;
}

void JitBlockCache::InvalidateRange(u32 physical_address, u32 address, u32 length, bool forced)
{
  DestroyBlocksIn(m_by_physical_line, physical_address, length);
  if (forced)
    return;

  // What was learnt about the instructions here doesn't hold for those that replace them.
  for (auto& addresses : m_jit.m_exception_check_addresses)
  {
    // Walks whichever is smaller, the set or the words of the range.
    if (addresses.size() < length / 4)
    {
      // The unsigned difference tests both ends at once: for a range from 0x1000, 0xFFC wraps to
      // 0xFFFFFFFC and is outside.
      std::erase_if(addresses, [&](u32 checked) { return checked - address < length; });
      continue;
    }
    for (u32 offset = 0; offset < length; offset += 4)
      addresses.erase((address + offset) & ~3u);
  }
}

void JitBlockCache::DestroyBlocksIn(LineIndex& index, u32 address, u32 length)
{
  // In 64 bits, so that a range up to the top of the address space doesn't wrap to zero.
  const u64 end = u64(address) + length;
  while (length != 0)
  {
    // Searched anew each round, because `DestroyBlock` erases entries of this very index. That
    // also ends the loop. The start is rounded down, since the index holds the starts of lines.
    const auto entry = index.lower_bound(address & ~(LINE_SIZE - 1));
    if (entry == index.end() || entry->first >= end)
      return;
    DestroyBlock(*entry->second);
  }
}

void JitBlockCache::DestroyBlock(JitBlock& block)
{
  const u64 key = MakeKey(block.address, block.mode_flags);
  // The entry may show another block by now, which must stay.
  if (GetTableEntry(block.address).code == block.code)
    GetTableEntry(block.address) = {};
  if (!block.is_paged)
  {
    SetLinksTo(block, nullptr);
    m_unpaged_blocks.erase(key);
  }
  for (JitBlock::ExitLink& exit : block.exits)
  {
    SetLink(exit, nullptr);
    EraseEntry(m_exits, MakeKey(exit.destination, block.mode_flags), &exit);
  }
  for (const JitBlock::Line& line : block.lines)
  {
    EraseEntry(m_by_physical_line, line.physical_address, &block);
    EraseEntry(m_by_effective_line, line.effective_address, &block);
    // Other blocks may have code in the same line, so the bit falls only with the last of them.
    if (!m_by_physical_line.contains(line.physical_address))
      CodeLineBitmap()[line.physical_address >> 10] &= ~(1u << (line.physical_address >> 5 & 31));
  }
  // This ends the life of `block`, so it has to be the last step.
  m_blocks.erase({key, block.physical_address});
}
