#pragma once

#include <array>
#include <vector>

#include "Common/Types.h"

class JitInterface;
namespace Memory
{
class MemoryManager;
}

namespace PowerPC
{
struct PowerPCState;

/// An L1 cache with its contents: 128 sets of 8 ways of 32 bytes. CPU thread only.
/// With `locked` set, hits are served and misses go to memory without taking a line.
class Cache
{
public:
  static constexpr u32 SETS = 128;
  static constexpr u32 WAYS = 8;
  static constexpr u32 LINE_SIZE = 32;
  static constexpr u8 NOT_CACHED = 0xFF;

  /// Sizes the lookup tables for the machine's memory regions; once at its start.
  void Init(const Memory::MemoryManager& memory);
  /// Forgets every line without writing any back.
  void Reset();

  void Read(Memory::MemoryManager& memory, u32 address, void* destination, u32 length, bool locked);
  void Write(Memory::MemoryManager& memory, u32 address, const void* source, u32 length,
             bool locked);

  /// Writes the line back if modified, and drops it.
  void Flush(Memory::MemoryManager& memory, u32 address);
  /// Drops the line.
  void Invalidate(Memory::MemoryManager& memory, u32 address);
  /// Writes the line back if modified, and keeps it.
  void Store(Memory::MemoryManager& memory, u32 address);

protected:
  static constexpr u32 OFFSET_MASK = LINE_SIZE - 1;
  static u32 GetSet(u32 address) { return address / LINE_SIZE % SETS; }

  /// The way that holds the address's line, or `NOT_CACHED`. Null where the cache has no place.
  u8* FindWay(u32 address);
  void Touch(u32 set, u8 way);
  u8 TakeLine(Memory::MemoryManager& memory, u32 address, bool locked);
  void Drop(u32 set, u8 way);

  std::array<std::array<std::array<u8, LINE_SIZE>, WAYS>, SETS> m_data{};
  std::array<std::array<u32, WAYS>, SETS> m_tags{};  // physical address of the line
  std::array<u8, SETS> m_plru{};                     // tree of the least recently used way
  std::array<u8, SETS> m_valid{};                    // a bit for each way
  std::array<u8, SETS> m_modified{};                 // a bit for each way

  // From a line's place in its memory region to the way that holds it. Other memory isn't cached.
  std::vector<u8> m_ram_ways, m_extra_ram_ways;

private:
  template <typename Transfer>
  void ForEachLine(Memory::MemoryManager& memory, u32 address, u32 length, bool locked,
                   Transfer transfer);
  void WriteBack(Memory::MemoryManager& memory, u32 set, u8 way);
};

/// Fetches go through here. Most come from the line of the fetch before, which is found by its
/// effective address without a translation; whoever changes how instructions are translated or
/// cached has it forgotten.
class InstructionCache : public Cache
{
public:
  InstructionCache() = default;
  InstructionCache(const InstructionCache&) = delete;
  InstructionCache& operator=(const InstructionCache&) = delete;

  void Reset(JitInterface& jit_interface);
  u32 ReadWord(Memory::MemoryManager& memory, const PowerPCState& state, u32 address);
  /// Drops the whole set that the address belongs to.
  void Invalidate(Memory::MemoryManager& memory, JitInterface& jit_interface, u32 address);

  /// Null unless the word stands in the line that was remembered last.
  const u8* FindInLastLine(u32 effective_address) const
  {
    return (effective_address & ~OFFSET_MASK) == m_last_line
               ? m_last_data + (effective_address & OFFSET_MASK & ~3u)
               : nullptr;
  }
  /// The line of the last `ReadWord` is where this effective address leads.
  void RememberLine(u32 effective_address);
  void ForgetLastLine() { m_last_line = NO_LINE; }

private:
  static constexpr u32 NO_LINE = 0xFFFFFFFF;

  /// The line in the cache or, without it, in memory. Null where there is no RAM.
  const u8* GetLine(Memory::MemoryManager& memory, const PowerPCState& state, u32 address);

  u32 m_last_line = NO_LINE;
  const u8* m_last_data = nullptr;
};
}  // namespace PowerPC
