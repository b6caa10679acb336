#pragma once

#include <map>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "Common/Memory/OnDemandRegion.h"
#include "Core/PowerPC/Jit64/JitBlock.h"

class Jit64;
namespace PowerPC
{
class MMU;
struct ICacheTranslation;
}  // namespace PowerPC

/// The compiled blocks, the ways to find them, and the links between them. CPU thread only.
///
/// Guest code drops blocks while it runs in them, or will return into them. So a destroyed block
/// only becomes unreachable: its code stays, and its exits lead to the dispatcher.
class JitBlockCache
{
public:
  /// A place of the table that the dispatcher looks into before it calls the host.
  struct TableEntry
  {
    u64 inverted_key;  // so that an entry of zeros matches nothing
    const u8* code;
  };
  static constexpr u32 TABLE_ENTRIES = 0x10000;

  JitBlockCache(Jit64& jit, PowerPC::MMU& mmu) : m_jit(jit), m_mmu(mmu) {}

  /// Throws `std::bad_alloc` when the host has no room for the tables.
  void Init();
  void Clear();

  /// Takes over a block whose code is complete, and links it.
  const JitBlock& Add(JitBlock block);
  /// The block that the guest would run at this address now; null when there is none.
  const JitBlock* Find(u32 address, u32 mode_flags);
  template <typename Function>
  void ForEachBlock(Function function) const
  {
    for (const auto& [key, block] : m_blocks)
      function(block);
  }

  /// `forced`: the recompiler or a debugger asks, not the guest, which has changed nothing.
  void InvalidateICache(u32 address, u32 length, bool forced);
  void InvalidateICacheLine(u32 address);
  /// The dispatcher looks these up anew, by their translation. Without an address, all.
  void ForgetPages(std::optional<u32> address);

  /// A bit for each line of 32 bytes of physical memory: a block has instructions in it.
  u32* CodeLineBitmap() const { return static_cast<u32*>(m_code_lines.GetData()); }
  /// Indexed by the low bits of an address, in words.
  TableEntry* GetTable() const { return static_cast<TableEntry*>(m_table.GetData()); }

  /// Also the value of a fake return frame.
  static constexpr u64 MakeKey(u32 address, u32 mode_flags)
  {
    return u64(mode_flags) << 32 | address;
  }

private:
  using LineIndex = std::multimap<u32, JitBlock*>;
  using Translation = PowerPC::ICacheTranslation (PowerPC::MMU::*)(u32 address);

  TableEntry& GetTableEntry(u32 address) const { return GetTable()[address / 4 % TABLE_ENTRIES]; }
  void ShowToDispatcher(const JitBlock& block);
  void SetLink(JitBlock::ExitLink& exit, const JitBlock* target);
  void SetLinksTo(const JitBlock& block, const JitBlock* target);
  void InvalidateTranslated(Translation translate, u32 address, u32 length, bool forced);
  void InvalidateRange(u32 physical_address, u32 address, u32 length, bool forced);
  void DestroyBlocksIn(LineIndex& index, u32 address, u32 length);
  void DestroyBlock(JitBlock& block);

  Jit64& m_jit;
  PowerPC::MMU& m_mmu;

  /// By key and physical address: the pages of several tasks may stand at one address.
  std::map<std::tuple<u64, u32>, JitBlock> m_blocks;
  std::unordered_map<u64, JitBlock*> m_unpaged_blocks;
  std::unordered_multimap<u64, JitBlock::ExitLink*> m_exits;  // by the key that they lead to
  LineIndex m_by_physical_line, m_by_effective_line;

  Common::OnDemandRegion m_code_lines;
  Common::OnDemandRegion m_table;
  u64 m_paged_stretches = 0;  // of the table, a bit for each TLB set: it may hold paged blocks
};
