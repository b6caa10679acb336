/*
 * Emulates set-associative caches over guest RAM that hold their own copy of the data, so memory
 * and cache can differ until a line is written back. For each line of RAM an array tells which way
 * holds it, which spares a search through the tags; this array, the tags and the valid bits have
 * to change together. Reads and writes are cut into lines, and what cannot be cached goes directly
 * to memory. The instruction cache adds a shortcut to the line read last and has compiled blocks
 * dropped when its lines are.
 */
#include "Core/PowerPC/MMU/Cache.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "Common/Swap.h"
#include "Core/HW/Memmap.h"
#include "Core/PowerPC/JitInterface.h"
#include "Core/PowerPC/PowerPCState.h"

namespace PowerPC
{
namespace
{
constexpr u32 EXTRA_RAM_ADDRESS = 0x10000000;

// The bits of a set form a tree that points away from the way touched last: bit 0 chooses between
// ways 0-3 and 4-7, bits 1 and 2 between their pairs, bits 3 to 6 within the pairs.
constexpr u8 TOUCH_MASKS[Cache::WAYS] = {0x0B, 0x0B, 0x13, 0x13, 0x25, 0x25, 0x45, 0x45};
// Touching way 0 of a fresh set gives 0x0B, whose victim is way 4. Touching that one gives 0x2E,
// whose victim is way 2.
constexpr u8 TOUCH_VALUES[Cache::WAYS] = {0x0B, 0x03, 0x11, 0x01, 0x24, 0x04, 0x40, 0x00};

constexpr std::array<u8, 128> VICTIMS = []
{
  std::array<u8, 128> victims{};
  for (u32 plru = 0; plru < victims.size(); ++plru)
  {
    // Follows the tree from its root. For 0x0B, bit 0 is set and picks ways 4-7, bit 2 is clear
    // and picks 4-5, bit 5 is clear and picks 4.
    const u32 half = plru & 1;
    const u32 pair = half << 1 | (plru >> (1 + half) & 1);
    victims[plru] = u8(pair << 1 | (plru >> (3 + pair) & 1));
  }
  return victims;
}();
}  // namespace

void Cache::Init(const Memory::MemoryManager& memory)
{
  m_ram_ways.resize(memory.GetRAM().size / LINE_SIZE);
  m_extra_ram_ways.resize(memory.GetExtraRAM().size / LINE_SIZE);
  // The entries that `resize` adds are 0, which would mean way 0, so they must be marked as not
  // cached.
  Reset();
}

void Cache::Reset()
{
  m_valid.fill(0);
  m_plru.fill(0);
  m_modified.fill(0);
  std::ranges::fill(m_ram_ways, NOT_CACHED);
  std::ranges::fill(m_extra_ram_ways, NOT_CACHED);
}

u8* Cache::FindWay(u32 address)
{
  if (const u32 line = address / LINE_SIZE; line < m_ram_ways.size())
    return &m_ram_ways[line];
  // For an address below the base the subtraction wraps to a huge line number, which fails the
  // same test.
  if (const u32 line = (address - EXTRA_RAM_ADDRESS) / LINE_SIZE; line < m_extra_ram_ways.size())
    return &m_extra_ram_ways[line];
  return nullptr;
}

void Cache::Touch(u32 set, u8 way)
{
  m_plru[set] = u8((m_plru[set] & ~TOUCH_MASKS[way]) | TOUCH_VALUES[way]);
}

void Cache::WriteBack(Memory::MemoryManager& memory, u32 set, u8 way)
{
  if (m_modified[set] >> way & 1)
    memory.CopyToEmu(m_tags[set][way], m_data[set][way].data(), LINE_SIZE);
  m_modified[set] &= u8(~(1 << way));
}

// Modified data is lost here, so whoever wants to keep it calls `WriteBack` first. The tag must
// still be the old line's, as it leads to the entry to clear.
void Cache::Drop(u32 set, u8 way)
{
  *FindWay(m_tags[set][way]) = NOT_CACHED;
  m_valid[set] &= u8(~(1 << way));
  m_modified[set] &= u8(~(1 << way));
}

/// The way of the address's line, which a miss brings in unless the cache is locked.
u8 Cache::TakeLine(Memory::MemoryManager& memory, u32 address, bool locked)
{
  u8* const entry = FindWay(address);
  if (!entry)
    return NOT_CACHED;
  const u32 set = GetSet(address);
  if (*entry == NOT_CACHED)
  {
    if (locked)
      return NOT_CACHED;
    const bool full = m_valid[set] == 0xFF;
    // With the valid bits 0b00000111 the first free way is 3. The tree is asked only when no way
    // is free.
    const u8 way = full ? VICTIMS[m_plru[set]] : u8(std::countr_one(m_valid[set]));
    if (full)
    {
      WriteBack(memory, set, way);
      Drop(set, way);
    }
    m_tags[set][way] = address & ~OFFSET_MASK;
    memory.CopyFromEmu(m_data[set][way].data(), m_tags[set][way], LINE_SIZE);
    m_valid[set] |= u8(1 << way);
    *entry = way;
  }
  Touch(set, *entry);
  return *entry;
}

/// Calls `transfer` (line data or null, set, way, address, size) for each piece.
template <typename Transfer>
void Cache::ForEachLine(Memory::MemoryManager& memory, u32 address, u32 length, bool locked,
                        Transfer transfer)
{
  while (length > 0)
  {
    const u32 offset = address & OFFSET_MASK;
    // With lines of 32 bytes, 4 bytes at 0x1001E become 2 there and 2 at 0x10020.
    const u32 size = std::min(length, LINE_SIZE - offset);
    const u32 set = GetSet(address);
    const u8 way = TakeLine(memory, address, locked);
    transfer(way == NOT_CACHED ? nullptr : &m_data[set][way][offset], set, way, address, size);
    address += size;
    length -= size;
  }
}

void Cache::Read(Memory::MemoryManager& memory, u32 address, void* destination, u32 length,
                 bool locked)
{
  u8* out = static_cast<u8*>(destination);
  ForEachLine(memory, address, length, locked,
              [&](const u8* line, u32, u8, u32 from, u32 size)
              {
                if (line)
                  std::memcpy(out, line, size);
                else
                  memory.CopyFromEmu(out, from, size);
                out += size;
              });
}

void Cache::Write(Memory::MemoryManager& memory, u32 address, const void* source, u32 length,
                  bool locked)
{
  const u8* in = static_cast<const u8*>(source);
  ForEachLine(memory, address, length, locked,
              [&](u8* line, u32 set, u8 way, u32 to, u32 size)
              {
                if (line)
                {
                  std::memcpy(line, in, size);
                  // Memory stays out of date until `WriteBack` sees this bit.
                  m_modified[set] |= u8(1 << way);
                }
                else
                {
                  memory.CopyToEmu(to, in, size);
                }
                in += size;
              });
}

void Cache::Flush(Memory::MemoryManager& memory, u32 address)
{
  // This has to come first, as `Invalidate` throws modified data away.
  Store(memory, address);
  Invalidate(memory, address);
}

void Cache::Invalidate(Memory::MemoryManager&, u32 address)
{
  const u8* const way = FindWay(address);
  if (!way || *way == NOT_CACHED)
    return;
  Touch(GetSet(address), *way);
  // The way is passed by value, as `Drop` overwrites the entry that `way` points to.
  Drop(GetSet(address), *way);
}

void Cache::Store(Memory::MemoryManager& memory, u32 address)
{
  const u8* const way = FindWay(address);
  if (!way || *way == NOT_CACHED)
    return;
  Touch(GetSet(address), *way);
  WriteBack(memory, GetSet(address), *way);
}

void InstructionCache::Reset(JitInterface& jit_interface)
{
  Cache::Reset();
  ForgetLastLine();
  jit_interface.ClearBlockCache();
}

const u8* InstructionCache::GetLine(Memory::MemoryManager& memory, const PowerPCState& state,
                                    u32 address)
{
  const u32 hid0 = state.spr[SPR_HID0];
  if (hid0 & HID0_ICE)
  {
    const u8 way = TakeLine(memory, address, hid0 & HID0_ILOCK);
    if (way != NOT_CACHED)
      return m_data[GetSet(address)][way].data();
  }
  // The cache is off, or it is locked and lacks the line, or the address is not in RAM: the code
  // comes from memory's own block.
  const u8* const block = memory.GetPhysicalPageMappingsBase()[address / Memory::BLOCK_SIZE];
  // The start of the line, as above, so that the caller adds the same offset in both cases.
  return block ? block + (address & (Memory::BLOCK_SIZE - 1) & ~OFFSET_MASK) : nullptr;
}

u32 InstructionCache::ReadWord(Memory::MemoryManager& memory, const PowerPCState& state,
                               u32 address)
{
  ForgetLastLine();  // it may have to make room
  m_last_data = GetLine(memory, state, address);
  // The low two bits are dropped: 0x3016 reads the word at offset 0x14 of its line.
  if (m_last_data)
    return Common::ReadBigEndian<u32>(m_last_data + (address & OFFSET_MASK & ~3u));
  return memory.ReadU32(address);  // tells what is wrong
}

// To be called after `ReadWord`, which knows only the physical address. If that found no line,
// there is nothing to remember.
void InstructionCache::RememberLine(u32 effective_address)
{
  if (m_last_data)
    m_last_line = effective_address & ~OFFSET_MASK;
}

void InstructionCache::Invalidate(Memory::MemoryManager&, JitInterface& jit_interface, u32 address)
{
  const u32 set = GetSet(address);
  // All ways of the set go, whatever their tags: the address is the effective one that the
  // recompiler expects, while the tags are physical.
  for (u8 way = 0; way < WAYS; ++way)
  {
    if (m_valid[set] >> way & 1)
      Drop(set, way);
  }
  ForgetLastLine();
  jit_interface.InvalidateICacheLine(address);
}
}  // namespace PowerPC
