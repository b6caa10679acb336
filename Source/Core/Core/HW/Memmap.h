#pragma once

#include <array>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "Common/Memory/MemArena.h"
#include "Common/Types.h"

namespace Core
{
class System;
}
namespace MMIO
{
class Mapping;
}

namespace Memory
{
constexpr u32 GUEST_PAGE_SIZE = 0x1000;
constexpr u32 BLOCK_SIZE = 0x20000;  // what one entry of a BAT table covers
constexpr u32 BLOCK_COUNT = 0x8000;

/// One physical region: `mask + 1` bytes are backed, of which the guest owns `size`.
struct Region
{
  u8* data = nullptr;  // null when the machine has no such region
  u32 size = 0;
  u32 mask = 0;
};

struct HostSpan
{
  u8* data;
  std::size_t size;
};

/// Guest memory, and the host address ranges in which guest addresses can be used directly: one for
/// physical addresses, in which the regions themselves lie, and one for logical addresses, which
/// shows the same memory again as the guest's translation says.
/// The CPU thread owns it; other threads use it under a `Core::CPUThreadGuard`.
class MemoryManager
{
public:
  explicit MemoryManager(Core::System& system,
                         std::size_t host_page_size = Common::MemArena::GetMappingGranularity());
  ~MemoryManager();

  /// Allocates the regions that the machine has, zeroed, and an empty table of registers. False
  /// when the host has no memory for them.
  bool Init();
  void Shutdown();

  const Region& GetRAM() const { return m_ram; }
  const Region& GetExtraRAM() const { return m_extra_ram; }
  const Region& GetL1Cache() const { return m_l1_cache; }
  const Region& GetFakeVMEM() const { return m_fake_vmem; }
  /// Null while no machine is up, as are the bases.
  MMIO::Mapping* GetMMIOMapping() const { return m_mmio_mapping.get(); }

  // Guest address A is at base + A, if it is mapped at all.
  u8* GetPhysicalBase() const { return m_physical_base; }
  u8* GetLogicalBase() const { return m_logical_base; }
  u8** GetPhysicalPageMappingsBase() { return m_physical_blocks.data(); }
  u8** GetLogicalPageMappingsBase() { return m_logical_blocks.data(); }

  // Physical addresses. A failure is reported by an alert. Whoever writes code over code that has
  // run tells the recompiler by `JitInterface::InvalidateICache`, and the guest's own instruction
  // cache by `PowerPCManager::InvalidateICacheLineThreadSafe`. Both take the address at which the
  // guest runs it.
  u8* GetPointerForRange(u32 address, std::size_t size) const;
  HostSpan GetHostSpanForAddress(u32 address) const;
  void CopyFromEmu(void* destination, u32 address, std::size_t size) const;
  void CopyToEmu(u32 address, const void* source, std::size_t size);
  u8 ReadU8(u32 address) const;
  u32 ReadU32(u32 address) const;
  void WriteU32(u32 value, u32 address);

  /// Makes the views of a data-BAT table of `BLOCK_COUNT` entries.
  void UpdateDBATMappings(const u32* dbat_table);
  void AddGuestPageMapping(u32 logical_address, u32 physical_address, bool writeable);
  void RemovePageTableMappings(const std::set<u32>& logical_addresses);
  void RemoveAllPageTableMappings();

private:
  struct PhysicalRegion
  {
    Region* region = nullptr;
    u32 physical_address = 0;
    u32 arena_offset = 0;
    bool active = false;
  };

  struct View
  {
    void* data;
    u32 size;
  };

  /// How guest pages become host pages.
  enum class PageMode
  {
    OneToOne,
    Grouped,      // a host page holds several guest pages
    Unsupported,  // no views of pages
  };

  /// A part of a region, and where else the guest sees it.
  struct Overlap
  {
    const PhysicalRegion& region;
    u32 physical_address;
    u32 logical_address;
    u32 size;
  };

  /// Calls a function for each region that a mapped range touches.
  template <typename Function>
  void ForEachOverlap(u32 logical_address, u32 physical_address, u64 size, Function function) const;
  void* MapIntoLogicalRange(const Overlap& overlap, bool writeable);
  void RemoveAllBlockMappings();
  void MapBlocks(u32 logical_address, u32 physical_address, u64 size);

  void AddPageTableMapping(u32 logical_address, u32 physical_address, bool writeable, u32 size);
  void RemovePageTableMapping(u32 logical_address);
  bool RecordGroupedPage(std::map<u32, std::vector<u32>>& pages, u32 logical_address,
                         u32 physical_address) const;

  u8* m_physical_base = nullptr;
  u8* m_logical_base = nullptr;

  Region m_ram, m_l1_cache, m_fake_vmem, m_extra_ram;
  std::unique_ptr<MMIO::Mapping> m_mmio_mapping;

  Common::MemArena m_arena;
  const u32 m_host_page_size;
  const PageMode m_page_mode;
  std::array<PhysicalRegion, 4> m_physical_regions;

  std::map<u32, View> m_block_views;  // by the logical address of the view
  std::map<u32, View> m_page_views;
  std::size_t m_max_page_views = 0;

  // The host pointer of each block, null where there is none.
  std::array<u8*, BLOCK_COUNT> m_physical_blocks{};
  std::array<u8*, BLOCK_COUNT> m_logical_blocks{};

  // By the logical address of a host page: the physical address of each guest page in it.
  std::map<u32, std::vector<u32>> m_grouped_pages, m_grouped_writeable_pages;

  Core::System& m_system;
};
}  // namespace Memory
